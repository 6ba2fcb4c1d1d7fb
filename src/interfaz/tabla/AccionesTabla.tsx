// Los botones de una pantalla de tabla, los mismos y en el mismo orden en todas.

import { admiteSustentos } from "@marevia/shared/catalogo";
import type { ReactNode } from "react";
import type { TipoLibro, TipoReporte } from "../../respuestas";
import type { FilaGrilla } from "../grilla/tipos";
import { Boton } from "../kit/Boton";
import { SeparadorCabecera } from "../kit/CabeceraPantalla";
import { BotonMostrarAyuda } from "../kit/NotaAyuda";
import { mostrarAviso } from "../nucleo/avisos";
import { leerEstado, navegarA } from "../nucleo/estado";
import { exportarPdf, exportarXlsx } from "../nucleo/peticiones";
import { TITULO_ALTA, tieneAlta } from "./reglas-alta";
import { abrirSustentos } from "./Sustentos";

interface PropsExportaciones {
  /**
   * Decides three things at once: whether the Excel button appears, its id, and which book is
   * requested.
   */
  xlsx?: TipoLibro;
  /**
   * With "Metrados" the button reads "Excel: Metrados" and its tooltip "Exportar a Excel:
   * metrados"; without it, both stay generic.
   */
  xlsxRotulo?: string;
  pdf?: TipoReporte;
  /** Las dos exportaciones las llevan. */
  opciones?: object;
}

interface PropsAcciones extends PropsExportaciones {
  /**
   * Only forms the id of the search box; which buttons appear depends on `tabla`.
   */
  vista: string;
  tabla: string;
  eleccion?: ReactNode;
  /**
   * Any truthy node also brings the separator that follows it, even if that node ends up drawing
   * nothing. The same holds for `eleccion`.
   */
  acciones?: ReactNode;
  /**
   * Independent of `agregar`: this one shows the delete button and is handed on to the
   * attachments, while `agregar` governs the buttons that create or edit through the form.
   */
  editable: boolean;
  /** Se pueden registrar filas nuevas. */
  agregar: boolean;
  filtros: ReactNode;
  alAgregar: () => void;
  alEditar: () => void;
  alElegirBiblioteca: () => void;
  alBuscar: (texto: string) => void;
  alEliminar: () => void;
  /**
   * A function and not a list, so the selection is read at the moment of the click and the toolbar
   * need not redraw whenever it changes.
   */
  seleccionadas: () => FilaGrilla[];
}

/**
 * The input keeps its own text: it gets no `value`, so it only reports each change upwards and
 * cannot be emptied through props.
 */
const Buscador = ({ vista, alBuscar }: Pick<PropsAcciones, "vista" | "alBuscar">) => (
  <input
    id={`buscar-${vista}`}
    className="buscar-tabla"
    type="search"
    placeholder="Buscar (Ctrl+F)"
    aria-label="Buscar en la grilla"
    onChange={evento => alBuscar(evento.target.value)}
  />
);

/** Lleva a la galería para elegir las fotos de un registro de la bitácora. */
function irAFotos([fila]: readonly FilaGrilla[]) {
  // Only the first selected row counts. An empty selection leaves `fila` undefined, and the user
  // gets a notice instead of a change of screen.
  if (!fila) return mostrarAviso("aviso", "Seleccione un registro guardado de Bitácora.");
  // With no header loaded, or a header without a cut-off, the gallery opens on period 1.
  const per = leerEstado().cab?.corte ?? 1;
  navegarA("galeria", { destino: { documento: "bitacora", per, registro: fila.id } });
}

/** Con lo que termina toda cabecera de tabla: Excel, PDF y la nota de ayuda si está oculta. */
export const Exportaciones = ({ xlsx, xlsxRotulo, pdf, opciones }: PropsExportaciones) => (
  <>
    {(xlsx || pdf) && <SeparadorCabecera />}
    {xlsx && (
      <Boton
        id={`btn-xlsx-${xlsx}`}
        icono="xlsx"
        title={xlsxRotulo ? `Exportar a Excel: ${xlsxRotulo.toLocaleLowerCase("es")}` : "Exportar a Excel"}
        onClick={() => exportarXlsx(xlsx, opciones)}
      >
        {xlsxRotulo ? `Excel: ${xlsxRotulo}` : "Excel"}
      </Boton>
    )}
    {pdf && (
      <Boton id={`btn-pdf-${pdf}`} icono="pdf" onClick={() => exportarPdf(pdf, opciones)}>
        PDF
      </Boton>
    )}
    <BotonMostrarAyuda />
  </>
);

/**
 * Fixes the order of the buttons and lets flags and table name decide which ones appear. The form
 * buttons need both `agregar` and a table with `tieneAlta`; the library one is for "recursos" and
 * the photos one for "bitacora". Attachments are opened for the first selected row, which may be
 * undefined. The export props travel in the final spread, so a new one added to
 * `PropsExportaciones` arrives without touching this function.
 */
export function AccionesTabla(props: PropsAcciones) {
  const { vista, tabla, acciones, editable, agregar, seleccionadas } = props;
  return (
    <>
      {props.eleccion}
      {props.eleccion && <SeparadorCabecera />}
      {agregar && tieneAlta(tabla) && (
        <Boton id={`btn-alta-${tabla}`} variante="primario" icono="nuevo" onClick={props.alAgregar}>
          {TITULO_ALTA[tabla]}
        </Boton>
      )}
      {agregar && tabla === "recursos" && (
        <Boton icono="biblioteca" onClick={props.alElegirBiblioteca}>
          Elegir de biblioteca
        </Boton>
      )}
      {agregar && tieneAlta(tabla) && <Boton onClick={props.alEditar}>Editar con formulario</Boton>}
      {acciones}
      {tabla === "bitacora" && (
        <Boton icono="foto" onClick={() => irAFotos(seleccionadas())}>
          Fotos del registro
        </Boton>
      )}
      {acciones && <SeparadorCabecera />}
      <Buscador vista={vista} alBuscar={props.alBuscar} />
      {props.filtros}
      {editable && (
        <Boton
          variante="fantasma"
          breve
          icono="borrar"
          title="Eliminar las filas seleccionadas (Ctrl+Z deshace)"
          onClick={props.alEliminar}
        >
          Eliminar filas
        </Boton>
      )}
      {admiteSustentos(tabla) && (
        <Boton
          id="btn-sustentos"
          variante="fantasma"
          icono="adjunto"
          title="Sustentos adjuntos de la fila seleccionada (planillas, fotos, documentos)"
          onClick={() => abrirSustentos(tabla, seleccionadas()[0], editable)}
        >
          Sustentos
        </Boton>
      )}
      <Exportaciones {...props} />
    </>
  );
}
