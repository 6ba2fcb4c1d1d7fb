// Los datos de la hoja resumen como se guardan y como se muestran.

import type { FilaGrilla } from "../../../grilla/tipos";
import { textoCadena } from "../../../nucleo/formato";
import type { Firma, HojaResumen } from "./datos";

/** Cada concepto con el importe que le dio el cálculo: una línea, en el mismo orden, por cada uno que tiene nombre. */
export function conMontos(conceptos: readonly FilaGrilla[], fuera: HojaResumen["fuera"]): FilaGrilla[] {
  let n = 0;
  return conceptos.map(fila => {
    const linea = textoCadena(fila.desc).trim() ? fuera[n++] : undefined;
    return { ...fila, monto: linea?.monto ?? null };
  });
}

/** De cargo a nombre, en un texto; nulo si nadie firma. */
export function firmasPorGuardar(firmas: readonly Firma[]): string | null {
  const conNombre = firmas.map(({ cargo, nombre }) => [cargo, nombre.trim()]).filter(([, nombre]) => nombre);
  return conNombre.length > 0 ? JSON.stringify(Object.fromEntries(conNombre)) : null;
}
