// Las líneas del análisis de una partida, bajo su tipo de recurso.

import { porTipoRecurso } from "@marevia/shared/metrados/agrupar";
import { memo, type Ref, useEffect, useMemo } from "react";
import { COLUMNAS_APU_FICHA } from "../../../columnas/calendario";
import { Grilla } from "../../../grilla/Grilla";
import type { ApiGrilla, FilaGrilla, FilaParcial } from "../../../grilla/tipos";
import { formatoNumero, numeroOGuion, pctOGuion } from "../../../nucleo/formato";
import { guardarEnTabla } from "../../../nucleo/peticiones";
import { trasLeer } from "../../../nucleo/reemplazo";
import { claseFilaTitulo } from "../../../textos/filas";
import { unirPartes } from "../textos";
import { eliminarLineas } from "./eliminar";
import { conMetodo, leerUnidades, segunSuMetodo } from "./metodo";

/**
 * Draws the lines of one item's analysis as an editable grid, grouped by resource type. Rows come
 * in through `porTipoRecurso`, which adds up `parcial`; edits go back through `conMetodo`,
 * together with the current lines, and then to the `apu` table. The columns are adapted by
 * `segunSuMetodo` once, when the module loads, so all renders share the same array.
 */
const COLUMNAS = COLUMNAS_APU_FICHA.map(segunSuMetodo);

/** El método de una línea y la cantidad que le corresponde. */
function medida({ met, cuad, pct, cant }: FilaGrilla): string {
  // The method decides which figure is shown: `% MO` takes `pct`, `Cuadrilla` takes `cuad`, and
  // any other value takes `cant`. A missing method shows a dash in place of its name.
  if (met === "% MO") return `${met} ${pctOGuion(pct)}`;
  return `${met ?? "—"} ${numeroOGuion(met === "Cuadrilla" ? cuad : cant, 4)}`;
}

function contexto(fila: FilaGrilla): string {
  const { _tipo, rec, desc, und, aporte, precio, parcial, est } = fila;
  // For a group row only the description and the subtotal are read, so it must leave before the
  // figures of a line are put together.
  if (_tipo === "grupo") return `${desc} — Subtotal ${formatoNumero(parcial)}`;
  const cifras = unirPartes(
    medida(fila),
    `Aporte ${numeroOGuion(aporte, 4)}`,
    `Precio ${numeroOGuion(precio)}`,
    `Parcial ${numeroOGuion(parcial)}`,
  );
  // An empty status and `OK` are both left out, so the text ends with a status only when it is a
  // different one.
  const estado = est && est !== "OK" ? ` — ${est}` : "";
  return `${unirPartes(rec, desc, und)} — ${cifras}${estado}`;
}

interface PropsGrillaApu {
  /** El código de la partida de las líneas, que puede cambiar. */
  par: string;
  partida: string | undefined;
  lineas: readonly FilaGrilla[];
  listas: Readonly<Record<string, readonly string[]>>;
  editable: boolean;
  /**
   * Given to the grid twice, as the selected row and as the row to bring into view.
   */
  pedida: string | null;
  apiRef: Ref<ApiGrilla>;
  alSeleccionar: (fila: FilaGrilla) => void;
}

export const GrillaApu = memo((props: PropsGrillaApu) => {
  const { par, lineas } = props;
  const filas = useMemo(() => porTipoRecurso(lineas, { sumas: ["parcial"] }), [lineas]);
  // Ties each new line to the item shown. The memo keeps the same object until `par` changes, so
  // the grid does not see new defaults on every render.
  const nueva = useMemo(() => ({ par }), [par]);
  // Runs once, on mount. The empty catch keeps a failed read from becoming an unhandled rejection,
  // and `void` keeps the effect from returning a promise, which React would take for a cleanup.
  useEffect(() => void leerUnidades().catch(() => {}), []);
  // The save runs inside the callback so that it writes the rows `conMetodo` has completed, not
  // the ones the grid handed over. `lineas` holds the lines without the group rows.
  const guardar = (nuevas: readonly FilaParcial[], etiqueta: string) =>
    trasLeer(conMetodo(nuevas, lineas), completas => guardarEnTabla("apu", completas, etiqueta));
  return (
    <Grilla
      id="apu"
      tabla="apu"
      columnas={COLUMNAS}
      filas={filas}
      opciones={props.listas}
      editable={props.editable}
      filaNueva
      valoresNuevaFila={nueva}
      contextoNueva={props.partida}
      vacio="Esta partida todavía no tiene análisis. Escriba el código de un recurso en la línea con el signo +, o péguelo desde Excel."
      claseFila={claseFilaTitulo}
      contexto={contexto}
      seleccion={props.pedida}
      revelarFila={props.pedida}
      apiRef={props.apiRef}
      onSeleccionar={props.alSeleccionar}
      onEliminarFilas={elegidas => void eliminarLineas(elegidas, par)}
      onGuardar={guardar}
    />
  );
});
