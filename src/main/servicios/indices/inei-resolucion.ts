// El cuadro de factores de una resolución jefatural del INEI: uno por tipo de edificación y área.
import { LISTAS } from "@marevia/shared/catalogo";
import { pad } from "@marevia/shared/texto/valores";
import { texto } from "../filas";
import { errorInei, esFactor, type FactorInei, numeroDeMes, numeroInei } from "./inei-factores";

const TIPOS_RJ: readonly string[] = LISTAS.ineiTipo;

interface FactoresTipo {
  mo: number;
  resto: number;
  total: number;
}
export interface CuadroRjInei {
  rj: string;
  /** "AAAA-MM" */
  mes: string;
  /** Por área, los factores de cada tipo en el orden de `TIPOS_RJ`. */
  areas: ReadonlyMap<number, readonly FactoresTipo[]>;
}

const NUMERO_RJ = /N\s*[°º.o]\s*(\d{1,4})\s*-\s*(\d{4})\s*-\s*INEI/i;
const PERIODO = /per[ií]odo del 1 al \d{1,2} de ([a-záéíóúñ]+)(?: del?)? (\d{4})/i;
/**
 * A row is an area number followed by exactly twelve figures with one whole digit and four
 * decimals, and nothing else on the line. The twelve are read as triples, one for each entry of
 * `TIPOS_RJ`, so entry 0 takes figures 0 to 2 and entry 1 takes 3 to 5.
 */
const FILA = /^\s*(\d{1,2})((?:\s+\d[.,]\d{4}){12})\s*$/;

/** Null cuando el texto no es una resolución con su cuadro. */
export function parsearRjInei(dado: string): CuadroRjInei | null {
  const lineas = dado.replaceAll("\r", "").split("\n");
  // Sentences may be split across lines, so the number and the period are searched in one run of
  // text, while the rows of the table still need the original lines.
  const seguido = lineas.join(" ").replace(/\s+/g, " ");
  const inicio = seguido.search(/factores de reajuste/i);
  const areas = areasDe(lineas);
  // Without the phrase or without one valid row the text is simply not a resolution. Past this
  // point a missing piece is an error the user has to solve.
  if (inicio < 0 || areas.size === 0) return null;

  // Antes de esa frase se citan otras resoluciones.
  const resolucion = seguido.slice(inicio);
  const [, numero, anio] = NUMERO_RJ.exec(resolucion) ?? [];
  if (!numero || !anio) {
    throw errorInei(
      "El cuadro de factores no trae el número de la resolución jefatural del INEI («N° …-INEI»): importe el texto completo de la resolución.",
    );
  }
  const [, nombreMes = "", anioMes] = PERIODO.exec(resolucion) ?? [];
  const mes = numeroDeMes(nombreMes);
  if (!mes) {
    throw errorInei(
      `La resolución ${numero}-${anio}-INEI no dice el período de los factores («producidas en el período del 1 al … de <mes> de <año>»): importe el texto completo de la resolución.`,
    );
  }
  return { rj: `R.J. N° ${numero.padStart(3, "0")}-${anio}-INEI`, mes: `${anioMes}-${pad(mes)}`, areas };
}

function areasDe(lineas: readonly string[]): Map<number, FactoresTipo[]> {
  const areas = new Map<number, FactoresTipo[]>();
  for (const linea of lineas) {
    const [, numero, valores = ""] = FILA.exec(linea) ?? [];
    const area = Number(numero);
    const factores = valores.trim().split(/\s+/).map(numeroInei);
    // A line that does not match leaves `area` as NaN, and the negated comparison rejects it. One
    // factor outside the limits drops the whole row, and when an area appears twice the first row
    // stays.
    if (!(area >= 1 && area <= 13) || areas.has(area) || !factores.every(esFactor)) continue;
    areas.set(
      area,
      TIPOS_RJ.map((_, i) => {
        const [mo, resto, total] = factores.slice(i * 3) as [number, number, number];
        return { mo, resto, total };
      }),
    );
  }
  return areas;
}

/** El factor que le toca a una obra. */
export function factorDeRj({ rj, mes, areas }: CuadroRjInei, tipo: unknown, dada: unknown): FactorInei {
  const i = TIPOS_RJ.indexOf(texto(tipo));
  if (i < 0) {
    throw errorInei(
      "Indique en Proyecto el tipo de edificación de los factores del INEI: la resolución trae un factor por tipo.",
    );
  }
  // An empty cell given as null becomes 0 and fails the range, as does a fraction such as 4.5.
  const area = Number(dada);
  if (!(Number.isInteger(area) && area >= 1 && area <= 13)) {
    throw errorInei(
      "Indique en Proyecto el área geográfica (1 a 13) de los factores del INEI: la resolución trae un factor por área.",
    );
  }
  // The area can be valid and still be absent here, because `areasDe` skips rows it cannot read.
  const factores = areas.get(area)?.[i];
  if (!factores) {
    throw errorInei(`La ${rj} no trae la fila del área geográfica ${area}: revise el texto importado.`);
  }
  return { mes, factor: factores.total, factor_mo: factores.mo, rj };
}
