// Lo que la Revisión avisa de la liquidación: plazos del trámite, entregables y saldos que no coinciden.
import type { ResultadoMotor } from "@marevia/engine/tipos";
import { fechaPe } from "@marevia/shared/norma/plazos-habiles";
import { cita, esPublico } from "@marevia/shared/norma/regimen";
import { f2 } from "@marevia/shared/texto/formato-num";
import { dia } from "../contrato/observar";
import { type Lectura, leer, leerProyecto, numero, type ProyectoLeido } from "../filas";
import { type ItemControl, informar, revisar, segun } from "../item-control";
import { INICIO_RESOLUCION, resolucionDe } from "./constatacion";
import { controlesConstatacion } from "./constatacion-controles";
import { avisoPeriodosAbiertos, periodosAbiertosConAvance } from "./liquidacion-abiertos";
import { cobradoPor, cobrosContados } from "./liquidacion-cobros";
import { comparativoLiquidacion } from "./liquidacion-comparativo";
import {
  laElaboroElContratista,
  liquidada,
  type PlazosLiquidacion,
  tramiteLiquidacion,
} from "./liquidacion-contrato";
import { cuadroF01, saldoPresentable } from "./liquidacion-f01";
import { controlesF01 } from "./liquidacion-f01-controles";
import type { LiquidacionF01 } from "./liquidacion-tipos";

const LIQUIDACION = "Liquidación";
const CONSTATACION = "Constatación física e inventario";
const ENTREGABLES = "regístrelos en Recepción → Entregables";

/**
 * What each check receives. It is built once per call, so the checks work from the same procedure,
 * deadlines and F-01, and destructure just what they need.
 */
interface Caso extends ProyectoLeido {
  sesion: Lectura;
  r: ResultadoMotor;
  hoy: string;
  t: PlazosLiquidacion;
  /** Solo en la versión de cálculo 2, cuando aplica. */
  f01: LiquidacionF01 | null;
  /**
   * The texts go by position: the first belongs to Ley 32069 and the second to Ley 30225, as the
   * 30 and 60 day pair in presentacion shows. Swapping them would quote the rule of the other
   * regime.
   */
  norma(rlgcp: string, rlce: string, privado?: string): string;
}

/**
 * Joins the lists of independent checks; a check with nothing to say returns an empty list and
 * leaves no trace. The order here is the order of the notices. The checks inside the public branch
 * rest on legal deadlines and citations, so a private work must not reach them, while the others
 * run for every work.
 */
export function controlesLiquidacion(
  sesion: Lectura,
  r: ResultadoMotor,
  hoy: string,
): readonly ItemControl[] {
  const obra = leerProyecto(sesion);
  const cuadro = cuadroF01(sesion, r, hoy);
  const caso: Caso = {
    ...obra,
    ...{ sesion, r, hoy, t: tramiteLiquidacion(sesion, r, hoy) },
    f01: cuadro.aplica ? cuadro : null,
    norma: (...articulos) => cita(obra.proyecto, ...articulos),
  };
  return [
    ...adelantosPendientes(caso),
    ...sinConstatar(caso),
    ...enVariasFilas(caso),
    ...(esPublico(obra.proyecto)
      ? [
          ...presentacion(caso),
          ...pronunciamiento(caso),
          ...entregables(caso),
          ...pago(caso),
          ...conMesesAbiertos(caso),
          ...saldos(caso),
        ]
      : []),
    ...controlesConstatacion(sesion, r),
    ...controlesF01(sesion, r, hoy),
  ];
}

// ——— En toda obra ———

function adelantosPendientes({ r, txt, norma }: Caso): ItemControl[] {
  const { valores } = r.liquidacion;
  // An amount that cannot be read as a number counts as zero, and zero or less gives no notice.
  const pendiente = numero(valores.amortPendienteConIgv) ?? 0;
  if (pendiente <= 0) return [];
  // The version only changes how the balance is named in the message; the amounts are the same in
  // both.
  const v2 = txt("version_calculo") === "2";
  const impuesto = txt("ad_con_igv") === "No" ? "sin IGV: adelantos entregados sin IGV" : "con IGV";
  return [
    informar(
      `Liquidación: ${v2 ? "el saldo" : "el «Saldo neto después de adelantos»"} deduce la amortización pendiente de los adelantos (${f2(pendiente)} ${impuesto}) y el reajuste de esa parte (${f2(numero(valores.dedReajPendiente) ?? 0)}) (${norma("RLGCP 178.4 y 180.4", "RLCE 183.1 y 183.3")}).`,
      pendiente,
      "—",
      LIQUIDACION,
    ),
  ];
}

function sinConstatar({ sesion, t, norma }: Caso): ItemControl[] {
  // Applies only when the procedure starts from a termination of the contract. The notice goes
  // away as soon as resolucionDe finds a date.
  if (t.fila?.inicio_tipo !== INICIO_RESOLUCION || resolucionDe(sesion).fecha) return [];
  const ante = norma(
    "con el supervisor y notario o juez de paz, con 3 días hábiles de aviso",
    "con notario o juez de paz",
    "según el contrato",
  );
  return [
    revisar(
      `Resolución del contrato: registre la constatación física e inventario (acta ${ante}) antes de liquidar (${norma("RLGCP 123.4", "RLCE 207.2")})`,
      "—",
      "Acta",
      CONSTATACION,
    ),
  ];
}

/** Los anteriores son su historia, salvo que nadie se pronunciara: dos personas lo iniciaron a la vez. */
function enVariasFilas({ sesion }: Caso): ItemControl[] {
  // The last row is the current one and is left out here. An earlier row counts as unfinished only
  // if it lacks all three: result, pronouncement date and consent date.
  const sinTerminar = sesion.db
    .listado("liquidacion_tramite")
    .slice(0, -1)
    .filter(fila => !fila.resultado && !dia(fila.f_pronuncia) && !dia(fila.f_consentida));
  // The one added is the current row. With three rows, the first observed and the second blank, n
  // is 2. With one row, or none, n is 1 and there is nothing to report.
  const n = sinTerminar.length + 1;
  if (n === 1) return [];
  return [
    revisar(
      `Liquidación: el trámite está en ${n} filas y para los plazos y los saldos solo cuenta la última. Pase a ella lo que tengan las demás y quítelas`,
      n,
      1,
      LIQUIDACION,
    ),
  ];
}

// ——— El trámite de una obra pública ———

const vencio = ({ hoy }: Caso, limite: string | null): limite is string => limite !== null && limite < hoy;

/**
 * Both notices wait for the presentation deadline to pass, and the limit day itself is still in
 * time: with 2025-04-02 they start on 2025-04-03. They are independent, so a work can receive
 * both, one for the contractor and one for the supervisor.
 */
function presentacion(caso: Caso): ItemControl[] {
  const { t, txt, norma } = caso;
  if (!vencio(caso, t.limPresenta)) return [];
  const limite = fechaPe(t.limPresenta);
  const filas: ItemControl[] = [];
  if (!dia(t.fila?.f_presenta))
    filas.push(
      revisar(
        `Liquidación: el contratista debía presentarla hasta el ${limite} (${norma("RLGCP 215.1 y 215.6", "RLCE 209.1")}); vencido, corre el plazo de la entidad y los gastos son del contratista (${norma("RLGCP 215.2", "RLCE 209.3")})`,
        "—",
        limite,
        LIQUIDACION,
      ),
    );
  // Checks for null and not for a falsy value, because a supervisor balance of 0 is a registered
  // balance. Once the liquidation is consented or paid, the figure is no longer requested.
  if (
    txt("control_tipo") === "Supervisor" &&
    !liquidada(caso.sesion) &&
    leer<"liquidacion_tramite">(t.fila).num("saldo_supervisor") === null
  )
    filas.push(
      revisar(
        `Liquidación: cuando el contrato cuenta con supervisión, dentro del mismo plazo de presentación (${norma("30 días", "60 días o 1/10 del plazo vigente")}, vencido el ${limite}) el supervisor presenta a la entidad sus propios cálculos de liquidación (${norma("RLGCP 215.7, mod. D.S. 001-2026-EF", "RLCE 209.1")}); registre el saldo según el supervisor`,
        "—",
        "Cálculos del supervisor",
        LIQUIDACION,
      ),
    );
  return filas;
}

/**
 * The two notices exclude each other: the first requires that there be no pronouncement date, and
 * the response deadline is counted from that date.
 */
function pronunciamiento(caso: Caso): ItemControl[] {
  const { t, norma } = caso;
  const filas: ItemControl[] = [];
  if (t.fictaConsentida)
    filas.push(
      revisar(
        `Liquidación presentada el ${fechaPe(t.fila?.f_presenta)}: sin pronunciamiento hasta el ${fechaPe(t.limPronuncia)}, se considera consentida (${norma("RLGCP 215.3", "RLCE 209.4")}). Registre la fecha de consentimiento`,
        "—",
        "Consentida",
        LIQUIDACION,
      ),
    );
  // The deadline exists only if the result was an observation. Observed on 2025-06-02, the answer
  // is due by 2025-06-17 and the notice appears from the 18th until a response date is registered.
  if (vencio(caso, t.limResponde) && !dia(t.fila?.f_respuesta))
    filas.push(
      revisar(
        `Liquidación observada: la respuesta vencía el ${fechaPe(t.limResponde)} (15 días); sin ella, se aprueba con las observaciones (${norma("RLGCP 215.4", "RLCE 209.5")})`,
        "—",
        fechaPe(t.limResponde),
        LIQUIDACION,
      ),
    );
  return filas;
}

function entregables({ t, norma }: Caso): ItemControl[] {
  const { bloquean, faltan, fila, inicio } = t;
  // The condition on payment concerns the deliverables alone. If only the guarantee is lacking,
  // this stays empty and the message does not tie the payment to it.
  const condicion =
    bloquean.length > 0
      ? `: su entrega es una obligación contractual y la condición para el pago del saldo a favor del contratista (${norma("RLGCP 214.1", "RLCE 211.1")}); ${ENTREGABLES}`
      : "";
  // From presentation on, the list is faltan, which adds the guarantee to the deliverables: two
  // deliverables and the guarantee make 3 against 0 expected.
  if (dia(fila?.f_presenta))
    return faltan.length === 0
      ? []
      : [
          revisar(
            `Liquidación presentada sin: ${faltan.join("; ")} (${norma("RLGCP 214.1 y 182", "RLCE 211.1 y 149.1")})${condicion}`,
            faltan.length,
            0,
            "Recepción",
          ),
        ];
  // Before presentation it is a reminder for the contractor, so it needs a start date and is
  // skipped when the entity drew up the liquidation. An empty author counts as the contractor.
  if (!inicio || bloquean.length === 0 || !laElaboroElContratista(fila?.elaboro ?? "")) return [];
  return [
    revisar(
      `Liquidación: con la liquidación el contratista entrega ${bloquean.join(" y ")}${condicion}`,
      bloquean.length,
      0,
      "Recepción",
    ),
  ];
}

function pago(caso: Caso): ItemControl[] {
  const { t, norma } = caso;
  const { bloquean } = t;
  const articulo = norma("RLGCP 214.1", "RLCE 211.1");
  // A payment already made without the deliverables comes first and returns at once, so this check
  // gives at most one notice and the code below can assume that, with deliverables pending, no
  // payment is registered.
  if (bloquean.length > 0 && t.pagoRegistrado)
    return [
      revisar(
        `Liquidación: se registró el pago del saldo sin ${bloquean.join(" ni ")}, que son condición para ese pago (${articulo}); ${ENTREGABLES}`,
        bloquean.length,
        0,
        "Recepción",
      ),
    ];
  // Settled means a registered payment and an F-01 balance under one cent. It silences the overdue
  // notice when the payment came in as a collection and the procedure has no payment date.
  const saldada = t.pagoRegistrado && caso.f01 && Math.abs(caso.f01.saldo) < 0.01;
  // The payment deadline is calculated only for Ley 32069, which is why the message below can cite
  // that law directly instead of going through norma. Consented on 2025-05-02, it expires on
  // 2025-05-16.
  if (!vencio(caso, t.limPago) || dia(t.fila?.f_pago) || saldada) return [];
  const limite = fechaPe(t.limPago);
  return [
    bloquean.length > 0
      ? revisar(
          `Liquidación consentida: el pago del saldo a favor del contratista está condicionado a la entrega de ${bloquean.join(" y ")} (${articulo}); ${ENTREGABLES}`,
          "—",
          limite,
          LIQUIDACION,
        )
      : informar(
          `Liquidación consentida: el pago del saldo vencía el ${limite} (10 días hábiles, prorrogables 5; Ley 32069, art. 67.3, y RLGCP 215.8)`,
          "—",
          limite,
          LIQUIDACION,
        ),
  ];
}

function conMesesAbiertos({ sesion, r, t, norma }: Caso): ItemControl[] {
  const { fila, estado } = t;
  // Reads the state stored in the row and not t.estado, which falls back to texts such as "Por
  // presentar" and would make a work with no procedure look as if it had one.
  const enTramite =
    [fila?.f_presenta, fila?.f_consentida, fila?.f_pago].some(fecha => dia(fecha) !== "") ||
    !["", "Borrador"].includes(fila?.estado ?? "");
  const aviso = enTramite ? avisoPeriodosAbiertos(sesion, r) : null;
  if (!aviso) return [];
  const presentada = fechaPe(fila?.f_presenta);
  // The replacement depends on the exact words "este cuadro" in the shared notice; if they change
  // there, the message would keep pointing to a table the reader is not looking at.
  return [
    revisar(
      `Liquidación ${presentada ? `presentada el ${presentada}` : `en estado «${estado}»`} con valorizaciones sin cerrar. ${aviso.replace("este cuadro", "el F-01")}: la liquidación se presenta «debidamente sustentada con los cálculos» (${norma("RLGCP 215.1", "RLCE 209.1")})`,
      periodosAbiertosConAvance(sesion, r).pers.length,
      0,
      "Cierre",
    ),
  ];
}

// ——— Los saldos ———

const MAX_CONCEPTOS = 3;

/**
 * Has two independent parts: the balances, which need an F-01 that applies, and the comparison by
 * concept, which needs calculation version 2. Amounts closer than one cent are taken as equal.
 */
function saldos({ sesion, r, hoy, t, f01, norma, txt }: Caso): ItemControl[] {
  const filas: ItemControl[] = [];
  const tramite = leer<"liquidacion_tramite">(t.fila);
  if (f01) {
    // The state says paid, but neither the payment date nor the counted collections support it.
    // Any one of the two is enough to clear this.
    const sinPago =
      t.estado === "Pagada" &&
      !dia(t.fila?.f_pago) &&
      cobradoPor(cobrosContados(sesion), "Liquidación") === 0;
    if (sinPago && f01.saldo >= 0.01)
      filas.push(
        revisar(
          `Liquidación en estado «Pagada» sin «Pago del saldo» ni un cobro «Liquidación» confirmado: el F-01 todavía tiene ${f2(f01.saldo)} a favor del contratista. Registre la fecha de pago en el trámite y el cobro en Cobros, o corrija el estado`,
          f01.saldo,
          0,
          "Cobros",
        ),
      );
    // A negative balance is owed by the contractor. With −350 the text shows 350.00, the sign
    // reversed, while the value of the notice keeps −350. It applies whether or not a payment is
    // registered.
    if (t.estado === "Pagada" && f01.saldo <= -0.01)
      filas.push(
        revisar(
          `Liquidación pagada, pero el F-01 todavía tiene ${f2(-f01.saldo)} a favor ${f01.aFavor}. Cuando el contratista los devuelva, regístrelos en Cobros: concepto «Liquidación», con importe negativo`,
          f01.saldo,
          0,
          "Cobros",
        ),
      );
    const calculado = saldoPresentable(f01);
    // Null means that nobody registered a balance, so there is nothing to compare. Against a
    // calculated 1000.00, a registered 1000.00 is silent and 1000.02 is reported.
    const difiere = (saldo: number | null): saldo is number =>
      saldo !== null && Math.abs(saldo - calculado) >= 0.01;
    const [supervisor, entidad] = [tramite.num("saldo_supervisor"), tramite.num("saldo_entidad")];
    if (difiere(supervisor))
      filas.push(
        informar(
          `Liquidación: el saldo del supervisor (${f2(supervisor)}) difiere del calculado (${f2(calculado)}) (${norma("RLGCP 215.7", "RLCE 209.1")})`,
          supervisor,
          calculado,
          LIQUIDACION,
        ),
      );
    if (difiere(entidad))
      filas.push(
        informar(
          `Liquidación: el saldo de la entidad (${f2(entidad)}) difiere del calculado (${f2(calculado)})`,
          entidad,
          calculado,
          LIQUIDACION,
        ),
      );
  }
  if (txt("version_calculo") !== "2") return filas;
  // One differing column, supervisor or entity, is enough. A missing difference counts as zero, so
  // a column not filled in does not raise a notice.
  const distintos = comparativoLiquidacion(sesion, r, hoy).filas.filter(({ difSupervisor, difEntidad }) =>
    [difSupervisor, difEntidad].some(dif => Math.abs(dif ?? 0) >= 0.01),
  );
  const n = distintos.length;
  if (n > 0) {
    // The count covers all the differing concepts, but only the first three are named: with five,
    // the text says 5, lists three and ends in "…".
    const cuales = distintos.slice(0, MAX_CONCEPTOS).map(({ concepto }) => concepto);
    filas.push(
      informar(
        `Liquidación: ${n} ${segun(n, "concepto", "conceptos")} del comparativo con diferencias entre el contratista, el supervisor y la entidad (${cuales.join("; ")}${n > MAX_CONCEPTOS ? "…" : ""})`,
        n,
        0,
        LIQUIDACION,
      ),
    );
  }
  return filas;
}
