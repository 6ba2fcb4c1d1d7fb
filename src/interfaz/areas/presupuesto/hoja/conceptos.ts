// Los datos de la hoja resumen como se guardan y como se muestran.

import type { FilaGrilla } from "../../../grilla/tipos";
import type { Firma, HojaResumen } from "./datos";

/** Cada concepto con el importe que le dio el cálculo, que lo nombra por el comienzo. */
export const conMontos = (conceptos: readonly FilaGrilla[], fuera: HojaResumen["fuera"]): FilaGrilla[] =>
  conceptos.map(fila => {
    const desc = String(fila.desc ?? "").trim();
    const linea = desc ? fuera.find(({ concepto }) => concepto.startsWith(desc)) : undefined;
    return { ...fila, monto: linea?.monto ?? null };
  });

/** De cargo a nombre, en un texto; nulo si nadie firma. */
export function firmasPorGuardar(firmas: readonly Firma[]): string | null {
  const conNombre = firmas.map(({ cargo, nombre }) => [cargo, nombre.trim()]).filter(([, nombre]) => nombre);
  return conNombre.length > 0 ? JSON.stringify(Object.fromEntries(conNombre)) : null;
}
