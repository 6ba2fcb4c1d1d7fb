// La oferta del postor, de un libro o de un texto: precios, análisis y gastos generales.

import { importeVisible } from "@marevia/shared/base/centimos";
import { ErrorUsuario } from "@marevia/shared/base/errores";
import { normaliza } from "@marevia/shared/base/leer";
import { cifra } from "@marevia/shared/texto/formato-num";
import { clave, texto } from "../filas";
import { ErrorLibro, type HojaLibro, leerLibro } from "../leer-libro";
import { leerLimitado } from "../leer-limitado";
import { decodificarTexto } from "../metrados/importar-metrados-leer";
import { celdasDe, lineasDe } from "../texto-delimitado";
import { type LineaApuOferta, puApu } from "./apu-oferta";

/**
 * One priced item of the offer, in the shape handed on to whoever applies it. When apuLineas is
 * present, pu is the sum of those lines and puHoja keeps the main sheet's price for comparison;
 * otherwise pu is the price as read and both optional fields are absent.
 */
export interface PartidaOferta {
  cod: string;
  pu: number;
  /** Null si la oferta no trae metrado. */
  cant: number | null;
  /** El precio sale de su análisis. */
  apuLineas?: LineaApuOferta[];
  /** El que decía la hoja principal. */
  puHoja?: number | null;
}
/**
 * A total per kind of general expense, already summed over its rows.
 */
export interface GastosOferta {
  gg: "Fijo" | "Variable";
  monto: number;
}
/**
 * The two shapes travel in one list and are told apart by the presence of gg.
 */
export type LineaOferta = PartidaOferta | GastosOferta;

/** Una fila con datos y su número en la hoja o en el texto. */
interface FilaLeida {
  /**
   * Counted from 1 and kept from the source even when blank rows are dropped, so error messages
   * point at the row the user sees.
   */
  n: number;
  celdas: readonly unknown[];
}
/**
 * Common shape for text and workbook, so the parsing below does not care where the rows came from.
 * Text fills only principal.
 */
interface Fuente {
  principal: readonly FilaLeida[];
  apu: readonly FilaLeida[];
  gastos: readonly FilaLeida[];
}

export const leerOferta = async (origen: { texto?: string; ruta?: string }): Promise<LineaOferta[]> =>
  lineasDeOferta(await abrir(origen));

/**
 * The order matters: prices may be missing from the main rows when there are analyses,
 * ponerAnalisis then adds lines and new items to the same map, and only afterwards can conPrecio
 * tell which items still lack a price.
 */
export function lineasDeOferta({ principal, apu, gastos }: Fuente): LineaOferta[] {
  const partidas = leerPartidas(principal, apu.length > 0);
  ponerAnalisis(partidas, apu);
  return [...[...partidas.values()].map(conPrecio), ...leerGastos(gastos)];
}

// ——— De dónde se lee ———

const MAX_MB = 50;
/** De los análisis, que son la hoja más larga. */
const MAX_FILAS = 100_000;

const demasiadasFilas = (): ErrorUsuario =>
  new ErrorUsuario(
    `El archivo tiene más de ${cifra(MAX_FILAS, 0)} filas. No se importó nada: elija el que solo tiene la oferta.`,
  );

/**
 * Written text wins over the path, even if it is an empty string, because the test is against
 * undefined. A file is opened as a workbook only with the xlsx or xlsm extension; anything else is
 * decoded as text.
 */
async function abrir({ texto: escrito, ruta = "" }: { texto?: string; ruta?: string }): Promise<Fuente> {
  if (escrito !== undefined) return fuenteDeTexto(escrito);
  const bytes = await leerLimitado(ruta, MAX_MB, "elija el archivo que solo tiene la oferta.");
  if (!/\.xls[xm]$/i.test(ruta)) return fuenteDeTexto(decodificarTexto(bytes));
  try {
    const hojas = await leerLibro(bytes, { filas: MAX_FILAS });
    // A truncated sheet would import part of an offer without notice, so one cut sheet rejects the
    // whole workbook.
    if (hojas.some(({ cortada }) => cortada)) throw demasiadasFilas();
    return fuenteDeLibro(hojas);
  } catch (error) {
    // Only reading errors of the workbook are reworded. The row-limit error thrown inside this
    // same try passes through with its own message.
    if (!(error instanceof ErrorLibro)) throw error;
    throw new ErrorUsuario(`No se pudo leer la oferta: ${error.message}`);
  }
}

export function fuenteDeTexto(escrito: string): Fuente {
  const principal: FilaLeida[] = [];
  for (const { n, linea } of lineasDe(escrito)) {
    // Checked before adding, so 100,000 rows (heading included) fit and the next one stops the
    // reading.
    if (principal.length === MAX_FILAS) throw demasiadasFilas();
    principal.push({ n, celdas: celdasDe(linea, ["\t", ";", ","]) });
  }
  return { principal, apu: [], gastos: [] };
}

export function fuenteDeLibro(hojas: readonly HojaLibro[]): Fuente {
  // Finds the first sheet, in workbook order, whose normalised name starts with one of the given
  // prefixes.
  const llamada = (...comienzos: readonly string[]) =>
    hojas.find(({ nombre }) => comienzos.some(comienzo => normaliza(nombre).startsWith(comienzo)));
  const apu = llamada("apu", "analisis");
  const gastos = llamada("gg", "gastos");
  const otras = hojas.filter(hoja => hoja !== apu && hoja !== gastos);
  // Preference order: a sheet named as the offer or budget, then the first one that is neither
  // analyses nor expenses (skipping "fichas apu" sheets if the analyses have their own), then the
  // first sheet of the book.
  const principal =
    llamada("oferta", "presupuesto") ??
    otras.find(({ nombre }) => !apu || !normaliza(nombre).startsWith("fichas apu")) ??
    hojas[0];
  // Un libro solo con análisis no tiene otra hoja que leer.
  return {
    principal: principal === apu ? [] : filasHoja(principal),
    apu: filasHoja(apu),
    gastos: filasHoja(gastos),
  };
}

/** Una celda con error no está vacía: se lee como un número que no lo es. */
const filasHoja = (hoja: HojaLibro | undefined): FilaLeida[] =>
  (hoja?.filas ?? []).flatMap((fila, f) => {
    // The error keys are "row,column" counted from 1, while f and c count from 0.
    const celdas = fila.map((valor, c) => (hoja!.errores.has(`${f + 1},${c + 1}`) ? Number.NaN : valor));
    return celdas.some(celda => texto(celda) !== "") ? [{ n: f + 1, celdas }] : [];
  });

// ——— Columnas ———

type Titulos = readonly string[];
/**
 * Titles are compared whole against the normalised cell, so new synonyms must be written in that
 * normalised form. "Precio ofertado", for instance, would not match.
 */
const PRINCIPAL = {
  cod: ["cod", "codigo"],
  pu: ["pu", "p.u.", "precio", "precio unitario", "precio unitario ofertado"],
};
const METRADO = { cant: ["metrado", "cantidad"] };
const APU = {
  par: ["partida", "cod", "codigo", "codigo de partida"],
  cant: ["cantidad", "aporte", "cant", "cant."],
  precio: ["precio", "pu", "p.u.", "precio unitario"],
};
const INSUMO = {
  // Los análisis del programa dejan vacía la cantidad de lo que se mide por cuadrilla.
  aporte: ["aporte"],
  insumo: ["insumo", "recurso", "codigo del insumo", "cod. insumo"],
  desc: ["descripcion", "descripcion del insumo", "descripcion del recurso"],
  und: ["und", "und.", "unidad", "u."],
};
const GASTOS = { tipo: ["tipo", "fijo o variable"], monto: ["monto", "parcial", "total", "importe"] };

type Leida<C extends string> = { n: number } & Readonly<Record<C, unknown>>;

/** El encabezado es la primera fila con todos los títulos obligatorios; una columna ausente es -1. */
function columnasDe<C extends string>(
  filas: readonly FilaLeida[],
  obligatorias: Readonly<Record<string, Titulos>>,
  opcionales: Readonly<Record<string, Titulos>>,
): { fila: number; col: Readonly<Record<C, number>> } | null {
  // Rows above the heading, such as a title or the client's data, are skipped simply because they
  // lack the required titles.
  for (const [fila, { celdas }] of filas.entries()) {
    const titulos = celdas.map(celda => normaliza(texto(celda)));
    // For each field the leftmost matching column wins, and -1 marks a title that is not there.
    const col = Object.fromEntries(
      Object.entries({ ...obligatorias, ...opcionales }).map(([campo, nombres]) => [
        campo,
        titulos.findIndex(titulo => nombres.includes(titulo)),
      ]),
    );
    if (Object.keys(obligatorias).every(campo => col[campo]! >= 0))
      return { fila, col: col as Record<C, number> };
  }
  return null;
}

/** Las filas bajo el encabezado, por columna; null si no hay encabezado. */
function bajoEncabezado<C extends string, O extends string = never>(
  filas: readonly FilaLeida[],
  obligatorias: Readonly<Record<C, Titulos>>,
  opcionales = {} as Readonly<Record<O, Titulos>>,
): Leida<C | O>[] | null {
  const encabezado = columnasDe<C | O>(filas, obligatorias, opcionales);
  if (!encabezado) return null;
  const columnas = Object.entries<number>(encabezado.col);
  return filas.slice(encabezado.fila + 1).map(({ n, celdas }) => {
    // A column at -1 and a row shorter than the heading both give undefined, which becomes null
    // and is later treated as an empty cell.
    const leidas = columnas.map(([campo, columna]) => [campo, celdas[columna] ?? null]);
    return { n, ...Object.fromEntries(leidas) } as Leida<C | O>;
  });
}

// ——— Números ———

const MILLARES = /^[-+]?[1-9]\d{0,2}(,\d{3})+(\.\d*)?$/;
/**
 * Anchored at both ends, so "12 m" or a leftover comma fails instead of being read in part. It
 * admits "5.", ".5" and exponents.
 */
const DECIMAL = /^[-+]?(\d+\.?\d*|\.\d+)(e[-+]?\d+)?$/i;

/** La coma agrupa millares solo como en 1,234; si no, una sola es la decimal. Vacío es 0. */
export function numeroDeOferta(valor: unknown): number {
  if (typeof valor === "number") return valor;
  const escrito = texto(valor).replace(/\s/g, "");
  if (escrito === "") return 0;
  // "1,234" fits the thousands pattern and gives 1234; "0,0125" does not, as it starts with 0, and
  // gives 0.0125. "1.234,56" keeps its comma because it has a point, and "1,23,4" has only its
  // first comma replaced, so both end as NaN.
  const conPunto = MILLARES.test(escrito)
    ? escrito.replaceAll(",", "")
    : escrito.includes(".")
      ? escrito
      : escrito.replace(",", ".");
  return DECIMAL.test(conPunto) ? Number(conPunto) : Number.NaN;
}

/**
 * Folds negative and infinite values into NaN, so callers need a single check for an unacceptable
 * amount.
 */
const importeDe = (valor: unknown): number => {
  const n = numeroDeOferta(valor);
  return n >= 0 && Number.isFinite(n) ? n : Number.NaN;
};
/**
 * Asked before converting, because numeroDeOferta turns an empty cell into 0 and a missing price
 * must not pass for a price of zero.
 */
const vacia = (valor: unknown): boolean => texto(valor) === "";

/**
 * Returning never lets it close a chain of ?? and leaves the value non-null for the compiler.
 */
function rechazar(mensaje: string): never {
  throw new ErrorUsuario(mensaje);
}

// ——— Partidas ———

type EnCurso = Omit<PartidaOferta, "pu"> & { pu: number | null };
/**
 * Keyed by clave(cod), so "a" and "A" are the same item. Insertion order becomes the order of the
 * result.
 */
type Partidas = Map<string, EnCurso>;

function leerPartidas(filas: readonly FilaLeida[], conApu: boolean): Partidas {
  // A workbook with only analyses has no main rows; its items are all created by ponerAnalisis.
  if (conApu && filas.length === 0) return new Map();
  // Tries the heading with code and price first; if there are analyses, a heading with just the
  // code will do, and pu stays undefined.
  const leidas: readonly (Leida<"cod"> & { readonly pu?: unknown; readonly cant?: unknown })[] =
    bajoEncabezado(filas, PRINCIPAL, METRADO) ??
    (conApu ? bajoEncabezado(filas, { cod: PRINCIPAL.cod }, METRADO) : null) ??
    rechazar(
      "La oferta debe tener una fila de encabezado con las columnas «Código» y «Precio unitario» (y, si quiere, «Metrado»). En un Excel, los APU van en una hoja «APU» y los gastos generales en una hoja «Gastos generales».",
    );
  const partidas: Partidas = new Map();
  const filaDe = new Map<string, number>();
  for (const { n, cod: escrito, pu, cant } of leidas) {
    const cod = texto(escrito);
    if (cod === "") continue;
    const repetida = filaDe.get(clave(cod));
    if (repetida !== undefined)
      rechazar(
        `La oferta trae dos veces la partida ${cod}: en las filas ${repetida} y ${n}. Deje una sola y vuelva a importarla.`,
      );
    filaDe.set(clave(cod), n);
    // Null means no price was given and is settled later by conPrecio; it also passes the NaN
    // check below.
    const precio = vacia(pu) ? null : importeDe(pu);
    if (Number.isNaN(precio)) rechazar(`Revise el precio unitario de la fila ${n} (código ${cod}).`);
    const metrado = vacia(cant) ? null : importeDe(cant);
    if (Number.isNaN(metrado)) rechazar(`Revise el metrado de la fila ${n} (código ${cod}).`);
    partidas.set(clave(cod), { cod, pu: precio === null ? null : importeVisible(precio), cant: metrado });
  }
  return partidas;
}

function ponerAnalisis(partidas: Partidas, filas: readonly FilaLeida[]): void {
  if (filas.length === 0) return;
  const leidas =
    bajoEncabezado(filas, APU, INSUMO) ??
    rechazar(
      "La hoja «APU» de la oferta debe tener las columnas «Partida», «Cantidad» y «Precio» (del insumo).",
    );
  for (const { n, ...fila } of leidas) {
    const par = texto(fila.par);
    if (par === "") continue;
    // The aporte column takes precedence when filled; otherwise the quantity is used.
    const escrita = vacia(fila.aporte) ? fila.cant : fila.aporte;
    // A row with neither quantity nor price is passed over. If only one is empty, that one counts
    // as 0.
    if (vacia(escrita) && vacia(fila.precio)) continue;
    const [cant, precio] = [importeDe(escrita), importeDe(fila.precio)];
    // NaN spreads through the sum, so one check covers both values.
    if (Number.isNaN(cant + precio))
      rechazar(`Revise la cantidad y el precio de la fila ${n} de la hoja «APU» (partida ${par}).`);
    let partida = partidas.get(clave(par));
    // An item found only in the analyses is added with its normalised code, so "nueva" comes out
    // as "NUEVA".
    if (!partida) partidas.set(clave(par), (partida = { cod: clave(par), pu: null, cant: null }));
    partida.apuLineas ??= [];
    partida.apuLineas.push({
      ...{ par, cant, precio },
      insumo: texto(fila.insumo).slice(0, 60),
      desc: texto(fila.desc).slice(0, 120),
      und: texto(fila.und).slice(0, 12),
    });
  }
}

function conPrecio({ pu, apuLineas, ...partida }: EnCurso): PartidaOferta {
  // The analysis overrides the sheet: lines of 2 × 10 and 0.5 × 3 give 21.5 even if the sheet said
  // 20, which remains in puHoja.
  if (apuLineas) return { ...partida, apuLineas, pu: puApu(apuLineas, true), puHoja: pu };
  return pu === null
    ? rechazar(`La partida ${partida.cod} de la oferta no tiene precio unitario ni APU.`)
    : { ...partida, pu };
}

// ——— Gastos generales ———

function leerGastos(filas: readonly FilaLeida[]): GastosOferta[] {
  if (filas.length === 0) return [];
  const leidas =
    bajoEncabezado(filas, GASTOS) ??
    rechazar(
      "La hoja «Gastos generales» de la oferta debe tener las columnas «Tipo» (fijo o variable) y «Monto».",
    );
  const sumas = { Fijo: 0, Variable: 0 };
  for (const { n, tipo, monto } of leidas) {
    const escrito = normaliza(texto(tipo));
    // Total rows are skipped so that their amount is not added on top of the rows they sum.
    if (escrito === "" || escrito.startsWith("total") || vacia(monto)) continue;
    // Unlike prices, a negative amount is accepted here and reduces the sum of its kind.
    const importe = numeroDeOferta(monto);
    if (!Number.isFinite(importe)) rechazar(`Revise el monto de la fila ${n} de la hoja «Gastos generales».`);
    if (escrito.startsWith("fij")) sumas.Fijo += importe;
    else if (escrito.startsWith("var")) sumas.Variable += importe;
    else
      rechazar(`La fila ${n} de la hoja «Gastos generales» debe decir si el gasto es «Fijo» o «Variable».`);
  }
  // Once there are rows, both kinds are returned, with 0 for the one that had none. Rounding is
  // applied to the sum, not to each row.
  return (["Fijo", "Variable"] as const).map(gg => ({ gg, monto: importeVisible(sumas[gg]) }));
}
