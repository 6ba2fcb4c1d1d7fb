// La pantalla de Insumos: cuánto se necesita de cada recurso y cuánto cuesta, en la obra o en un subpresupuesto.
import { porTipoRecurso, sumar } from "@marevia/shared/metrados/agrupar";
import { esNumeroFinito } from "@marevia/shared/texto/valor-motivo";
import { useState } from "react";
import type { Vistas } from "../../../respuestas";
import { COLUMNAS_GRILLA } from "../../columnas";
import type { FilaGrilla } from "../../grilla/tipos";
import { FiltroSubpresupuesto } from "../../kit/SelectorCabecera";
import { formatoNumero, numeroOGuion } from "../../nucleo/formato";
import { ListaVista } from "../../tabla/ListaVista";
import { claseFilaTitulo, conSangria } from "../../textos/filas";
import { unirPartes } from "./textos";

/**
 * Lists the quantity and cost of each resource, for the whole work or for one subpresupuesto. The
 * selector changes the view's parameters, and the rows that come back are regrouped by type before
 * being drawn, with subtotal rows added. Those group rows sit in the same list as the resources,
 * so the row class and the context text have to tell them apart.
 */
const NOTA =
  "Cantidades y costos totales de cada recurso según APU y metrados del presupuesto estimado, agrupados por tipo (mano de obra, materiales, equipos y subcontratos) con su subtotal. Las herramientas como % de mano de obra solo muestran costo. La incidencia alimenta la fórmula polinómica.";

/**
 * The type column is hidden rather than removed, since the groups already show it; the description
 * gains an indent. The copies leave the shared column definitions untouched.
 */
const COLUMNAS = COLUMNAS_GRILLA.insumos.map(columna => {
  if (columna.campo === "tipo") return { ...columna, oculta: true };
  return columna.campo === "desc" ? conSangria(columna) : columna;
});

/**
 * Rounding rows are appended after the grouping, so they come last and do not enter any type's
 * subtotal.
 */
const agrupar = (
  filas: readonly FilaGrilla[],
  { redondeo }: Pick<Vistas["insumos"], "redondeo">,
): readonly FilaGrilla[] => [
  ...porTipoRecurso(filas, { sumas: ["costo"], extra: suyos => ({ inc: sumar(suyos, "inc", false) }) }),
  ...redondeo,
];

function contexto({ _tipo, cod, desc, und, cant, costo, inc }: FilaGrilla): string {
  const total = `Costo total ${numeroOGuion(costo)}`;
  // Group rows have no single quantity, so they take the other path, with cost and incidence.
  if (_tipo !== "grupo") {
    return `${unirPartes(cod, desc, und)} — ${unirPartes(`Cantidad ${numeroOGuion(cant)}`, total)}`;
  }
  // The incidence is stored as a fraction: 0.125 is shown as 12.5 %. When it is not a finite
  // number, no percentage is written.
  return `${desc} — ${unirPartes(total, esNumeroFinito(inc) && `Incidencia ${formatoNumero(inc * 100)} %`)}`;
}

export function PantallaInsumos() {
  const [subp, elegir] = useState("");
  // Receives null until the view has data; the selector is still drawn, with an empty list of
  // subpresupuestos.
  const filtro = (datos: Vistas["insumos"] | null) => (
    <FiltroSubpresupuesto
      sinRotulo
      todos="Consolidado (todos los subpresupuestos)"
      subpresupuestos={datos?.subpresupuestos ?? []}
      valor={subp}
      alCambiar={elegir}
    />
  );
  // With no subpresupuesto chosen the parameter is omitted altogether, which asks for the
  // consolidated list.
  return (
    <ListaVista
      titulo="Insumos"
      vista="insumos"
      params={subp ? { subp } : {}}
      columnas={COLUMNAS}
      extra={filtro}
      xlsx="insumos"
      pdf="insumos"
      nota={NOTA}
      transformar={agrupar}
      claseFila={claseFilaTitulo}
      contexto={contexto}
    />
  );
}
