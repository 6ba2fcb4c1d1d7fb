// Dónde va en la lista una partida nueva. Sin esto quedaría al final, lejos de su capítulo.
import { agruparPor } from "@marevia/shared/base/agrupar-por";
import { compararItem } from "@marevia/shared/metrados/agrupar";
import type { FilaParcial } from "../../db/filas/filas-db";
import type { ObraSesion } from "../../db/sesion";
import { clave, porId, type Registro } from "../filas";

type Puesta = Registro & { readonly ord: number };

interface Lugar {
  /** Posición de la fila que la precede; -1 si ninguna. */
  tras: number;
  /** Va antes que todas las de su subpresupuesto. */
  primera: boolean;
}

/** Halla la última fila del mismo subpresupuesto que no pasa del ítem; nulo cuando este no tiene ninguna. */
function buscarLugarEn(filas: readonly Puesta[]): (fila: Registro) => Lugar | null {
  const conItem = filas.map((_, i) => i).filter(i => filas[i]!.item);
  const porSubp = agruparPor(conItem, i => clave(filas[i]!.subp));
  // El menor ítem desde cada fila en adelante: crece siempre, aunque la lista esté desordenada.
  const menores = filas.map(({ item }) => item);
  for (const suyas of porSubp.values())
    for (let k = suyas.length - 2; k >= 0; k--) {
      const [i, siguiente] = [suyas[k]!, suyas[k + 1]!];
      if (compararItem(menores[siguiente], menores[i]) < 0) menores[i] = menores[siguiente];
    }
  return ({ item, subp }) => {
    const suyas = porSubp.get(clave(subp));
    if (!item || !suyas) return null;
    let [desde, hasta] = [0, suyas.length];
    while (desde < hasta) {
      const medio = (desde + hasta) >> 1;
      if (compararItem(menores[suyas[medio]!], item) <= 0) desde = medio + 1;
      else hasta = medio;
    }
    return desde > 0 ? { tras: suyas[desde - 1]!, primera: false } : { tras: suyas[0]! - 1, primera: true };
  };
}

const PASO = 1e-3;

/** Órdenes seguidos tras una fila. Dejan libre medio hueco para las que vengan después. */
function ordenesTras(filas: readonly Puesta[], tras: number, cuantas: number): number[] {
  const siguiente = filas[tras + 1]?.ord ?? Number.POSITIVE_INFINITY;
  const desde = filas[tras]?.ord ?? (filas.length > 0 ? siguiente - 1 : 0);
  const paso = Math.min(PASO, (siguiente - desde) / (2 * cuantas));
  return Array.from({ length: cuantas }, (_, i) => desde + paso * (i + 1));
}

/** La última que se creó en cada obra: se termina de escribir con sus correcciones. */
const recienCreada = new WeakMap<ObraSesion, string>();

/** Quien escribe celda por celda les da su ítem y su subpresupuesto cuando ya hay otras. */
const alUbicarse = (antes: Puesta, { item, subp }: FilaParcial): boolean =>
  Boolean((item && !antes.item) || (subp && !antes.subp));

/** Sus vecinas dicen que ya está en su lugar. Al repartir una lista, las que aún no tienen subpresupuesto no dicen nada. */
function enOrden(filas: readonly Puesta[], i: number, { item, subp }: Registro, esNueva: boolean): boolean {
  const suyo = clave(subp);
  const cuenta = (fila: Puesta) => fila.item && (esNueva || suyo === "" || fila.subp);
  const delante = filas.slice(0, i).findLast(cuenta);
  const detras = filas.slice(i + 1).find(fila => fila.item && clave(fila.subp) === suyo);
  return (
    (!delante || (clave(delante.subp) === suyo && compararItem(delante.item, item) <= 0)) &&
    (!detras || compararItem(item, detras.item) <= 0)
  );
}

/** Pone cada partida nueva en su lugar; las que se guardan juntas se ordenan también entre ellas. */
export function enSuLugar(sesion: ObraSesion, guardadas: readonly FilaParcial[]): readonly FilaParcial[] {
  const filas = sesion.db.listado("partidas");
  const [unica] = guardadas;
  if (guardadas.length === 1 && unica?.id) {
    const i = filas.findIndex(({ id }) => id === unica.id);
    const escrita = filas[i];
    if (!escrita) recienCreada.set(sesion, unica.id);
    else {
      const esNueva = unica.id === recienCreada.get(sesion);
      const fila = { ...escrita, ...unica };
      const seUbica = esNueva ? unica.item || unica.subp : alUbicarse(escrita, unica);
      if (!seUbica || enOrden(filas, i, fila, esNueva)) return guardadas;
      const otras = filas.filter(otra => otra !== escrita);
      // La que estrena un subpresupuesto va al final, donde seguirán las suyas.
      const tras = buscarLugarEn(otras)(fila)?.tras ?? (esNueva && unica.subp ? otras.length - 1 : null);
      return tras === null ? guardadas : [{ ...unica, ord: ordenesTras(otras, tras, 1)[0]! }];
    }
  }

  const registradas = porId(filas);
  const nueva = ({ id, ord }: FilaParcial) => !(id && registradas.has(id)) && !Number.isFinite(ord);
  if (!guardadas.some(nueva)) return guardadas;
  const lugarDe = buscarLugarEn(filas);
  const puestas = guardadas.flatMap((fila, i) => {
    if (!nueva(fila)) return [];
    const lugar = lugarDe(fila);
    // Las del final toman su orden al guardarse, como las que no tienen ítem: quedan como se escribieron.
    return lugar && lugar.tras < filas.length - 1 ? { i, fila, lugar } : [];
  });
  const ordenes = ordenar(filas, puestas);
  return guardadas.map((fila, i) => (ordenes.has(i) ? { ...fila, ord: ordenes.get(i)! } : fila));
}

function ordenar<C>(
  filas: readonly Puesta[],
  puestas: readonly { i: C; fila: Registro; lugar: Lugar }[],
): Map<C, number> {
  const ordenes = new Map<C, number>();
  for (const [tras, juntas] of agruparPor(puestas, ({ lugar }) => lugar.tras)) {
    juntas.sort(
      (a, b) =>
        Number(a.lugar.primera) - Number(b.lugar.primera) ||
        compararItem(clave(a.fila.subp), clave(b.fila.subp)) ||
        compararItem(a.fila.item, b.fila.item),
    );
    for (const [k, ord] of ordenesTras(filas, tras, juntas.length).entries()) ordenes.set(juntas[k]!.i, ord);
  }
  return ordenes;
}

/** El orden de las que escribieron a la vez dos personas: cada una en su lugar entre las demás, por su ítem. */
export function ordenesDeLosDos<F extends Puesta>(
  filas: readonly F[],
  esNueva: (fila: F) => boolean,
): Map<F, number> {
  const demas = filas.filter(fila => !esNueva(fila));
  const lugarDe = buscarLugarEn(demas);
  const alFinal = { tras: demas.length - 1, primera: false };
  const puestas = filas
    .filter(fila => esNueva(fila) && fila.item)
    .map(fila => ({ i: fila, fila, lugar: lugarDe(fila) ?? alFinal }));
  // Entre dos con el mismo orden no cabe ninguna: la segunda también se pone por su ítem.
  const juntas = new Set(demas.filter(({ ord }, i) => ord === demas[i - 1]?.ord));
  return puestas.some(({ lugar }) => juntas.has(demas[lugar.tras + 1]!))
    ? ordenesDeLosDos(filas, fila => esNueva(fila) || juntas.has(fila))
    : ordenar(demas, puestas);
}
