// Lo que los cierres ya atribuyeron a cada documento. Lo cerrado nunca se vuelve a repartir.

import { clave, esRegistro } from "@marevia/shared/base/leer";
import { leerBase } from "@marevia/shared/cierres/bases";
import type { FilaEntrada, ParteValorizada } from "../../tipos";
import { eq, isnum } from "../../util/xl";
import { leerPartesCierre } from "../bases-cierre";
import { cierreGuardado, esCerradoExacto, perDe } from "../cerrados";
import type { Ctx } from "../ctx";
import { idDeParte } from "./segmentos";

export { leerPartesCierre } from "../bases-cierre";

/** Cantidad acumulada por partida y documento. */
export type Anteriores = ReadonlyMap<string, number>;

export function partesGuardadas(ctx: Ctx, n: number): readonly ParteValorizada[] | undefined {
  const cierre = cierreGuardado(ctx, n);
  return cierre && leerPartesCierre(cierre);
}

const cerradosAntes = (cierres: readonly FilaEntrada[], n: number): readonly FilaEntrada[] =>
  cierres.filter(c => esCerradoExacto(c) && (perDe(c) ?? n) < n);

/** De cada partida vale lo que dijo el último cierre que la nombra. */
function acumuladoEnPartes(cierres: readonly FilaEntrada[]): Anteriores {
  const cantidades = new Map<string, number>();
  for (const cierre of cierres.toSorted((a, b) => perDe(a)! - perDe(b)!))
    for (const { clave, lineas } of leerPartesCierre(cierre) ?? [])
      for (const { cod, acum } of lineas) if (isnum(acum)) cantidades.set(idDeParte(cod, clave), acum);
  return cantidades;
}

/** Lo que el cierre de `n` guarda: una partida que no avanzó sigue como la dejaron los anteriores. */
export function sinLoQueSigue(
  partes: readonly ParteValorizada[],
  cierres: readonly FilaEntrada[],
  n: number,
): ParteValorizada[] {
  const antes = acumuladoEnPartes(cerradosAntes(cierres, n));
  return partes.map(parte => ({
    ...parte,
    lineas: parte.lineas.filter(
      ({ cod, acum, cant, monto, gg, ut, reaj }) =>
        [cant, monto, gg, ut, reaj].some(cifra => cifra !== 0) ||
        antes.get(idDeParte(cod, parte.clave)) !== acum,
    ),
  }));
}

const lista = (v: unknown): readonly unknown[] => (Array.isArray(v) ? v : []);

/** Valorizaciones presentadas por separado: cada cierre guarda la cantidad de su período. */
function sumaDeIndependientes(cierres: readonly FilaEntrada[]): Anteriores | null {
  const cantidades = new Map<string, number>();
  for (const cierre of cierres) {
    const { b } = (leerBase(cierre, "~indep") ?? {}) as { b?: unknown };
    if (!Array.isArray(b)) return null;
    for (const { c, l } of b.filter(esRegistro)) {
      for (const par of lista(l)) {
        const [cod, cant] = lista(par);
        const id = idDeParte(cod, String(c));
        if (isnum(cant)) cantidades.set(id, (cantidades.get(id) ?? 0) + cant);
      }
    }
  }
  return cantidades;
}

/**
 * Lo atribuido antes del período `n`: undefined si su mes anterior no está cerrado, null si los cierres no lo
 * conservan. Un mes abierto que sigue a otro abierto se reparte con sus propias cantidades.
 */
export function cantidadesAnteriores(ctx: Ctx, n: number): Anteriores | null | undefined {
  const anterior = cierreGuardado(ctx, n - 1);
  if (!anterior) return undefined;
  return ctx.memoria.etapa("partes.anteriores", [ctx.input.cierres, n], () => {
    const cerrados = cerradosAntes(ctx.input.cierres, n);
    return leerPartesCierre(anterior) ? acumuladoEnPartes(cerrados) : sumaDeIndependientes(cerrados);
  });
}

/** Un adicional aumenta una partida de la obra principal: sin historia no se sabe qué se pagó de cada uno. */
function hayPartidaCompartida({ input }: Ctx): boolean {
  const adicionales = input.modificaciones.filter(
    m => eq(m.estado as string, "Aprobado") && eq(m.tipo as string, "Adicional"),
  );
  const aumentadas = new Set(adicionales.map(m => clave(m.par)));
  return (
    aumentadas.size > 0 &&
    input.contrato.some(f => !eq(f.origen as string, "Adicional") && aumentadas.has(clave(f.cod)))
  );
}

/** Falta la historia por documento del primer mes abierto, y con ella la de los siguientes. */
export function historiaPartesRevisable(ctx: Ctx, n: number): boolean {
  if (!hayPartidaCompartida(ctx)) return false;
  const cerrados = ctx.input.cierres.filter(esCerradoExacto).map(c => perDe(c) ?? 0);
  const primerAbierto = Math.max(0, ...cerrados.filter(per => per < n)) + 1;
  return cantidadesAnteriores(ctx, primerAbierto) === null;
}
