// Cuándo una línea de gastos generales deja de estar vinculada al plazo.
import type { FilaParcial } from "../../../grilla/tipos";

const DE_TIEMPO: readonly unknown[] = ["mes", "día"];

/** Nace vinculada; deja de estarlo con una unidad que no es de tiempo, o con un tiempo propio. */
export function conSuVinculo(fila: FilaParcial): FilaParcial {
  const { und, tiempo, vinc } = fila;
  const esAparte = (und && !DE_TIEMPO.includes(und)) || typeof tiempo === "number";
  return esAparte && (vinc ?? "Sí") === "Sí" ? { ...fila, vinc: "No" } : fila;
}
