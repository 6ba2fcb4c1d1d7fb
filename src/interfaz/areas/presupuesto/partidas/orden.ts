// Dónde va en la lista una partida nueva. Sin esto quedaría al final, lejos de su capítulo.

import { compararItem } from "../../../../common/agrupar";
import type { FilaGrilla, FilaParcial } from "../../../grilla/tipos";

const clave = (subp: unknown): string =>
  String(subp ?? "")
    .trim()
    .toLocaleUpperCase("es");

/** Con pasos chicos caben miles de partidas seguidas antes de la misma fila. */
const PASO = 1e-3;

/** El orden que deja a un ítem tras los que lo preceden; sin vecinos, el que le toque al guardarse. */
export function ordenDeItem(filas: readonly FilaGrilla[], item: unknown, subp: unknown): number | undefined {
  if (!item) return undefined;
  const esVecina = (fila: FilaGrilla) => Boolean(fila.item) && clave(fila.subp) === clave(subp);
  const anterior = filas.findLastIndex(fila => esVecina(fila) && compararItem(fila.item, item) <= 0);
  const previa = anterior < 0 ? filas.findIndex(esVecina) - 1 : anterior;
  if (previa < -1) return undefined;
  const siguiente = filas[previa + 1];
  if (!siguiente) return undefined;
  const hasta = Number(siguiente.ord);
  const desde = previa < 0 ? hasta - 1 : Number(filas[previa]!.ord);
  return desde + Math.min(PASO, (hasta - desde) / 2);
}

/** Pone cada partida nueva en su lugar; las que se guardan juntas se ordenan también entre ellas. */
export function conOrden(
  guardadas: readonly FilaParcial[],
  filas: readonly FilaGrilla[],
  subp?: string,
): FilaParcial[] {
  const ids = new Set(filas.map(({ id }) => id));
  const puestas = [...filas];
  return guardadas.map(nueva => {
    if (nueva.id && ids.has(nueva.id)) return nueva;
    const suyo = nueva.subp ?? subp;
    const ord = ordenDeItem(puestas, nueva.item, suyo);
    if (ord === undefined) return nueva;
    const lugar = puestas.findIndex(fila => Number(fila.ord) > ord);
    puestas.splice(lugar, 0, { id: "", item: nueva.item, subp: suyo, ord });
    return { ...nueva, ord };
  });
}

/**
 * Para una fila que se escribe celda por celda: hasta que tiene ítem y subpresupuesto no se sabe su
 * lugar, y la vista tarda en traer lo ya escrito.
 */
export function ordenadorDeGrilla(): typeof conOrden {
  let enCurso: FilaParcial = {};
  return (guardadas, filas, subp) => {
    const [fila] = guardadas;
    const sigue = fila?.id !== undefined && fila.id === enCurso.id;
    if (guardadas.length !== 1 || !fila?.id || (!sigue && filas.some(({ id }) => id === fila.id))) {
      return conOrden(guardadas, filas, subp);
    }
    enCurso = sigue ? { ...enCurso, ...fila } : fila;
    if (!fila.item && !fila.subp) return [fila];
    const otras = filas.filter(({ id }) => id !== fila.id);
    const ord = ordenDeItem(otras, enCurso.item, enCurso.subp ?? subp);
    return [ord === undefined ? fila : { ...fila, ord }];
  };
}
