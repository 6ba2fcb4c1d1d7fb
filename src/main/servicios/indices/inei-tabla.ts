// Una tabla de factores mensuales: mes, factor, factor de mano de obra y resolución.
import { normaliza } from "@marevia/shared/texto/valores";
import { texto } from "../filas";
import { celdasDe, lineasDe } from "../texto-delimitado";
import { errorInei, esFactor, type FactorInei, mesInei, numeroInei } from "./inei-factores";

type Celdas = readonly unknown[];

export function* filasDeTexto(dado: string): Generator<string[]> {
  for (const { linea } of lineasDe(dado)) yield celdasDe(linea, ["\t", ";", ","]);
}

interface Columnas {
  mes: number;
  factor: number;
  mano: number;
  rj: number;
}
/**
 * Positions used when the first row is already data.
 */
const SIN_ENCABEZADO: Columnas = { mes: 0, factor: 1, mano: 2, rj: 3 };
const ES_MES = /^mes\b/;
/**
 * The lookahead keeps out words that merely begin with those letters: «m.o.» matches, «monto» does
 * not.
 */
const ES_MANO = /\bm\.? ?o\.?(?!\w)|mano de obra/;
const ES_RJ = /^r\.? ?j\b|^resoluci/;
const ES_FACTOR = /^(factor|total)/;

function columnasDe(primera: Celdas): Columnas | null {
  const titulos = primera.map(celda => normaliza(texto(celda)));
  // A first cell that reads as a month means the row is data, so it must not be consumed as a
  // header.
  if (mesInei(primera[0]) || !titulos.some(t => ES_MES.test(t))) return null;
  const mano = titulos.findIndex(t => ES_MANO.test(t));
  const rj = titulos.findIndex(t => ES_RJ.test(t));
  // «Factor de M.O.» also begins with «factor», so the labour and resolution columns are found
  // first and excluded here. Those two may stay at -1, and `leerFila` then gets undefined for
  // them; only the factor is compulsory.
  const factor = titulos.findIndex((t, i) => i !== mano && i !== rj && ES_FACTOR.test(t));
  if (factor < 0) {
    throw errorInei(
      "El encabezado debe tener las columnas «Mes» y «Factor» (y, si quiere, «Factor de M.O.» y «R.J.»).",
    );
  }
  return { mes: titulos.findIndex(t => ES_MES.test(t)), factor, mano, rj };
}

const MAX_ERRORES = 5;
const MAX_RJ = 60;

/** Más de un siglo de meses: lo que sigue no es una tabla de factores. */
export const MAX_FILAS = 1500;

export function leerTablaFactores(dadas: Iterable<Celdas>): FactorInei[] {
  const filas: Celdas[] = [];
  for (const celdas of dadas) {
    if (!celdas.some(celda => texto(celda))) continue;
    // The check comes before the push, so row 1500 is accepted and the next one throws. A header
    // counts, blank rows do not.
    if (filas.length === MAX_FILAS) {
      throw errorInei(
        "El archivo tiene demasiadas filas para ser una tabla de factores, que lleva una por mes. No se importó nada: revise que sea el archivo correcto.",
      );
    }
    filas.push(celdas);
  }
  if (filas.length === 0) {
    throw errorInei("El archivo no tiene filas de factores (mes AAAA-MM; factor; factor de M.O.; R.J.).");
  }
  const columnas = columnasDe(filas[0]!);
  const desde = columnas ? 1 : 0;
  const vistos = new Set<string>();
  const errores: string[] = [];
  const factores: FactorInei[] = [];
  // Every row is read before deciding, so the user gets the faults together and no partial table
  // is returned. Numbering counts the rows kept, header included: the first one after a header is
  // «fila 2».
  filas.slice(desde).forEach((celdas, i) => {
    const leido = leerFila(celdas, columnas ?? SIN_ENCABEZADO, vistos);
    if (typeof leido === "string") errores.push(`fila ${desde + i + 1}${leido}`);
    else factores.push(leido);
  });
  if (errores.length > 0) {
    // With seven faults the message lists five and adds «y 2 más»; the detail carries all seven.
    const demas = errores.length - MAX_ERRORES;
    throw errorInei(
      `No se importó ningún factor: ${errores.slice(0, MAX_ERRORES).join("; ")}${demas > 0 ? `; y ${demas} más` : ""}.`,
      errores.join("\n"),
    );
  }
  return factores;
}

/** El factor de la fila, o qué tiene de malo. */
function leerFila(celdas: Celdas, columnas: Columnas, vistos: Set<string>): FactorInei | string {
  const de = (columna: keyof Columnas): unknown => celdas[columnas[columna]];
  const mes = mesInei(de("mes"));
  if (!mes) {
    return `: mes «${texto(de("mes"))}» no válido (escriba AAAA-MM, por ejemplo 2026-09)`;
  }
  const factor = numeroInei(de("factor"));
  if (!esFactor(factor)) {
    return ` (${mes}): factor «${texto(de("factor"))}» no válido (un número entre 0.5 y 2, como 1.0037)`;
  }
  // An empty cell means there is no labour factor, whereas one with unreadable text gives NaN and
  // is rejected below.
  const mano = texto(de("mano")) ? numeroInei(de("mano")) : null;
  if (mano !== null && !esFactor(mano)) {
    return ` (${mes}): factor de M.O. «${texto(de("mano"))}» no válido`;
  }
  // The month is noted only once the rest of the row is valid, so a row with a bad factor does not
  // also make a later row for that month look repeated.
  if (vistos.has(mes)) return `: el mes ${mes} está repetido`;
  vistos.add(mes);
  return { mes, factor, factor_mo: mano, rj: texto(de("rj")).slice(0, MAX_RJ) || null };
}
