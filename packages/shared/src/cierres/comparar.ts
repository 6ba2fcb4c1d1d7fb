// Cómo comparan las reglas los valores y las filas.
import { texto, vacio } from "../base/leer";
import type { CambioFila, FilaObra } from "../base/tipos";

type Lista = readonly FilaObra[];

export const difieren = (a: unknown, b: unknown): boolean => texto(a) !== texto(b);
export const difierenNum = (a: unknown, b: unknown): boolean =>
  typeof a === "number" && typeof b === "number" ? Math.abs(a - b) > 1e-12 : difieren(a, b);

/** El entero que un valor representa; null cuando no se conoce. */
export function enteroDe(v: unknown): number | null {
  if (typeof v === "number") return Number.isInteger(v) ? v : null;
  return typeof v === "string" && /^\s*\d+\s*$/.test(v) ? Number(v) : null;
}

const DEL_SISTEMA = new Set(["id", "hlc", "deleted", "seq", "por"]);
const NINGUNO: ReadonlySet<string> = new Set();

/** Los campos que de verdad cambian: primero los de la fila anterior, luego los nuevos. */
export function camposCambiados(
  { antes, despues }: Pick<CambioFila, "antes" | "despues">,
  libres: ReadonlySet<string> = NINGUNO,
): string[] {
  return Object.keys({ ...antes, ...despues }).filter(campo => {
    if (DEL_SISTEMA.has(campo) || libres.has(campo)) return false;
    const a = antes?.[campo];
    const d = despues?.[campo];
    return vacio(a) && vacio(d) ? false : difierenNum(a, d);
  });
}

/**
 * La tabla como era antes de los cambios o como queda después. Al editar, la lista ya los trae;
 * al deshacer, todavía no: superponerlos por id da la misma respuesta en los dos casos.
 */
export function conCambios(
  filas: Lista,
  cambios: readonly CambioFila[],
  lado: "antes" | "despues",
): FilaObra[] {
  const porId = new Map<string, FilaObra | null>();
  for (const c of cambios) if (lado === "despues" || !porId.has(c.id)) porId.set(c.id, c[lado]);
  const resto = filas.filter(f => !porId.has(f.id));
  for (const fila of porId.values()) if (fila) resto.push(fila);
  return resto;
}
