// Preparación, abastecimiento y cumplimiento del trabajo semanal.
import { agruparPor } from "../base/agrupar-por";
import { addDays, diffDays } from "../base/dates";
import { ErrorUsuario } from "../base/errores";
import { memorizar } from "../base/memorizar";
import { cronograma } from "./cronograma";
import {
  buscar,
  type DocumentoGestion,
  type FilaCronograma,
  type MovimientoAlmacen,
  porId,
  type ReservaMaterial,
} from "./modelo";
import { inventario, recibido, saldo } from "./modelo-almacen";
import { esFecha, redondear } from "./modelo-lectores";
import { producidoActividad, producidoCompromiso } from "./modelo-partes";
import type { RegistroG } from "./modelo-tablas";

/** Debió terminar antes de ese día y le falta producción. */
const atrasada = (g: DocumentoGestion, { id, fin, cantidad }: FilaCronograma, desde: string): boolean =>
  fin < desde && !porId(g.actividades).get(id)?.finReal && redondear(producidoActividad(g, id)) < cantidad;

/** Las tareas que se trabajan entre esas fechas, en el orden del cronograma; antes, las que ya debieron terminar. */
export function actividadesEntre(
  g: DocumentoGestion,
  desde: string,
  hasta: string,
): readonly (FilaCronograma & { readonly atrasada?: true })[] {
  // Summaries are left out. A late task cannot appear twice in the result: the first filter asks
  // for an end before desde and the second for an end on or after it.
  const tareas = cronograma(g).filter(({ resumen }) => !resumen);
  return [
    ...tareas.filter(fila => atrasada(g, fila, desde)).map(fila => ({ ...fila, atrasada: true as const })),
    ...tareas.filter(({ inicio, fin }) => inicio <= hasta && fin >= desde),
  ];
}

type Destino = Pick<RegistroG<"necesidades">, "actividad" | "material" | "almacen">;
/**
 * Needs, reservations and movements are matched by this key, so all three must name the same
 * activity, material and warehouse to count together.
 */
const claveDe = ({ actividad, material, almacen }: Destino) => `${actividad}\n${material}\n${almacen}`;

/**
 * Net withdrawals per key: withdrawals add, while returns and reversed withdrawals subtract. A
 * withdrawal of 10 with a return of 3 leaves 7.
 */
const consumos = memorizar((movimientos: readonly MovimientoAlmacen[]): ReadonlyMap<string, number> => {
  const totales = new Map<string, number>();
  // A reversal does not say what kind of movement it cancels; that is found by looking up the
  // original through referencia.
  const originales = porId(movimientos);
  for (const m of movimientos) {
    const esSalida = m.tipo === "Salida";
    const vuelve =
      m.tipo === "Devolución" || (m.tipo === "Reversión" && originales.get(m.referencia)?.tipo === "Salida");
    // Receipts, transfers and reversals of anything other than a withdrawal do not change what the
    // activity consumed.
    if (!esSalida && !vuelve) continue;
    const clave = claveDe(m);
    // The quantity of a reversed withdrawal is positive, as stock coming back in, so it is
    // subtracted just like a return.
    totales.set(clave, (totales.get(clave) ?? 0) + (esSalida ? m.cantidad : -m.cantidad));
  }
  return totales;
});

/**
 * Open reservations per key, counting only the part not used yet; cancelled ones hold nothing.
 */
const reservado = memorizar((reservas: readonly ReservaMaterial[]): ReadonlyMap<string, number> => {
  const abiertas = new Map<string, number>();
  for (const r of reservas) {
    if (r.cancelada) continue;
    abiertas.set(claveDe(r), (abiertas.get(claveDe(r)) ?? 0) + r.cantidad - r.usada);
  }
  return abiertas;
});

/** Lo que la actividad retiró de ese almacén y no devolvió. */
export const consumido = (
  { movimientos }: Pick<DocumentoGestion, "movimientos">,
  actividad: string,
  material: string,
  almacen: string,
): number => redondear(consumos(movimientos).get(claveDe({ actividad, material, almacen })) ?? 0);

/**
 * Withdrawing more than needed leaves 0 pending. A negative here would hide the shortage of
 * another activity when validarAbastecimiento adds the needs together.
 */
const porConsumir = (g: DocumentoGestion, n: RegistroG<"necesidades">): number =>
  Math.max(0, redondear(n.cantidad - consumido(g, n.actividad, n.material, n.almacen)));

export type Faltante = RegistroG<"necesidades"> & {
  readonly pendiente: number;
  /** Lo libre para cualquiera más lo reservado para esta actividad. */
  readonly disponible: number;
  /**
   * What is pending minus what is available, never below zero; impedimentos reports only those
   * above zero.
   */
  readonly faltante: number;
};

export const faltantes = (g: DocumentoGestion, actividad: string): Faltante[] =>
  g.necesidades
    .filter(n => n.actividad === actividad)
    .map(n => {
      const pendiente = porConsumir(g, n);
      // The warehouse balance has already discounted every open reservation, including this
      // activity's own, so that one is added back. With 10 in stock, 6 reserved here and 3
      // elsewhere, 1 + 6 = 7 are available; a pending need of 9 leaves 2 missing.
      const propio = reservado(g.reservas).get(claveDe(n)) ?? 0;
      const disponible = redondear(saldo(g, n.material, n.almacen).disponible + propio);
      return { ...n, pendiente, disponible, faltante: Math.max(0, redondear(pendiente - disponible)) };
    });

/** Cada actividad por separado puede tener material y todas juntas no. */
export function validarAbastecimiento(g: DocumentoGestion, actividades: readonly string[]): void {
  const pedidas = new Set(actividades);
  // Gathers by material and warehouse what the requested activities need and what they have
  // reserved, since they draw on the same free stock.
  const grupos = new Map<string, { material: string; almacen: string; pide: number; tiene: number }>();
  for (const n of g.necesidades) {
    if (!pedidas.has(n.actividad)) continue;
    const clave = `${n.material}\n${n.almacen}`;
    const grupo = grupos.get(clave) ?? { material: n.material, almacen: n.almacen, pide: 0, tiene: 0 };
    grupo.pide += porConsumir(g, n);
    grupo.tiene += reservado(g.reservas).get(claveDe(n)) ?? 0;
    grupos.set(clave, grupo);
  }
  for (const { material, almacen, pide, tiene } of grupos.values()) {
    // With 10 free and two activities needing 6 each, both pass on their own, but 12 against 10
    // fails here. Both sides are rounded so that the noise of adding decimals does not reject an
    // exact match.
    if (redondear(pide) <= redondear(saldo(g, material, almacen).disponible + tiene)) continue;
    const { nombre } = buscar(g, "materiales", material);
    throw new ErrorUsuario(
      `Las actividades del plan comparten material insuficiente: ${nombre}. Revise las necesidades y reservas.`,
    );
  }
}

/** Sin exponente: 0.000001 y no 1e-6. */
const decimal = (n: number): string => n.toFixed(6).replace(/\.?0+$/, "");

/** Lo que impide empezar la actividad; vacío si está lista. */
export const impedimentos = (g: DocumentoGestion, actividad: string): string[] => [
  ...g.restricciones
    .filter(r => r.actividad === actividad && r.estado !== "Liberada")
    .map(({ detalle }) => detalle),
  ...faltantes(g, actividad)
    .filter(({ faltante }) => faltante > 0)
    .map(
      ({ material, faltante }) =>
        `Material pendiente: ${buscar(g, "materiales", material).nombre} (${decimal(faltante)})`,
    ),
];

/** Con los partes confirmados hasta la fecha prometida. */
export const cumplido = (g: Pick<DocumentoGestion, "partes">, c: RegistroG<"compromisos">): boolean =>
  producidoCompromiso(g, c.id, c.hasta) >= c.cantidad;

/**
 * Result for a single week, with the percentage unrounded: 2 of 3 gives 66.666…
 */
export interface Ppc {
  total: number;
  cumplidos: number;
  /** Por ciento del plan cumplido; null sin compromisos. */
  ppc: number | null;
  cerrada: boolean;
}

const porSemana = memorizar((compromisos: readonly RegistroG<"compromisos">[]) =>
  agruparPor(compromisos, ({ semana }) => semana),
);

/**
 * Counts every commitment of the week, whatever its date, so an open week includes those not yet
 * due. The consolidated calculation filters them first with seEvalua, and the two figures can
 * differ for the same week.
 */
export function ppc(g: DocumentoGestion, semana: string): Ppc {
  const { estado } = buscar(g, "semanas", semana);
  const compromisos = porSemana(g.compromisos).get(semana) ?? [];
  const total = compromisos.length;
  const cumplidos = compromisos.filter(c => cumplido(g, c)).length;
  return {
    total,
    cumplidos,
    ppc: total === 0 ? null : (100 * cumplidos) / total,
    cerrada: estado === "Cerrada",
  };
}

export interface AlertaReapertura {
  /** Días desde que terminó la semana. */
  dias: number;
  umbral: number;
  alerta: string | null;
}

export function alertaReapertura(
  { config }: Pick<DocumentoGestion, "config">,
  { nombre, inicio }: RegistroG<"semanas">,
  hoy: string,
): AlertaReapertura {
  // The week ends six days after it starts, so 37 days after the start gives 31. A week still
  // running gives a negative number, and an invalid date gives 0; neither raises the alert unless
  // the threshold is lower still.
  const dias = esFecha(inicio) && esFecha(hoy) ? diffDays(hoy, addDays(inicio, 6)) : 0;
  // Only a missing setting takes 30. A configured 0 is respected and alerts from the day after the
  // week ends.
  const umbral = config.alertaReaperturaDias ?? 30;
  const alerta =
    dias > umbral
      ? `La semana «${nombre || inicio}» terminó hace ${dias} días (la alerta está configurada en más de ${umbral}). Reabrirla cambia un PPC ya informado; queda en el historial con su motivo.`
      : null;
  return { dias, umbral, alerta };
}

export interface ResumenGestion {
  actividades: number;
  criticas: number;
  restricciones: number;
  vencidas: number;
  /** En la moneda de la obra. */
  valorAlmacen: number;
  /**
   * Approved orders whose receipts, without the reverted ones, do not reach the ordered quantity;
   * a partial delivery still counts as pending.
   */
  comprasPendientes: number;
  partes: number;
  semanas: ({ id: string; inicio: string } & Ppc)[];
}

/**
 * Gathers the figures from the schedule, the stock and the weekly plans. It throws if the
 * movements do not balance, because the warehouse value comes from inventario.
 */
export function resumenGestion(g: DocumentoGestion, hoy: string): ResumenGestion {
  const tareas = cronograma(g).filter(({ resumen }) => !resumen);
  // Anything not released is open; of these, the overdue ones are those with a date strictly
  // before today, so one due today is not overdue.
  const abiertas = g.restricciones.filter(({ estado }) => estado !== "Liberada");
  return {
    actividades: tareas.length,
    criticas: tareas.filter(({ critica }) => critica).length,
    restricciones: abiertas.length,
    vencidas: abiertas.filter(({ hasta }) => hasta < hoy).length,
    valorAlmacen: inventario(g).reduce((total, { valor }) => total + valor, 0) / 100,
    comprasPendientes: g.compras.filter(c => c.estado === "Aprobada" && recibido(g, c.id) < c.cantidad)
      .length,
    partes: g.partes.filter(({ estado }) => estado === "Confirmado").length,
    semanas: g.semanas.map(({ id, inicio }) => ({ id, inicio, ...ppc(g, id) })),
  };
}
