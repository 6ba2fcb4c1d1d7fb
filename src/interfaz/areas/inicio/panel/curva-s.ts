// La curva S del mes: lo programado (PV), lo valorizado (EV) y el costo real (AC) de cada período.

import type { DatosGrafico, SerieGrafico } from "../../../kit/grafico-config";
import { numeroONulo, redondearCentimos, textoCadena } from "../../../nucleo/formato";

/** Lo que la curva lee de una fila del calendario valorizado; un error del motor es un dato que falta. */
export interface FilaCalendarioCurva {
  /**
   * Used to match the cutoff; when it is not a usable number, the row's position takes its place.
   */
  per?: unknown;
  mes?: unknown;
  estado?: unknown;
  /** Costo directo programado y valorizado, y costo real: del período y acumulado. */
  cdp?: unknown;
  /**
   * The accumulated programme decides whether there is a programme at all, gives the fallback base
   * and feeds the weeks calculation.
   */
  cdpa?: unknown;
  cde?: unknown;
  cdea?: unknown;
  cr?: unknown;
  cra?: unknown;
}

/**
 * Given as a whole: a field left out counts as off and is not filled from the defaults of
 * datosCurvaS. Any scale other than pct draws amounts.
 */
export interface OpcionesCurvaS {
  escala?: "pct" | "monto";
  barrasParciales?: boolean;
  incluirCostoReal?: boolean;
}

type Numero = number | null;

/** Los porcentajes son del costo directo vigente; lo que falta es null. */
export interface FilaCurvaS {
  per: number;
  etiqueta: string;
  estado: string;
  progParcial: Numero;
  progParcialPct: Numero;
  progAcum: Numero;
  progPct: Numero;
  valParcial: Numero;
  valParcialPct: Numero;
  valAcum: Numero;
  valPct: Numero;
  costoParcial: Numero;
  costoAcum: Numero;
  costoPct: Numero;
  /**
   * Valued minus programmed, so a negative figure is a delay; the same sign holds for the points
   * below.
   */
  desvMonto: Numero;
  desvPtsPct: Numero;
  /** Valorizado entre programado. */
  iaPct: Numero;
  /** Semanas de adelanto, o de atraso si es negativo. */
  ritmoSemanas: Numero;
}

export interface DatosCurvaS {
  baseCd: number;
  tieneCostos: boolean;
  /**
   * The same object that is in resumen, not a copy; null when there is no cutoff or no rows.
   */
  filaCorte: FilaCurvaS | null;
  resumen: FilaCurvaS[];
  grafico: DatosGrafico;
}

/**
 * Takes a period as 30 days, about 4.29 weeks, whatever the length of the actual month.
 */
const SEMANAS_POR_PERIODO = 30 / 7;
const TOLERANCIA = 1e-9;

/** Cuánto se adelanta o atrasa lo valorizado sobre la curva programada, interpolando entre períodos. */
export function ritmoSemanasMensual(progAcum: readonly Numero[], indice: number, valorizado: Numero): Numero {
  // An index below 0 would be a period before the first one, with nothing to compare against.
  if (valorizado === null || !Number.isFinite(valorizado) || indice < 0) return null;
  // The curve starts at zero at time 0, so progress within the first period can be interpolated:
  // 50 valued against a first period of 100 is time 0.5.
  const puntos = [{ tiempo: 0, valor: 0 }];
  // The time comes from the position in the list, so a skipped gap leaves later periods at their
  // own times and the interpolation spans it.
  for (const [k, programado] of progAcum.entries()) {
    if (programado === null || !Number.isFinite(programado)) continue;
    // Keeps the running maximum, so values do not decrease along the curve. The search for the
    // first point that reaches an amount depends on this.
    puntos.push({ tiempo: k + 1, valor: Math.max(programado, puntos.at(-1)!.valor) });
  }
  const ultimo = puntos.at(-1)!;
  // A programme that does not rise above zero gives no time to compare with, so the answer is null
  // and not 0, which would read as on schedule.
  if (ultimo.valor <= 0) return null;

  // The time at which the programme reaches the valued amount. The two early returns handle the
  // ends and leave the search an amount strictly inside the curve, so it finds a point and there
  // is one before it.
  const equivalente = () => {
    if (valorizado <= 0) return 0;
    if (valorizado >= ultimo.valor) return ultimo.tiempo;
    // Takes the first point that reaches the amount, so along a flat stretch it is the start that
    // counts. The tolerance keeps a tiny decimal error from skipping to the next point.
    const k = puntos.findIndex(({ valor }, i) => i > 0 && valor >= valorizado - TOLERANCIA);
    const [antes, despues] = [puntos[k - 1]!, puntos[k]!];
    const subida = despues.valor - antes.valor;
    // Avoids dividing by a rise that is practically zero.
    if (subida <= TOLERANCIA) return antes.tiempo;
    // With 45 between 30 at time 2 and 60 at time 3: 2 + (15 / 30) × 1 = 2.5.
    return antes.tiempo + ((valorizado - antes.valor) / subida) * (despues.tiempo - antes.tiempo);
  };
  return redondearCentimos((equivalente() - (indice + 1)) * SEMANAS_POR_PERIODO);
}

/**
 * An absent, zero or non-numeric period falls back to the row's position, counted from 1.
 */
const numeroPeriodo = ({ per }: FilaCalendarioCurva, i: number) => Number(per) || i + 1;

/**
 * A missing side makes the difference missing too; taking it as 0 would invent a deviation.
 */
const diferencia = (a: Numero, b: Numero): Numero =>
  a === null || b === null ? null : redondearCentimos(a - b);

/**
 * The programme is kept for the whole calendar, while valued amounts and costs are cut at the
 * cutoff. The deviations, the ratio and the weeks need a valued amount, so they become null after
 * it without a check of their own.
 */
function resumir(filas: readonly FilaCalendarioCurva[], corte: number, baseCd: number): FilaCurvaS[] {
  // Without a positive base there is no percentage, which also avoids dividing by zero.
  const pct = (monto: Numero): Numero =>
    monto === null || baseCd <= 0 ? null : redondearCentimos((monto / baseCd) * 100);
  // Sin programa, sus ceros no dicen que la obra vaya adelantada.
  const hayPrograma = filas.some(({ cdpa }) => (numeroONulo(cdpa) ?? 0) > 0);
  const programada = (valor: unknown) => (hayPrograma ? numeroONulo(valor) : null);
  // Gathered before going through the rows because the weeks of any one period need the entire
  // programmed curve, later periods included.
  const programado = filas.map(({ cdpa }) => programada(cdpa));
  return filas.map((fila, i) => {
    const per = numeroPeriodo(fila, i);
    // With cutoff 0 this hides valued amounts and costs in each row. It goes by period number, not
    // by position.
    const alCorte = (valor: unknown) => (corte > 0 && per <= corte ? numeroONulo(valor) : null);
    const progParcial = programada(fila.cdp);
    const progAcum = programado[i]!;
    const valParcial = alCorte(fila.cde);
    const valAcum = alCorte(fila.cdea);
    const costoAcum = alCorte(fila.cra);
    return {
      per,
      etiqueta: textoCadena(fila.mes) || `P${per}`,
      estado: textoCadena(fila.estado),
      progParcial,
      progParcialPct: pct(progParcial),
      progAcum,
      progPct: pct(progAcum),
      valParcial,
      valParcialPct: pct(valParcial),
      valAcum,
      valPct: pct(valAcum),
      costoParcial: alCorte(fila.cr),
      costoAcum,
      costoPct: pct(costoAcum),
      desvMonto: diferencia(valAcum, progAcum),
      desvPtsPct: diferencia(pct(valAcum), pct(progAcum)),
      iaPct:
        valAcum !== null && progAcum !== null && progAcum > 0
          ? redondearCentimos((valAcum / progAcum) * 100)
          : null,
      ritmoSemanas: ritmoSemanasMensual(programado, i, valAcum),
    };
  });
}

/**
 * Rows and categories share the same order, so null values stay in place as gaps; removing them
 * would shift the later points to the wrong month.
 */
function series(
  resumen: readonly FilaCurvaS[],
  { escala, barrasParciales, incluirCostoReal }: OpcionesCurvaS,
): SerieGrafico[] {
  // Chooses between the amount and its percentage in one place, so bars and lines cannot end up on
  // different scales.
  const valores = (monto: keyof FilaCurvaS, pct: keyof FilaCurvaS) =>
    resumen.map(fila => fila[escala === "pct" ? pct : monto]);
  const barra = { estilo: "barra", orden: 3 };
  const linea = { estilo: "linea", orden: 1 };
  const mensuales: SerieGrafico[] = [
    {
      nombre: "Prog. mensual",
      valores: valores("progParcial", "progParcialPct"),
      color: "--g-programado",
      ...barra,
    },
    {
      nombre: "Valoriz. mensual",
      valores: valores("valParcial", "valParcialPct"),
      color: "--g-ejecutado",
      ...barra,
    },
  ];
  const costo: SerieGrafico = {
    nombre: "Costo real al corte (AC)",
    valores: valores("costoAcum", "costoPct"),
    color: "--g-costo",
    punteada: false,
    ...linea,
  };
  return [
    ...(barrasParciales ? mensuales : []),
    {
      nombre: "Programado acum. (PV)",
      valores: valores("progAcum", "progPct"),
      color: "--g-programado",
      punteada: true,
      ...linea,
    },
    {
      nombre: "Valorizado al corte (EV)",
      valores: valores("valAcum", "valPct"),
      color: "--g-ejecutado",
      punteada: false,
      ...linea,
    },
    ...(incluirCostoReal ? [costo] : []),
  ];
}

/** Sin corte (0) solo hay programa; sin costo directo vigente, la base es el total programado. */
export function datosCurvaS(
  filas: readonly FilaCalendarioCurva[],
  corte: number,
  cdVigente: number | null,
  opciones: OpcionesCurvaS = { escala: "monto", barrasParciales: true },
): DatosCurvaS {
  // The amounts are accumulated, so the largest is the total, even if a later row is lower or
  // missing. The leading 0 covers an empty calendar, where Math.max alone would give -Infinity.
  const totalProgramado = Math.max(0, ...filas.map(({ cdpa }) => numeroONulo(cdpa) ?? 0));
  const vigente = numeroONulo(cdVigente) ?? 0;
  // A null, zero or negative current cost gives way to the programmed total: with rows reaching
  // 1000, the base is 1000.
  const baseCd = vigente > 0 ? vigente : totalProgramado;
  const resumen = resumir(filas, corte, baseCd);
  // Looks for the period number first and falls back to position, limited to the last row: cutoff
  // 9 over three rows gives the third. With no rows the index is -1 and the result undefined,
  // which becomes null below.
  const delCorte = resumen.find(({ per }) => per === corte) ?? resumen[Math.min(corte, resumen.length) - 1];
  return {
    baseCd,
    tieneCostos: resumen.some(({ costoAcum }) => (costoAcum ?? 0) > 0),
    filaCorte: corte > 0 ? (delCorte ?? null) : null,
    resumen,
    grafico: {
      titulo:
        opciones.escala === "pct" ? "Curva S · avance acumulado (% CD)" : "Curva S · costo directo acumulado",
      categorias: resumen.map(({ etiqueta }) => etiqueta),
      series: series(resumen, opciones),
    },
  };
}
