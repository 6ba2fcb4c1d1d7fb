// Los indicadores contractuales del panel y las comprobaciones de una obra intervenida o suspendida.

import type { DetallePenalidades, ResultadoMotor } from "@marevia/engine/tipos";
import { r2 } from "@marevia/shared/base/round";
import type { Fila } from "@marevia/shared/catalogo";
import { TOPE_PENALIDADES } from "@marevia/shared/norma/penalidades";
import { fechaPe } from "@marevia/shared/norma/plazos-habiles";
import { cita } from "@marevia/shared/norma/regimen";
import { f2 } from "@marevia/shared/texto/formato-num";
import type { ObraSesion } from "../../db/sesion";
import { type CuentaMancomunada, cuentaMancomunada } from "../cierre/cuenta-mancomunada";
import { tramiteLiquidacion } from "../cierre/liquidacion-contrato";
import { cuadroF01 } from "../cierre/liquidacion-f01";
import { estadoRecepcion } from "../cierre/recepcion";
import { type Lectura, numero, proyectoDe } from "../filas";
import { periodoDeLaObra } from "../horizonte";
import { type ItemControl, informar, revisar } from "../item-control";
import { garantiasVigentes } from "./garantias-vigentes";
import { incidenciaModificaciones } from "./incidencia";
import { estaBajo80, indicadores80 } from "./indicadores-80";
import { intervencionDe, textoIntervencion } from "./mayores-reglas";
import { dia } from "./observar";
import { topesPenalidad } from "./penalidades";
import { sinReiniciar } from "./suspensiones";

/**
 * Dates are kept as ten-character text, year first, so comparing them as strings follows the
 * calendar.
 */
export interface Vencimiento {
  fecha: string;
  que: string;
}

/**
 * A null indicator is unknown or not applicable, which is different from zero; `nulos` gives the
 * reason, under the key `adelantos` in the case of `adelantosPendientes`.
 */
export interface KpisDelContrato {
  /** Valorizado entre programado al corte. */
  ia80: number | null;
  ia80Alerta: boolean;
  fin: string | null;
  diasAtraso: number | null;
  /** El plazo ya no corre ni se amplía. */
  recibida: boolean;
  penalidad: number | null;
  /**
   * Under Ley 30225 this shows a single cap, not the sum of the two.
   */
  tope: number | null;
  alertaTope: boolean;
  incidencia: number | null;
  tramo: string;
  adelantosPendientes: number | null;
  abono: number | null;
  proximo: Vencimiento | null;
  /** Por qué no se puede mostrar cada indicador vacío. */
  nulos: { [indicador: string]: string };
}

// ——— Indicadores ———

/** Lo que vence desde hoy, sin las valorizaciones. */
export function vencimientos(sesion: Lectura, r: ResultadoMotor, hoy: string): Vencimiento[] {
  const recepcion = estadoRecepcion(sesion, r, hoy);
  const tramite = tramiteLiquidacion(sesion, r, hoy);
  const { fila } = tramite;
  // Paid means a registered payment plus either its date or a balance under one cent. The
  // settlement table is calculated just when the payment is registered without a date.
  const saldado = () =>
    tramite.pagoRegistrado && (!!fila?.f_pago || Math.abs(cuadroF01(sesion, r, hoy).saldo) < 0.01);
  // Once received, the three reception deadlines become undefined and are discarded below.
  const porRecibir = recepcion.fila?.f_recepcion ? null : recepcion;
  // A step already fulfilled leaves false or an empty value in place of its date instead of being
  // removed here. Guarantees without a state count as current.
  const candidatos: [fecha: unknown, que: string][] = [
    ...garantiasVigentes(sesion)
      .filter(({ estado }) => !estado || estado === "Vigente")
      .map(g => [g.vence, `Vence la garantía ${g.numero || g.tipo || ""}`] as [unknown, string]),
    [porRecibir?.limCertificado, "Certificado de conformidad técnica"],
    [porRecibir?.limVerificacion, "Verificación del comité de recepción"],
    [porRecibir?.limSubsanacion, "Subsanación de observaciones"],
    [!fila?.f_presenta && tramite.limPresenta, "Presentación de la liquidación"],
    [
      !fila?.f_pronuncia && !fila?.f_consentida && tramite.limPronuncia,
      "Pronunciamiento sobre la liquidación",
    ],
    [!saldado() && tramite.limPago, "Pago del saldo de la liquidación"],
  ];
  // Keeps just text dates from today on, cutting off any time part; false, null and undefined turn
  // into an empty string and drop out. What falls due today is still included.
  return candidatos.flatMap(([dia, que]) => {
    const fecha = typeof dia === "string" ? dia.slice(0, 10) : "";
    return fecha !== "" && fecha >= hoy ? [{ fecha, que }] : [];
  });
}

/** En la Ley 30225 la mora y las otras penalidades tienen topes que no se suman. */
const topesSeparados = (detalle: DetallePenalidades | undefined): boolean => detalle?.regla === "Ley 30225";

/**
 * With separate caps it takes the first one available, that of mora before that of the others, and
 * as a last resort the general percentage of the amount. In the remaining regimes the caps are
 * added up, and a single unknown one makes the sum null rather than too low.
 */
function topePenalidad(detalle: DetallePenalidades | undefined, monto: number | null): number | null {
  if (topesSeparados(detalle)) {
    return detalle!.tope ?? detalle!.topeOtras ?? (monto === null ? null : r2(monto * TOPE_PENALIDADES));
  }
  const topes = topesPenalidad(detalle, monto);
  if (topes.length === 0) return null;
  let suma = 0;
  for (const { valor } of topes) {
    if (valor === null) return null;
    suma += valor;
  }
  return r2(suma);
}

function alertaTopePenalidad(
  detalle: DetallePenalidades | undefined,
  aplicada: number | null,
  tope: number | null,
): boolean {
  // Reaching the cap is enough to alert. An unknown amount, or a cap that is unknown or zero,
  // gives no alert.
  const alcanza = (monto: number | null | undefined, limite: number | null | undefined) =>
    typeof monto === "number" && typeof limite === "number" && limite > 0 && monto >= limite;
  // Separate caps are compared one by one: with both at 2000, a mora of 500 and others of 2000
  // alert, whereas 1900 and 1900 do not.
  return topesSeparados(detalle)
    ? alcanza(detalle!.mora, detalle!.tope) || alcanza(detalle!.otras, detalle!.topeOtras)
    : alcanza(aplicada, tope);
}

const ADELANTOS = ["adelantoDirPendiente", "adelantoMatPendiente", "adelantoAvPendiente"];

function adelantosPendientes({ liquidacion: { valores } }: ResultadoMotor): number | null {
  // The key being absent means this calculation does not produce advances, hence null; present,
  // even with no pending amount, it gives a number.
  if (!("adelantoAvPendiente" in valores)) return null;
  // A negative balance counts as zero so that it does not hide another advance: 100, -20 and 30
  // give 130, not 110.
  return r2(ADELANTOS.reduce((suma, clave) => suma + Math.max(0, numero(valores[clave]) ?? 0), 0));
}

/** Solo de los indicadores vacíos, y siempre el de `proximo`. */
function motivosNulos(k: Omit<KpisDelContrato, "nulos">, v2: boolean, corte: number | null) {
  const sinV2 = "No aplica en la versión de cálculo 1";
  const sinCalcular = v2 ? "Sin calcular" : sinV2;
  // Tells apart having no cutoff period from having one whose payment could not be obtained; it
  // applies to version 2 only.
  const sinAbono = corte === null ? "Sin período de corte" : "Sin calcular: revise la Valorización";
  // The first element is the key used in `nulos`, so changing it here breaks whoever looks the
  // reason up.
  const motivos: [indicador: string, valor: unknown, motivo: string][] = [
    ["ia80", k.ia80, "Sin programa al corte"],
    ["fin", k.fin, "Sin plazo registrado"],
    ["penalidad", k.penalidad, sinCalcular],
    ["adelantos", k.adelantosPendientes, sinCalcular],
    ["incidencia", k.incidencia, "Sin contrato aprobado"],
    ["abono", k.abono, v2 ? sinAbono : sinV2],
  ];
  return {
    ...Object.fromEntries(motivos.filter(([, valor]) => valor === null).map(([i, , motivo]) => [i, motivo])),
    proximo: "Sin vencimientos registrados",
  };
}

/**
 * Brings the indicators together from the calculated result and the session, and at the end
 * derives the reasons from the finished values, so every null is explained by what is really
 * returned.
 */
export function kpisContractuales(sesion: Lectura, r: ResultadoMotor, hoy: string): KpisDelContrato {
  const { config, liquidacion, presupuesto, calendario } = r;
  const corte = periodoDeLaObra(r, config.corte);
  const ia80 = indicadores80(sesion, r).find(({ per }) => per === corte)?.ia ?? null;
  const { penalidadesAplicadas } = liquidacion.valores;
  // Undefined means that the penalties were not calculated and stays null; a value that is present
  // but not readable as a number counts as 0.
  const penalidad = penalidadesAplicadas === undefined ? null : (numero(penalidadesAplicadas) ?? 0);
  const tope = topePenalidad(liquidacion.penalidades, numero(presupuesto.vigente.tot));
  const incidencia = incidenciaModificaciones(sesion, r);
  // The calendar is read with `corte - 1` because periods count from 1 and the array from 0. For
  // `proximo` the earliest date wins; on a tie the order of the candidates stands, with guarantees
  // first.
  const kpis = {
    ia80,
    ia80Alerta: estaBajo80(ia80),
    fin: config.fin?.trim() || null,
    diasAtraso: numero(config.diasAtraso),
    recibida: Boolean(estadoRecepcion(sesion, r, hoy).recepcion),
    penalidad,
    tope,
    alertaTope: alertaTopePenalidad(liquidacion.penalidades, penalidad, tope),
    incidencia: incidencia?.pct ?? null,
    tramo: incidencia?.tramo ?? "",
    adelantosPendientes: adelantosPendientes(r),
    abono: corte === null ? null : numero(calendario[corte - 1]?.abono),
    proximo: vencimientos(sesion, r, hoy).toSorted((a, b) => a.fecha.localeCompare(b.fecha))[0] ?? null,
  };
  return { ...kpis, nulos: motivosNulos(kpis, proyectoDe(sesion)?.version_calculo === "2", corte) };
}

// ——— Comprobaciones ———

type Proyecto = Readonly<Fila<"proyecto">> | null;

const LIQUIDACION = "Liquidación del contrato";

/**
 * Without movements it returns just the request to register them, since there is nothing to
 * reconcile. With them, the summary always comes first and up to two warnings may follow.
 */
function controlesCuenta(
  proyecto: Proyecto,
  cuenta: CuentaMancomunada,
  causa: string,
): readonly ItemControl[] {
  const articulo = cita(proyecto, "RLGCP 208", "RLCE 204", "según el contrato");
  if (cuenta.filas.length === 0)
    return [
      revisar(
        `Obra intervenida económicamente${causa}: registre los ingresos y egresos de la cuenta mancomunada en Liquidación del contrato para conciliarlos con las valorizaciones cobradas (${articulo})`,
        proyecto?.estado_obra ?? null,
        "Cuenta mancomunada",
        LIQUIDACION,
      ),
    ];
  const { ingresos, egresos, saldo, diferencia, valorizacionesCobradas } = cuenta;
  const items = [
    informar(
      `Cuenta mancomunada${causa}: ingresos ${f2(ingresos)} − egresos ${f2(egresos)} = saldo ${f2(saldo)} (${articulo})`,
      saldo,
      "—",
      LIQUIDACION,
    ),
  ];
  // Differences under one cent are taken as rounding.
  if (Math.abs(diferencia) >= 0.01) {
    const desde = cuenta.desde ? ` (${fechaPe(cuenta.desde)})` : "";
    items.push(
      revisar(
        `Cuenta mancomunada: los ingresos (${f2(ingresos)}) no coinciden con las valorizaciones cobradas desde la intervención${desde} (${f2(valorizacionesCobradas)}): diferencia ${f2(diferencia)}`,
        ingresos,
        valorizacionesCobradas,
        LIQUIDACION,
      ),
    );
  }
  // The margin agrees with the two decimals shown: -0.004 reads as 0.00 and is not reported, while
  // -0.006 reads as -0.01 and is.
  if (saldo < -0.005)
    items.push(
      revisar(
        `Cuenta mancomunada: los egresos superan a los ingresos (saldo ${f2(saldo)})`,
        saldo,
        "≥ 0",
        LIQUIDACION,
      ),
    );
  return items;
}

function controlesIntervencion(sesion: ObraSesion, proyecto: Proyecto): readonly ItemControl[] {
  const cuenta = cuentaMancomunada(sesion);
  // An account with movements is still reconciled after the work stops being marked as intervened;
  // an empty one matters just while it is.
  if (!cuenta || (proyecto?.estado_obra !== "Intervenida" && cuenta.filas.length === 0)) return [];
  const intervencion = intervencionDe(proyecto);
  const { causa, desde } = intervencion;
  const desdeEl = desde ? ` desde el ${fechaPe(desde)}` : "";
  // The start date is shown only together with the cause; without a cause the text carries
  // neither.
  const items = controlesCuenta(proyecto, cuenta, causa ? ` (${causa.toLowerCase()}${desdeEl})` : "");
  // The consequences are added for an intervention due to non-compliance and for no other cause.
  if (!intervencion.incumplimiento) return items;
  const consecuencia = textoIntervencion(proyecto, intervencion);
  return [
    ...items,
    informar(
      `Obra intervenida por incumplimiento del contratista: ${consecuencia}`,
      causa,
      "—",
      "Ampliaciones",
    ),
  ];
}

/**
 * Compares the state written in Proyecto with the suspensions registered and returns at most one
 * control: a state that was not updated, a suspension not registered, or a notice of the one in
 * course.
 */
function controlSuspension({ db }: ObraSesion, proyecto: Proyecto, hoy: string): readonly ItemControl[] {
  // Rows without a start date are ignored throughout: they neither explain a suspension nor prove
  // a restart.
  const acordadas = db.listado("suspensiones").filter(s => s.f_ini);
  const empezadas = acordadas.filter(s => dia(s.f_ini) <= hoy);
  // La de más adelante no explica el estado de hoy si hubo otra.
  const suspensiones = empezadas.length > 0 ? empezadas : acordadas;
  const enCurso = suspensiones.find(s => sinReiniciar(s.f_reinicio, hoy));
  // Year-first dates sort correctly as text, so the last one is the latest restart. The sort works
  // on the mapped array and leaves the listing as it was.
  const reinicio = suspensiones
    .map(s => dia(s.f_reinicio))
    .sort()
    .at(-1);
  const estado = proyecto?.estado_obra ?? null;
  const suspendida = estado === "Suspendida";
  // A work not marked as suspended has nothing to report unless a suspension has already begun;
  // one starting tomorrow is ignored until then.
  if (!suspendida && (!enCurso || dia(enCurso.f_ini) > hoy)) return [];
  const articulo = cita(proyecto, "RLGCP 107 y 202", "RLCE 178", "según el contrato");
  // From here on, having no suspension in course implies that the state is "Suspendida". A known
  // restart shows that the state is out of date; this must be tested before the next case, which
  // would otherwise ask to register a suspension that already exists.
  if (!enCurso && reinicio)
    return [
      revisar(
        `El plazo se reinició el ${fechaPe(reinicio)} y el estado de la obra en Proyecto sigue en «Suspendida»: registre el de hoy o, si volvió a suspenderse, la nueva suspensión en Ampliaciones de plazo (${articulo})`,
        estado,
        "En ejecución",
        "Proyecto",
      ),
    ];
  if (!enCurso)
    return [
      revisar(
        `Obra suspendida: registre la suspensión en Ampliaciones de plazo → «Suspensiones del plazo» (causal, inicio y acta; al reiniciar, la fecha de reinicio). No la registre como ampliación: la suspensión corre el término sin cambiar el plazo vigente en días ni la penalidad diaria (${articulo}). Sus gastos, si corresponden, en Mayores gastos generales`,
        estado,
        "Suspensión registrada",
        "Ampliaciones",
      ),
    ];
  const inicio = fechaPe(enCurso.f_ini);
  const codigo = enCurso.cod || "suspensión";
  // Both cases only inform: either state and suspension agree and what remains is the restart, or
  // the suspension is running and Proyecto does not show it yet.
  return [
    suspendida
      ? informar(
          `Obra suspendida desde el ${inicio} (${codigo}): al reiniciar, registre la fecha de reinicio del acta y use «Aplicar al plazo vigente» para correr el término (${articulo})`,
          estado,
          "—",
          "Ampliaciones",
        )
      : informar(
          `Suspensión del plazo ${codigo} en curso desde el ${inicio}: el estado de la obra en Proyecto es «${estado || "sin estado"}»; regístrelo como «Suspendida» mientras dure (${articulo})`,
          estado,
          "Suspendida",
          "Proyecto",
        ),
  ];
}

export function controlesEstadoObra(
  sesion: ObraSesion,
  _r: ResultadoMotor,
  hoy: string,
): readonly ItemControl[] {
  const proyecto = proyectoDe(sesion);
  // The two checks are independent and read the same project row, so one work can receive controls
  // from both, those of the intervention first.
  return [...controlesIntervencion(sesion, proyecto), ...controlSuspension(sesion, proyecto, hoy)];
}
