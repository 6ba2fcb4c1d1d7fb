// Qué es cada fila de una planilla y cómo se lee.

import { etiquetaDiam } from "@marevia/shared/metrados/metrados-acero";
import type { FormaPlanilla } from "@marevia/shared/metrados/metrados-planilla";
import { esNumeroFinito } from "@marevia/shared/texto/valor-motivo";
import type { FilaGrilla } from "../../../grilla/tipos";
import { formatoNumero, type TextoCelda, textoCadena } from "../../../nucleo/formato";

/** Una fila de una planilla de metrados o de sustento. */
type Fila = Readonly<Record<string, unknown>>;

/**
 * Zero is not empty: a measure or a factor of 0 counts as written. Tests on optional fields go
 * through here because plain truthiness would lose that 0.
 */
export const estaVacio = (valor: unknown): boolean => valor === null || valor === undefined || valor === "";
export const esGrupo = ({ tipo }: Fila): boolean => tipo === "Grupo";
export const esBarra = ({ tipo }: Fila): boolean => tipo === "Barra";
export const esVinculo = ({ tipo }: Fila): boolean => tipo === "Vínculo";
/** Una fila de acero de antes de que las planillas distinguieran sus filas. */
export const esAceroAnterior = ({ tipo, metodo }: Fila): boolean => estaVacio(tipo) && metodo === "Acero";
/**
 * Decided by exclusion, so a row with an empty or unknown tipo counts as measured unless its
 * metodo makes it old steel.
 */
export const esFilaMedida = (fila: Fila): boolean =>
  !(esGrupo(fila) || esBarra(fila) || esVinculo(fila) || esAceroAnterior(fila));
/**
 * A group is left out even when its oper says "Resta", so the discount mark and class belong to
 * rows and not to groups.
 */
export const esDescuento = (fila: Fila): boolean => fila.oper === "Resta" && !esGrupo(fila);
/**
 * One measure is enough, and a 0 counts. The Parcial column uses this to close its cell, since a
 * row with measures takes its quantity from them.
 */
export const tieneMedidas = ({ largo, ancho, alto }: Fila): boolean =>
  [largo, ancho, alto].some(medida => !estaVacio(medida));

export const cifra2 = (valor: unknown): string => (esNumeroFinito(valor) ? formatoNumero(valor) : "");
/** Sin decimales si no hacen falta. */
export const cifraVeces = (valor: unknown): string =>
  esNumeroFinito(valor) ? formatoNumero(valor, Number.isInteger(valor) ? 0 : 2) : "";
/**
 * A blank multiplier reads as 1, but a written 0 stays 0.
 */
export const vecesOUna = (valor: unknown): string => cifraVeces(estaVacio(valor) ? 1 : valor);
/**
 * Ten significant digits drop the noise of binary arithmetic: 0.1 + 0.2 is held as
 * 0.30000000000000004 and comes out as 0.3. Going back through Number removes the padding zeros
 * that toPrecision leaves.
 */
export const cifraFactor = (valor: unknown): string =>
  esNumeroFinito(valor) ? String(Number(valor.toPrecision(10))) : "";

/**
 * Blank and 1 change nothing, so they are not worth showing.
 */
const multiplica = (mult: unknown): boolean => !estaVacio(mult) && mult !== 1;

/**
 * Reads as the link, then its factor, then the quantity it brings in brackets. Factor and quantity
 * each drop out when absent; a factor of 1 is still shown if it was written.
 */
function textoVinculo({ vinc, factor, _vinculado }: Fila): string {
  const por = estaVacio(factor) ? "" : ` × ${cifraFactor(factor)}`;
  const total = esNumeroFinito(_vinculado) ? ` (${cifra2(_vinculado)})` : "";
  return `= ${textoCadena(vinc)}${por}${total}`;
}

/** La columna Observación: lo que falta o lo que distingue a la fila. */
export function textoFormulaFila(fila: Fila): TextoCelda {
  const { _error, _mult, _directa, _legado, sector, sust } = fila;
  // The order of these tests is the priority, as just one text fits in the cell. An error hides
  // whatever else could be said, for groups too.
  if (!estaVacio(_error)) return { texto: `Revisar: ${_error}`, clase: "est-err" };
  // A group answers here in full, so the tests for rows below never see one. Filtering the blanks
  // avoids a loose separator when it has just a multiplier or just a sector.
  if (esGrupo(fila)) {
    const veces = multiplica(_mult) ? `× ${cifraVeces(_mult)}` : "";
    return { texto: [veces, textoCadena(sector)].filter(Boolean).join(" · ") };
  }
  if (esVinculo(fila)) return { texto: textoVinculo(fila) };
  // Comes before the discount test: a direct quantity that is also subtracted says "Cantidad
  // directa" here, and its sign is told by the prefix that textoElemento puts on the name.
  if (_directa) {
    return estaVacio(sust)
      ? { texto: "Cantidad directa sin sustento", clase: "est-rev" }
      : { texto: "Cantidad directa" };
  }
  if (esAceroAnterior(fila)) return { texto: "Acero de una versión anterior", clase: "est-rev" };
  if (!estaVacio(_legado)) return { texto: `Método ${_legado} (anterior)`, clase: "est-rev" };
  return esDescuento(fila) ? { texto: "Descuento", clase: "neg" } : { texto: "" };
}

// ——— El pie de la grilla ———

const metros = (valor: unknown): string => `${cifra2(valor)} m`;

/**
 * Steel has no single subtotal to show, so its lengths are listed by diameter. Without _longDiam
 * that list is empty and the dash takes its place.
 */
function contextoGrupo(fila: Fila, forma: FormaPlanilla, und: string): string {
  const { elem, _mult, _subtotal, _longDiam } = fila;
  const suma =
    forma === "acero"
      ? Object.entries((_longDiam ?? {}) as Readonly<Record<string, number>>)
          .map(([diam, longitud]) => `Ø ${etiquetaDiam(diam)} ${metros(longitud)}`)
          .join(" · ")
      : `${cifra2(_subtotal)} ${und}`.trim();
  return `Grupo «${textoCadena(elem)}» × ${vecesOUna(_mult)} — subtotal ${suma || "—"}`;
}

function contextoBarra({ elem, diam, peso, veces, np, dist, _longPieza, _longitud }: Fila): string {
  // Nothing is multiplied here; the total length arrives already worked out in _longitud. With 4
  // elements, 6 pieces and 1.5 m the line ends in the 36 m it was given. Blank counts are shown as
  // 1.
  const cuenta = `${vecesOUna(veces)} elem. × ${vecesOUna(np)} piezas × ${metros(_longPieza)} = ${metros(_longitud)}`;
  const estribos = estaVacio(dist) ? "" : ` · estribos ${dist}`;
  return `${textoCadena(elem)} — Ø ${etiquetaDiam(diam, peso)} · ${cuenta}${estribos}`;
}

/** La fila elegida de la planilla de una partida, en una línea. */
export function textoContextoFila(fila: FilaGrilla, forma: FormaPlanilla, und: string | null): string {
  const unidad = und ?? "";
  if (esGrupo(fila)) return contextoGrupo(fila, forma, unidad);
  // Tells that the parcial already carries the group's multiplier, so nobody applies it a second
  // time. Bars do not take this ending.
  const incluye = multiplica(fila._mult) ? ` (incluye × ${cifraVeces(fila._mult)})` : "";
  const dicho = esBarra(fila)
    ? contextoBarra(fila)
    : `${textoCadena(fila.elem)} — Parcial ${cifra2(fila._parcial)} ${unidad}`.trimEnd() + incluye;
  const { texto } = textoFormulaFila(fila);
  return texto ? `${dicho} · ${texto}` : dicho;
}

/** Cómo se distinguen en la grilla. */
export const claseFila = (fila: FilaGrilla): string | undefined => {
  // The first match wins and a row gets one class: a discount with an error is shown as an error,
  // and a group keeps its own class whatever else it holds.
  if (esGrupo(fila)) return "fila-grupo";
  if (!estaVacio(fila._error)) return "met-error";
  if (esDescuento(fila)) return "met-descuento";
  return esAceroAnterior(fila) ? "met-anterior" : undefined;
};
