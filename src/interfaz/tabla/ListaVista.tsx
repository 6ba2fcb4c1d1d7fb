// Una vista calculada como lista de solo lectura.

import type { NombreVista } from "@marevia/shared/programa/ipc";
import { type ReactNode, useMemo } from "react";
import type { TipoLibro, TipoReporte, Vistas } from "../../respuestas";
import { COLUMNAS_GRILLA } from "../columnas";
import { conTituloK } from "../columnas/ejecucion";
import { Grilla } from "../grilla/Grilla";
import type { ColumnaGrilla, FilaGrilla } from "../grilla/tipos";
import { CabeceraPantalla } from "../kit/CabeceraPantalla";
import { NotaAyuda } from "../kit/NotaAyuda";
import { useCabeceraVista, useVista } from "../nucleo/vistas";
import { Exportaciones } from "./AccionesTabla";
import { AreaTabla } from "./AreaTabla";
import { GrillaVacia } from "./GrillaVacia";
import { useFiltrosColumna } from "./useFiltrosColumna";
import { VACIOS_GRILLA } from "./vacios";
import type { CabeceraTabla, DatosTabla } from "./vista-tabla";

/**
 * N ties the view's name to the type of its data, so extra and transformar receive the shape that
 * belongs to that view.
 */
interface PropsListaVista<N extends NombreVista> {
  titulo: string;
  regla?: boolean;
  vista: N;
  params?: object;
  /** Sin ellas, la distribución que lleva el nombre de la vista. */
  columnas?: readonly ColumnaGrilla[];
  /**
   * As a function it is also called before the data arrives, with null, and must cope with that.
   */
  extra?: ReactNode | ((datos: Vistas[N] | null) => ReactNode);
  xlsx?: TipoLibro;
  pdf?: TipoReporte;
  /** Opciones de las dos exportaciones. */
  opciones?: object;
  /** Conviene estable: rehace todas las filas. */
  transformar?: (filas: readonly FilaGrilla[], datos: Vistas[N]) => readonly FilaGrilla[];
  contexto?: (fila: FilaGrilla, cabecera: CabeceraTabla) => string;
  claseFila?: (fila: FilaGrilla) => string | undefined;
  nota?: ReactNode;
}

/**
 * One shared array, so a view without a distribution gives useMemo and the grid the same reference
 * each time.
 */
const SIN_COLUMNAS: readonly ColumnaGrilla[] = [];
const distribucion = (vista: string): readonly ColumnaGrilla[] =>
  (COLUMNAS_GRILLA as Record<string, ColumnaGrilla[]>)[vista] ?? SIN_COLUMNAS;

export function ListaVista<N extends NombreVista>(props: PropsListaVista<N>) {
  const { titulo, regla, vista, params, columnas, extra, xlsx, pdf, opciones, transformar } = props;
  const { datos: recibidos, error, recargar } = useVista(vista, params);
  // The same object under a looser type: datos is for the common fields (filas, total), recibidos
  // for callbacks that expect the view's own type.
  const datos = recibidos as DatosTabla | null;
  const cabecera = useCabeceraVista<CabeceraTabla>(datos);
  const filtros = useFiltrosColumna();

  // Before the data arrives this is an empty list and transformar is not called, so it can count
  // on having the whole view.
  const filas = useMemo(() => {
    const recibidas = datos?.filas ?? [];
    return transformar && recibidos ? transformar(recibidas, recibidos) : recibidas;
  }, [datos, recibidos, transformar]);
  // Explicit columns win over the distribution named after the view. For "cierres" the titles also
  // depend on the rows and the header, which is why both are dependencies.
  const visibles = useMemo(() => {
    const base = columnas ?? distribucion(vista);
    return vista === "cierres" ? conTituloK(base, filas, cabecera?.inei) : base;
  }, [columnas, vista, filas, cabecera]);

  // Counts the rows as received, not those transformar returns. While loading, datos is null and
  // this is false, so the empty-table message does not flash.
  const vacia = datos !== null && (datos.filas?.length ?? 0) === 0;
  // No rows but a total above zero means the filter hid them. With total 40 and no rows, the grid
  // says nothing matches; with total 0, GrillaVacia explains how to begin.
  const filtrada = vacia && (datos.total ?? 0) > 0;

  // The error replaces the grid only when there is no data; if a reload fails with rows already on
  // screen, they stay.
  return (
    <>
      <CabeceraPantalla titulo={titulo} regla={regla}>
        {typeof extra === "function" ? extra(recibidos) : extra}
        {filtros.boton}
        <Exportaciones xlsx={xlsx} pdf={pdf} opciones={opciones} />
      </CabeceraPantalla>
      {props.nota && <NotaAyuda>{props.nota}</NotaAyuda>}
      <AreaTabla error={datos ? null : error} recargar={recargar}>
        {cabecera && (
          <Grilla
            id={vista}
            columnas={visibles}
            filas={filas}
            verFiltros={filtros.ver}
            onFiltros={filtros.setN}
            claseFila={props.claseFila}
            contexto={props.contexto && (fila => props.contexto!(fila, cabecera))}
            vacio={
              filtrada ? "Ninguna anotación coincide con el filtro." : VACIOS_GRILLA[vista] ? "" : undefined
            }
          />
        )}
        {cabecera && vacia && !filtrada && <GrillaVacia vista={vista} />}
      </AreaTabla>
    </>
  );
}
