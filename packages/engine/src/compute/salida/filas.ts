// Las filas calculadas de cada tabla, en el mismo orden y con el `id` de su fila.
import type {
  ApuCalculado,
  AvanceCalculado,
  CalcApu,
  CalcAvance,
  CalcContrato,
  CalcInsumo,
  CalcMetrado,
  CalcModificacion,
  CalcPartida,
  CalcPrograma,
  CalcRecurso,
  Celda,
  Celdas,
  ContratoCalculado,
  Dato,
  FilaApu,
  FilaAvance,
  FilaPartida,
  InsumoCalculado,
  MetradoCalculado,
  ModificacionCalculada,
  PartidaCalculada,
  ProgramaCalculado,
  RecursoCalculado,
} from "../../tipos";
import { type Memoria, porValor, rehacerTramo, tramoCambiado } from "../../util/memoria";
import { blank, isnum, NA, oNum, oTxt, type Salida, str } from "../../util/xl";
import { aPrecioDeContrato } from "../avances";
import type { HojaApu } from "../presupuesto";

/** Todas las columnas con la misma salida. */
export const convertir = <C extends string, T>(valores: Celdas<C>, salida: (v: Celda) => T) =>
  Object.fromEntries(Object.entries<Celda>(valores).map(([c, v]) => [c, salida(v)])) as { [K in C]: T };

/**
 * What is remembered from one publication to the next: the inputs it was made from and the list
 * that came out, which allows comparing row by row.
 */
interface Publicadas<F, C, T> {
  comun: readonly unknown[];
  filas: readonly F[];
  calc: readonly C[];
  lista: readonly T[];
}

/**
 * Publica cada fila calculada; la que no cambió conserva su objeto, y con él lo que la pantalla hizo de ella. Las
 * comparten varios resultados: por eso nadie puede modificarlas. `comun` es lo demás que lee `publicar`.
 */
export function publicarFilas<F, C, T>(
  memoria: Memoria,
  nombre: string,
  filas: readonly F[],
  calc: readonly C[],
  publicar: (fila: F, calc: C) => T,
  comun: readonly unknown[] = [],
): readonly T[] {
  // previas is undefined the first time, and then every row is published.
  const hacer = (previas: Publicadas<F, C, T> | undefined): Publicadas<F, C, T> => {
    // Values in comun are compared by identity. If one differs, the previous publication is
    // dropped entirely, because any row may depend on it.
    const p = previas?.comun.every((v, k) => v === comun[k]) ? previas : { filas: [], calc: [], lista: [] };
    const deFilas = tramoCambiado(p.filas, filas);
    const deCalc = tramoCambiado(p.calc, calc);
    // The two ranges are joined, since a row must be redone if either its input or its calculation
    // changed. With starts 3 and 4 and ends 5 and 8, the joined range runs from 3 to 8.
    const tramo = {
      inicio: Math.min(deFilas.inicio, deCalc.inicio),
      fin: Math.max(deFilas.fin, deCalc.fin),
      finPrevio: Math.max(deFilas.finPrevio, deCalc.finPrevio),
    };
    // Even inside the range, a position whose row and calculation are both the same objects as
    // before keeps its published object. The others are published again and frozen, which enforces
    // that the shared rows are not modified.
    const lista = rehacerTramo(p.lista, filas, tramo, (fila, i) =>
      p.calc[i] === calc[i] && p.filas[i] === fila ? p.lista[i]! : Object.freeze(publicar(fila, calc[i]!)),
    );
    return { comun, filas, calc, lista: Object.freeze(lista) };
  };
  // The stage depends on exactly what hacer reads. Anything else that publicar uses has to arrive
  // through comun, or a change in it would go unnoticed.
  return memoria.etapa(`salida.${nombre}`, [...comun, filas, calc], hacer).lista;
}

/** Lo mismo para unas filas que no salen de una tabla. */
export const publicarLista = <C, T>(
  memoria: Memoria,
  nombre: string,
  calc: readonly C[],
  publicar: (calc: C) => T,
): readonly T[] => publicarFilas(memoria, nombre, calc, calc, publicar);

/**
 * The functions that take this use only the id of the input row; the other columns come from the
 * calculation.
 */
type ConId = { readonly id: string };

export const recurso = ({ id }: ConId, c: CalcRecurso): RecursoCalculado => ({
  id,
  est: oTxt(c.est),
  idx: oNum(c.idx),
});

export const partida = ({ id }: ConId, c: CalcPartida): PartidaCalculada => ({
  id,
  met: oNum(c.base.met),
  pu: oNum(c.pu),
  parc: oNum(c.parc),
  est: oTxt(c.est),
  niv: oNum(c.base.niv),
  cap: oTxt(c.base.cap),
  parcp: oNum(c.parcp),
  ordcap: oNum(c.base.ordcap),
  idx: oNum(c.base.idx),
  jore: oNum(c.base.jore),
  padre: oTxt(c.base.padre),
});

/** Posición, desde 1, de cada código en su tabla. */
const posicionEn = ({ posiciones }: HojaApu["recursos"] | HojaApu["partidas"]) =>
  porValor((cod: Dato): Salida => (blank(cod) ? null : posiciones.pos(cod) || NA));

/** Las líneas no recuerdan la posición de su recurso ni de su partida: insertar una fila las cambiaría todas. */
export const apu = ({ recursos, partidas }: HojaApu) => {
  // Both lookups are created once for the whole table and shared by its lines. A blank code gives
  // null and a code that is not in the table gives NA.
  const frec = posicionEn(recursos);
  const fpar = posicionEn(partidas);
  // clave joins the partida, the type and the order, so order 3 ends in "|3". When orden is not a
  // number, its own text is published instead, and no key is built on an error or a blank.
  return (f: FilaApu, c: CalcApu): ApuCalculado => ({
    id: f.id,
    desc: oTxt(c.desc),
    tipo: oTxt(c.tipo),
    und: oTxt(c.und),
    aporte: oNum(c.aporte),
    precio: oNum(c.precio),
    parcial: oNum(c.parcial),
    est: oTxt(c.est),
    metpar: oNum(c.metpar),
    cantot: oNum(c.cantot),
    costot: oNum(c.costot),
    prec0: oNum(c.prec0),
    pmo: oNum(c.pmo),
    orden: oNum(c.orden),
    clave: isnum(c.orden) ? `${str(f.par)}|${str(c.tipo)}|${c.orden}` : oTxt(c.orden),
    frec: frec(f.rec),
    fpar: fpar(f.par),
  });
};

export const metrado = ({ id }: ConId, c: CalcMetrado): MetradoCalculado => ({
  id,
  metrado: oNum(c.metrado),
  und: oTxt(c.und),
  est: oTxt(c.est),
});

/**
 * Only NA becomes the word shown in print; numbers, null and other errors pass through unchanged.
 */
const conRevisar = (v: Salida): Salida => (v === NA ? "Revisar" : v);

/** La línea del presupuesto impreso. */
export const detalle = (f: FilaPartida, c: CalcPartida) =>
  blank(f.item)
    ? { id: f.id, item: "", desc: "", und: "", met: null, pu: null, parc: null }
    : {
        id: f.id,
        item: oTxt(f.item),
        desc: oTxt(f.desc),
        und: oTxt(f.und),
        met: conRevisar(oNum(c.base.met)),
        pu: conRevisar(oNum(c.pu)),
        parc: conRevisar(oNum(c.parc)),
      };

export const insumo = ({ id }: ConId, c: CalcInsumo): InsumoCalculado => ({
  id,
  cod: oTxt(c.cod),
  desc: oTxt(c.desc),
  tipo: oTxt(c.tipo),
  und: oTxt(c.und),
  iu: oTxt(c.iu),
  cant: oNum(c.cant),
  precio: oNum(c.precio),
  costo: oNum(c.costo),
  inc: oNum(c.inc),
});

export const contrato = ({ id }: ConId, c: CalcContrato): ContratoCalculado => ({
  id,
  cmod: oNum(c.cmod),
  cvig: oNum(c.cvig),
  mbase: oNum(c.mbase),
  mvig: oNum(c.mvig),
  cap: oTxt(c.cap),
  val: oTxt(c.val),
  idx: oNum(c.idx),
  idxap: oNum(c.idxap),
});

export const modificacion = ({ id }: ConId, c: CalcModificacion): ModificacionCalculada => ({
  id,
  csig: oNum(c.csig),
  monto: oNum(c.monto),
  val: oTxt(c.val),
});

/**
 * Takes the number of periods first and returns a function with the shape publicarFilas expects.
 * periodos is not part of the row or the calculation, so it belongs in comun: otherwise unchanged
 * rows would keep a list of the old length.
 */
export const programa =
  (periodos: number) =>
  ({ id }: ConId, { mvig, mprog, est, ini, p }: CalcPrograma): ProgramaCalculado => {
    // Periods without an amount show null when the row has no programmed total, and 0 when it has
    // one.
    const fuera = mprog === "" ? null : 0;
    return {
      id,
      mvig: oNum(mvig),
      mprog: oNum(mprog),
      est: oTxt(est),
      p: Array.from({ length: periodos }, (_, i) => {
        // p starts at period ini, while i counts from 0. With ini 3, period 3 (i = 2) reads p[0],
        // and period 2 reads p[-1], which is undefined and so takes the value of fuera.
        const monto = p[i + 1 - ini];
        return monto === undefined ? fuera : oNum(monto);
      }),
    };
  };

/**
 * Needs the whole input row, not just its id, because aPrecioDeContrato works from the row and its
 * calculation together. pu, cvig and fcon come from the contract line the calculation points to.
 */
export const avance = (f: FilaAvance, c: CalcAvance): AvanceCalculado => ({
  id: f.id,
  per: oNum(c.per),
  pu: oNum(c.partida.pu),
  cvig: oNum(c.partida.cvig),
  acum: oNum(c.acum),
  cval: oNum(c.cval),
  cd: oNum(c.cd),
  val: oTxt(c.val),
  fcon: oNum(c.partida.fcon),
  vq: aPrecioDeContrato(f, c),
});
