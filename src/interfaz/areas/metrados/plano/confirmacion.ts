// Lo que se lee antes de escribir en la planilla lo que sale de un plano.

import type { DecisionesPlano } from "@marevia/shared/metrados/planos";
import type { Respuestas } from "../../../../respuestas";
import { formatoNumero, textoConteo } from "../../../nucleo/formato";

export type PreviaPlano = Respuestas["planos:vistaPrevia"];

/** Lo que se responde en la vista previa; vacío, aún sin decidir. */
export interface Casillas {
  quitarAusentes: boolean;
  manuales: "" | "agregar" | "reemplazar";
  corregidas: "" | "planilla" | "plano";
}
/**
 * The part of the preview that the decisions depend on; asking for no more lets the functions
 * below run without the rows.
 */
type ParaDecidir = Pick<PreviaPlano, "resumen" | "manuales">;

/**
 * One manual partida that does not already coexist with the plan leaves the whole answer blank.
 * With no manuales, every is true and «agregar» is preset, which decisionesDe turns into no
 * replacement.
 */
export const casillasIniciales = ({ resumen, manuales }: ParaDecidir): Casillas => ({
  quitarAusentes: false,
  manuales: manuales.every(({ convive }) => convive) ? "agregar" : "",
  // Si el plano da lo mismo que la otra vez, lo corregido ya se decidió.
  corregidas: resumen.aMano > 0 ? "" : "planilla",
});

/** Lo respondido que hace al caso. */
export const decisionesDe = ({ resumen, manuales }: ParaDecidir, casillas: Casillas): DecisionesPlano => ({
  quitarAusentes: casillas.quitarAusentes && resumen.ausentes > 0,
  reemplazarManuales: casillas.manuales === "reemplazar" && manuales.length > 0,
  tomarPlano: casillas.corregidas === "plano",
});

/**
 * Tests the same counts that casillasIniciales uses, so a blank answer holds up the import just
 * where its case exists.
 */
export const faltaDecidir = ({ resumen, manuales }: ParaDecidir, casillas: Casillas): boolean =>
  (manuales.length > 0 && casillas.manuales === "") || (resumen.aMano > 0 && casillas.corregidas === "");

/**
 * The count is renamed n because filas is the helper that words it. A metd of zero is still
 * mentioned; null alone leaves it out. Six rows and 12.5 give «P1 (6 filas y metrado directo
 * 12.50)».
 */
export const textoManual = ({ par, filas: n, metd }: PreviaPlano["manuales"][number]): string => {
  const partes = [n > 0 && filas(n), metd !== null && `metrado directo ${formatoNumero(metd)}`];
  return `${par} (${partes.filter(Boolean).join(" y ")})`;
};

const filas = (n: number): string => textoConteo(n, "fila", "filas");

/**
 * No parts give an empty text and one part stands alone; three give «a, b y c».
 */
const unirConY = (partes: readonly string[]): string =>
  partes.length < 2 ? (partes[0] ?? "") : `${partes.slice(0, -1).join(", ")} y ${partes.at(-1)}`;

export function textoConfirmacionImportar(
  { resumen, manuales }: ParaDecidir,
  { quitarAusentes, reemplazarManuales, tomarPlano }: DecisionesPlano,
): string {
  const { nuevas, reemplazadas, ausentes } = resumen;
  // resumen.cambian already includes aMano but not corregidas. Taking the plan adds the latter;
  // keeping the sheet removes the former. With cambian 3, aMano 1 and corregidas 0 the result is 3
  // or 2.
  const cambian = resumen.cambian + (tomarPlano ? resumen.corregidas : -resumen.aMano);
  const lista = manuales.map(textoManual).join(", ");
  const partes = [
    nuevas > 0 && `agregará ${filas(nuevas)}`,
    cambian > 0 && `actualizará ${filas(cambian)}`,
    reemplazadas > 0 && `reemplazará ${filas(reemplazadas)} de la importación anterior`,
    manuales.length > 0 &&
      (reemplazarManuales ? `reemplazará lo escrito a mano en ${lista}` : `sumará lo del plano a ${lista}`),
    quitarAusentes &&
      ausentes > 0 &&
      `quitará ${textoConteo(ausentes, "fila que ya no sale del plano", "filas que ya no salen del plano")}`,
  ].filter(parte => parte !== false);
  return partes.length > 0
    ? `Marevia ${unirConY(partes)} en Metrados. Puede deshacerlo con Ctrl+Z.`
    : "Marevia actualizará el nombre del archivo en «Plano / sustento» de las filas ya importadas. Puede deshacerlo con Ctrl+Z.";
}
