// El dinero que entra y sale de la obra en cada período, previsto y real.
import type { FilaCalendario, ResultadoMotor } from "@marevia/engine/tipos";
import { r2 } from "@marevia/shared/base/round";
import { esFecha } from "@marevia/shared/norma/plazos-habiles";
import type { ObraSesion } from "../../db/sesion";
import { leerProyecto, numero, type ProyectoLeido, porResultado, texto } from "../filas";
import { periodoDeLaObra, periodosDelReporte } from "../horizonte";

/**
 * One row of the flow. The accumulated amounts include this period and those before it.
 */
export interface PeriodoFlujo {
  per: number;
  mes: string;
  alCorte: boolean;
  ingPrevisto: number;
  egrPrevisto: number;
  netoPrevisto: number;
  acumPrevisto: number;
  /** Lo real y sus variaciones solo hasta el período de corte. */
  ingReal: number | null;
  egrReal: number | null;
  netoReal: number | null;
  acumReal: number | null;
  /**
   * Real minus planned: a negative figure means the period brought in less, or cost more, than
   * expected.
   */
  variacionNeto: number | null;
  variacionAcum: number | null;
}

/**
 * The totals and balances stop at the cut-off, while periodos also includes the later ones.
 */
export interface FlujoCaja {
  corte: number;
  totalIngPrevistoAlCorte: number;
  totalIngRealAlCorte: number;
  totalEgrPrevistoAlCorte: number;
  totalEgrRealAlCorte: number;
  saldoAcumPrevistoAlCorte: number;
  saldoAcumRealAlCorte: number;
  variacionAcumAlCorte: number;
  periodos: PeriodoFlujo[];
}

/**
 * Each amount field goes with the field of its delivery date, so that adelantos can place it in a
 * period.
 */
const ADELANTOS = [
  ["ad_dir", "fecha_ad_dir"],
  ["ad_mat", "fecha_ad_mat"],
  ["ad_av", "fecha_ad_av"],
] as const;

/** Aun con adelantos mayores, cada valorización paga al menos esta parte. */
const AMORTIZACION_MAXIMA = 0.6;

/** Una fecha fuera del plazo cuenta en el período más cercano. */
export function periodoPorFecha(
  calendario: readonly Pick<FilaCalendario, "per" | "ini" | "fin">[],
  n: number,
  fecha: unknown,
): number | null {
  if (!esFecha(fecha) || n < 1) return null;
  const dia = fecha.slice(0, 10);
  const periodos = calendario.slice(0, n);
  // Both ends belong to the period. Periods lacking either date are passed over.
  const suyo = periodos.find(({ ini, fin }) => ini && fin && ini <= dia && dia <= fin);
  if (suyo) return suyo.per;
  const [primero, ultimo] = [periodos[0]?.ini, periodos[n - 1]?.fin];
  if (primero && dia < primero) return 1;
  // Null when the date falls in a gap between periods or the calendar has no dates at its ends;
  // the caller then chooses the period.
  return ultimo && dia > ultimo ? n : null;
}

export const calcularFlujoCajaObra = porResultado((sesion: ObraSesion, r: ResultadoMotor): FlujoCaja => {
  const n = periodosDelReporte(r, 0);
  const calendario = r.calendario.slice(0, n);
  // Without a cut-off this is 0, so periods numbered from 1 are all later and none shows real
  // figures.
  const corte = periodoDeLaObra(r, r.config.corte) ?? 0;
  const obra = leerProyecto(sesion);
  const lugar = (fecha: unknown) => periodoPorFecha(calendario, n, fecha);

  const previsto = previsiones(obra, r, calendario);
  // Una obra sin plazo todavía no tiene períodos donde contarlos.
  const [entregados, cobros] = n === 0 ? [[], []] : [adelantos(obra, lugar), sesion.db.listado("cobros")];
  // Periods are numbered from 1 and the array from 0. Advances are added only to the planned
  // income; the real one comes from the collections.
  for (const [per, monto] of entregados) previsto[per - 1]!.ingreso += monto;
  const cobrado = new Array<number>(n).fill(0);
  for (const { estado, importe, fecha, per } of cobros) {
    if (texto(estado) === "Borrador" || !importe) continue;
    const suyo = numero(per);
    // The date decides first, then the period written in the row if it lies between 1 and n, and
    // finally period 1. With n = 3, an undated collection for period 5 goes to period 1, so no
    // amount is lost from the total.
    cobrado[(lugar(fecha) ?? (suyo !== null && suyo >= 1 && suyo <= n ? suyo : 1)) - 1]! += importe;
  }

  let [acumPrevisto, acumReal] = [0, 0];
  const periodos = calendario.map(({ per, mes, cr }, i): PeriodoFlujo => {
    // Rounded before subtracting and accumulating, so the net and the balance match the figures
    // shown to the cent.
    const [ingPrevisto, egrPrevisto] = [r2(previsto[i]!.ingreso), r2(previsto[i]!.egreso)];
    const netoPrevisto = r2(ingPrevisto - egrPrevisto);
    acumPrevisto = r2(acumPrevisto + netoPrevisto);
    const base = { per, mes: mes || `P${per}`, ingPrevisto, egrPrevisto, netoPrevisto, acumPrevisto };
    // Null and not zero: a period after the cut-off has no real data yet, and a zero would look
    // like a measured result.
    if (per > corte)
      return {
        ...{ ...base, alCorte: false, ingReal: null, egrReal: null, netoReal: null },
        ...{ acumReal: null, variacionNeto: null, variacionAcum: null },
      };
    // Real income is what was collected; real expense is the cost the calendar carries for the
    // period.
    const [ingReal, egrReal] = [r2(cobrado[i]!), r2(numero(cr) ?? 0)];
    const netoReal = r2(ingReal - egrReal);
    acumReal = r2(acumReal + netoReal);
    return {
      ...{ ...base, alCorte: true, ingReal, egrReal, netoReal, acumReal },
      variacionNeto: r2(netoReal - netoPrevisto),
      variacionAcum: r2(acumReal - acumPrevisto),
    };
  });

  const alCorte = periodos.filter(periodo => periodo.alCorte);
  const total = (campo: "ingPrevisto" | "ingReal" | "egrPrevisto" | "egrReal") =>
    alCorte.reduce((suma, periodo) => r2(suma + (periodo[campo] ?? 0)), 0);
  // With no period up to the cut-off there is no last row, and the three balances are 0.
  const ultimo = alCorte.at(-1);
  return {
    corte,
    totalIngPrevistoAlCorte: total("ingPrevisto"),
    totalIngRealAlCorte: total("ingReal"),
    totalEgrPrevistoAlCorte: total("egrPrevisto"),
    totalEgrRealAlCorte: total("egrReal"),
    saldoAcumPrevistoAlCorte: ultimo?.acumPrevisto ?? 0,
    saldoAcumRealAlCorte: ultimo?.acumReal ?? 0,
    variacionAcumAlCorte: ultimo?.variacionAcum ?? 0,
    periodos,
  };
});

/**
 * A rate of 0 is respected because only a missing one falls through. With no rate, a stated reason
 * means 0; without either, 0.18 applies.
 */
const tasaIgv = ({ txt, num }: ProyectoLeido): number => num("igv") ?? (txt("igv_motivo") ? 0 : 0.18);

/** Los adelantos, que se registran sin IGV, entran completos el día en que se entregan. */
function adelantos(obra: ProyectoLeido, lugar: (fecha: unknown) => number | null): [number, number][] {
  // With the rate at 0.18, an advance of 1,000 enters as 1,180, or as 1,000 when ad_con_igv is
  // "No".
  const factor = obra.txt("ad_con_igv") === "No" ? 1 : 1 + tasaIgv(obra);
  return ADELANTOS.flatMap(([campo, fecha]): [number, number][] => {
    const monto = obra.monto(campo);
    // An advance with no usable date is counted in period 1.
    return monto > 0 ? [[lugar(obra.txt(fecha)) ?? 1, monto * factor]] : [];
  });
}

/** Lo que se espera valorizar y gastar según el programa. */
function previsiones(obra: ProyectoLeido, r: ResultadoMotor, calendario: readonly FilaCalendario[]) {
  const { cd, gg, ut } = r.presupuesto.vigente;
  const [directo, gastos, utilidad] = [cd, gg, ut].map(monto => numero(monto) ?? 0) as [
    number,
    number,
    number,
  ];
  // Factors that take direct cost to sale price and to total cost. With 100 direct, 10 overhead
  // and 5 profit they are 1.15 and 1.10. Without direct cost both are 1, which avoids dividing by
  // zero.
  const venta = directo > 0 ? (directo + gastos + utilidad) / directo : 1;
  const costo = directo > 0 ? (directo + gastos) / directo : 1;
  const adelantado = ADELANTOS.reduce((suma, [campo]) => suma + obra.monto(campo), 0);
  // Share of each valuation that pays back the advances, measured against the sale price before
  // tax. Advances of 23 on a sale of 115 give 0.2; advances of 92 would give 0.8 and are held at
  // 0.6.
  const amortiza =
    directo > 0 && adelantado > 0 ? Math.min(AMORTIZACION_MAXIMA, adelantado / (directo * venta)) : 0;
  return calendario.map(({ cdp }) => {
    const programado = numero(cdp) ?? 0;
    // Tax and retention are both taken on the amount left after amortizing. With 50 programmed, a
    // factor of 1.15 and 0.2 amortized, the subtotal is 46; at 18 % and no retention, 54.28 comes
    // in. The expense is not reduced by the advances.
    const subtotal = programado * venta * (1 - amortiza);
    return {
      ingreso: Math.max(0, subtotal * (1 + tasaIgv(obra)) - subtotal * obra.monto("ret")),
      egreso: programado * costo,
    };
  });
}
