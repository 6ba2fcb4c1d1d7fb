// Un factor que sugiere el asistente vale solo si un texto del plano o de la partida dice ese mismo número.
import { normaliza } from "@marevia/shared/base/leer";
import type { FactorPlano } from "@marevia/shared/metrados/planos-ia";
import { type MedidaPlano, unidadDeMedida, unidadNormal } from "@marevia/shared/texto/unidades";

/**
 * Measures that give a plain run of metres, so they can still take a width and a height.
 */
const LINEALES: readonly MedidaPlano[] = ["longitud", "perimetro"];
const CON_FACTOR_1: readonly MedidaPlano[] = [...LINEALES, "area", "acero"];

/**
 * `veces` goes with any measure. `f1` fits lengths, perimeters, areas and steel, while `f2` fits
 * lengths and perimeters, because an area needs just one more dimension to become a volume.
 */
export const llevaFactor = (medida: MedidaPlano, factor: FactorPlano): boolean =>
  factor === "veces" || (factor === "f1" ? CON_FACTOR_1 : LINEALES).includes(medida);

const N = String.raw`(\d+(?:[.,]\d+)?)`;
const VECES = new RegExp(String.raw`${N}\s*(?:caras?|vez|veces|pisos?|repeticion(?:es)?)\b`, "g");
const KG_POR_METRO = new RegExp(String.raw`${N}\s*kg\s*/\s*m\b`, "g");
/**
 * The closing lookahead keeps "3 m2" or "3 m²" from being read as a length of 3 m.
 */
const CON_UNIDAD = new RegExp(String.raw`${N}\s*(mm|cm|m)(?![\w²³])`, "g");
/**
 * Takes a named dimension without a unit, as in "h=2.50". The lookahead leaves "h=250 cm" to
 * `CON_UNIDAD`, and its digit part stops the match from shrinking to 25 to get past the unit.
 */
const CON_NOMBRE = new RegExp(
  String.raw`\b(?:h|e|b|a|alto|altura|ancho|espesor)\s*[=:]?\s*${N}(?!\s*(?:mm|cm|m)(?![\w²³])|[\d.,]*\d)`,
  "g",
);
const METROS: Readonly<Record<string, number>> = { mm: 0.001, cm: 0.01, m: 1 };

/**
 * Numbers the quote states, in metres when they are dimensions: "e=15 cm" gives 15 × 0.01 = 0.15.
 * The patterns without a unit group leave `unidad` undefined and so multiply by 1.
 */
function dichos(cita: string, medida: MedidaPlano, factor: FactorPlano): number[] {
  const formas =
    factor === "veces" ? [VECES] : medida === "acero" ? [KG_POR_METRO] : [CON_UNIDAD, CON_NOMBRE];
  return formas.flatMap(forma =>
    [...cita.matchAll(forma)].map(([, n, unidad]) => Number(n!.replace(",", ".")) * METROS[unidad ?? "m"]!),
  );
}

/** `textos`: lo que el modelo leyó del grupo y de la partida. */
export function loDice(
  cita: string | undefined,
  textos: readonly string[],
  { medida, factor, valor }: { medida: MedidaPlano; factor: FactorPlano; valor: number },
): boolean {
  // Three things must hold: the quote is not empty, one of the texts contains it, and it states
  // the value. The small tolerance absorbs rounding from the unit conversion.
  const citado = normaliza(cita ?? "");
  return (
    citado !== "" &&
    textos.some(texto => normaliza(texto).includes(citado)) &&
    dichos(citado, medida, factor).some(dicho => Math.abs(dicho - valor) < 1e-9)
  );
}

const FALTA_ANCHO = "Falta el ancho: escríbalo en Factor 1.";
const FALTA_ALTO = "Falta el alto: escríbalo en Factor 2.";

/** Qué falta para que la medida dé la unidad de la partida. */
export function factoresQueFaltan(
  medida: MedidaPlano,
  { f1, f2 }: Partial<Record<FactorPlano, number>>,
  und: string,
): string[] {
  const pedida = unidadNormal(und);
  if (unidadNormal(unidadDeMedida(medida, f1, f2)) === pedida) return [];
  if (medida === "area" && pedida === "m3") return ["Falta el espesor: escríbalo en Factor 1."];
  if (LINEALES.includes(medida)) {
    if (pedida === "m2" && !f1 && !f2) return ["Falta el alto o ancho: escríbalo en Factor 1."];
    // With `f1` at 0.15 and no `f2`, a length asked for in m3 gets just the hint about the height.
    if (pedida === "m3") return [...(f1 ? [] : [FALTA_ANCHO]), ...(f2 ? [] : [FALTA_ALTO])];
  }
  return ["La medida y los factores no corresponden a la unidad de la partida: revíselos."];
}
