// El adelanto por avance de la Ley 32069: si procede, desde cuándo se amortiza y qué queda al final.

import { AMORT_AV_CONTRATO, AMORT_MANUAL } from "@marevia/engine/compute/ctx";
import type { FilaCalendario } from "@marevia/engine/tipos";
import { r2 } from "@marevia/shared/base/round";
import { diaDe } from "@marevia/shared/cierres/calendario";
import { fechaPe } from "@marevia/shared/norma/plazos-habiles";
import { claveRegimen, enNoPublico } from "@marevia/shared/norma/regimen";
import { f2, porcentaje } from "@marevia/shared/texto/formato-num";
import { numero } from "../../servicios/filas";
import { periodosDelReporte } from "../../servicios/horizonte";
import { conforme, type ItemControl, informar, revisar, segun } from "../../servicios/item-control";
import { porSuDocumento } from "../../servicios/periodos-cerrados";
import { citaAvance, etiquetas, type ObraV2, sumar } from "./obra";

/**
 * Compared with a ratio, not a percentage: valued work divided by cdVigente must reach it, so 600
 * of 1000 passes and 599 does not.
 */
const MINIMO_FISICO = 0.6;
const TOPE_DEL_CONTRATO = 0.1;
/**
 * Half a cent of tolerance for sums of money, so rounding residue in an accumulated total is not
 * reported as a real difference.
 */
const MARGEN = 0.005;

const modoDe = ({ txt }: ObraV2): string => txt("amort_av");
/**
 * The deduction needs reajuste switched on, and ded_av wins over ded_ad when it has text. An empty
 * ded_av with ded_ad "Sí" gives true; ded_av "No" gives false even if ded_ad is "Sí", because the
 * fallback covers only the empty string.
 */
const seDeduce = ({ txt }: ObraV2): boolean =>
  txt("reaj") === "Sí" && (txt("ded_av") || txt("ded_ad")) === "Sí";

/**
 * Yields no row without an advance, and otherwise a single row: either every observation joined in
 * one text to be revised, or a conforming row that explains how the advance is amortized. The
 * order of the spreads is the order of the sentences the user reads, and the tests compare that
 * text literally.
 */
export function adelantoPorAvance(obra: ObraV2): ItemControl[] {
  const adelanto = obra.monto("ad_av");
  if (adelanto <= 0) return [];
  const observaciones = [
    ...deLaEntrega(obra),
    ...delRegimen(obra),
    ...delTope(obra, adelanto),
    ...deSusIndices(obra),
  ];
  const n = observaciones.length;
  if (n > 0) return [revisar(`Adelanto por avance: ${observaciones.join("; ")}`, n, "0", "Proyecto")];
  const deduccion = seDeduce(obra)
    ? " y lleva deducción de reajuste como adelanto en efectivo (criterio del programa, como el directo: D.S. 011-79-VC 7.E)"
    : "; sin deducción de reajuste";
  return [
    conforme(
      `Adelanto por avance registrado: se amortiza ${comoSeAmortiza(obra)}${deduccion}`,
      0,
      "0",
      "Proyecto",
    ),
  ];
}

function comoSeAmortiza(obra: ObraV2): string {
  const norma = citaAvance(obra, "RLGCP 180.3");
  const modo = modoDe(obra);
  if (modo === AMORT_MANUAL) return "con los montos ingresados en Calendario («Manual»)";
  // Any mode other than manual or contract, including an empty one, falls to the proportion of the
  // balance still to be valued, so that branch also acts as the default.
  return modo === AMORT_AV_CONTRATO
    ? `desde su entrega con descuentos proporcionales al monto del contrato original, como el adelanto directo (${norma}; criterio elegido en Proyecto)`
    : `desde su entrega con descuentos proporcionales (${norma}; criterio del programa: en proporción al saldo por valorizar a esa fecha)`;
}

// ——— Observaciones ———

function deLaEntrega(obra: ObraV2): string[] {
  // Keeps only the ten characters of the date. The checks below compare dates as text, which
  // orders them correctly only while both sides are year-month-day of equal length.
  const entrega = obra.txt("fecha_ad_av").slice(0, 10);
  if (entrega) {
    const enPlazo = periodosDelPlazo(obra);
    return [
      ...fueraDelPlazo(obra, entrega, enPlazo),
      ...avancePrevio(obra, entrega, enPlazo),
      ...ingresadosAntes(obra, entrega),
      ...cerradosSinAmortizar(obra, entrega),
    ];
  }
  // Without a date nothing can be compared with the periods, so both exits return a single
  // sentence. Only manual mode can amortize without the date, and its message adds the index base
  // when the deduction applies.
  if (modoDe(obra) !== AMORT_MANUAL)
    return ["falta la fecha de entrega (sin ella no se calcula la amortización)"];
  const yDeduccion = seDeduce(obra)
    ? " y la deducción de reajuste: define la base de los índices del adelanto; sin ella la deducción queda en error salvo que la ingrese en Calendario"
    : "";
  return [
    `falta la fecha de entrega (con «Manual» la amortización no la necesita, pero sí la verificación de procedencia${yDeduccion})`,
  ];
}

function periodosDelPlazo({ r }: ObraV2): FilaCalendario[] {
  // A missing np becomes infinity, so the filter then depends on the state alone instead of
  // discarding every period.
  const np = numero(r.config.np) ?? Number.POSITIVE_INFINITY;
  return r.calendario.filter(
    ({ per, estado }) => estado !== "Fuera de plazo" && estado !== "Sin plazo" && per <= np,
  );
}

function fueraDelPlazo(obra: ObraV2, entrega: string, enPlazo: readonly FilaCalendario[]): string[] {
  const inicio = obra.txt("inicio").slice(0, 10);
  // The configured end rules. Without it the end of the last period within the term is used, and
  // if there is none either, the empty string switches off the comparison with the end.
  const fin = diaDe(obra.r.config.fin) || (enPlazo.at(-1)?.fin ?? "").slice(0, 10);
  const observaciones: string[] = [];
  if (inicio && entrega < inicio)
    observaciones.push(
      `la fecha de entrega (${fechaPe(entrega)}) es anterior al inicio de la obra (${fechaPe(inicio)}): el adelanto por avance se otorga durante la ejecución (${citaAvance(obra, "RLGCP 178.5")})`,
    );
  if (fin && entrega > fin)
    observaciones.push(
      `la fecha de entrega (${fechaPe(entrega)}) es posterior al fin del plazo (${fechaPe(fin)}): no se amortiza en ninguna valorización y queda pendiente para la liquidación`,
    );
  return observaciones;
}

function avancePrevio(obra: ObraV2, entrega: string, enPlazo: readonly FilaCalendario[]): string[] {
  // Finds the period that contains the delivery, both ends included. Periods lacking either date
  // cannot match, since an empty string would otherwise sort before any date.
  const i = enPlazo.findIndex(({ ini, fin }) => {
    const [desde, hasta] = [diaDe(ini), diaDe(fin)];
    return desde && hasta && desde <= entrega && entrega <= hasta;
  });
  // Delivery in the first period gives index -1 here, so there is no earlier period and the valued
  // amount is 0: progress is 0 % and the text says "ninguno". When no period contains the
  // delivery, i is -1 and the guard below leaves without an observation.
  const previo = enPlazo[i - 1];
  const valorizado = previo ? numero(previo.cdea) : 0;
  if (i < 0 || obra.cdVigente <= 0 || valorizado === null) return [];
  // Both conditions must hold: 600 of 1000 gives 0.6 and passes if 600 was programmed, but with
  // 650 programmed it is reported as late despite reaching the minimum. A period without a
  // programmed figure counts as 0 and is never late.
  const avance = valorizado / obra.cdVigente;
  const atrasado = valorizado + MARGEN < (numero(previo?.cdpa) ?? 0);
  if (avance >= MINIMO_FISICO && !atrasado) return [];
  const referencia = {
    "Ley 32069": "",
    "Ley 30225": " (Ley 32069, como referencia)",
    Privado: ` (referencia; ${enNoPublico(obra.proyecto)}, según contrato)`,
  }[claveRegimen(obra.proyecto)];
  return [
    `al período anterior a la entrega (${previo ? `P${previo.per}` : "ninguno"}) el avance valorizado acumulado es ${porcentaje(avance, 0, 1)}${atrasado ? ", menor al programado" : ""}: el RLGCP 178.5${referencia} pide al menos 60 % de avance físico real y no menos que el programado. Verifique la procedencia con la entidad`,
  ];
}

function ingresadosAntes(obra: ObraV2, entrega: string): string[] {
  // Looks for a typed amount, not a positive one, so a typed 0 in an open period is also named.
  // Closed periods are left out, and a period ending on the delivery day itself is not before it.
  const antes = obra.r.calendario.filter(({ estado, aavm, fin }) => {
    const hasta = diaDe(fin);
    return estado !== "Cerrado" && numero(aavm) !== null && hasta && hasta < entrega;
  });
  const n = antes.length;
  if (n === 0) return [];
  return [
    `${segun(n, "el monto ingresado en", "los montos ingresados en")} ${etiquetas(antes)} no se ${segun(n, "aplica", "aplican")}: ${segun(n, "ese período termina", "esos períodos terminan")} antes de la entrega del adelanto (${citaAvance(obra, "RLGCP 180.3")})`,
  ];
}

function cerradosSinAmortizar(obra: ObraV2, entrega: string): string[] {
  const { calendario } = obra.r;
  // Manual mode has no automatic share to miss, and once the calendar adds up to the whole advance
  // a closed period without amortization has no consequence left to explain.
  if (modoDe(obra) === AMORT_MANUAL || sumar(calendario, "aav") >= obra.monto("ad_av") - MARGEN) return [];
  const cerrados = calendario.filter(
    ({ estado, fin, v, aav }) =>
      estado === "Cerrado" && (fin ?? "") >= entrega && (numero(v) ?? 0) > 0 && (numero(aav) ?? 0) <= 0,
  );
  const n = cerrados.length;
  if (n === 0) return [];
  return [
    `${segun(n, "el período cerrado", "los períodos cerrados")} ${etiquetas(cerrados)}, posterior${segun(n, "", "es")} a la entrega y con valorización, no lo ${segun(n, "amortizó", "amortizaron")} (se registró después de cerrarlos o no quedaba saldo de la valorización): los períodos abiertos amortizan su parte proporcional y el último, el saldo; lo que no alcance queda para la liquidación (${citaAvance(obra, "RLGCP 180.4")})`,
  ];
}

function delRegimen({ regimen }: ObraV2): string[] {
  if (regimen === "Ley 32069") return [];
  const registrado = regimen ? "el régimen registrado es otro" : "no hay régimen registrado";
  return [`el adelanto por avance es de la Ley 32069 y ${registrado}`];
}

function delTope(obra: ObraV2, adelanto: number): string[] {
  // The limit comes from the original budget, not the current one. With 1000 the limit is 100:
  // 100.005 is accepted and 100.01 is reported. Without an original amount there is no base, so no
  // observation is made.
  const original = numero(obra.r.presupuesto.original.sub);
  if (original === null) return [];
  const tope = original * TOPE_DEL_CONTRATO;
  // El margen de medio céntimo no depende del error binario del producto.
  if (adelanto - tope <= MARGEN + 1e-9) return [];
  return [`supera el 10 % del contrato original sin IGV (${f2(tope)}; ${citaAvance(obra, "RLGCP 178.3.b")})`];
}

function deSusIndices(obra: ObraV2): string[] {
  const amortizan = obra.r.calendario.filter(({ aav }) => (numero(aav) ?? 0) !== 0);
  // The length test is needed because "every" is true on an empty list. With no amortizing period
  // the indices are still requested; they stop being needed once each amortizing period has its
  // deduction typed, even as 0.
  const ingresadas = amortizan.length > 0 && amortizan.every(({ davm }) => numero(davm) !== null);
  if (!seDeduce(obra) || numero(obra.r.reajuste.kaAv) !== null || ingresadas) return [];
  return [
    "faltan los índices de los monomios a la fecha de entrega (columna «Índice adel. por avance» en Reajuste): sin ellos no se calcula la deducción de reajuste",
  ];
}

// ——— Lo que queda por amortizar ———

export function saldoPorAvance(obra: ObraV2): ItemControl[] {
  const { r, n } = obra;
  const adelanto = obra.monto("ad_av");
  if (adelanto <= 0) return [];
  // Una obra atrasada sigue amortizando después del plazo.
  const ultimo = periodosDelReporte(r, 0);
  const valorizables = r.calendario.filter(({ per }) => per <= ultimo);
  // Adds up only the periods of the report. When a late work amortizes 40 in the second period and
  // 60 in the third, with a term of two, the 100 is complete and no balance is announced.
  const amortizado = sumar(valorizables, "aav");
  const pendiente = r2(adelanto - amortizado);
  // Without a cut figure the work is taken as fully valued, so a missing datum does not hold back
  // the final balance.
  const ejecutado = numero(obra.corte?.cdea) ?? obra.cdVigente;
  const sinTerminar = ejecutado < obra.cdVigente - MARGEN && !r.config.culminacion;
  // The balance is final only when the cut has reached the last period and the work is finished,
  // either by its valued amount or by a recorded culminacion. Before that, an unamortized part is
  // normal and must not raise a row.
  const alFinal = ultimo > 0 && n >= ultimo && !sinTerminar;
  const norma = citaAvance(obra, "RLGCP 180.4");

  if (modoDe(obra) === AMORT_MANUAL) {
    const excede = amortizado > adelanto + MARGEN;
    // An excess is reported at any cut, a shortfall only at the end. Three entries of 50 against
    // an advance of 100 give a pending amount of -50 to be revised, while a final shortfall is
    // merely informed.
    if (!excede && !(alFinal && amortizado < adelanto - MARGEN)) return [];
    const consejo = excede
      ? "Supera el adelanto: corrija los montos"
      : `Lo que falte queda pendiente para la liquidación (${norma})`;
    return [
      (excede ? revisar : informar)(
        `Adelanto por avance en «Manual»: lo ingresado en Calendario suma ${f2(amortizado)} de ${f2(adelanto)}. ${consejo}`,
        pendiente,
        "0",
        "Calendario",
      ),
    ];
  }

  if (!alFinal || pendiente <= MARGEN) return [];
  const nota =
    modoDe(obra) === AMORT_AV_CONTRATO
      ? " (con «Proporcional al monto del contrato» la parte del contrato valorizada antes de la entrega no lo amortiza)"
      : "";
  // The advice depends on whether a period can still be edited: a single one that is not closed is
  // enough to suggest typing the amount there.
  const consejo = valorizables.some(({ estado }) => estado !== "Cerrado")
    ? "Ingrese ese monto en Calendario («Amort. adel. por avance (ingreso)») en una valorización abierta o descuéntelo en la liquidación"
    : "Todos los períodos están cerrados: descuéntelo en la liquidación";
  return [
    revisar(
      `Adelanto por avance: al último período quedan ${f2(pendiente)} sin amortizar${nota}. ${consejo} (${norma})`,
      pendiente,
      "0",
      "Calendario",
    ),
  ];
}

export function adelantoOtorgable({ monto, regimen, cdVigente, corte, cierres }: ObraV2): ItemControl[] {
  const valorizado = numero(corte?.cdea);
  // Offered only while no advance is registered. The cut must also have a valued figure, because
  // null means there is nothing to measure, which differs from 0.
  if (monto("ad_av") > 0 || regimen !== "Ley 32069" || cdVigente <= 0 || valorizado === null) return [];
  const avance = valorizado / cdVigente;
  // Con todo valorizado no queda de dónde amortizarlo.
  if (avance < MINIMO_FISICO || avance >= 1 || (numero(corte?.cdpa) ?? 0) > valorizado) return [];
  return [
    informar(
      `Avance valorizado acumulado de ${porcentaje(avance, 0, 1)}, igual o mayor al programado: la entidad puede otorgar el adelanto por avance (hasta el 10 % del contrato original; RLGCP 178.3.b y 178.5). La norma exige el avance FÍSICO real: verifíquelo. Si se otorga, regístrelo en Proyecto («Adelanto por avance» y su fecha de entrega) y sus índices en Reajuste${porSuDocumento(cierres)}`,
      r2(avance * 100),
      "≥ 60",
      "Calendario",
    ),
  ];
}
