// La pantalla de lista de una tabla: cabecera con sus acciones, grilla editable y bloques propios.

import { COMO_CORREGIR_AVANCES } from "@marevia/shared/base/periodos";
import type { NombreTabla } from "@marevia/shared/catalogo";
import { esSintetica } from "@marevia/shared/metrados/agrupar";
import type { NombreVista } from "@marevia/shared/programa/ipc";
import { type ReactNode, type Ref, useImperativeHandle, useMemo, useRef, useState } from "react";
import type { TipoLibro, TipoReporte, Vistas } from "../../respuestas";
import { soloEstado } from "../columnas/ejecucion";
import { AVISO_ELEGIR_FILAS, borrarAbiertas } from "../grilla/borrado";
import { Grilla } from "../grilla/Grilla";
import {
  ALTO_FILAS,
  type ApiGrilla,
  type ColumnaGrilla,
  type FilaGrilla,
  type FilaParcial,
  type GuardarFilas,
  type PropsGrilla,
} from "../grilla/tipos";
import { CabeceraPantalla } from "../kit/CabeceraPantalla";
import { NotaAyuda } from "../kit/NotaAyuda";
import { mostrarAviso } from "../nucleo/avisos";
import { useEstado } from "../nucleo/estado";
import { textoConteo } from "../nucleo/formato";
import { usePermisoEdicion, useRegimen } from "../nucleo/permisos";
import { guardarEnTabla } from "../nucleo/peticiones";
import { useCabeceraVista, useVista } from "../nucleo/vistas";
import { AccionesTabla } from "./AccionesTabla";
import { AltaFlujo } from "./AltaFlujo";
import { AreaTabla } from "./AreaTabla";
import { CatalogoRecursos } from "./CatalogoRecursos";
import { filaPedida } from "./fila-pedida";
import { GrillaVacia } from "./GrillaVacia";
import { TITULO_ALTA, tieneAlta } from "./reglas-alta";
import { useBloqueoModulo } from "./useBloqueoModulo";
import { useFiltrosColumna } from "./useFiltrosColumna";
import { VACIOS_GRILLA } from "./vacios";
import type { CabeceraTabla, DatosTabla } from "./vista-tabla";

/**
 * Passed on to Grilla; the screen adds nothing of its own, except that vacio gives way when
 * VACIOS_GRILLA has a text for the view.
 */
type DeLaGrilla = Pick<
  PropsGrilla,
  "claseFila" | "valoresNuevaFila" | "contextoNueva" | "contexto" | "onSeleccionar" | "vacio" | "porElFinal"
>;

/** Las funciones que rehacen filas o columnas conviene que sean estables: corren sobre toda la vista. */
interface PropsPantallaTabla<N extends NombreVista> extends DeLaGrilla {
  titulo: string;
  /**
   * What is read, while tabla is where saves and deletions go and whose permission counts; the two
   * may differ.
   */
  vista: N;
  params?: object;
  tabla: NombreTabla;
  columnas: readonly ColumnaGrilla[];
  /**
   * Replaces columnas once there is data; until then columnas is used.
   */
  columnasDe?: (datos: Vistas[N]) => readonly ColumnaGrilla[];
  /**
   * Asked only when there is data; it can take editing away but never grant it to someone without
   * permission.
   */
  soloLecturaSi?: (datos: Vistas[N]) => boolean;
  /**
   * Rows for which it returns true get _bloq, which the form and the deletion check look at.
   */
  bloquearFila?: (fila: FilaGrilla, cabecera: CabeceraTabla) => boolean;
  /**
   * Runs after bloquearFila, so the rows it receives already carry _bloq.
   */
  transformar?: (filas: readonly FilaGrilla[], datos: Vistas[N]) => readonly FilaGrilla[];
  regla?: boolean;
  /** La elección de vista, antes de los botones. */
  eleccion?: ReactNode;
  acciones?: ReactNode;
  xlsx?: TipoLibro;
  xlsxRotulo?: string;
  pdf?: TipoReporte;
  nota?: ReactNode;
  arriba?: (datos: Vistas[N]) => ReactNode;
  abajo?: (datos: Vistas[N]) => ReactNode;
  idGrid?: string;
  filaNueva?: boolean;
  /**
   * Replaces saving from the grid only; the form keeps saving through guardarAlta.
   */
  onGuardar?: GuardarFilas;
  apiRef?: Ref<ApiGrilla>;
  accionVacia?: ReactNode;
}

/**
 * A fixed reference: a new empty array on each render would make the memos that depend on the rows
 * run again.
 */
const SIN_FILAS: readonly FilaGrilla[] = [];

function useFilas<N extends NombreVista>(
  { bloquearFila, transformar }: PropsPantallaTabla<N>,
  datos: Vistas[N] | null,
) {
  return useMemo(() => {
    const { filas, _cab } = (datos ?? {}) as DatosTabla;
    // Rows are withheld until the header is there too, because bloquearFila needs it to decide.
    if (!datos || !filas || !_cab) return SIN_FILAS;
    // Marks a copy and leaves the received row as it was, since it belongs to the view's data.
    // Rows that are not blocked keep their identity.
    const marcadas = bloquearFila
      ? filas.map(fila => (bloquearFila(fila, _cab) ? { ...fila, _bloq: true } : fila))
      : filas;
    return transformar ? transformar(marcadas, datos) : marcadas;
  }, [datos, bloquearFila, transformar]);
}

export function PantallaTabla<N extends NombreVista>(props: PropsPantallaTabla<N>) {
  const { titulo, vista, params, tabla, columnas, columnasDe, idGrid = vista } = props;
  const { datos, error, recargar } = useVista(vista, params);
  // Rows as the view delivered them, before marking or transforming; they decide whether the table
  // counts as empty.
  const guardadas = (datos as DatosTabla | null)?.filas ?? SIN_FILAS;
  const cabecera = useCabeceraVista<CabeceraTabla>(datos);
  const ocupadoPor = useBloqueoModulo(tabla);
  const permitido = usePermisoEdicion(tabla);
  const regimen = useRegimen();
  // A supervisor on "avances" may edit but not add: the columns go through soloEstado, and the new
  // row and the add action are turned off.
  const revisaAvances = useEstado(({ obra }) => obra.rol === "supervisor") && tabla === "avances";
  const pedido = useEstado(e => e.params);
  const filtros = useFiltrosColumna();
  // Null means closed, an empty object opens the form for a new record, and one with registro
  // opens it to edit that row.
  const [formulario, fijarFormulario] = useState<{ registro?: FilaGrilla } | null>(null);
  const [conCatalogo, fijarConCatalogo] = useState(false);
  // tras keeps the params in force when the record was saved; comparing it with the current ones
  // tells whether the selection still applies.
  const [reciente, fijarReciente] = useState<{ id: string; tras: unknown } | null>(null);

  const api = useRef<ApiGrilla>(null);
  // There is no dependency list, so the caller's ref is refreshed on every render. That matters
  // because Grilla mounts only once cabecera exists, and api.current is null before then.
  useImperativeHandle(props.apiRef, () => api.current!);

  const editable = permitido && !(datos && props.soloLecturaSi?.(datos));
  const agregar = editable && !revisaAvances;
  const filas = useFilas(props, datos);
  const visibles = useMemo(() => {
    const base = columnasDe && datos ? columnasDe(datos) : columnas;
    return revisaAvances ? soloEstado(base) : base;
  }, [columnas, columnasDe, datos, revisaAvances]);

  // A function and not a value, so the selection is read at the moment of the click. Synthetic
  // rows are left out, because editing and deleting work on real records.
  const seleccionadas = () => (api.current?.filasSeleccionadas() ?? []).filter(fila => !esSintetica(fila));

  // Serves both the toolbar button and the grid's own deletion. The empty check has to come first,
  // since every is true for an empty list and would report a closed period. A mixed selection, say
  // 3 rows with 1 blocked, is handed whole to borrarAbiertas.
  const eliminar = async (elegidas: readonly FilaGrilla[]) => {
    if (elegidas.length === 0) {
      mostrarAviso("aviso", AVISO_ELEGIR_FILAS);
    } else if (elegidas.every(({ _bloq }) => _bloq)) {
      mostrarAviso("aviso", "Las filas de un período cerrado no se pueden borrar.", COMO_CORREGIR_AVANCES);
    } else {
      await borrarAbiertas(tabla, elegidas, titulo, regimen);
    }
  };

  // Takes the first selected row: with three selected, the form opens for one and the others are
  // ignored. A blocked row gets a notice instead of the form.
  const editarConFormulario = () => {
    const [registro] = seleccionadas();
    if (!registro) mostrarAviso("aviso", "Seleccione una fila para editarla.");
    else if (registro._bloq) mostrarAviso("aviso", "Este registro pertenece a un período cerrado.");
    else fijarFormulario({ registro });
  };

  // Looks at the rows as delivered, so any that transformar adds do not hide the empty-table
  // message.
  const vacia = guardadas.length === 0;
  // Synthetic rows are not records: 12 rows of which 2 are synthetic give a count of 10.
  const registros = filas.filter(fila => !esSintetica(fila)).length;
  const pedida = useMemo(() => filaPedida(pedido, filas), [pedido, filas]);
  // La que se acaba de registrar, hasta que se pida otra.
  const idFila = reciente?.tras === pedido ? reciente.id : pedida;

  // The id is settled before saving so that the row can be found afterwards: an edited record
  // keeps its own, a new one gets a random UUID. Spreading fila first lets that id prevail even
  // when fila carries an undefined one.
  const guardarAlta = async (fila: FilaParcial, etiqueta: string, yaEsta?: boolean) => {
    const id = fila.id ?? crypto.randomUUID();
    const guardada = await guardarEnTabla(tabla, [{ ...fila, id }], etiqueta, yaEsta);
    // Set only if the save succeeded. The grid then selects and reveals this row until params
    // becomes another object, when pedida takes over again.
    if (guardada) fijarReciente({ id, tras: pedido });
    return guardada;
  };

  // The grid waits for cabecera, while arriba and abajo need only datos. The catalogue and the
  // form sit outside AreaTabla, so an error shown there does not unmount them. The form also
  // requires tieneAlta, so for a table without one, setting formulario shows nothing.
  return (
    <>
      <CabeceraPantalla
        titulo={titulo}
        regla={props.regla}
        sub={datos ? textoConteo(registros, "registro", "registros") : <br />}
      >
        <AccionesTabla
          {...props}
          editable={editable}
          agregar={agregar}
          filtros={filtros.boton}
          alAgregar={() => fijarFormulario({})}
          alEditar={editarConFormulario}
          alElegirBiblioteca={() => fijarConCatalogo(true)}
          alBuscar={texto => api.current?.buscar(texto)}
          alEliminar={() => eliminar(seleccionadas())}
          seleccionadas={seleccionadas}
        />
      </CabeceraPantalla>
      {props.nota && <NotaAyuda>{props.nota}</NotaAyuda>}
      {ocupadoPor && (
        <p className="bloqueo-modulo" role="status">
          Editando: {ocupadoPor}. Este módulo queda en solo lectura hasta que termine.
        </p>
      )}
      {datos && props.arriba?.(datos)}
      <AreaTabla error={datos ? null : error} recargar={recargar}>
        {cabecera && (
          <Grilla
            id={idGrid}
            tabla={tabla}
            columnas={visibles}
            filas={filas}
            editable={editable}
            filaNueva={props.filaNueva !== false && agregar}
            valoresNuevaFila={props.valoresNuevaFila}
            contextoNueva={props.contextoNueva}
            opciones={cabecera.listas}
            verFiltros={filtros.ver}
            onFiltros={filtros.setN}
            apiRef={api}
            claseFila={props.claseFila}
            contexto={props.contexto}
            vacio={VACIOS_GRILLA[vista] ? "" : props.vacio}
            onSeleccionar={props.onSeleccionar}
            onEliminarFilas={eliminar}
            onGuardar={props.onGuardar ?? ((nuevas, etiqueta) => guardarEnTabla(tabla, nuevas, etiqueta))}
            seleccion={idFila}
            revelarFila={idFila}
            porElFinal={props.porElFinal}
            altura={props.abajo && ALTO_FILAS}
          />
        )}
        {cabecera && vacia && <GrillaVacia vista={vista} accion={props.accionVacia} consulta={!permitido} />}
      </AreaTabla>
      {datos && props.abajo?.(datos)}
      {/* Lo que se está llenando no se cierra si otra persona empieza a editar la pantalla. */}
      {conCatalogo && <CatalogoRecursos cerrar={() => fijarConCatalogo(false)} />}
      {formulario && cabecera && tieneAlta(tabla) && (
        <AltaFlujo
          tabla={tabla}
          opciones={cabecera.listas ?? {}}
          registro={formulario.registro}
          cerrar={() => fijarFormulario(null)}
          guardar={(fila, estaba) => guardarAlta(fila, TITULO_ALTA[tabla], estaba)}
        />
      )}
    </>
  );
}
