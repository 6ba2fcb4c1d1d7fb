// Bajo qué títulos va cada partida del contrato. Un período cerrado conserva los que imprimió su cierre.
import { leerBase } from "@marevia/shared/cierres/bases";
import { esRegistro } from "@marevia/shared/leer";
import { memorizar } from "@marevia/shared/memorizar";
import type { FilaObra } from "@marevia/shared/tipos";
import { type Titulo, titulosDe } from "../../../common/agrupar";
import { type Lectura, texto } from "../filas";
import { cierresCerrados, detallePorPeriodo } from "../periodos-cerrados";
import { todosSubpresupuestos } from "./subpresupuestos-filas";

interface Agrupacion {
  readonly titulos: readonly Titulo[];
  /** El subpresupuesto de las partidas que no lo tienen en el contrato, por su código. */
  readonly subps: Readonly<Record<string, string>>;
}

const titulosDeHoy = memorizar(titulosDe);

const subpDeCodigos = memorizar(
  (partidas: readonly FilaObra[], contrato: readonly FilaObra[]): ReadonlyMap<string, string> => {
    const subps = new Map<string, string>();
    // Lo contratado prevalece.
    for (const { cod, subp } of [...partidas.filter(({ tipo }) => tipo === "Partida"), ...contrato])
      if (texto(cod) && texto(subp)) subps.set(texto(cod), texto(subp));
    return subps;
  },
);

/** Null si el mes sigue abierto o se cerró antes de guardarla. */
function agrupacionCerrada(sesion: Lectura, per: unknown): Agrupacion | null {
  const cierre = cierresCerrados(sesion).get(Number(per));
  const guardada = cierre && leerBase(cierre, "~titulos");
  return esRegistro(guardada) && Array.isArray(guardada.titulos) && esRegistro(guardada.subps)
    ? (guardada as unknown as Agrupacion)
    : null;
}

/** Los de hoy o, de un período cerrado, los suyos. */
export const titulos = (sesion: Lectura, per?: unknown): readonly Titulo[] =>
  agrupacionCerrada(sesion, per)?.titulos ??
  titulosDeHoy(sesion.db.listado("partidas"), todosSubpresupuestos(sesion));

/** El subpresupuesto de cada partida; en un período cerrado, aquel con que se cerró. */
export function subpPorCod(sesion: Lectura, per?: unknown): ReadonlyMap<string, string> {
  const { db } = sesion;
  const deHoy = subpDeCodigos(db.listado("partidas"), db.listado("contrato"));
  if (!cierresCerrados(sesion).has(Number(per))) return deHoy;
  const guardada = agrupacionCerrada(sesion, per);
  const cerradas = detallePorPeriodo(sesion).get(Number(per)) ?? [];
  const suyos = cerradas.flatMap(({ cod, subp }) =>
    texto(subp) ? [[texto(cod), texto(subp)] as const] : [],
  );
  return new Map([...(guardada ? Object.entries(guardada.subps) : deHoy), ...suyos]);
}

/** Las líneas valorizadas de un período, cada una con el subpresupuesto de su partida. */
export function conSubpPorCod<F extends { readonly cod?: unknown }>(
  sesion: Lectura,
  filas: readonly F[],
  per: unknown,
): readonly (F & { subp?: string })[] {
  const subps = subpPorCod(sesion, per);
  if (subps.size === 0) return filas;
  return filas.map(fila => {
    const subp = subps.get(texto(fila.cod));
    return subp ? { ...fila, subp } : fila;
  });
}

export function titulosParaCierre(sesion: Lectura): Agrupacion {
  const sinSubp = sesion.db.listado("contrato").filter(({ subp }) => texto(subp) === "");
  const deHoy = subpPorCod(sesion);
  const subps = sinSubp.flatMap(({ cod }) => {
    const subp = deHoy.get(texto(cod));
    return subp ? [[texto(cod), subp] as const] : [];
  });
  return { titulos: titulos(sesion), subps: Object.fromEntries(subps) };
}
