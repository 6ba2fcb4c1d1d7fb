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

/** La del último cierre que la guardó, hasta el de ese período: se guarda cuando cambia. */
function agrupacionCerrada(sesion: Lectura, per: unknown): Agrupacion | null {
  const cierres = cierresCerrados(sesion);
  if (!cierres.has(Number(per))) return null;
  for (let n = Number(per); n > 0; n--) {
    const cierre = cierres.get(n);
    const guardada = cierre && leerBase(cierre, "~titulos");
    if (esRegistro(guardada) && Array.isArray(guardada.titulos) && esRegistro(guardada.subps))
      return guardada as unknown as Agrupacion;
  }
  return null;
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

/** Lo que guarda el cierre de ese período; nada si sigue como en el anterior. */
export function titulosParaCierre(sesion: Lectura, per: number): Agrupacion | undefined {
  const sinSubp = sesion.db.listado("contrato").filter(({ subp }) => texto(subp) === "");
  const deHoy = subpPorCod(sesion);
  const subps = sinSubp.flatMap(({ cod }) => {
    const subp = deHoy.get(texto(cod));
    return subp ? [[texto(cod), subp] as const] : [];
  });
  const agrupacion = { titulos: titulos(sesion), subps: Object.fromEntries(subps) };
  const anterior = agrupacionCerrada(sesion, per - 1);
  return JSON.stringify(anterior) === JSON.stringify(agrupacion) ? undefined : agrupacion;
}
