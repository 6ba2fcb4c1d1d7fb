// El reajuste que se deduce por los adelantos: de dónde sale cada importe y si las cifras a la vista lo dan.

import type { FilaCalendario, ResultadoMotor } from "@marevia/engine/tipos";
import { importeVisible } from "@marevia/shared/base/centimos";
import {
  AMORT_MAT_UTILIZADO,
  DED_LITERAL,
  DMAT_TEXTO,
  REAJ_TIPO_INEI,
} from "@marevia/shared/catalogo/rotulos";
import { FORMULA_CONTRATO } from "@marevia/shared/cierres/formulas";
import { decimalesK, SIN_REAJUSTE } from "@marevia/shared/indices/ka";
import { cita } from "@marevia/shared/norma/regimen";
import { cifra } from "@marevia/shared/texto/formato-num";
import { conImpuesto } from "@marevia/shared/texto/internacional";
import { simboloMoneda } from "@marevia/shared/texto/moneda";
import type { SesionLectura } from "../../../db/filas/lectura";
import { leerProyecto, numero, type Proyecto } from "../../../servicios/filas";
import { type ParteReajustada, partesPropias } from "../../../servicios/indices/reajuste-formulas";
import { columnas, conAncho, indiceCon, JUNTO, lista, TEXTO, total, vacia } from "../../lista";
import { esc, n4 } from "../../pagina";
import { nota, num } from "../../piezas";
import {
  adelantosDeMateriales,
  DECIMALES_INDICE,
  type IndicesMaterial,
  indicesVisibles,
  type MonomioMateriales,
  monomioMateriales,
} from "./indices-material";

/**
 * One printed row. The amounts and coefficients are `unknown` because they come straight from the
 * calendar or the engine and may be missing, an error text or, for `ka`, the words "No se usa".
 * The material indices are partial because money advances and INEI rows carry none.
 */
interface FilaDeduccion extends Partial<IndicesMaterial> {
  per: number;
  mes: string;
  estado: string;
  k: unknown;
  adelanto: "Directo" | "Por avance" | "Para materiales";
  /** La que da K y Ka, cuando el contrato tiene varias. */
  conFormula?: string;
  /** Qué es el importe `a`. */
  rotuloA: string;
  a: unknown;
  ka: unknown;
  metodo: string;
  formula: string;
  /** La deducción del motor. */
  d: unknown;
  /**
   * Text from `comprobar`, except when there are several material advances: then a fixed label
   * replaces the check.
   */
  comprobacion: string;
}

/**
 * With `aplica` false, `motivo` holds the reason and `filas` and `notas` stay empty, so the
 * printer must look at `aplica` first. The totals are filled in either case.
 */
export interface ModeloDeducciones {
  /** Si hay algo que deducir. */
  aplica: boolean;
  /** Por qué no lo hay. */
  motivo?: string;
  filas: FilaDeduccion[];
  /**
   * Summed from the calendar and not from `filas`, so splitting or dropping a row cannot change
   * them.
   */
  totales: Record<"ddir" | "dmat" | "dav", number>;
  notas: string[];
  decK: number;
  moneda: string;
}

const SIN_DEDUCCION =
  "«¿Deducir el reajuste por adelantos?» está en No (Proyecto): no se deduce el reajuste que corresponde a los adelantos.";

const AMORTIZACION = "Amortización del período";

/** Cómo se deduce en esta obra. */
interface Reglas {
  version2: boolean;
  inei: boolean;
  /** El adelanto en dinero se deduce sin Ka. */
  literal: boolean;
  /** K se aplica solo al costo directo. */
  sobreCd: boolean;
  /**
   * Lower-cased, this text also becomes part of the printed method when no special case applies.
   */
  amortMateriales: string;
  materialUtilizado: boolean;
  /** Con el texto del artículo 7 D b en lugar del Formato 21. */
  texto7D: boolean;
  variosAdelantos: boolean;
  /** Y alguno no es del monomio cuyos índices se muestran. */
  otroMonomio: boolean;
}

/**
 * Settles the project's options once, so that the row builders and the notes cannot disagree. INEI
 * switches off both `literal` and `texto7D`; those two also need calculation version 2, the second
 * through `materialUtilizado`.
 */
function reglasDe(sesion: SesionLectura, r: ResultadoMotor): Reglas {
  const { txt, num, monto } = leerProyecto(sesion);
  const version2 = txt("version_calculo") === "2";
  const inei = r.config.inei === true || txt("reaj_tipo") === REAJ_TIPO_INEI;
  // An empty material setting falls back to the general amortisation setting.
  const amortMateriales = txt("amort_mat") || txt("amort");
  const materialUtilizado = version2 && amortMateriales === AMORT_MAT_UTILIZADO;
  const adelantos = adelantosDeMateriales(sesion);
  const suma = adelantos.reduce((total, adelanto) => total + (adelanto.monto ?? 0), 0);
  // The separate advances count only if they add up to the project's total to within a cent. With
  // a total of 1000, advances of 600 and 400 qualify; 600 and 399.98 do not, and the work is then
  // treated as having one advance.
  const variosAdelantos = version2 && adelantos.length >= 2 && Math.abs(suma - monto("ad_mat")) < 0.01;
  // Monomial 1 is the default, and an advance that names no monomial takes this same one, so a
  // blank never makes `otroMonomio` true.
  const monomio = num("mono_mat") ?? 1;
  return {
    version2,
    inei,
    literal: version2 && !inei && txt("ded_metodo").startsWith(DED_LITERAL),
    sobreCd: txt("reaj_base") === "Costo directo",
    amortMateriales,
    materialUtilizado,
    texto7D: materialUtilizado && !inei && txt("dmat_metodo").startsWith(DMAT_TEXTO),
    variosAdelantos,
    otroMonomio: variosAdelantos && adelantos.some(({ mono }) => (mono ?? monomio) !== monomio),
  };
}

/**
 * Looks at the first `np` calendar periods. It returns early with a reason if the work has no
 * readjustment or does not deduct for advances, in that order; otherwise it settles the rules,
 * builds the rows period by period and adds the notes.
 */
export function modeloDeducciones(sesion: SesionLectura, r: ResultadoMotor, np: number): ModeloDeducciones {
  const { proyecto, txt } = leerProyecto(sesion);
  const periodos = r.calendario.slice(0, np);
  // A value that is not a number counts as zero, and rounding happens once, on the finished sum,
  // so cents do not drift.
  const sumar = (campo: "ddir" | "dmat" | "dav") =>
    importeVisible(periodos.reduce((suma, fila) => suma + (numero(fila[campo]) ?? 0), 0));
  const modelo: ModeloDeducciones = {
    aplica: false,
    filas: [],
    totales: { ddir: sumar("ddir"), dmat: sumar("dmat"), dav: sumar("dav") },
    notas: [],
    decK: decimalesK(r.config.inei === true),
    moneda: simboloMoneda(proyecto),
  };
  if (txt("reaj") !== "Sí") return { ...modelo, motivo: SIN_REAJUSTE };
  if (txt("ded_ad") !== "Sí") return { ...modelo, motivo: SIN_DEDUCCION };

  const reglas = reglasDe(sesion, r);
  const materiales = monomioMateriales(sesion);
  // Within a period the money advances come before the material one, and that is the order in
  // which they print.
  const filas = periodos.flatMap(fila => [
    ...enDinero(fila, r, reglas),
    ...deMateriales(fila, r, reglas, materiales),
  ]);
  return { ...modelo, aplica: true, filas, notas: notasDe(reglas, materiales) };
}

// ——— Una fila ———

const conValor = (v: unknown): boolean => (numero(v) ?? 0) !== 0;
/**
 * Appended to the printed formula under the same `sobreCd` condition that makes `factorCd` return
 * something other than 1, so text and calculation match.
 */
const POR_CD = " × CD/V";

/** Lo que la base del reajuste quita a la deducción del período. */
function factorCd({ cde, v }: FilaCalendario, { sobreCd }: Reglas): number {
  const valorizado = numero(v);
  // A zero or unreadable valuation gives 1, which avoids dividing by zero. On a direct cost basis,
  // 80 of direct cost in a valuation of 100 gives 0.8, while an unreadable direct cost gives 0.
  return sobreCd && valorizado ? (numero(cde) ?? 0) / valorizado : 1;
}

/** a × (b / c − 1) × factor; null si falta algo. */
function deduccion(a: unknown, b: unknown, c: unknown, factor = 1): number | null {
  const [monto, arriba, abajo] = [numero(a), numero(b), numero(c)];
  // `!abajo` rejects a zero divisor as well as a missing one. For example, 1000 with 1.05 over
  // 1.02 gives 1000 × 0.02941, that is 29.41.
  if (monto === null || arriba === null || !abajo) return null;
  return importeVisible(monto * (arriba / abajo - 1) * factor);
}

/**
 * The closed state is tested first because a closed period keeps the deduction of its closing,
 * which today's indices need not reproduce. A dash means that one of the two figures is missing,
 * not that they differ.
 */
function comprobar({ estado }: FilaCalendario, d: unknown, recalculada: number | null): string {
  const motor = numero(d);
  if (estado === "Cerrado") return "Del cierre";
  if (recalculada === null || motor === null) return "—";
  // Half a cent of tolerance absorbs floating-point noise between two rounded amounts: 29.41
  // against 29.42 already prints the recalculated figure.
  if (Math.abs(recalculada - motor) < 0.005) return "OK";
  return `Con los datos mostrados: ${n4(recalculada)} (índices enlazados a la base del período o monto ingresado)`;
}

const comunes = ({ per, mes, estado, k }: FilaCalendario) => ({ per, mes, estado, k });

/**
 * Builds the rows for advances paid in money. Each advance with something to show gets a method
 * text and a matching recalculation, then `separar` splits it among the formulas and `comprobar`
 * judges each part.
 */
function enDinero(fila: FilaCalendario, r: ResultadoMotor, reglas: Reglas): FilaDeduccion[] {
  const { reajuste } = r;
  const { version2, inei, literal, sobreCd } = reglas;
  const factor = factorCd(fila, reglas);
  const porCd = sobreCd ? POR_CD : "";
  // The advance "Por avance" exists only in calculation version 2.
  const adelantos = [
    { adelanto: "Directo", nombre: "directo", a: fila.adir, ka: reajuste.kaDir, d: fila.ddir },
    ...(version2
      ? [
          {
            adelanto: "Por avance",
            nombre: "por avance",
            a: fila.aav,
            ka: reajuste.kaAv,
            d: fila.dav,
          } as const,
        ]
      : []),
  ] as const;
  // A row stays if either the amortisation or the deduction is non-zero, so a deduction without
  // amortisation remains visible.
  return adelantos
    .filter(({ a, d }) => conValor(a) || conValor(d))
    .flatMap(({ adelanto, nombre, ...monto }) => {
      // The INEI branch comes first; the remaining two differ in whether K is divided by Ka or by
      // 1.
      const [metodo, formula] = inei
        ? [
            "Factores del INEI (R.J. del INEI, art. 5): el adelanto en dinero se reajusta solo por la mano de obra",
            "A·(K/Ka − 1), menos el reajuste de la mano de obra si hay factor M.O.",
          ]
        : literal
          ? [
              "Literal del D.S. 011-79-VC art. 7 E: el adelanto se deduce antes de aplicar la fórmula",
              `A·(K − 1)${porCd}`,
            ]
          : [`Con el K del adelanto ${nombre} (Ka)`, `A·(K/Ka − 1)${porCd}`];
      // Under INEI the formula subtracts a labour readjustment that this row does not carry, so
      // nothing is recalculated and an open period shows a dash. The literal method passes 1 as
      // divisor, which turns K/Ka − 1 into K − 1.
      const recalcular = ({ a, k, ka }: MontoDeducido) =>
        inei ? null : deduccion(a, k, literal ? 1 : ka, factor);
      const campoKa = adelanto === "Directo" ? "kaDir" : "kaAv";
      // A formula without its own Ka cannot compute its share, so it is left out and its part
      // stays in the contract's remainder. The literal method needs no Ka and keeps every formula.
      const partes = inei
        ? []
        : partesPropias(r, fila.per).filter(p => literal || numero(p[campoKa]) !== null);
      // `ka` is replaced after `parte` is spread so that "No se usa" wins in print, while
      // `recalcular` still receives the original part with its untouched value.
      return separar({ ...monto, k: fila.k }, partes, fila, reglas, campoKa, recalcular).map(parte => ({
        ...comunes(fila),
        ...{ adelanto, rotuloA: AMORTIZACION, metodo, formula },
        ...parte,
        ka: literal ? "No se usa" : parte.ka,
        comprobacion: comprobar(fila, parte.d, recalcular(parte)),
      }));
    });
}

/**
 * The figures `separar` divides. `conFormula` stays unset when there is a single row, and the
 * advance then prints without a formula name.
 */
interface MontoDeducido {
  a: unknown;
  k: unknown;
  ka: unknown;
  d: unknown;
  conFormula?: string;
}

/** Cada fórmula deduce su parte de la amortización, en proporción a lo que reajusta; la del contrato, el resto. */
function separar(
  total: MontoDeducido,
  partes: readonly ParteReajustada[],
  { v, cde }: FilaCalendario,
  { sobreCd }: Reglas,
  campoKa: "kaDir" | "kaAv",
  recalcular: (monto: MontoDeducido) => number | null,
): MontoDeducido[] {
  // The base must be the one K is applied to, direct cost or valuation, because each formula's
  // `base` is measured against it.
  const [a, d, base] = [numero(total.a), numero(total.d), numero(sobreCd ? cde : v)];
  // With no other formulas, an unreadable amount or a zero base there is nothing to share out, and
  // the total passes through unchanged.
  if (partes.length === 0 || a === null || d === null || !base) return [total];
  const propias = partes.map((parte): MontoDeducido => {
    // The share is proportional: an amortisation of 1000 with 300 of a base of 1000 gives 300. `d`
    // starts as null because the next line derives it from these same figures, so the later check
    // of these rows compares a value with itself.
    const suya = { a: importeVisible((a * parte.base) / base), k: parte.k, ka: parte[campoKa], d: null };
    return { ...suya, d: recalcular(suya), conFormula: parte.nombre };
  });
  // The contract takes what the rounded shares leave, so the rows add up exactly: 100 less two
  // shares of 33.33 leaves 33.34. A share that is not a number subtracts nothing.
  const resto = (monto: number, campo: "a" | "d") =>
    importeVisible(propias.reduce((queda, propia) => queda - (numero(propia[campo]) ?? 0), monto));
  // Here `d` is the engine's deduction less the other formulas' and is not recalculated, so in an
  // open period the check on this row is the one that can reveal a difference.
  const delContrato = { ...total, a: resto(a, "a"), d: resto(d, "d"), conFormula: FORMULA_CONTRATO };
  return [delContrato, ...propias].filter(parte => conValor(parte.a) || conValor(parte.d));
}

/**
 * Only the INEI case fills `ka`; the others work with material indices and leave that cell without
 * a value.
 */
interface Caso {
  rotuloA: string;
  a: unknown;
  metodo: string;
  formula: string;
  recalculada: number | null;
  ka?: unknown;
}

/**
 * Yields at most one row per period: materials are not split by formula as money advances are.
 */
function deMateriales(
  fila: FilaCalendario,
  r: ResultadoMotor,
  reglas: Reglas,
  { indicesMatPer }: MonomioMateriales,
): FilaDeduccion[] {
  const { amat, dmatA, dmat: d } = fila;
  const { inei, variosAdelantos, otroMonomio, texto7D } = reglas;
  // `dmatA` matters only under the 7 D text, the one method that prints it as A. Elsewhere it must
  // not bring up a row by itself.
  if (!conValor(amat) && !(texto7D && conValor(dmatA)) && !conValor(d)) return [];
  const indices = indicesMatPer(fila);
  // `recalculada` is taken out here so that it feeds the check without ending up in the printed
  // row.
  const { recalculada, ...caso } = casoMateriales(fila, r, reglas, indices);
  // With advances of different monomials a single set of indices would mislead, so none is shown.
  // With several advances one index cannot reproduce the deduction either, and the check gives way
  // to a label.
  return [
    {
      ...comunes(fila),
      ...caso,
      ...(inei || otroMonomio ? {} : indicesVisibles(indices)),
      adelanto: "Para materiales",
      ka: caso.ka,
      d,
      comprobacion: variosAdelantos ? "Varios adelantos (7 D c)" : comprobar(fila, d, recalculada),
    },
  ];
}

/**
 * Picks the label, amount, formula and recalculation together so that they describe the same
 * method. The order matters: `texto7D` implies `materialUtilizado`, so testing the latter first
 * would make the 7 D text unreachable.
 */
function casoMateriales(
  fila: FilaCalendario,
  { reajuste: { kaMat } }: ResultadoMotor,
  reglas: Reglas,
  { ima, imr }: IndicesMaterial,
): Caso {
  const { amat, dmatA, k } = fila;
  const factor = factorCd(fila, reglas);
  if (reglas.inei)
    return {
      rotuloA: AMORTIZACION,
      a: amat,
      ka: kaMat,
      metodo: "Factores del INEI: K del período frente al del adelanto",
      formula: "A·(K/Kam − 1)",
      recalculada: deduccion(amat, k, kaMat, factor),
    };
  // A is the amount before any index is applied. With 1000, Imr 110 and Ima 100, the deduction is
  // 1000 × (110/100 − 1) = 100.
  if (reglas.texto7D)
    return {
      rotuloA: "A = Ci × valorización, hasta completar el adelanto",
      a: dmatA,
      metodo: "Texto del D.S. 011-79-VC art. 7 D b",
      formula: "A·(Imr − Ima)/Ima",
      recalculada: deduccion(dmatA, imr, ima),
    };
  // The amortisation already contains Ima/Imo, which is why both printed formulas agree. With A
  // 1000, Imo 100, Ima 105 and Imr 110, the amortisation is 1050 and 1050 × (110/105 − 1) = 50,
  // the same as 1000 × 5/100.
  if (reglas.materialUtilizado)
    return {
      rotuloA: "Amortización (Ci × V × Ima/Imo)",
      a: amat,
      metodo: "Formato 21 (material utilizado)",
      formula: "amortización × (Imr/Ima − 1) = A·(Imr − Ima)/Imo, con A = Ci × V",
      recalculada: deduccion(amat, imr, ima),
    };
  const modo = reglas.amortMateriales.toLowerCase() || "proporcional";
  return {
    rotuloA: AMORTIZACION,
    a: amat,
    metodo: `Amortización ${modo}, con el índice del monomio del material`,
    formula: `A·(Imr/Ima − 1)${reglas.sobreCd ? POR_CD : ""}`,
    recalculada: deduccion(amat, imr, ima, factor),
  };
}

// ——— Notas ———

function notasDe(
  { variosAdelantos, otroMonomio, sobreCd }: Reglas,
  { monomio, huboEnlace }: MonomioMateriales,
): string[] {
  const notas: string[] = [];
  // The note explains the Imo and Ima on view, so it is dropped when different monomials keep
  // those columns blank.
  if (monomio && !otroMonomio && huboEnlace())
    notas.push(
      `Enlace de cambio de base INEI (R.J. N° 016-2026-INEI, art. 8): en los períodos con índice en base diciembre 2025 = 100, Imo e Ima se muestran reexpresados a dicha base mediante el pivote de diciembre de 2025 en base 1992 (Io original: ${n4(monomio.io ?? 0)}; IU dic-2025: ${n4(monomio.iu_dic25 ?? 0)}).`,
    );
  if (variosAdelantos)
    notas.push(
      `Varios adelantos para materiales (D.S. 011-79-VC art. 7 D c): cada parte de la amortización se deduce con el índice de la fecha de su adelanto; ${otroMonomio ? "como son de distinto monomio, se muestra solo" : "se muestra el Ima del monomio y"} la deducción total del período.`,
    );
  if (sobreCd)
    notas.push(
      "K se aplica al costo directo («Base del reajuste» = Costo directo): la deducción lleva el factor CD/V del período.",
    );
  notas.push(
    "Índices del monomio del material como están registrados en Reajuste (en la versión de cálculo 2, el del mes de pago de cada valorización). Los períodos cerrados conservan la deducción de su cierre; la diferencia con los índices vigentes va en la regularización.",
  );
  return notas;
}

// ——— Informe ———

function deduccionesCon(decK: number, moneda: string) {
  // Zero, empty and missing indices all print as a blank cell.
  const indice = (valor: unknown) => (valor ? cifra(valor as number, 2, DECIMALES_INDICE) : "");
  // Returns a whole table cell with its own escaping; its column therefore uses `String` and must
  // not escape it again.
  const metodo = ({ metodo: cual, formula }: FilaDeduccion) =>
    `<td>${esc(cual)}: <b>${esc(formula)}</b></td>`;
  return columnas<FilaDeduccion>(
    ["Per.", f => f.per, TEXTO],
    ["Mes", f => f.mes, JUNTO],
    ["Estado", f => f.estado, TEXTO],
    ["Adelanto", f => (f.conFormula ? `${f.adelanto} · ${f.conFormula}` : f.adelanto), TEXTO],
    ["A", f => f.rotuloA, TEXTO],
    [`A (${moneda})`, f => f.a, indiceCon(2)],
    ["Ka", f => f.ka, indiceCon(decK)],
    ["K", f => f.k, indiceCon(decK)],
    ["Imo", f => f.imo, indice],
    ["Ima", f => f.ima, indice],
    ["Imr", f => f.imr, indice],
    ["Método y fórmula", metodo, conAncho("min-width:120pt", { celda: String })],
    ["D", f => f.d, indiceCon(2)],
    ["Comprobación", f => f.comprobacion, TEXTO],
  );
}

/**
 * Separates two kinds of empty report: the deduction does not apply, or it applies but no period
 * has anything to show.
 */
export function htmlDeducciones(modelo: ModeloDeducciones, proyecto: Proyecto | null): string {
  const { aplica, motivo, filas, totales, notas, decK, moneda } = modelo;
  if (!aplica) return `<p>${esc(motivo)}</p>`;
  if (filas.length === 0)
    return "<p>Sin amortizaciones ni deducciones de reajuste por adelantos en los períodos valorizables.</p>";

  const suma = (rotulo: string, importe: number) => total(rotulo, num(importe), vacia());
  // A row is enough to show this total, even if the amounts cancel out to zero.
  const conAvance = totales.dav !== 0 || filas.some(({ adelanto }) => adelanto === "Por avance");
  const sumas = [
    suma("Total deducción por el adelanto directo (Σ del Calendario)", totales.ddir),
    suma("Total deducción por el adelanto para materiales", totales.dmat),
    ...(conAvance ? [suma("Total deducción por el adelanto por avance", totales.dav)] : []),
  ];
  const norma = `(D.S. 011-79-VC, art. 7 D y E; ${cita(proyecto, "RLGCP 209.2", "RLCE 195")})`;
  return `<p>${conImpuesto(`Deducción del reajuste que corresponde a los adelantos ${norma}.`)}</p>
${lista(deduccionesCon(decK, moneda), [...filas, ...sumas], { estilo: "font-size:7.6pt" })}
${notas.map(texto => nota(texto)).join("")}`;
}
