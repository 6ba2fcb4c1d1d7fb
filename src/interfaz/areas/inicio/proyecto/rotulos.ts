// Cómo se leen los campos del proyecto y las opciones de sus listas.

import type { DefCampo } from "@marevia/shared/catalogo";
import { retModoVisible } from "@marevia/shared/catalogo/rotulos";
import { monedaConSimbolo, textoEnMoneda } from "@marevia/shared/texto/moneda";
import { rotuloInternacional } from "../../../textos/regimen";

/**
 * Split on single spaces; a double space would add an empty key to the set.
 */
export const OBLIGATORIOS: ReadonlySet<string> = new Set(
  "nombre codigo moneda inicio plazo gg ut igv reaj amort ret regimen fecha_ppto".split(" "),
);

/**
 * The position is the area code minus one, so the list must not be sorted or shortened.
 */
const AREAS_1992 = [
  "Tumbes, Piura, Lambayeque, La Libertad, Cajamarca, Amazonas y San Martín",
  "Ancash, Lima, Provincia Constitucional del Callao e Ica",
  "Huánuco, Pasco, Junín, Huancavelica, Ayacucho y Ucayali",
  "Arequipa, Moquegua y Tacna",
  "Loreto",
  "Cusco, Puno, Apurímac y Madre de Dios",
];

/**
 * Has its own numbering: code 5 is Ica here and Loreto in the 1992 list, so the two cannot be
 * swapped.
 */
const AREAS_2025 = [
  "Lambayeque, Piura y Tumbes",
  "Cajamarca y La Libertad",
  "Áncash",
  "Lima y Provincia Constitucional del Callao",
  "Ica",
  "Arequipa, Moquegua y Tacna",
  "Amazonas y San Martín",
  "Huánuco, Junín y Pasco",
  "Ayacucho y Huancavelica",
  "Apurímac, Cusco y Madre de Dios",
  "Puno",
  "Loreto",
  "Ucayali",
];

/**
 * Codes start at 1 and must fall within the list: "2" with the 2025 areas reads "2 · Cajamarca y
 * La Libertad".
 */
const conArea = (areas: readonly string[], codigo: string) => `${codigo} · ${areas[Number(codigo) - 1]}`;

type Obra = Readonly<Record<string, unknown>>;

/**
 * Changes only what is read, not the stored option. Keys without a case of their own get the
 * country's wording first and then the project's currency.
 */
export function rotuloOpcion(clave: string, opcion: string, obra: Obra, internacional: boolean): string {
  switch (clave) {
    case "moneda":
      return monedaConSimbolo({ moneda: opcion });
    case "base_io":
      return opcion === "2025" ? "Diciembre 2025 = 100" : "Julio 1992 = 100";
    case "area_iu":
      return conArea(AREAS_1992, opcion);
    case "area_iu25":
      return conArea(AREAS_2025, opcion);
    case "ret_modo":
      return retModoVisible(opcion);
    default:
      return textoEnMoneda(rotuloInternacional("", opcion, internacional), obra);
  }
}

/**
 * The percent sign is looked for after adapting the label to the country, so a label that already
 * carries it does not get a second one.
 */
export function rotuloCampo({ key, label, kind }: DefCampo, internacional: boolean): string {
  const rotulo = rotuloInternacional(key, label, internacional);
  return kind === "pct" && !rotulo.includes("%") ? `${rotulo} (%)` : rotulo;
}
