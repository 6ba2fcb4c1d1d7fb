// La curva S semanal del plan, de la línea base y de lo producido. La usan el informe y las pantallas.
import { agruparPor } from "../base/agrupar-por";
import { clave } from "../base/leer";
import { cronograma } from "./cronograma";
import { type CausaPareto, calcularParetoCausas } from "./curva-semanal-causas";
import {
  conFechas,
  dosDecimales,
  esfuerzo,
  type Filas,
  type Montos,
  type PartidaDe,
  Produccion,
  parteHasta,
  pesosPorMonto,
  porFecha,
  repartidor,
  type Semana,
  semanasEntre,
  sumar,
} from "./curva-semanal-reparto";
import { type DocumentoGestion, porId } from "./modelo";
import { esFecha } from "./modelo-lectores";
import { cantidadParte } from "./modelo-partes";

export interface SemanaCurva {
  /** Desde 1. */
  readonly sem: number;
  readonly etiqueta: string;
  readonly inicio: string;
  readonly fin: string;
  readonly esCorte: boolean;
  /** Porcentajes del peso total. Sin línea base, o después del corte, no hay valor. */
  readonly baseParcialPct: number | null;
  readonly baseAcumPct: number | null;
  readonly metaParcialPct: number;
  readonly metaAcumPct: number;
  readonly realParcialPct: number | null;
  readonly realAcumPct: number | null;
  /** Lo real menos lo previsto, en puntos. */
  readonly desvPtsPct: number | null;
  /** Semanas de adelanto; negativo es atraso. */
  readonly ritmoSemanas: number | null;
}

interface FrenteCurva {
  readonly id: string;
  readonly codigo: string;
  readonly nombre: string;
  readonly sector: string;
  readonly actividades: number;
  readonly pesoPct: number;
  /** Del peso del propio frente. */
  readonly metaAlCortePct: number;
  readonly realAlCortePct: number;
  readonly desvFrentePct: number;
  /** Puntos de toda la obra que su atraso quita, o su adelanto suma. */
  readonly impactoGlobalPts: number;
  /**
   * Adds horas from the confirmed reports; horasEquipo is not included.
   */
  readonly horasPersona: number;
}

export interface ResultadoCurvaSemanal {
  readonly criterioPeso: "monto_contrato" | "esfuerzo_dias";
  readonly fuenteReal: "partes_lean" | "avances_contrato" | "mixto" | "sin_datos";
  /**
   * Its unit depends on criterioPeso, so totals under different criteria cannot be compared.
   */
  readonly totalPeso: number;
  readonly tieneLineaBase: boolean;
  readonly nombreLineaBase: string | null;
  /** De la semana del corte; -1 si la obra todavía no empieza. */
  readonly indiceCorte: number;
  /** Lo hecho menos lo previsto hasta ese día, y no hasta el fin de su semana. */
  readonly desvAlDiaPct: number | null;
  readonly semanas: readonly SemanaCurva[];
  readonly frentes: readonly FrenteCurva[];
  readonly paretoCausas: readonly CausaPareto[];
}

export interface AvanceFechado {
  /**
   * Matched to the partida of the activities through clave on both sides.
   */
  readonly par: string;
  readonly fecha: string;
  readonly cant: number;
}

/**
 * The order is part of the logic: the index adds 1 if reports produced something and 2 if contract
 * advances did, so 3 is both.
 */
const FUENTES = ["sin_datos", "partes_lean", "avances_contrato", "mixto"] as const;
/**
 * Groups the activities with no frente, so their weight still appears in the breakdown.
 */
const SIN_FRENTE = "__sin_frente__";

// ——— El ritmo ———

/** Las semanas que la obra va adelante del plan: cuándo se preveía llegar a lo que ya se hizo. */
export function interpolarSemanas(
  metas: readonly number[],
  indice: number,
  real: number | null,
): number | null {
  if (real === null || !Number.isFinite(real) || indice < 0) return null;
  // The leading zero makes position k the end of week k, with 0 as the start of the work.
  const alturas = [0];
  // Keeps the curve from going down, which the search below relies on: 20, 10, 60 becomes 0, 20,
  // 20, 60.
  for (const meta of metas) alturas.push(Math.max(alturas.at(-1)!, meta));
  const ultima = alturas.length - 1;
  // With no planned progress there is no scale to read from; written as a negation, it also stops
  // NaN.
  if (!(alturas[ultima]! > 0)) return null;
  let t = 0;
  if (real >= alturas[ultima]!) t = ultima;
  else if (real > 0) {
    // The first week that reaches the value wins, so a flat stretch is read at its start. The
    // tolerance absorbs decimal residue, and skipping position 0 keeps k - 1 valid.
    const k = alturas.findIndex((y, i) => i > 0 && y >= real - 1e-9);
    const subida = alturas[k]! - alturas[k - 1]!;
    // Assumes even progress inside the week: with metas 20, 60, 100 and 80 done, k is 3 and t is 2
    // + 20/40 = 2.5. A flat step adds nothing instead of dividing by zero.
    t = k - 1 + (subida <= 1e-9 ? 0 : (real - alturas[k - 1]!) / subida);
  }
  // indice counts from 0 and the comparison is with the end of that week, hence the + 1: 2.5 in
  // the first week gives 1.5 ahead.
  return dosDecimales(t - (indice + 1));
}

// ——— La curva ———

/**
 * Hasta la fecha de corte, que puede ser el fin del mes en curso. Lo prometido se juzga solo hasta hoy: lo que aún
 * no vence no es un incumplimiento.
 */
export function calcularCurvaSemanal(
  g: DocumentoGestion,
  fechaCorte: string,
  montosPartida?: Montos,
  avancesContrato: readonly AvanceFechado[] = [],
  hoy = fechaCorte,
): ResultadoCurvaSemanal {
  // An invalid cutoff falls back to the start of the work, and then to a fixed date, so the
  // comparisons below always have a date.
  const corte = [fechaCorte, g.config.inicio].find(esFecha) ?? "2026-01-01";
  const actividades = porId(g.actividades);
  // An empty partida falls back to the row's own code, as does a baseline row whose activity no
  // longer exists.
  const partidaDe: PartidaDe = ({ id, codigo }) => clave(actividades.get(id)?.partida || codigo);
  const plan = conFechas(cronograma(g));
  const [linea] = g.lineasBase;
  const base = conFechas(linea?.cronograma ?? []);

  const porMonto = montosPartida ? pesosPorMonto(plan, partidaDe, montosPartida) : null;
  // Runs parallel to plan: pesos[n] belongs to plan[n], so neither may be filtered or sorted
  // alone.
  const pesos = porMonto ?? plan.map(esfuerzo);
  const total = sumar(pesos);
  const comun = {
    criterioPeso: porMonto ? "monto_contrato" : "esfuerzo_dias",
    nombreLineaBase: linea?.nombre ?? null,
    paretoCausas: calcularParetoCausas(g, hoy < fechaCorte ? hoy : fechaCorte),
  } as const;

  // Reports after the cutoff stay in for now, because their dates also help set the span of weeks.
  const partes = g.partes.filter(({ estado, fecha }) => estado === "Confirmado" && esFecha(fecha));
  const avances = porFecha(
    avancesContrato.filter(({ fecha }) => esFecha(fecha)),
    corte,
  );
  // Leaves before any percentage is taken, since an empty plan has no weight to divide by.
  if (plan.length === 0) {
    return {
      ...{ ...comun, fuenteReal: "sin_datos", totalPeso: 0, tieneLineaBase: linea !== undefined },
      ...{ indiceCorte: -1, desvAlDiaPct: null, semanas: [], frentes: [] },
    };
  }
  const semanas = semanasEntre([
    ...[...plan, ...base].flatMap(({ inicio, fin }) => [inicio, fin]),
    ...[...partes, ...avances].map(({ fecha }) => fecha),
  ]);
  // Is -1 when even the first week starts after the cutoff; past the last week, it stays on the
  // last.
  const indiceCorte = semanas.findLastIndex(({ inicio }) => inicio <= corte);
  const repartir = repartidor(semanas, g.config);

  const meta = semanas.map(() => 0);
  const metaAlCorte = plan.map(() => 0);
  let metaAlDia = 0;
  plan.forEach((fila, n) => {
    if (!(pesos[n]! > 0)) return;
    repartir(fila, pesos[n]!, (i, peso) => {
      meta[i]! += peso;
      // The cutoff week counts whole in metaAlCorte, while metaAlDia takes only its part up to the
      // day. A six-day task weighing 50, cut on its third day, adds 50 to one and 25 to the other.
      if (i <= indiceCorte) metaAlCorte[n]! += peso;
      if (i < indiceCorte) metaAlDia += peso;
      else if (i === indiceCorte) metaAlDia += peso * parteHasta(fila, semanas[i]!, corte, g.config);
    });
  });

  const previsto = semanas.map(() => 0);
  // The baseline is weighed by amount only if each of its rows is still an activity or has a
  // priced code. Otherwise all of it goes by effort, so the two units never mix in one curve.
  const comparable =
    porMonto &&
    base.every(fila => actividades.has(fila.id) || (montosPartida?.[clave(fila.codigo)] ?? 0) > 0);
  const pesosBase = (comparable && pesosPorMonto(base, partidaDe, montosPartida!)) || base.map(esfuerzo);
  base.forEach((fila, n) => {
    if (pesosBase[n]! > 0)
      repartir(fila, pesosBase[n]!, (i, peso) => {
        previsto[i]! += peso;
      });
  });

  const produccion = new Produccion(semanas, indiceCorte);
  const lugar = new Map(plan.map(({ id }, n) => [id, n]));
  for (const parte of porFecha(partes, corte)) {
    const n = lugar.get(parte.actividad);
    // Reports of an activity that is not in the plan have no weight to apply and are left out; a
    // negative quantity counts as zero.
    if (n !== undefined) {
      produccion.aplicar(plan[n]!, pesos[n]!, Math.max(0, cantidadParte(parte)), parte.fecha);
    }
  }
  // Taken before the contract advances are applied: the later sum is compared with it to know
  // whether they added anything.
  const dePartes = sumar(produccion.porSemana);
  // Lo que ya se midió en el terreno no se cuenta otra vez por el avance del contrato.
  const sinPartes = agruparPor(
    plan.flatMap((fila, n) => (produccion.conAvance(fila.id) ? [] : { fila, peso: pesos[n]! })),
    ({ fila }) => partidaDe(fila),
  );
  // The rows without reports were chosen before this loop, so one advance does not take a row away
  // from the next one of the same partida.
  for (const { par, fecha, cant } of avances) {
    const filas = sinPartes.get(clave(par)) ?? [];
    const metaTotal = sumar(filas.map(({ fila }) => fila.cantidad));
    if (clave(par) === "" || !(metaTotal > 0)) continue;
    for (const { fila, peso } of filas) {
      // Shared in proportion to planned quantity: 50 over rows of 10 and 30 gives 12.5 and 37.5.
      produccion.aplicar(fila, peso, (cant * fila.cantidad) / metaTotal, fecha);
    }
  }
  const deAvances = sumar(produccion.porSemana) > dePartes;

  const pct = (peso: number) => Math.min(100, dosDecimales((peso / total) * 100));
  // Subtracts figures already rounded, so the deviation matches the percentages: 25 - 66.67 =
  // -41.67.
  const alDia = pct(sumar(produccion.porSemana)) - pct(metaAlDia);

  return {
    ...comun,
    desvAlDiaPct: indiceCorte < 0 ? null : dosDecimales(alDia),
    fuenteReal: FUENTES[Number(dePartes > 0) + 2 * Number(deAvances)]!,
    totalPeso: dosDecimales(total),
    tieneLineaBase: base.length > 0,
    indiceCorte,
    semanas: filasDeSemana(semanas, indiceCorte, total, {
      meta,
      real: produccion.porSemana,
      base: base.length > 0 ? previsto : null,
    }),
    frentes: frentesDe(g, corte, total, plan, pesos, metaAlCorte, produccion.alCorte),
  };
}

interface Series {
  meta: readonly number[];
  real: readonly number[];
  base: readonly number[] | null;
}

function filasDeSemana(
  semanas: readonly Semana[],
  indiceCorte: number,
  total: number,
  { meta, real, base }: Series,
): SemanaCurva[] {
  /** La parte de cada semana y lo acumulado, en porcentaje. */
  const enPct = (serie: readonly number[], todo: number) => {
    // Accumulates the weights and not the rounded percentages, so rounding does not pile up: three
    // equal weeks give 33.33 each, but 33.33, 66.67 and 100 accumulated.
    let suma = 0;
    return serie.map(peso => {
      suma += peso;
      return {
        parcial: dosDecimales((peso / todo) * 100),
        acum: Math.min(100, dosDecimales((suma / todo) * 100)),
      };
    });
  };
  const metas = enPct(meta, total);
  const reales = enPct(real, total);
  // The baseline is measured against its own total, because its weight may differ from that of the
  // current plan.
  const totalBase = base ? sumar(base) : 0;
  const bases = base && totalBase > 0 ? enPct(base, totalBase) : null;
  const metasAcum = metas.map(({ acum }) => acum);
  return semanas.map((semana, i) => {
    // After the cutoff it is null, not zero: a zero would draw the future as a standstill.
    const suyo = i <= indiceCorte ? reales[i]! : null;
    return {
      sem: i + 1,
      etiqueta: `SEM ${String(i + 1).padStart(2, "0")}`,
      ...semana,
      esCorte: i === indiceCorte,
      baseParcialPct: bases?.[i]?.parcial ?? null,
      baseAcumPct: bases?.[i]?.acum ?? null,
      metaParcialPct: metas[i]!.parcial,
      metaAcumPct: metas[i]!.acum,
      realParcialPct: suyo?.parcial ?? null,
      realAcumPct: suyo?.acum ?? null,
      desvPtsPct: suyo && dosDecimales(suyo.acum - metas[i]!.acum),
      ritmoSemanas: suyo && interpolarSemanas(metasAcum, i, suyo.acum),
    };
  });
}

function frentesDe(
  g: DocumentoGestion,
  corte: string,
  total: number,
  plan: Filas,
  pesos: readonly number[],
  metaAlCorte: readonly number[],
  realAlCorte: ReadonlyMap<string, number>,
): FrenteCurva[] {
  const horas = new Map<string, number>();
  for (const { estado, fecha, actividad, horas: suyas } of g.partes) {
    if (estado !== "Confirmado" || fecha > corte) continue;
    horas.set(actividad, (horas.get(actividad) ?? 0) + (Number(suyas) || 0));
  }
  const existentes = porId(g.frentes);
  // Each row carries its position n, because once grouped it could no longer find its weight in
  // pesos.
  const grupos = agruparPor(
    plan.map((fila, n) => ({ ...fila, n })),
    ({ frente }) => frente || SIN_FRENTE,
  );
  // The frente that takes most points from the work comes first; on a tie, the heavier one.
  return [...grupos]
    .map(([id, filas]): FrenteCurva => {
      const frente = existentes.get(id);
      const peso = sumar(filas.map(({ n }) => pesos[n]!));
      const meta = sumar(filas.map(({ n }) => metaAlCorte[n]!));
      const real = sumar(filas.map(fila => realAlCorte.get(fila.id) ?? 0));
      // Relative to the frente itself: with weight 20 of 100, 10 planned and 5 done, it is 25
      // points behind, yet takes only 5 from the whole work.
      const delFrente = (x: number) => (peso > 0 ? dosDecimales((x / peso) * 100) : 0);
      return {
        id,
        codigo: frente ? frente.codigo : "S/F",
        nombre: frente ? frente.nombre || "Frente" : "Sin frente asignado",
        sector: frente?.sector ?? "",
        actividades: filas.length,
        pesoPct: dosDecimales((peso / total) * 100),
        metaAlCortePct: delFrente(meta),
        realAlCortePct: delFrente(real),
        desvFrentePct: dosDecimales(delFrente(real) - delFrente(meta)),
        impactoGlobalPts: dosDecimales(((real - meta) / total) * 100),
        horasPersona: dosDecimales(sumar(filas.map(fila => horas.get(fila.id) ?? 0))),
      };
    })
    .sort((a, b) => a.impactoGlobalPts - b.impactoGlobalPts || b.pesoPct - a.pesoPct);
}
