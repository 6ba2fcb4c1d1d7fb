// Por qué un período del calendario tiene datos con error, en una frase que dice dónde se corrigen.

import { texto } from "@marevia/shared/base/leer";
import { nombreFormula } from "@marevia/shared/cierres/formulas";
import type { Celda, ColumnaCal, FilaCal, ResultadoReajuste } from "../tipos";
import { blank, eq, esPositivo, isErr, isnum, MESES, oTxt } from "../util/xl";
import { type ObraValorizada, startsRevisar } from "./control/comun";
import { type Ctx, conReajuste, seDeduceAvance } from "./ctx";
import { mesDeFecha, mesIndiceDelPeriodo, mesPeriodoIu } from "./enlace-iu";

const siempre = (): boolean => true;

/** Las celdas que se explican y cuándo importa su error. */
export const CELDAS_DIAGNOSTICO: readonly {
  /**
   * The order of this list is the order in which the labels appear in the final text.
   */
  celda: ColumnaCal;
  rotulo: string;
  /**
   * Decides only whether the label is named. A cell in error still triggers the diagnosis when
   * this returns false, so `campos` can end up empty.
   */
  cuenta(ctx: Ctx): boolean;
}[] = [
  { celda: "k", rotulo: "K", cuenta: conReajuste },
  { celda: "reaj", rotulo: "reajuste", cuenta: conReajuste },
  { celda: "ddir", rotulo: "deducción del adelanto directo", cuenta: ({ P }) => esPositivo(P.pAdDir) },
  {
    celda: "dmat",
    rotulo: "deducción del adelanto para materiales",
    cuenta: ({ P }) => esPositivo(P.pAdMat),
  },
  { celda: "dav", rotulo: "deducción del adelanto por avance", cuenta: ({ P }) => esPositivo(P.pAdAv) },
  { celda: "dr", rotulo: "retención de reajuste por atraso", cuenta: conReajuste },
  { celda: "rprog", rotulo: "reajuste programado", cuenta: conReajuste },
  { celda: "sub", rotulo: "subtotal", cuenta: siempre },
  { celda: "igv", rotulo: "IGV", cuenta: siempre },
  { celda: "tot", rotulo: "total", cuenta: siempre },
  { celda: "neto", rotulo: "neto", cuenta: siempre },
];

/**
 * Each entry in `causas` ends with an arrow and the sheet where it is corrected; `texto` joins
 * them all into one sentence with the period and the labels.
 */
export interface DiagnosticoDelPeriodo {
  per: number;
  campos: string[];
  causas: string[];
  texto: string;
}

/** 202601 → "Ene-26" */
export function mesCorto(mes: number | null): string {
  if (mes === null) return "";
  // The padding keeps the zero of early years: 200503 gives month index 2 and year 5, hence
  // "Mar-05".
  return `${MESES[(mes % 100) - 1]}-${String(Math.floor(mes / 100) % 100).padStart(2, "0")}`;
}

/** "1, 2 y 3" */
const enumerar = (numeros: readonly number[]): string =>
  [numeros.slice(0, -1).join(", "), numeros.at(-1)].filter(x => x !== "").join(" y ");

/**
 * [2] gives "del monomio 2" and [1, 2, 4] gives "de los monomios 1, 2 y 4".
 */
export const deMonomios = (numeros: readonly number[]): string =>
  numeros.length === 1 ? `del monomio ${numeros[0]}` : `de los monomios ${enumerar(numeros)}`;

/** Los monomios en uso a los que les falta algún índice del período. */
export const sinIndice = ({ rows }: ResultadoReajuste, n: number): number[] =>
  rows
    .filter(r => esPositivo(r.coef) && !(r.pond?.idx[n - 1] ?? [r.idx[n - 1]]).every(isnum))
    .map(r => r.num);

/**
 * How many advances or programme items are spelled out before the rest is reduced to a count.
 */
const EXPLICADOS = 3;

/** Los avances aprobados del período que tienen observaciones; null si no hay. */
export function avancesObservados(
  n: number,
  { avances, calcAvances }: Pick<ObraValorizada, "avances" | "calcAvances">,
): string | null {
  const observados: string[] = [];
  // `avances` and `calcAvances` run in parallel: the same position must refer to the same advance
  // in both.
  avances.forEach((f, i) => {
    const { per, val } = calcAvances[i]!;
    if (per !== n || !startsRevisar(val) || !eq(f.estado, "Aprobado")) return;
    const partida = blank(f.par) ? "" : ` (${oTxt(f.par)})`;
    // The leading "Revisar:" is cut because the sentence already says these are observations.
    observados.push(`${texto(f.ref) || "sin referencia"}${partida}: ${val.replace(/^revisar:?\s*/i, "")}`);
  });
  if (observados.length === 0) return null;
  // Zero or negative with three or fewer, and then no tail is added; five observed advances give
  // 2.
  const otros = observados.length - EXPLICADOS;
  const lista = observados.slice(0, EXPLICADOS).join("; ") + (otros > 0 ? ` y ${otros} más` : "");
  const sujeto = observados.length === 1 ? "el avance aprobado" : `${observados.length} avances aprobados`;
  return `${sujeto} del período con observaciones: ${lista} → Avances`;
}

/** Las partidas del programa que dejan sin monto al período, con lo que se observa de cada una; null si no hay. */
function programaObservado(
  n: number,
  { programa, calcPrograma }: Pick<ObraValorizada, "programa" | "calcPrograma">,
): string | null {
  // Keyed by item, so one with several faulty rows counts once, keeping its first position and the
  // observation of its last row.
  const observadas = new Map<string, string>();
  programa.forEach((f, i) => {
    const { ini, p, est } = calcPrograma[i]!;
    // `p` starts at the row's own first period: with `ini` 3, period 5 is `p[2]`. The state must
    // also carry an observation, otherwise there would be nothing to quote.
    if (isErr(p[n - ini]) && startsRevisar(est))
      observadas.set(oTxt(f.par), est.replace(/^revisar:?\s*/i, ""));
  });
  if (observadas.size === 0) return null;
  const otras = observadas.size - EXPLICADOS;
  const lista = [...observadas].slice(0, EXPLICADOS).map(([par, est]) => `${par}: ${est}`);
  return lista.join("; ") + (otras > 0 ? ` y ${otras} más` : "");
}

type Datos = Pick<
  ObraValorizada,
  "calendario" | "reajuste" | "formulasAd" | "avances" | "calcAvances" | "programa" | "calcPrograma"
>;

/** Los índices o factores que le faltan a la K del período. */
function causasDeK(ctx: Ctx, { reajuste: rj, formulasAd }: Datos, n: number): string[] {
  const sinK = (r: ResultadoReajuste) => !isnum(r.kP[n - 1]);
  const estado = oTxt(rj.estado);
  const causas: string[] = [];
  // A missing index is reported only if it also left the period without K; when K is a number the
  // gap did no harm here.
  const faltan = (r: ResultadoReajuste, formula: string) => {
    const monomios = sinIndice(r, n);
    if (monomios.length === 0 || !sinK(r)) return;
    const mes = mesCorto(mesIndiceDelPeriodo(ctx, n)) + (ctx.v2 ? " (mes de pago)" : "");
    causas.push(`falta el índice de ${mes} ${deMonomios(monomios)}${formula} → Reajuste`);
  };
  if (ctx.inei) {
    // With INEI factors, a state other than OK matters only if this period has no K. The state's
    // own text decides which sheet the user is sent to.
    if (sinK(rj) && estado !== "OK") {
      const hoja = estado.includes("fecha del presupuesto") ? "Proyecto" : "Reajuste";
      causas.push(`los factores del INEI no se pueden aplicar (${estado}) → ${hoja}`);
    } else if (sinK(rj)) {
      const mes = mesCorto(mesPeriodoIu(ctx, n));
      causas.push(`falta algún factor del INEI hasta ${mes} (mes ejecutado) → Reajuste`);
    }
  } else if (estado !== "OK") {
    // Outside INEI the state is reported even when this period has a K, and it replaces the search
    // for missing indices.
    causas.push(`la fórmula de reajuste tiene observaciones (${estado}) → Reajuste`);
  } else faltan(rj, "");
  // Additional formulas are examined in both modes, each with its own rows and K, so several
  // causes can pile up for one period.
  for (const { key, rj: propio } of formulasAd) {
    const observada = oTxt(propio.estado);
    if (startsRevisar(observada))
      causas.push(`${nombreFormula(key)} tiene observaciones (${observada}) → Reajuste`);
    else faltan(propio, ` de ${nombreFormula(key)}`);
  }
  return causas;
}

/** Los índices que le faltan a la deducción de cada adelanto. */
function causasDeDeduccion(ctx: Ctx, fila: FilaCal, rj: ResultadoReajuste): string[] {
  const { P, inei } = ctx;
  // An error in the deduction counts only if the project really has that advance, with an amount
  // above zero.
  const conError = (celda: ColumnaCal, adelanto: Celda) => isErr(fila[celda]) && esPositivo(adelanto);
  const seDeduce = eq(P.pDedAd, "Sí");
  // With the literal deduction or INEI factors, the missing `kIad` and `kIaav` are not given as
  // causes.
  const conKa = !ctx.dedLiteral && !inei;
  const causas: string[] = [];
  if (conError("ddir", P.pAdDir) && seDeduce && conKa && !isnum(rj.kIad)) {
    causas.push("faltan los índices a la fecha de pago del adelanto directo (Ia) → Reajuste");
  }
  if (conError("dmat", P.pAdMat) && seDeduce && !inei && isnum(P.pMonoMat)) {
    // Monomials are numbered from 1 and rows from 0: a value of 2 reads `rows[1]`. A number beyond
    // the formula finds no row and adds no cause.
    const m = Math.trunc(P.pMonoMat);
    const monomio = rj.rows[m - 1];
    if (monomio && !isnum(monomio.iam)) {
      causas.push(
        `falta el índice a la fecha de pago del adelanto para materiales (Ima) del monomio ${m} → Reajuste`,
      );
    }
  }
  if (conError("dav", P.pAdAv)) {
    // The missing date comes first and is reported even if this advance does not deduct its
    // adjustment; the indices are looked at only once there is a date.
    if (!isnum(P.pFAdAv)) causas.push("falta la fecha de entrega del adelanto por avance → Proyecto");
    else if (seDeduceAvance(ctx) && conKa && !isnum(rj.kIaav)) {
      causas.push("faltan los índices a la fecha de entrega del adelanto por avance → Reajuste");
    }
  }
  return causas;
}

/** Los adelantos para materiales pagados después del primero llevan su propio índice. */
function adelantosSinIma({ adelantosMat, matMulti, inei, P }: Ctx, fila: FilaCal): string[] {
  // `matMulti` requires at least two advances whose sum matches the project's amount within 0.01;
  // otherwise individual indices are not examined.
  if (!matMulti || inei || ![fila.amat, fila.dmat].some(isErr)) return [];
  return adelantosMat
    .filter(a => a.iam === null && !eq(a.fecha, P.pFAdMat))
    .map(
      ({ fecha }) =>
        `falta el índice a la fecha de pago (Ima) del adelanto para materiales de ${mesCorto(mesDeFecha(fecha))} → Garantías y oferta`,
    );
}

/** La retención por atraso arrastra los errores de los períodos anteriores. */
function causaAnterior(anteriores: readonly FilaCal[]): string[] {
  // `per` is taken from the row itself, so the numbers quoted are those of the calendar.
  const periodos = anteriores.filter(f => [f.reajv, f.rprog, f.cde].some(isErr)).map(f => f.per);
  if (periodos.length === 0) return [];
  const [sujeto, verbo, donde] =
    periodos.length === 1 ? ["el período", "tiene", "su fila"] : ["los períodos", "tienen", "sus filas"];
  return [
    `la retención de reajuste por atraso suma los períodos anteriores y ${sujeto} ${enumerar(periodos)} ${verbo} datos con error (vea ${donde}) → Calendario`,
  ];
}

function causasDe(ctx: Ctx, datos: Datos, fila: FilaCal): string[] {
  const { per: n } = fila;
  // Returns at once, so an incomplete configuration is not buried under the errors that may follow
  // from it.
  if (!ctx.cfgOK) {
    const falta = ctx.cfgMsg === "" ? "" : ` (${ctx.cfgMsg})`;
    return [`la configuración del proyecto está incompleta${falta} → Proyecto`];
  }
  const causas: string[] = [];
  if (isErr(fila.cde)) {
    causas.push(
      avancesObservados(n, datos) ??
        "el costo directo valorizado del período tiene error (avances aprobados con observaciones) → Avances",
    );
  }
  // Computed before looking at `cdp`, because after the deadline `cdp` can be a number while
  // `rprog` still carries the programme's error.
  const observado = programaObservado(n, datos);
  // Después del plazo lo programado no cuenta, pero sí con qué se reajustaría.
  if (isErr(fila.cdp) || (observado !== null && isErr(fila.rprog))) {
    causas.push(
      `el costo directo programado del período tiene error (${observado ?? "filas del Programa con observaciones"}) → Programa`,
    );
  }
  if (conReajuste(ctx)) {
    causas.push(...causasDeK(ctx, datos, n), ...causasDeDeduccion(ctx, fila, datos.reajuste));
  }
  // Stays outside the adjustment condition: amortization can lack an index even when the project
  // does not adjust.
  causas.push(...adelantosSinIma(ctx, fila));
  // Earlier periods are blamed only when nothing in this one explains the error. For period 4 the
  // slice covers periods 1 to 3.
  if (isErr(fila.dr) && causas.length === 0) causas.push(...causaAnterior(datos.calendario.slice(0, n - 1)));
  if (causas.length > 0) return causas;

  // Last resort, reached with no cause found: it points to the advances if their amortization is
  // in error, and otherwise to the calendar in general.
  const { pAdDir, pAdMat, pAdAv } = ctx.P;
  const conAdelantos = [pAdDir, pAdMat, pAdAv].some(esPositivo);
  return conAdelantos && [fila.adir, fila.amat, fila.aav].some(isErr)
    ? [
        "la amortización de los adelantos tiene datos con error (fecha de pago, monomio del adelanto para materiales o sus índices) → Proyecto y Reajuste",
      ]
    : ["revise los datos del período → Calendario"];
}

export function diagnosticoPeriodo(ctx: Ctx, datos: Datos, n: number): DiagnosticoDelPeriodo | null {
  const fila = datos.calendario[n - 1];
  // The filter by `cuenta` comes later, so a period whose only errors are in cells that do not
  // count still gets its causes, without the "con error" tail.
  const conError = CELDAS_DIAGNOSTICO.filter(c => isErr(fila?.[c.celda]));
  if (!fila || conError.length === 0) return null;
  const campos = conError.filter(c => c.cuenta(ctx)).map(c => c.rotulo);
  const causas = causasDe(ctx, datos, fila);
  const detalle = campos.length > 0 ? ` (con error: ${campos.join(", ")})` : "";
  return { per: n, campos, causas, texto: `Período ${n}: ${causas.join("; ")}${detalle}` };
}
