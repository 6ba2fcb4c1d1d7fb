// El acero de todas las partidas, por diámetro.

import { numero } from "@marevia/shared/base/leer";
import { r2 } from "@marevia/shared/base/round";
import { factorUnidadAcero } from "@marevia/shared/metrados/metrados-planilla";
import { CIFRA, columnas, lista, TEXTO, total } from "../../lista";
import { n4 } from "../../pagina";
import { nota, num, textos } from "../../piezas";
import { type ModeloMetrados, planillasDeAcero } from "./metrados-modelo";

interface Suma {
  readonly lbl: string;
  readonly kgm: number;
  readonly longitud: number;
  readonly peso: number | null;
}
/**
 * The weight is text because it may carry the asterisk that points to the note below the table.
 */
interface Diametro {
  readonly lbl: string;
  readonly longitud: number;
  readonly kgm: number;
  readonly peso: string;
  readonly und: string;
}
const DIAMETROS = columnas<Diametro>(
  ["Diámetro", d => `Ø ${d.lbl}`, TEXTO],
  ["Longitud (m)", d => d.longitud, CIFRA],
  ["kg/m", d => d.kgm, kgm => n4(kgm, 3)],
  ["Peso", d => d.peso, String],
  ["Und.", d => d.und, { clase: "n", celda: TEXTO.celda }],
);

/**
 * Null is contagious: one unknown weight leaves the whole sum unknown instead of printing a total
 * that is too low.
 */
const sumar = (a: number | null, b: number | null) => (a === null || b === null ? null : r2(a + b));

/** Un acero medido solo por su peso no dice de qué diámetro es. */
function sinDiametro(modelo: ModeloMetrados, esp: string | null): string {
  const partidas = planillasDeAcero(modelo, esp).flatMap(({ nodo, vista: { diametros } }) => {
    const deBarras = diametros.map(({ peso }) => peso).reduce(sumar, 0);
    // What the partida has beyond its bars: 500.00 against 304.61 leaves 195.39, which is listed.
    // If the weight of the bars is unknown the remainder counts as 0, so nothing is claimed about
    // it. Remainders under 1, in the partida's own unit, are left out.
    const resto = deBarras === null ? 0 : r2((numero(nodo.met) ?? 0) - deBarras);
    return resto >= 1 ? [`${nodo.item} ${nodo.desc} (${n4(resto)} ${nodo.und ?? "kg"})`] : [];
  });
  return partidas.length > 0
    ? nota(`No incluye lo medido por su peso, sin barras: ${partidas.join("; ")}.`)
    : "";
}

export function resumenDeAcero(modelo: ModeloMetrados, esp: string | null): string {
  // Kilograms and tonnes are kept apart because their weights cannot be added; each unit gets its
  // own rows and its own total.
  const porUnidad = { kg: new Map<string, Suma>(), t: new Map<string, Suma>() };
  for (const { nodo, vista } of planillasDeAcero(modelo, esp)) {
    const suyas = porUnidad[factorUnidadAcero(nodo.und) === 1 ? "kg" : "t"];
    for (const { diam, lbl, kgm, longitud, peso } of vista.diametros) {
      // The unit weight is part of the key, so one diameter used with two different kg/m values
      // gives two rows and each can be checked against its own.
      const clave = `${diam}|${kgm}`;
      const previa = suyas.get(clave) ?? { lbl, kgm, longitud: 0, peso: 0 };
      suyas.set(clave, {
        ...previa,
        longitud: r2(previa.longitud + longitud),
        peso: sumar(previa.peso, peso),
      });
    }
  }
  // Set while the rows are being built, so it can be read only after filas is complete.
  let conDiferencia = false;
  const filas = Object.entries(porUnidad).flatMap(([und, diametros]) => {
    if (diametros.size === 0) return [];
    const factor = und === "t" ? 0.001 : 1;
    const suyas = [...diametros.values()].map(({ lbl, kgm, longitud, peso }) => {
      // Both sides are rounded to two decimals, so a real difference is at least 0.01 and the
      // 0.004 only absorbs floating-point noise. For 2,700 m × 0.994 × 0.001 = 2.6838, rounded to
      // 2.68, a summed weight of 2.68 gets no asterisk.
      const difiere = peso !== null && Math.abs(peso - r2(longitud * kgm * factor)) > 0.004;
      conDiferencia ||= difiere;
      return { lbl, longitud, kgm, peso: n4(peso) + (difiere ? " *" : ""), und };
    });
    // Adds the weights as printed, not longitud × kg/m again, so the column adds up: 7.75 + 15.12
    // + 281.74 = 304.61.
    const pesos = [...diametros.values()].map(({ peso }) => peso).reduce(sumar, 0);
    return [...suyas, total("Total", num(pesos), textos(und))];
  });
  if (filas.length === 0) return "";
  const diferencia = conDiferencia
    ? nota(
        "* Suma de los pesos de cada partida: cada partida redondea su peso por diámetro (y las filas de acero de una versión anterior, fila por fila), por eso difiere en céntimos de longitud × kg/m.",
      )
    : "";
  return `<h2>Acero de refuerzo por diámetro</h2>${lista(DIAMETROS, filas, { estilo: "width:66%" })}${diferencia}${sinDiametro(modelo, esp)}`;
}
