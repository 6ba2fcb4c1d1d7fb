// El paso del presupuesto entre un porcentaje único y el desagregado de sus gastos generales.

import type { FilaGrilla } from "../../../grilla/tipos";
import { numeroOGuion, pctOGuion } from "../../../nucleo/formato";
import type { DatosGastos, ModoGastos } from "./datos";

export interface PreguntaModo {
  texto: string;
  aceptar: string;
}

/**
 * Only the parts of the view that the question needs, so it can be built from a small object.
 */
type DatosModo = Pick<
  DatosGastos,
  "filas" | "modo" | "contrato" | "resumen" | "ggPresupuesto" | "pctProyecto"
>;

/**
 * Looks at the start of the status only. "Falta la tasa" and "Revisar: falta el precio" count;
 * "OK" and "Aviso: sin sustento" do not. String lets an empty status through as text that does not
 * match.
 */
const conObservaciones = ({ est }: FilaGrilla): boolean => /^(?:Falta|Revisar)/.test(String(est));

/**
 * Describes what switching to the itemised mode does to the amount. Each non-empty result starts
 * with a space because preguntaModo joins it directly to the previous sentence.
 */
function efecto({ filas, resumen, ggPresupuesto, pctProyecto }: DatosModo): string {
  if (filas.length === 0) {
    // Sin porcentaje no hay monto del que hacer esa línea.
    return pctProyecto === null
      ? ""
      : " Como aún no hay líneas, se crea una «sin desagregar» con el monto actual: el presupuesto no cambia.";
  }
  // For example, "de 120,000.00 (12.00%) a 95,000.00 (9.50% del costo directo)".
  const cambio = ` El gasto general de la hoja resumen pasará de ${numeroOGuion(ggPresupuesto)} (${pctOGuion(pctProyecto)}) a ${numeroOGuion(resumen.total)} (${pctOGuion(resumen.pct)} del costo directo).`;
  const n = filas.filter(conObservaciones).length;
  return n === 0
    ? cambio
    : `${cambio}\n\nATENCIÓN: hay ${n} rubro${n === 1 ? "" : "s"} sin precio o con observaciones (${resumen.estado}); complete primero cantidades y precios para que el gasto general no caiga.`;
}

/** Lo que se pregunta antes de cambiar; nada si ya es el modo vigente. */
export function preguntaModo(datos: DatosModo, destino: ModoGastos): PreguntaModo | null {
  // Null tells the caller there is nothing to ask and nothing to change.
  if (destino === datos.modo) return null;
  if (destino === "Porcentaje") {
    // The Proyecto percentage comes first and the one derived from the lines is used only if it is
    // missing. A registered 0 is kept.
    const pct = pctOGuion(datos.pctProyecto ?? datos.resumen.pct);
    return {
      texto: `El presupuesto volverá a un % único sobre el costo directo. Se conserva el % que rige (${pct}). Las líneas del desagregado se guardan.`,
      aceptar: "Usar el porcentaje",
    };
  }
  // An approved contract is not affected by the change; without one, the text warns that approval
  // will fix the derived percentage.
  const contrato = datos.contrato
    ? " El contrato ya aprobado conserva su %."
    : " Al aprobar el contrato, el % derivado queda fijo en el contrato.";
  return {
    texto: `El gasto general del presupuesto será el monto de este desagregado y el % se derivará (GG ÷ costo directo).${efecto(datos)}${contrato}`,
    aceptar: "Usar el desagregado",
  };
}
