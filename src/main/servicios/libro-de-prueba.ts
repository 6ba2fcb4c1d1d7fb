// Hojas como las da leerLibro, sin archivo de por medio.
import type { HojaLibro, ValorCelda } from "./leer-libro";

/** Una fórmula, con el resultado que el libro guardó de ella. */
interface Formula {
  f: string;
  v?: ValorCelda;
}
export type CeldaDePrueba = ValorCelda | Formula;

const esFormula = (celda: CeldaDePrueba): celda is Formula =>
  typeof celda === "object" && celda !== null && "f" in celda;

export function hojaDePrueba(nombre: string, filas: readonly (readonly CeldaDePrueba[])[]): HojaLibro {
  const formulas = new Map<string, string>();
  const valores = filas.map((fila, f) =>
    fila.map((celda, c) => {
      if (!esFormula(celda)) return celda;
      formulas.set(`${f + 1},${c + 1}`, celda.f);
      return celda.v ?? null;
    }),
  );
  return { nombre, estado: "visible", filas: valores, formulas, errores: new Set(), cortada: false };
}
