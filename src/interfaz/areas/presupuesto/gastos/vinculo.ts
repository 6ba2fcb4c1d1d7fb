// Cuándo una línea de gastos generales deja de estar vinculada al plazo: si su unidad no es mes ni día.
import type { FilaParcial } from "../../../grilla/tipos";

const DE_TIEMPO: readonly unknown[] = ["mes", "día"];

/** La fila nueva nace vinculada al plazo; deja de estarlo cuando su unidad no es de tiempo. */
export const vinculoDeUnidad = (fila: FilaParcial): FilaParcial =>
  fila.und && !DE_TIEMPO.includes(fila.und) && (fila.vinc ?? "Sí") === "Sí" ? { ...fila, vinc: "No" } : fila;
