// Suspensiones del plazo: cuáles lo corren y cuáles solo dejan días sin atraso.
import { type FilaEntrada, normDate } from "../entrada";

/** Días de serie, ambos incluidos; sin `hasta` sigue en curso. */
export interface Intervalo {
  desde: number;
  hasta: number | null;
}

export interface Tramos {
  /** Suspensiones con reinicio, ya unidas: desde su inicio hasta el día del reinicio, que no se cuenta. */
  tramos: { desde: number; reinicio: number }[];
  /** Inicio de las suspensiones en curso. */
  abiertas: number[];
}

/** Las suspensiones como tramos que no se superponen, desde el inicio de la obra cuando se conoce. */
export function tramosDeSuspension(inicio: number | null, filas: readonly FilaEntrada[]): Tramos {
  const tramos: Tramos["tramos"] = [];
  const abiertas: number[] = [];
  const cerradas: Tramos["tramos"] = [];
  for (const f of filas) {
    const ini = normDate(f.f_ini);
    if (typeof ini !== "number") continue;
    const desde = inicio === null ? ini : Math.max(ini, inicio);
    const reinicio = normDate(f.f_reinicio);
    if (typeof reinicio !== "number") abiertas.push(desde);
    else if (reinicio > ini && reinicio > desde) cerradas.push({ desde, reinicio });
  }
  cerradas.sort((a, b) => a.desde - b.desde);
  for (const c of cerradas) {
    const ultimo = tramos.at(-1);
    if (ultimo && c.desde <= ultimo.reinicio) ultimo.reinicio = Math.max(ultimo.reinicio, c.reinicio);
    else tramos.push(c);
  }
  return { tramos, abiertas: abiertas.sort((a, b) => a - b) };
}

export interface SuspensionesDelPlazo {
  /** Días que corren el término del plazo. */
  corre: number;
  /** Días suspendidos después del término. */
  posteriores: number;
  /** Intervalos que no corren el término: sus días no son de atraso. */
  sinTermino: Intervalo[];
  total: number;
}

/** `aplicados` son los días de suspensión que la obra ya reconoce en su plazo. */
export function suspensionesDelPlazo(
  inicio: number | null,
  plazo: number | null,
  aplicados: number,
  filas: readonly FilaEntrada[],
): SuspensionesDelPlazo {
  const { tramos, abiertas } = tramosDeSuspension(inicio, filas);
  let fin = inicio !== null && plazo !== null && plazo >= 1 ? inicio + Math.trunc(plazo) - 1 : null;
  const conPlazo = fin !== null;
  const sinTermino: Intervalo[] = abiertas.map(desde => ({ desde, hasta: null }));
  let antes = 0;
  let posteriores = 0;
  for (const { desde, reinicio } of tramos) {
    const dias = reinicio - desde;
    if (fin === null) continue;
    if (desde <= fin) {
      fin += dias;
      antes += dias;
    } else {
      posteriores += dias;
      sinTermino.push({ desde, hasta: reinicio - 1 });
    }
  }
  const corre = tramos.length === 0 || !conPlazo ? aplicados : Math.min(aplicados, antes);
  const total = tramos.reduce((suma, t) => suma + t.reinicio - t.desde, 0);
  return { corre: Math.max(0, corre), posteriores, sinTermino, total };
}

/** Días d con a < d ≤ b que caen en algún intervalo, contados una sola vez. */
export function diasEnIntervalos(intervalos: readonly Intervalo[], a: number, b: number): number {
  let dias = 0;
  let contado = a;
  for (const { desde, hasta } of [...intervalos].sort((x, y) => x.desde - y.desde)) {
    const primero = Math.max(desde, contado + 1);
    const ultimo = Math.min(hasta ?? b, b);
    if (ultimo < primero) continue;
    dias += ultimo - primero + 1;
    contado = ultimo;
  }
  return dias;
}
