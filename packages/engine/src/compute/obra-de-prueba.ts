// Obras mínimas para las pruebas del motor.
import { type ClaveNorm, type FilaEntrada, type FilaNorm, leerRows, TABLA_DE_CLAVE } from "../entrada";
import type { EntradaParcial, ResultadoOperacion } from "../tipos";
import type { Memoria } from "../util/memoria";
import { completa } from "./completa";
import { Ctx } from "./ctx";

export type Campos = { readonly [campo: string]: string | number | null };

/** Filas inmutables, como las entrega la base de datos. */
export const tabla = (filas: readonly Campos[]): readonly FilaEntrada[] =>
  Object.freeze(filas.map((f, i) => Object.freeze({ id: `f${i + 1}`, ord: i + 1, ...f })));

/**
 * Spreading `campos` last lets a test override the defaults, `version_calculo` included.
 */
export const proyecto = (campos: Campos): FilaEntrada =>
  Object.freeze({ id: "proyecto", ord: 0, version_calculo: "2", ...campos });

/**
 * Fixing `hoy` keeps results independent of the day the tests run. `corte` is left out of the
 * options when undefined, not passed as an undefined key. `filas` reads from the completed input,
 * so it also works for tables the test never gave.
 */
export function preparar(entrada: EntradaParcial, corte?: number, memoria?: Memoria) {
  const input = completa(entrada);
  const ctx = new Ctx(input, { hoy: "2026-01-15", ...(corte === undefined ? {} : { corte }) }, memoria);
  const filas = <K extends ClaveNorm>(clave: K): readonly FilaNorm<K>[] => leerRows(input[clave], clave);
  return { ctx, filas };
}

/** La obra después de guardar lo que devolvió una operación, como lo guarda la base de datos. */
export function aplicar(entrada: EntradaParcial, operacion: ResultadoOperacion): EntradaParcial {
  if (!operacion.ok) throw new Error(`${operacion.mensaje}\n${operacion.detalle}`);
  const { upserts, deletes } = operacion;
  // A shallow copy, so the caller's work stays as it was before the operation.
  const obra: Record<string, unknown> = { ...entrada };
  for (const [clave, nombre] of Object.entries(TABLA_DE_CLAVE)) {
    const cambios = new Map(upserts[nombre]?.map(f => [f.id, f]));
    const borradas = new Set(deletes[nombre]);
    // Merging over the stored row keeps the columns the upsert leaves out.
    const guardar = (f: FilaEntrada) => Object.freeze({ ...f, ...cambios.get(f.id) });
    if (clave === "proyecto") {
      obra.proyecto = guardar(entrada.proyecto!);
      continue;
    }
    const previas = (entrada[clave as keyof EntradaParcial] ?? []) as readonly FilaEntrada[];
    // Upserts whose id has no previous row are insertions. An existing row that is both upserted
    // and deleted ends up deleted, since it is filtered from `vivas` and never counts as new.
    const nuevas = [...cambios.values()].filter(f => !previas.some(p => p.id === f.id));
    const vivas = previas.filter(f => !borradas.has(f.id)).map(guardar);
    obra[clave] = Object.freeze([...vivas, ...nuevas.map(guardar)].sort((a, b) => a.ord - b.ord));
  }
  return obra as EntradaParcial;
}
