// Una obra generada del tamaño de las más grandes que se trabajan, con sus meses cerrados.
import { numeroDeControl } from "@marevia/engine/compute/control/index";
import { parametrosAlCerrar } from "@marevia/engine/compute/modo-cierre";
import type { FilaEntrada, ObraInput } from "@marevia/engine/tipos";
import { r2 } from "@marevia/shared/base/round";
import { TABLES } from "@marevia/shared/catalogo";

type Campos = Record<string, string | number | null>;
type Fila = FilaEntrada & { [campo: string]: string | number | null };

/**
 * With the constants below this gives 5,000 × 6 = 30,000 analysis lines and 5,000 × 12 = 60,000
 * progress rows, so a change here multiplies through several tables.
 */
const PARTIDAS = 5000;
const LINEAS_POR_PARTIDA = 6;
const RECURSOS = 2000;
const CERRADOS = 36;
/** Cada partida se ejecuta en doce meses seguidos, un avance por mes. */
const MESES = 12;
/**
 * Nine keeps the second part of an item between 01 and 09. The first part may pass two digits,
 * because padding doesn't cut: partida 4999 gets the item 556.05.
 */
const POR_TITULO = 9;
/**
 * In months, and longer than CERRADOS, so the index table also covers months that are still open.
 */
const PLAZO = 40;

/** Filas completas e inmutables, como las entrega la base de datos. */
function tabla(nombre: keyof typeof TABLES, filas: readonly Campos[]): readonly Fila[] {
  // Starts from a row with null in each column of the catalogue, so a caller names just the
  // columns it fills. What the caller gives is spread last and wins over the nulls.
  const vacia = Object.fromEntries(TABLES[nombre].fields.map(campo => [campo.key, null]));
  return Object.freeze(
    filas.map((f, i) => Object.freeze({ id: `f${i}`, ord: i + 1, ...vacia, ...f }) as Fila),
  );
}
/**
 * The callback receives a zero-based index, so callers that need periods or monomial numbers add 1
 * themselves.
 */
const repetir = <T>(n: number, hacer: (i: number) => T): T[] => Array.from({ length: n }, (_, i) => hacer(i));
const dosCifras = (n: number) => String(n).padStart(2, "0");
/** El día 15 de un período; la obra empieza el 1 de enero de 2022. */
const fecha = (per: number) => `${2022 + Math.floor((per - 1) / 12)}-${dosCifras(((per - 1) % 12) + 1)}-15`;

/**
 * The cut-off is CERRADOS + 1 = 37, the first month without a closing. The rates gg, ut, igv and
 * ret are written again as literals in cerrar, so a change here must be made there too, or the
 * stored closings stop matching the project.
 */
const PROYECTO: Campos = {
  nombre: "Obra generada",
  codigo: "G-1",
  moneda: "PEN",
  regimen: "Ley 32069",
  inicio: "2022-01-01",
  plazo: PLAZO * 30,
  gg: 0.1,
  ut: 0.08,
  igv: 0.18,
  reaj: "Sí",
  reaj_base: "Valorización (CD+GG+U)",
  ded_ad: "Sí",
  amort: "Proporcional",
  ret: 0.05,
  ret_base: "Total con IGV",
  version_calculo: "2",
  base_io: "1992",
  corte: CERRADOS + 1,
};

/**
 * The coefficients add up to 1. As the base and monthly indices are all 100, the formula gives K =
 * 1, which is the value cerrar stores.
 */
const INDICES = [
  { cod: "21", coef: 0.4 },
  { cod: "39", coef: 0.2 },
  { cod: "47", coef: 0.3 },
  { cod: "49", coef: 0.1 },
];
/**
 * The order matters: resource i takes entry i % 3, and presupuesto relies on the material being at
 * position 1.
 */
const TIPOS = [
  { tipo: "Mano de obra", und: "hh", iu: "47" },
  { tipo: "Material", und: "und", iu: "21" },
  { tipo: "Equipo", und: "hm", iu: "49" },
];

/** Una partida: cuánto avanza cada mes, a qué precio y desde qué período. */
const partida = (i: number) => ({
  cod: `P${i}`,
  item: `${dosCifras(Math.floor(i / POR_TITULO) + 1)}.${dosCifras((i % POR_TITULO) + 1)}`,
  cant: 1 + (i % 7),
  pu: 100 + (i % 50) + 0.25,
  ini: 1 + (i % (CERRADOS + 2 - MESES)),
});
type Partida = ReturnType<typeof partida>;

/**
 * Quantity accumulated up to the end of a period, held between zero and twelve months. With ini 3
 * and cant 2 it gives 0 in period 2, 2 in period 3 and 24 from period 14 on.
 */
const ejecutado = ({ ini, cant }: Partida, per: number) => Math.min(MESES, Math.max(0, per - ini + 1)) * cant;

function presupuesto(partidas: readonly Partida[]) {
  // The first partida of each group of nine brings its chapter title just before it, so titles and
  // partidas come out in item order.
  const filas = partidas.flatMap((p, i): Campos[] => {
    const { cod, item } = p;
    const fila = {
      item,
      cod,
      tipo: "Partida",
      desc: `Partida ${cod}`,
      und: "m3",
      rend: 20,
      metd: p.cant * MESES,
    };
    const titulo = { item: p.item.split(".")[0]!, tipo: "Título", desc: "Capítulo" };
    return i % POR_TITULO === 0 ? [titulo, fila] : [fila];
  });
  const lineas = partidas.flatMap((p, i) =>
    repetir(LINEAS_POR_PARTIDA, k => {
      // The step of 331 keeps the six resources of a partida distinct, since 5 × 331 = 1,655 is
      // below 2,000. Partida 0 uses R0, R331, R662, R993, R1324 and R1655.
      const rec = (i * 13 + k * 331) % RECURSOS;
      const comun = { par: p.cod, rec: `R${rec}` };
      // A remainder of 1 is a material in TIPOS, measured by quantity with waste. Labour and
      // equipment go by crew. R331 leaves 1 when divided by 3, so it is a material.
      return rec % TIPOS.length === 1
        ? { ...comun, met: "Cantidad", cant: 1.5, cuad: null, desp: 0.05 }
        : { ...comun, met: "Cuadrilla", cant: null, cuad: 1, desp: null };
    }),
  );
  return {
    recursos: tabla(
      "recursos",
      repetir(RECURSOS, i => ({
        cod: `R${i}`,
        desc: `Recurso ${i}`,
        precio: 5 + (i % 40),
        ...TIPOS[i % TIPOS.length],
      })),
    ),
    partidas: tabla("partidas", filas),
    apu: tabla("apu", lineas),
  };
}

/** El JSON como llega de la base de datos: en una sola pieza y no en las partes con que se armó. */
const comoLeido = (v: object): string =>
  new TextDecoder().decode(new TextEncoder().encode(JSON.stringify(v)));

/** El cierre de un mes sin adelantos ni cambio en los índices: K es 1 y no hay reajuste. */
function cerrar(partidas: readonly Partida[], per: number) {
  // A partida gets a row even in months when it doesn't advance, with cper 0. Prices end in .25
  // and quantities are whole, so the amounts are exact to the cent and macum equals the sum of the
  // monthly mper values.
  const detalle = partidas.map(p => {
    const cacum = ejecutado(p, per);
    // The difference of two accumulated values is cant while the partida is running and 0 before
    // it starts or after its twelfth month.
    const cper = cacum - ejecutado(p, per - 1);
    const total = p.cant * MESES;
    return {
      per,
      cod: p.cod,
      item: p.item,
      desc: `Partida ${p.cod}`,
      und: "m3",
      cvig: total,
      pu: p.pu,
      cper,
      cacum,
      mper: r2(cper * p.pu),
      macum: r2(cacum * p.pu),
      mvig: r2(total * p.pu),
      idc: `C${dosCifras(per)}-G-1`,
      clave: `${per}|${p.cod}`,
    };
  });
  // Each figure is rounded before the next one uses it, so the stored amounts add up among
  // themselves to the cent. Removing an intermediate r2 could move the total.
  const cd = r2(detalle.reduce((s, d) => s + d.mper, 0));
  const gg = r2(cd * 0.1);
  const ut = r2(cd * 0.08);
  const sub = r2(cd + gg + ut);
  const igv = r2(sub * 0.18);
  const tot = r2(sub + igv);
  const ret = r2(tot * 0.05);
  // The same detail under the names used in "~partes": the month's quantity and amount, plus the
  // accumulated quantity.
  const lineas = detalle.map(d => ({ cod: d.cod, cant: d.cper, monto: d.mper, acum: d.cacum }));
  // With reaj and the deductions at 0, sub is also the valuation v, and abono equals neto because
  // detr is 0. The closing is dated on the 15th of the following month: period 36 closes on
  // 2025-01-15.
  const cierre: Campos = {
    ...{ per, fecha: fecha(per + 1), mes: `P${per}`, cd, gg, ut, v: sub, k: 1, reaj: 0 },
    ...{ ddir: 0, dmat: 0, adir: 0, amat: 0, rreg: 0, aav: 0, dav: 0, dr: 0, rad: 0, draj: 0 },
    ...{ sub, igv, tot, ret, neto: r2(tot - ret), detr: 0, abono: r2(tot - ret) },
    ctrl: numeroDeControl(detalle),
    tipoidx: "Definitivo",
    estado: "Cerrado",
    bases_fad: comoLeido({
      "~partes": [{ tipo: "OP", clave: "OP", titulo: "Obra principal", cd, gg, ut, v: sub, reaj: 0, lineas }],
      "~par": parametrosAlCerrar({ id: "proyecto", ord: 0, ...PROYECTO }),
      "~adelantos": [],
    }),
  };
  return { detalle, cierre };
}

/** 5,000 partidas, 30,000 líneas de análisis, 36 meses cerrados y 60,000 avances. */
export function obraCerrada(): Partial<ObraInput> {
  // This one list feeds the budget, contract, programme, progress and closings, which is why their
  // codes, prices and quantities agree.
  const partidas = repetir(PARTIDAS, partida);
  // The closings need no order among themselves, because ejecutado works out the accumulated
  // quantity from the period alone. They add 36 × 5,000 = 180,000 detail rows.
  const cierres = repetir(CERRADOS, i => cerrar(partidas, i + 1));
  // Progress rows put one cant in each month from ini on, the same rule ejecutado follows, so they
  // match the closings. Start months run from 1 to 26, and those starting in 26 end in month 37,
  // which leaves progress in the open period.
  return {
    proyecto: Object.freeze({ id: "proyecto", ord: 0, ...PROYECTO }),
    ...presupuesto(partidas),
    iu: tabla(
      "iu",
      INDICES.map(({ cod }) => ({ cod, desc: `Índice ${cod}` })),
    ),
    polinomica: tabla(
      "polinomica",
      INDICES.map(({ cod }, i) => ({ iu: cod, mono: i + 1 })),
    ),
    contrato: tabla(
      "contrato",
      partidas.map(p => ({
        item: p.item,
        cod: p.cod,
        desc: `Partida ${p.cod}`,
        und: "m3",
        cbase: p.cant * MESES,
        pu: p.pu,
        origen: "Base",
        doc: "Contrato",
        fecha: "2021-12-01",
        estado: "Aprobado",
      })),
    ),
    programa: tabla(
      "programa",
      partidas.map(p => ({ par: p.cod, ini: p.ini, dur: MESES, pct: null })),
    ),
    reajusteMonomios: tabla(
      "reajuste_monomio",
      INDICES.map(({ cod, coef }, i) => ({ num: i + 1, elem: cod, iu: cod, coef, io: 100, iu_dic25: 100 })),
    ),
    reajusteIndices: tabla(
      "reajuste_indice",
      INDICES.flatMap((_, i) => repetir(PLAZO, n => ({ num: i + 1, per: n + 1, valor: 100 }))),
    ),
    reajusteTipos: tabla(
      "reajuste_tipo",
      repetir(CERRADOS, n => ({ per: n + 1, tipo: "Definitivo" })),
    ),
    avances: tabla(
      "avances",
      partidas.flatMap((p, i) =>
        repetir(MESES, k => ({
          ref: `A${i}-${k}`,
          fecha: fecha(p.ini + k),
          par: p.cod,
          cant: p.cant,
          estado: "Aprobado",
          resp: "Residente",
          doc: "Parte diario",
        })),
      ),
    ),
    cierres: tabla(
      "cierres",
      cierres.map(c => c.cierre),
    ),
    cierreDetalle: tabla(
      "cierre_detalle",
      cierres.flatMap(c => c.detalle),
    ),
  };
}
