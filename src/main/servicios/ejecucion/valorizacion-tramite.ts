// El trámite de cada valorización ante la entidad: sus plazos, lo pagado y lo que está vencido.
import type { FilaCalendario, ResultadoMotor } from "@marevia/engine/tipos";
import { ErrorUsuario } from "@marevia/shared/base/errores";
import { r2 } from "@marevia/shared/base/round";
import type { Fila } from "@marevia/shared/catalogo";
import { estadoDeValorizacion } from "@marevia/shared/norma/estado-tramite";
import { esFecha, fechaPe, Habiles } from "@marevia/shared/norma/plazos-habiles";
import { cita } from "@marevia/shared/norma/regimen";
import { cifra } from "@marevia/shared/texto/formato-num";
import type { ObraSesion } from "../../db/sesion";
import { controlesMayores } from "../contrato/mayores-controles";
import { deCodigo, type Lectura, type Leible, leerProyecto, numero, porResultado, texto } from "../filas";
import { type ItemControl, informar, plural, revisar, sinGravedad } from "../item-control";
import { hecho, operacionDesconocida, type Pedido, type RespuestaConfirmable } from "../operaciones";
import { cierresCerrados } from "../periodos-cerrados";
import { marcarDocumento, tramiteDelPeriodo } from "./expediente-documentos";
import { type Plazos, plazosDe } from "./plazos-valorizacion";

type Tramite = Readonly<Fila<"val_estado">>;
type Cobro = Readonly<Fila<"cobros">>;

// ——— Lo pagado ———

export interface PagoPeriodo {
  /** Lo que se debe depositar. */
  esperado: number | null;
  /**
   * Sum of the confirmed collections whose concept is "Valorización".
   */
  cobrado: number;
  detraccion: number;
  /**
   * Positive while something is still to be collected, negative if too much came in, null when the
   * expected amount is unknown.
   */
  diferencia: number | null;
  /** Medido sobre el neto de la valorización. */
  pagado: number;
}

/**
 * Works in two modes. With `abono`, what was collected is compared with the deposit and then
 * scaled up to the net; without it, the collection and the detraction are added and compared with
 * the net directly.
 */
export function pagoDelPeriodo(
  { neto, abono }: Pick<FilaCalendario, "neto" | "abono">,
  cobros: readonly Cobro[],
): PagoPeriodo {
  // Only rows in state "Confirmado" with exactly this concept count. A null amount adds 0, and
  // rounding happens once, after the sum.
  const suma = (concepto: string) =>
    r2(
      cobros
        .filter(cobro => texto(cobro.estado) === "Confirmado" && texto(cobro.concepto) === concepto)
        .reduce((s, { importe }) => s + (importe ?? 0), 0),
    );
  const [cobrado, detraccion] = [suma("Valorización"), suma("Detracción")];
  const [delNeto, depositado] = [numero(neto), numero(abono)];
  // El abono ya va sin la detracción ni la retención del IGV.
  const conAbono = abono !== undefined;
  // The mode depends on `abono` being undefined, not on its value: an `abono` that `numero` turns
  // into null leaves `esperado` null instead of falling back to the net.
  const esperado = conAbono ? depositado : delNeto;
  // Without `abono` the detraction also covers part of the net: net 1000, collected 900 and
  // detraction 40 leave 60. The final `+ 0` turns a possible -0 into 0.
  const diferencia = esperado === null ? null : r2(esperado - cobrado - (conAbono ? 0 : detraccion)) + 0;
  // Expresses the collection in terms of the net, so that it can be compared with `noCuestionado`.
  // The order of the cases matters, since each one relies on the earlier ones having returned.
  const pagado = () => {
    if (!conAbono) return r2(cobrado + detraccion);
    // With an unknown net or deposit, or a deposit below zero beyond half a cent, there is no
    // proportion to apply and the collection stands as it is.
    if (delNeto === null || depositado === null || depositado < -0.005) return cobrado;
    // También cuando las penalidades se llevaron todo lo que había por depositar.
    if (Math.abs(cobrado - depositado) <= 0.005) return delNeto;
    // Keeps a deposit of practically zero out of the division below; from here on `depositado` is
    // above half a cent.
    if (depositado <= 0.005) return r2(cobrado + detraccion);
    const retenido = r2(delNeto - depositado);
    // The withheld part is credited in proportion to the deposit collected. Net 1000 and deposit
    // 900 withhold 100; collecting 450 gives 450 * 100 / 900 = 50, so 500 is paid. With a recorded
    // detraction of 100, the larger figure wins and 550 is paid.
    const suParte = (cobrado * retenido) / depositado;
    // La detracción se deposita en soles enteros, y aparte: si ya se anotó, es la que cuenta.
    return r2(cobrado + Math.max(detraccion, Number.isInteger(retenido) ? Math.round(suParte) : suParte));
  };
  return { esperado, cobrado, detraccion, diferencia, pagado: pagado() };
}

// ——— El estado de cada período ———

export interface TramiteValorizacion extends Plazos {
  per: number;
  mes: string;
  fin: string;
  estado: string;
  neto: number | null;
  /**
   * Null when no amount was recorded, which `atencion` tells apart from a recorded 0.
   */
  observado: number | null;
  noCuestionado: number | null;
  pagado: number;
  /** "OK" o lo primero que hay que atender, que empieza por su gravedad. */
  est: string;
}

/**
 * Keeps one result per value of `hoy`, so the several calls made for the same day share one array.
 * Callers must not change it.
 */
const porDia = porResultado((sesion: Lectura, r) => {
  const dias = new Map<string, readonly TramiteValorizacion[]>();
  return (hoy: string) => {
    const hechos = dias.get(hoy) ?? calcularEstados(sesion, r, hoy);
    dias.set(hoy, hechos);
    return hechos;
  };
});

/** Los períodos cerrados y los que ya tienen trámite, en orden. */
export const estadoValorizaciones = (
  sesion: Lectura,
  r: ResultadoMotor,
  hoy: string,
): readonly TramiteValorizacion[] => porDia(sesion, r)(hoy);

/**
 * States in which the review is over: they silence the overdue review notice and, together with a
 * correction date, lift the observed amount.
 */
const REVISADAS = ["Conforme", "Pagada", "Pagada parcial"];

/**
 * Gives one entry per calendar row, in calendar order, skipping rows without a valid end date and
 * those that are neither closed nor have a procedure.
 */
function calcularEstados(sesion: Lectura, r: ResultadoMotor, hoy: string): TramiteValorizacion[] {
  const { txt, proyecto } = leerProyecto(sesion);
  const habiles = new Habiles(proyecto.dias_no_habiles);
  const cerrados = cierresCerrados(sesion);
  const cobros = sesion.db.listado("cobros");
  return r.calendario.flatMap(fila => {
    const { per, mes, fin } = fila;
    const tramite = tramiteDelPeriodo(sesion, per);
    if (!esFecha(fin) || !(tramite || cerrados.has(per))) return [];
    const neto = numero(fila.neto);
    const observado = numero(tramite?.observado);
    // A closed period without a state of its own counts as "Borrador"; an open one keeps the empty
    // string, which `controlesValorizacion` relies on to leave it alone.
    const enQueVa = estadoDeValorizacion(tramite) || (cerrados.has(per) ? "Borrador" : "");
    // The observed amount stops being deducted only when there is a correction date and the state
    // is a reviewed one. With net 1000 and 200 observed, 800 is undisputed before that and 1000
    // after.
    const levantado = esFecha(tramite?.f_subsana) && REVISADAS.includes(enQueVa);
    const estado = {
      per,
      mes,
      fin,
      estado: enQueVa,
      neto,
      observado,
      noCuestionado: neto === null ? null : r2(neto - (levantado ? 0 : (observado ?? 0))),
      ...plazosDe(txt("regimen"), fin, tramite, habiles),
      pagado: pagoDelPeriodo(fila, deCodigo(cobros, "per", per)).pagado,
    };
    // De un mes suspendido sin nada valorizado no hay qué presentar.
    const vacia = neto === 0 && numero(fila.v) === 0;
    return { ...estado, est: vacia ? "OK" : atencion(proyecto, estado, tramite, hoy) };
  });
}

/**
 * Compares dates as text, which needs both written year first and with the same width. The
 * deadline day itself is still on time, and an empty limit does not expire.
 */
const vencio = (limite: string, hoy: string): boolean => limite !== "" && hoy > limite;

/**
 * The state "Pagada" settles the period whatever the amounts say. Otherwise a shortfall of up to
 * half a cent is tolerated, and an unknown undisputed amount counts as 0, so nothing is owed.
 */
const porPagar = (
  { limPago, estado, pagado, noCuestionado }: Omit<TramiteValorizacion, "est">,
  hoy: string,
) => vencio(limPago, hoy) && estado !== "Pagada" && pagado + 0.005 < (noCuestionado ?? 0);

/** Lo primero que se cumple, de lo más urgente a lo menos. */
function atencion(
  obra: Leible<"proyecto">,
  t: Omit<TramiteValorizacion, "est">,
  tramite: Tramite | null,
  hoy: string,
): string {
  const { limPresentacion, limInforme, limRevision, limPago, estado } = t;
  // Cut to ten characters so that a time after the date does not make a presentation on the last
  // day compare as late.
  const presentada = esFecha(tramite?.f_presenta) ? tramite.f_presenta.slice(0, 10) : "";
  // Under "Ley 30225" the mere existence of the procedure starts the wait for the supervisor's
  // report; under the other regimes a presentation date is needed.
  const enTramite = obra.regimen === "Ley 30225" ? tramite !== null : presentada !== "";
  if (!presentada && vencio(limPresentacion, hoy))
    return `Revisar: no se registró la presentación (vencía el ${fechaPe(limPresentacion)}, RLGCP 210.2)`;
  // Without a presentation `presentada` is empty, and the empty string sorts before any date, so
  // this does not fire.
  if (vencio(limPresentacion, presentada))
    return `Aviso: presentada el ${fechaPe(presentada)}, después de los tres primeros días del mes siguiente (${fechaPe(limPresentacion)})`;
  if (enTramite && !esFecha(tramite?.f_informe) && vencio(limInforme, hoy))
    return `Aviso: venció el plazo del informe del supervisor (${fechaPe(limInforme)}, ${cita(obra, "RLGCP 210.2", "RLCE 194.7")})`;
  if (estado === "Observada" && t.observado === null)
    return `Falta: monto observado (el no cuestionado se paga, ${cita(obra, "RLGCP 210.4", "RLCE 196.1", "según el contrato")})`;
  if (vencio(limRevision, hoy) && !REVISADAS.includes(estado))
    return `Revisar: venció la revisión de la subsanación (${fechaPe(limRevision)}, dos días hábiles)`;
  if (porPagar(t, hoy))
    return `Revisar: venció el pago (${fechaPe(limPago)}); pagado ${cifra(t.pagado)} de ${cifra(t.noCuestionado ?? 0)} no cuestionado`;
  return "OK";
}

/** El trámite como se edita, con sus plazos e importes. */
export function filasTramite(sesion: Lectura, r: ResultadoMotor, hoy: string) {
  // Indexed by period because the table is read separately: a procedure whose period is missing
  // from the calculation still comes out, with null deadlines and amounts and an empty `est`.
  const estados = new Map(estadoValorizaciones(sesion, r, hoy).map(t => [t.per, t]));
  return sesion.db.listado("val_estado").map(fila => {
    const t = estados.get(fila.per ?? 0);
    return {
      ...fila,
      estado: estadoDeValorizacion(fila) || null,
      lim_presentacion: t?.limPresentacion || null,
      lim_informe: t?.limInforme || null,
      lim_pago: t?.limPago || null,
      neto: t?.neto ?? null,
      no_cuestionado: t?.noCuestionado ?? null,
      pagado: t?.pagado ?? null,
      est: t?.est ?? "",
    };
  });
}

// ——— Comprobaciones ———

export interface ReglaImpagas {
  /** Cuántas valorizaciones seguidas sin pagar permiten suspender el plazo. */
  n: 2 | 3;
  cita: string;
  costos: string;
}

/**
 * Indexed by the exact text of the regime. A regime not listed here gets null from `reglaImpagas`
 * and so produces no notice of unpaid valuations.
 */
const IMPAGAS: Readonly<Record<string, ReglaImpagas>> = {
  "Ley 30225": {
    n: 3,
    cita: "RLCE 178.5",
    costos: "los mayores gastos generales variables directamente vinculados y acreditados (RLCE 178.5)",
  },
  "Ley 32069": {
    n: 2,
    cita: "RLGCP 202.3",
    costos: "los costos directos y mayores gastos generales vinculados y acreditados",
  },
};

const reglaImpagas = (obra: Leible<"proyecto">): ReglaImpagas | null => IMPAGAS[texto(obra.regimen)] ?? null;

/** `periodos` va en orden. */
export const consecutivas = (periodos: readonly number[], n: number): boolean =>
  periodos.some((per, i) => n <= 1 || periodos[i + n - 1] === per + n - 1);

/** Las vencidas sin pagar, cuando son tantas seguidas que el contratista puede suspender el plazo. */
export function impagasSeguidas(sesion: Lectura, r: ResultadoMotor, hoy: string) {
  const regla = reglaImpagas(leerProyecto(sesion).proyecto);
  // Filters with `porPagar` and not with `est`, because `est` shows just the first matter: a
  // period presented late and also unpaid must count here.
  const periodos = estadoValorizaciones(sesion, r, hoy)
    .filter(t => porPagar(t, hoy))
    .map(({ per }) => per);
  // Relies on ascending periods without repeats. With n = 3, [3, 4, 5] passes because the element
  // two places after 3 is 5; [3, 4, 6] does not, because it is 6.
  return regla && consecutivas(periodos, regla.n) ? { regla, periodos } : null;
}

/**
 * Gathers the matters of each period, the procedures whose period is open, the run of unpaid
 * valuations and, last, the checks of `controlesMayores`.
 */
export function controlesValorizacion(sesion: ObraSesion, r: ResultadoMotor, hoy: string): ItemControl[] {
  const filas = estadoValorizaciones(sesion, r, hoy).flatMap(({ per, mes, estado, est }) => {
    if (est === "OK") return [];
    const frase = `Valorización ${per} (${mes}): ${sinGravedad(est, ["Revisar", "Falta", "Aviso"])}`;
    // The severity is read from the first word of `est`, so the texts of `atencion` must keep
    // starting with "Revisar", "Falta" or "Aviso".
    return est.startsWith("Aviso")
      ? informar(frase, estado, "—", "Valorización")
      : revisar(frase, estado, "OK", "Valorización");
  });
  // Un equipo puede reabrir el mes mientras otro anota que se presentó.
  const cerrados = cierresCerrados(sesion);
  // A separate pass, since a period can be "OK" in its deadlines and still be open; it may then
  // add a second item for the same period.
  for (const { per, mes, estado } of estadoValorizaciones(sesion, r, hoy))
    if (estado !== "" && estado !== "Borrador" && !cerrados.has(per))
      filas.push(
        revisar(
          `Valorización ${per} (${mes}): consta como ${estado.toLowerCase()} y su período está abierto. Ciérrelo con lo que se presentó o, si no se presentó, corrija sus fechas y su estado en Valorización`,
          estado,
          "Período cerrado",
          "Valorización",
        ),
      );
  const impagas = impagasSeguidas(sesion, r, hoy);
  if (impagas) {
    const { regla, periodos } = impagas;
    filas.push(
      revisar(
        `${regla.n === 3 ? "Tres" : "Dos"} valorizaciones consecutivas vencidas sin pagar (${periodos.join(", ")}): el contratista puede requerir el pago de al menos una en 10 días y suspender el plazo (${regla.cita}), con ${regla.costos}`,
        periodos.length,
        `< ${regla.n} consecutivas`,
        "Cobros",
      ),
    );
  }
  return [...filas, ...controlesMayores(sesion, r, hoy)];
}

// ——— Operaciones ———

export function operarValorizacion(
  sesion: ObraSesion,
  { op, per, tipo, clave, valor, doc }: Pedido,
): RespuestaConfirmable {
  switch (texto(op)) {
    case "filas":
      return hecho(agregarTramites(sesion));
    case "marcar":
      if (numero(per) === null) throw new ErrorUsuario("Período inválido.");
      // Without a type the document belongs to "OP". Only a strict `true` marks it; another value,
      // even the text "true", is passed on as false.
      marcarDocumento(sesion, Number(per), texto(tipo) || "OP", texto(clave), valor === true, texto(doc));
      return { ok: true };
    default:
      return operacionDesconocida();
  }
}

function agregarTramites(sesion: ObraSesion): string {
  // The comparator is needed because the default sort compares as text and would put period 10
  // before 2.
  const cerrados = [...cierresCerrados(sesion).keys()].sort((a, b) => a - b);
  if (cerrados.length === 0)
    return "Todavía no hay períodos cerrados: el trámite de una valorización se agrega al cerrar su período.";
  // Leaves out the periods that already have a procedure, so repeating the operation neither
  // duplicates nor overwrites rows.
  const nuevos = cerrados.filter(per => !tramiteDelPeriodo(sesion, per));
  if (nuevos.length === 0) return "Todos los períodos cerrados ya tienen su trámite.";
  const filas = nuevos.map(per => ({ per, estado: "Borrador", version: 1 }));
  sesion.guardarFilas("val_estado", filas, "Valorización: trámite");
  return `Se agregó el trámite de ${nuevos.length} período${plural(nuevos.length)}.`;
}
