// La lista de títulos y partidas del presupuesto.

import { memo, type Ref, useMemo } from "react";
import { COLUMNAS_GRILLA } from "../../../columnas";
import { esTipoNumerico, estaVacio } from "../../../grilla/celda";
import { Grilla } from "../../../grilla/Grilla";
import type { ApiGrilla, ColumnaGrilla, FilaGrilla, FilaParcial } from "../../../grilla/tipos";
import { numeroOGuion } from "../../../nucleo/formato";
import { guardarEnTabla } from "../../../nucleo/peticiones";
import { defectosFilaNueva } from "../../../tabla/reglas-alta";
import { claseTituloItem } from "../../../textos/filas";
import { unirPartes } from "../textos";
import type { FilaPartida } from "./datos";
import { eliminarPartidas } from "./eliminar";

// Lo que casi ninguna partida lleva deja su lugar al precio y al parcial; el formulario siempre lo pide.
const POCO_USADAS = new Set(["cod_norma", "rend_eq"]);

/**
 * Built once, when the module loads, by copying each shared column, so the shared definitions are
 * not altered. `editableEn` is true for rows that are not titles and for non-numeric columns; on a
 * title, an empty `met` is locked while one holding 12 can be opened and cleared.
 */
const COLUMNAS = COLUMNAS_GRILLA.partidas.map(
  (columna): ColumnaGrilla => ({
    ...columna,
    siDatos: POCO_USADAS.has(columna.campo),
    // Un título no lleva cantidades; la que ya tenga se puede quitar.
    editableEn: fila =>
      fila.tipo !== "Título" || !esTipoNumerico(columna.tipo) || !estaVacio(fila[columna.campo]),
  }),
);
/**
 * Copies with a shorter heading; the full word moves to the help text.
 */
const SUBPRESUPUESTO = COLUMNAS_GRILLA.partidas_subp.map(columna => ({
  ...columna,
  titulo: "Subp.",
  ayuda: "Subpresupuesto",
}));
/**
 * The subbudget goes right after the first column, whichever that is. The `!` asserts that the
 * shared list has at least one column, so it must not be left empty.
 */
const CON_SUBPRESUPUESTO = [COLUMNAS[0]!, ...SUBPRESUPUESTO, ...COLUMNAS.slice(1)];

/**
 * Kept outside the component because it uses no props, which gives the grid the same function on
 * every render.
 */
const guardar = (filas: readonly FilaParcial[], etiqueta: string) =>
  guardarEnTabla("partidas", filas, etiqueta);

/**
 * A title's class is worked out from its `item`, with a missing one read as empty text; other rows
 * get no extra class.
 */
const claseFila = ({ tipo, item }: FilaGrilla) =>
  tipo === "Título" ? claseTituloItem(String(item ?? "")) : undefined;

function contexto({ tipo, subp, item, cod, desc, und, pu, met, parc, est }: FilaGrilla): string {
  // A title leaves here, so neither its code nor any figure appears, even if the row still carries
  // one.
  if (tipo === "Título") return unirPartes(subp, item, desc);
  // The unit brings its own space and brackets, so a row without one leaves no empty pair: `m3`
  // gives " (m3)".
  const unidad = und ? ` (${und})` : "";
  const cifras = unirPartes(
    `PU ${numeroOGuion(pu)}`,
    `Metrado ${numeroOGuion(met)}`,
    `Parcial ${numeroOGuion(parc)}`,
  );
  const estado = est && est !== "OK" ? ` — ${est}` : "";
  return `${unirPartes(subp, item, cod, desc)}${unidad} — ${cifras}${estado}`;
}

interface PropsGrillaPartidas {
  visibles: readonly FilaPartida[];
  listas: Readonly<Record<string, readonly string[]>>;
  conSubpresupuestos: boolean;
  /** El único subpresupuesto a la vista. */
  filtro: string;
  editable: boolean;
  verFiltros: boolean;
  alFiltrar: (activos: number) => void;
  /** Fila de la partida elegida. */
  elegida: string | null;
  /**
   * Not the same as `elegida`: that one marks the selected row, while this is the row to bring
   * into view, and the two may differ.
   */
  pedida: string | null;
  apiRef: Ref<ApiGrilla>;
  alSeleccionar: (fila: FilaGrilla) => void;
}

/**
 * `memo` compares props shallowly, so the parent has to keep the same arrays and callbacks between
 * renders for a render to be skipped.
 */
export const GrillaPartidas = memo((props: PropsGrillaPartidas) => {
  const { visibles, filtro, apiRef } = props;
  // `subp` is spread last, so the filter wins over any default: with filter 02, a new row starts
  // in 02. Without a filter nothing is added and the defaults stand.
  const nueva = useMemo(
    () => ({ ...defectosFilaNueva("partidas"), ...(filtro && { subp: filtro }) }),
    [filtro],
  );
  return (
    <Grilla
      id="partidas"
      tabla="partidas"
      columnas={props.conSubpresupuestos ? CON_SUBPRESUPUESTO : COLUMNAS}
      filas={visibles}
      opciones={props.listas}
      editable={props.editable}
      filaNueva
      valoresNuevaFila={nueva}
      contextoNueva={filtro}
      verFiltros={props.verFiltros}
      onFiltros={props.alFiltrar}
      vacio=""
      claseFila={claseFila}
      contexto={contexto}
      seleccion={props.elegida}
      revelarFila={props.pedida}
      apiRef={apiRef}
      onSeleccionar={props.alSeleccionar}
      onEliminarFilas={eliminarPartidas}
      onGuardar={guardar}
    />
  );
});
