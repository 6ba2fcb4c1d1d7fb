// De lo leído en un libro de S10 a las filas de la obra: recursos, partidas y sus análisis.
import { ajustarAS10 } from "./s10-ajuste";
import { CatalogoS10, IMPORTADO, type RecursoS10 } from "./s10-catalogo";
import { R2 } from "./s10-celdas";
import {
  type Especialidad,
  type EsquemaCodigosS10,
  especialidadDeTitulo,
  tipoDesdeSeccionOCodigo,
} from "./s10-codigos";
import { claveDeItem, conCeroFinal, limpiarItem } from "./s10-items";
import { type Rendimiento, rendimientoDe } from "./s10-lineas";
import { AnalisisEnCurso, type LineaEnCurso } from "./s10-partida";
import { SubpartidasS10 } from "./s10-subpartidas";
import type { BloqueApuS10, FilaPresupuestoS10, InsumoS10 } from "./s10-tipos";

/**
 * `subpartidas` and `analisis` share the block type but are found differently: the former by code,
 * the latter by budget row or item.
 */
export interface HojasS10 {
  insumos: readonly InsumoS10[];
  /** Por su código. */
  subpartidas: ReadonlyMap<string, BloqueApuS10>;
  analisis: readonly BloqueApuS10[];
  presupuesto: readonly FilaPresupuestoS10[];
}

/**
 * `tipo` tells the two shapes apart: titles carry no code, unit or yield. `ord` runs over both
 * together, in the order of the budget.
 */
type PartidaS10 = { item: string; desc: string; ord: number } & (
  | { tipo: "Título"; esp?: Especialidad }
  | {
      tipo: "Partida";
      cod: string;
      und: string;
      rend?: number;
      rend_eq?: number;
      jor: number;
      metd: number | null;
    }
);
type ApuS10 = LineaEnCurso & { par: string; rec: string; ord: number };

interface MuestraPartidaS10 {
  item: string;
  cod: string;
  desc: string;
  und: string;
  metrado: number | null;
  puS10: number;
  puCalc: number;
  parcial: number;
}

export interface PresupuestoRearmado {
  recursos: (RecursoS10 & { ord: number })[];
  partidas: PartidaS10[];
  apu: ApuS10[];
  muestra: MuestraPartidaS10[];
  cdCalculado: number;
  /** Partidas que quedaron a un céntimo o poco más del precio de S10. */
  ajustadas: number;
  /** La mayor de esas diferencias. */
  mayorAjuste: number;
  /** Partidas que encontraron su análisis. */
  conAnalisis: number;
  subpartidasUsadas: number;
}

/**
 * Only the first partidas go into the sample; titles do not use up places.
 */
const MAX_MUESTRA = 25;

/** El análisis de cada partida: el que hace referencia a su fila o, si ninguno, el siguiente con su ítem. */
function buscadorDeBloques(bloques: readonly BloqueApuS10[]) {
  const porFila = new Map<number, BloqueApuS10>();
  const porItem = new Map<string, BloqueApuS10[]>();
  // Cleaned as one list that must stay aligned with `bloques`, since each block is paired with its
  // item by index below.
  const items = conCeroFinal(bloques.map(({ identificador }) => limpiarItem(identificador)));
  for (const [i, bloque] of bloques.entries()) {
    if (bloque.filaPresupuestoRef !== null) porFila.set(bloque.filaPresupuestoRef, bloque);
    const item = claveDeItem(items[i]!);
    const cola = porItem.get(item);
    if (cola) cola.push(bloque);
    else porItem.set(item, [bloque]);
  }
  // A reference to the row wins over the item. By item, each call takes the next block of the
  // queue, so two partidas numbered alike receive their blocks in sheet order; the finder
  // therefore has to be called once per partida, following the budget.
  return ({ filaExcel, item }: FilaPresupuestoS10): BloqueApuS10 | undefined =>
    porFila.get(filaExcel) ?? porItem.get(claveDeItem(item))?.shift();
}

/**
 * Items can repeat in a budget, but a partida code cannot: a second "01.01" becomes "P-01.01-2", a
 * third "P-01.01-3".
 */
function codigosUnicos(): (item: string) => string {
  const usados = new Set<string>();
  return item => {
    const base = `P-${item}`;
    let cod = base;
    for (let n = 2; usados.has(cod); n++) cod = `${base}-${n}`;
    usados.add(cod);
    return cod;
  };
}

/** El recurso que lleva el precio de una partida sin análisis. */
export const codigoDirecto = (cod: string): string => `S10-${cod.replace(/[^a-z\d]/gi, "")}`;

/**
 * A null yield leaves its key out instead of storing null. The equipment yield is written only
 * when it really differs from the main one: 25 and 25 give just `rend`, 25 and 30 give both.
 */
function rendimientos({ principal, equipo, jor }: Rendimiento) {
  const aparte = principal !== null && equipo !== null && Math.abs(equipo - principal) > 1e-6;
  return { ...(principal !== null && { rend: principal }), ...(aparte && { rend_eq: equipo }), jor };
}

/**
 * Fills the catalogue from the insumos, resolves the subpartidas and then walks the budget once,
 * giving each partida its code, analysis and price. It yields once per budget row, so the caller
 * can either pause between rows or run it straight through; the result is the generator's return
 * value. Warnings are passed on through `avisos`.
 */
export function* rearmarPresupuesto(
  { insumos, subpartidas: bloques, analisis, presupuesto }: HojasS10,
  esquema: EsquemaCodigosS10,
  ius: ReadonlySet<string> | null,
  avisos: string[],
): Generator<undefined, PresupuestoRearmado> {
  const catalogo = new CatalogoS10(esquema, ius);
  // Insumos go first because the first registration of a code fixes its description, type, unit
  // and index; later ones at another price only become variants.
  for (const { cod, desc, und, precio, seccion } of insumos) {
    const tipo = tipoDesdeSeccionOCodigo(seccion, cod, und, esquema);
    catalogo.registrar({ cod, desc, tipo, und, precio, sust: IMPORTADO });
  }
  const subpartidas = new SubpartidasS10(bloques, catalogo, avisos);
  for (const cod of bloques.keys()) subpartidas.resolver(cod);

  const bloqueDe = buscadorDeBloques(analisis);
  const codigoUnicoPartida = codigosUnicos();
  const partidas: PartidaS10[] = [];
  const apu: ApuS10[] = [];
  const muestra: MuestraPartidaS10[] = [];
  let cdCalculado = 0;
  let ajustadas = 0;
  let mayorAjuste = 0;
  let conAnalisis = 0;

  // `ord` goes on across the whole budget and does not restart with each partida. The line is
  // copied, so later changes to it would not reach `apu`.
  const anotarLineas = (par: string, lineas: ReadonlyMap<RecursoS10, LineaEnCurso>) => {
    for (const [{ cod: rec }, linea] of lineas) apu.push({ ...linea, par, rec, ord: apu.length + 1 });
  };
  /** Devuelve el precio unitario que resulta. */
  const analizar = (cod: string, fila: FilaPresupuestoS10, bloque: BloqueApuS10): number => {
    const enCurso = new AnalisisEnCurso(subpartidas, rendimientoDe(bloque), bloque.lineas);
    // A block may have lines and still leave none in the analysis; the partida then takes its S10
    // price directly instead of ending up at zero.
    if (enCurso.lineas.size === 0) return ponerPrecioDirecto(cod, fila);
    const puS10 = R2(fila.pu);
    // Must come before the lines are noted down: the adjustment changes quantities in place and
    // may add a line of cents.
    if (enCurso.conSubpartidas) ajustarAS10(enCurso, puS10);
    anotarLineas(cod, enCurso.lineas);
    const { pu } = enCurso.costo();
    const diferencia = Math.abs(R2(pu - puS10));
    // Counts what is still off after the adjustment. 49.10 against 49.12 is counted as 0.02; a gap
    // of 5.90 is not rounding and is left out of both figures.
    if (diferencia >= 0.01 && diferencia <= 0.05) {
      ajustadas++;
      mayorAjuste = Math.max(mayorAjuste, diferencia);
    }
    return pu;
  };
  // One unit of a subcontract that costs the whole price, so the analysis gives back the S10
  // figure. "P-01.01" leads to the resource "S10-P0101".
  const ponerPrecioDirecto = (cod: string, { desc, und, pu }: FilaPresupuestoS10): number => {
    const recurso = catalogo.registrar({
      cod: codigoDirecto(cod),
      tipo: "Subcontrato",
      precio: pu,
      sust: "Precio directo de S10",
      desc,
      und,
    });
    // Uses the resource returned, not the code requested: "P-01.11" and "P-01.1.1" both reduce to
    // "S10-P0111", and at different prices the second one is registered as "S10-P0111-2".
    anotarLineas(cod, new Map([[recurso, { met: "Cantidad", cant: 1 }]]));
    return R2(pu);
  };

  for (const fila of presupuesto) {
    yield;
    const { item, desc, und, metrado, pu } = fila;
    const ord = partidas.length + 1;
    if (fila.tipo === "Título") {
      // Only top-level titles, those without a dot in the item, can carry a speciality.
      const esp = item.includes(".") ? null : especialidadDeTitulo(desc);
      partidas.push({ item, tipo: "Título", desc, ...(esp && { esp }), ord });
      continue;
    }
    const cod = codigoUnicoPartida(item);
    const bloque = bloqueDe(fila);
    const conLineas = bloque && bloque.lineas.length > 0;
    if (conLineas) conAnalisis++;
    // A block without lines is treated like no block at all: the yields it may have are dropped
    // and the day is 8 hours.
    const rendimiento = conLineas ? rendimientos(rendimientoDe(bloque)) : { jor: 8 };
    partidas.push({ item, tipo: "Partida", cod, desc, und, ...rendimiento, metd: metrado, ord });
    const puCalc = conLineas ? analizar(cod, fila, bloque) : ponerPrecioDirecto(cod, fila);
    // A missing quantity counts as zero in the cost, though the partida keeps null in `metd`.
    // Rounding each partial and each sum keeps the total in whole cents: 2.5 × 49.1 adds 122.75.
    const parcial = R2((metrado ?? 0) * puCalc);
    cdCalculado = R2(cdCalculado + parcial);
    if (muestra.length < MAX_MUESTRA) {
      muestra.push({ item, cod, desc, und, metrado, parcial, puS10: R2(pu), puCalc });
    }
  }
  // Numbered last, when the catalogue also holds the variants and direct prices added along the
  // way.
  const recursos = catalogo.recursos.map((recurso, i) => ({ ...recurso, ord: i + 1 }));
  return {
    recursos,
    partidas,
    apu,
    muestra,
    cdCalculado,
    ajustadas,
    mayorAjuste,
    conAnalisis,
    subpartidasUsadas: subpartidas.usadas.size,
  };
}
