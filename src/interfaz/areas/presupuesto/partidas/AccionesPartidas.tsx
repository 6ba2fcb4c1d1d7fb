// Los botones de la pantalla.

import type { ReactNode } from "react";
import type { FilaGrilla } from "../../../grilla/tipos";
import { Boton } from "../../../kit/Boton";
import { SeparadorCabecera } from "../../../kit/CabeceraPantalla";
import { BotonMostrarAyuda } from "../../../kit/NotaAyuda";
import { FiltroSubpresupuesto } from "../../../kit/SelectorCabecera";
import type { CodigoYNombre } from "../../../nucleo/formato";
import { exportarPdf, exportarXlsx } from "../../../nucleo/peticiones";
import { asignarASubpresupuesto } from "./asignar";
import { guardarObraEnBiblioteca } from "./biblioteca";
import type { CabeceraPartidas, FilaPartida } from "./datos";

/**
 * Lays out the toolbar of the items screen purely from its props, with no state of its own.
 * Adding, editing, inserting, importing, deleting and filtering go back to the parent through
 * callbacks, while saving to the library, assigning a subbudget and exporting start here. Without
 * `editable`, the buttons that change the work disappear, and so does the save to the library; the
 * filter, the help button and the exports stay.
 */
interface PropsAcciones {
  cabecera: CabeceraPartidas;
  /**
   * Needed only by the save to the library, which counts these rows to word its dialog and to stop
   * when there is nothing to save.
   */
  visibles: readonly FilaPartida[];
  subpresupuestos: readonly CodigoYNombre[];
  /**
   * Has three uses: the value shown in the selector, the scope of the save to the library, and the
   * destination proposed when assigning rows.
   */
  filtro: string;
  editable: boolean;
  botonFiltros: ReactNode;
  /**
   * A function rather than an array: it is called inside the click handler, so the assignment gets
   * the rows selected at that moment and the bar need not render again each time the selection
   * changes.
   */
  seleccionadas: () => readonly FilaGrilla[];
  alFiltrar: (subp: string) => void;
  alAgregar: () => void;
  alEditar: () => void;
  alInsertar: () => void;
  alImportarS10: () => void;
  alEliminar: () => void;
}

export function AccionesPartidas(props: PropsAcciones) {
  const { cabecera, visibles, subpresupuestos, filtro, editable, seleccionadas } = props;
  // A missing `contrato` list counts as no contract. A single entry is enough to disable the S10
  // import and to swap its tooltip for the reason; the other edit buttons are not affected.
  const conContrato = (cabecera.listas.contrato?.length ?? 0) > 0;
  // The second test keeps the selector on screen while a filter is set, even if the list of
  // subbudgets has become empty. Without it the filter would stay on with no control here to
  // change it.
  const conSubpresupuestos = subpresupuestos.length > 0 || filtro !== "";
  return (
    <>
      {editable && (
        <>
          <Boton variante="primario" icono="nuevo" onClick={props.alAgregar}>
            Agregar partida o título
          </Boton>
          <Boton variante="fantasma" icono="editar" title="Editar partida o título" onClick={props.alEditar}>
            Editar partida o título
          </Boton>
          <Boton icono="biblioteca" onClick={props.alInsertar}>
            Insertar de biblioteca
          </Boton>
          <Boton
            variante="fantasma"
            icono="subir"
            title="Guardar todas las partidas, APUs y recursos de esta obra en su biblioteca personal"
            onClick={() => guardarObraEnBiblioteca(visibles, filtro, cabecera.identificacion)}
          >
            Guardar todo en biblioteca
          </Boton>
          <Boton
            variante="fantasma"
            icono="importar"
            disabled={conContrato}
            title={
              conContrato
                ? "No disponible cuando el contrato ya está aprobado"
                : "Importar partidas, APU e insumos desde un Excel exportado de S10 (Ctrl+Z deshace)"
            }
            onClick={props.alImportarS10}
          >
            Importar S10
          </Boton>
        </>
      )}
      {conSubpresupuestos && (
        <>
          <SeparadorCabecera />
          <FiltroSubpresupuesto
            subpresupuestos={subpresupuestos}
            valor={filtro}
            alCambiar={props.alFiltrar}
          />
          {editable && (
            <Boton
              variante="fantasma"
              icono="libro"
              title="Asignar a subpresupuesto las filas seleccionadas"
              onClick={() => asignarASubpresupuesto(seleccionadas(), subpresupuestos, filtro)}
            >
              Asignar a subpresupuesto
            </Boton>
          )}
        </>
      )}
      {editable && <SeparadorCabecera />}
      {props.botonFiltros}
      {editable && (
        <Boton
          variante="fantasma"
          breve
          icono="borrar"
          title="Eliminar las filas seleccionadas (Supr o clic · Ctrl+Z deshace)"
          onClick={props.alEliminar}
        >
          Eliminar filas
        </Boton>
      )}
      <SeparadorCabecera />
      <Boton variante="fantasma" icono="xlsx" title="APU a Excel" onClick={() => exportarXlsx("apu")}>
        Excel
      </Boton>
      <Boton
        variante="fantasma"
        icono="pdf"
        title="Fichas APU en PDF, una por página"
        onClick={() => exportarPdf("fichas")}
      >
        Fichas PDF
      </Boton>
      <BotonMostrarAyuda />
    </>
  );
}
