// Lo que la Revisión avisa de la recepción: plazos vencidos, mora, garantías y registros que faltan.
import type { ResultadoMotor } from "@marevia/engine/tipos";
import { fechaPe } from "@marevia/shared/norma/plazos-habiles";
import { cita, RETENCION_30225, rotuloNoPublico } from "@marevia/shared/norma/regimen";
import { revisionVersionRlce } from "@marevia/shared/norma/rlce";
import { f2 } from "@marevia/shared/texto/formato-num";
import { fielCumplimientoVigente } from "../contrato/garantias";
import { dia, enDias } from "../contrato/observar";
import { retieneGarantia } from "../contrato/retencion-garantia";
import { type Lectura, numero, type Proyecto, proyectoDe } from "../filas";
import { bloquear, type ItemControl, informar, revisar } from "../item-control";
import { liquidada } from "./liquidacion-contrato";
import { cerradosDe, metradoFinal } from "./metrado-final";
import {
  AVISO_PEN_SIN_DEDUCIR,
  estadoRecepcion,
  type PlazosRecepcion,
  redondeosDelDecimo,
  TOPE_SUBSANACION,
} from "./recepcion";
import { bloqueoPlanos, faltanPlanos, periodoPorCerrar } from "./recepcion-planos";

/**
 * Built once in controlesRecepcion and handed to the checks, so they work with the same day,
 * project and computed deadlines.
 */
interface Caso {
  sesion: Lectura;
  r: ResultadoMotor;
  hoy: string;
  proyecto: Proyecto;
  /**
   * Limits, late days and amounts to return arrive already worked out by estadoRecepcion. The
   * checks compare them and write the notice, so a change in how a deadline is counted belongs
   * there, not here.
   */
  e: PlazosRecepcion;
  /** El artículo de la ley de la obra. */
  norma(rlgcp: string, rlce: string): string;
}

export function controlesRecepcion(sesion: Lectura, r: ResultadoMotor, hoy: string): readonly ItemControl[] {
  // An empty project keeps the checks running when no project row exists; its fields then read as
  // undefined.
  const proyecto: Proyecto = proyectoDe(sesion) ?? {};
  const e = estadoRecepcion(sesion, r, hoy);
  const norma = (rlgcp: string, rlce: string) => cita(proyecto, rlgcp, rlce);
  const caso = { sesion, r, hoy, proyecto, e, norma };
  const antes = [...controlesPlanos(caso), ...controlRlce(caso)];
  // Plans and the version of the regulation matter before there is a reception, so those notices
  // survive without a row. The rest read the reception and stop here.
  if (!e.fila) return antes;
  // The legal deadlines and the rounding apply to public works, and the follow-up also needs a
  // reception date. The last two groups run for private works too, so a check placed there must
  // hold in both.
  return [
    ...antes,
    ...(e.publico ? [...vencidos(caso), ...controlRedondeo(caso)] : []),
    ...(e.publico && e.recepcion ? trasLaRecepcion(caso, e.recepcion) : []),
    ...enTodoRegimen(caso),
    ...controlMetradoFinal(caso),
  ];
}

function controlesPlanos({ sesion, r, proyecto }: Caso): ItemControl[] {
  const corte = numero(r.cierre.periodo);
  if (corte === null) return [];
  // The blocking notice requires a period still waiting to be closed; the softer one below does
  // not, and it is silenced by any value in bloq_planos. The two conditions are independent, so
  // both notices can appear together.
  const bloqueo = periodoPorCerrar(r.cierre) === null ? null : bloqueoPlanos(sesion, r, corte);
  return [
    ...(!proyecto.bloq_planos && faltanPlanos(sesion, r, corte)
      ? [
          revisar(
            "Última valorización sin los planos post construcción: sin ellos la entidad suspende su pago (RLGCP 210.10). Regístrelos en Recepción",
            "—",
            "Planos",
            "Recepción",
          ),
        ]
      : []),
    ...(bloqueo
      ? [bloquear(bloqueo.replace(/\.$/, ""), "Sin planos", "Planos post construcción", "Recepción")]
      : []),
  ];
}

function controlRlce({ proyecto }: Caso): ItemControl[] {
  const aviso = revisionVersionRlce(proyecto);
  return aviso ? [revisar(aviso, proyecto.fecha_conv || "—", "Bases y contrato", "Proyecto")] : [];
}

// ——— Plazos ———

function vencidos({ e, hoy, norma, proyecto }: Caso): ItemControl[] {
  const de30225 = e.regimen === "Ley 30225";
  // True also when there is no reception row, since the optional access leaves dia without a date.
  const sin = (paso: "f_certificado" | "f_verificacion" | "f_subsanacion") => !dia(e.fila?.[paso]);
  // Text comparison works because the dates are in year-month-day form. It is strict: on the limit
  // day itself nothing is overdue, and a null limit does not expire.
  const vencio = (limite: string | null): limite is string => limite !== null && hoy > limite;
  const filas: ItemControl[] = [];
  // Either date, that of the pliego or that of the verification, is enough to silence this notice.
  if (e.fila?.resultado === "Pliego de observaciones" && !dia(e.fila.f_pliego) && sin("f_verificacion"))
    filas.push(
      revisar(
        `Recepción con pliego de observaciones: registre la fecha del pliego (el plazo de subsanación corre ${norma("desde el día siguiente del pliego, RLGCP 212.6", "desde la suscripción del acta o pliego, RLCE 208.7")})`,
        "—",
        "Fecha",
        "Recepción",
      ),
    );
  // Recording the certificate removes the notice even if its date is later than the limit, because
  // what is being claimed is the missing record. The verification below follows the same rule.
  if (vencio(e.limCertificado) && sin("f_certificado"))
    filas.push(
      revisar(
        `Recepción: el certificado de conformidad técnica del supervisor vencía el ${fechaPe(e.limCertificado)} (5 días desde la solicitud, ${norma("RLGCP 212.1", "RLCE 208.1")})`,
        "—",
        fechaPe(e.limCertificado),
        "Recepción",
      ),
    );
  if (vencio(e.limVerificacion) && sin("f_verificacion"))
    filas.push(
      revisar(
        `Recepción: la verificación del comité vencía el ${fechaPe(e.limVerificacion)} (${de30225 ? "20 días desde la designación del comité" : "15 días desde el certificado"}, ${norma("RLGCP 212.3", "RLCE 208.5")}). La demora de la entidad se suma al plazo con sus gastos generales (${norma("RLGCP 212.11", "RLCE 208.16")})`,
        "—",
        fechaPe(e.limVerificacion),
        "Recepción",
      ),
    );
  const articuloMora = norma("RLGCP 212.6", "RLCE 208.13");
  if (e.diasMoraSub > 0) {
    // Three situations: no correction date but a reception, counted up to the reception; neither
    // of them, counted up to corteMora; and a known correction date, which makes the count final.
    const mora = e.moraProvisional
      ? e.recepcion
        ? `sin la fecha de subsanación, la mora se cuenta hasta la recepción: ${enDias(e.diasMoraSub)} después del plazo`
        : `mora provisional al ${fechaPe(e.corteMora)}: las observaciones siguen pendientes, ${enDias(e.diasMoraSub)} después del plazo`
      : `las observaciones se subsanaron ${enDias(e.diasMoraSub)} después del plazo`;
    // Con los días ya en Penalidades no queda nada por hacer.
    const llevada = !e.moraProvisional && proyecto.dias_mora_rec === e.diasMoraSub;
    // With 4 final days and 4 in dias_mora_rec the notice is informative; with 3 recorded it asks
    // for revision. Provisional days ask for revision even when the figures match, because the
    // count can still change.
    filas.push(
      (llevada ? informar : revisar)(
        `Recepción: ${mora} (${fechaPe(e.limSubsanacion)}); esos días tienen penalidad por mora (${articuloMora})`,
        e.diasMoraSub,
        0,
        "Penalidades",
      ),
    );
  }
  // The order separates two cases with the same missing date. If the work was received, the date
  // is requested to count the delay; the second branch is therefore reached without a reception,
  // while the delay is still running.
  if (e.limSubsanacion && e.recepcion && sin("f_subsanacion")) {
    filas.push(
      revisar(
        `Recepción: falta la fecha en que se subsanaron las observaciones del pliego (la obra se recibió el ${fechaPe(e.recepcion)}): regístrela para contar la mora`,
        "—",
        "Fecha",
        "Recepción",
      ),
    );
  } else if (vencio(e.limSubsanacion) && sin("f_subsanacion")) {
    // Any regime other than Ley 30225 takes the cap of Ley 32069.
    const tope = TOPE_SUBSANACION[de30225 ? "Ley 30225" : "Ley 32069"];
    filas.push(
      revisar(
        `Recepción: el plazo de subsanación venció el ${fechaPe(e.limSubsanacion)} (${e.plazoSub} días: el menor entre 1/10 del plazo vigente y ${tope} días${e.criterioSub && `; ${e.criterioSub}`}); corre la mora (${articuloMora})`,
        "—",
        fechaPe(e.limSubsanacion),
        "Recepción",
      ),
    );
  }
  return filas;
}

function controlRedondeo({ sesion, e, norma }: Caso): ItemControl[] {
  // Once the project has a rounding chosen, whichever it is, the question is settled and the
  // notice goes away.
  if (e.redondeoSubDefinido || e.plazoSubDecimal === null) return [];
  const { arriba, truncado, conFraccion, texto } = redondeosDelDecimo(e.plazoSubDecimal);
  // An exact tenth gives the same days both ways, so there is nothing to choose. With 12.5 the
  // options are 12 truncated and 13 rounded up, and those are the two values the notice shows.
  if (!conFraccion) return [];
  const conCierres =
    cerradosDe(sesion).size > 0
      ? ". Con períodos cerrados, el cambio a «Hacia arriba» se registra con «Cambios contractuales…»"
      : "";
  // Here norma chooses between two justifications, not just two article numbers, since it returns
  // the text that suits the regime of the work.
  const porque = norma(
    "como el RLGCP 122.1 a",
    "por analogía con el RLGCP 122.1 a de la Ley 32069 (referencia: el RLCE no fija un redondeo)",
  );
  return [
    revisar(
      `Recepción: el plazo de subsanación se trunca (${texto} → ${truncado} días). Es un criterio del programa: el ${norma("RLGCP 212.6", "RLCE 208.7")} no fija el redondeo del décimo del plazo. Para redondear hacia arriba (${arriba} días, a favor del contratista, ${porque}), elija «Hacia arriba (a favor del contratista)» en Proyecto («Recepción: redondeo del plazo de subsanación (un décimo del plazo)»); para conservar el criterio, elija «Truncar»${conCierres}`,
      truncado,
      arriba,
      "Proyecto",
    ),
  ];
}

// ——— Después de la recepción ———

function trasLaRecepcion({ sesion, r, hoy, proyecto, e }: Caso, recepcion: string): ItemControl[] {
  const recibida = `Recepción del ${fechaPe(recepcion)}`;
  // Works that withhold the guarantee from payments skip the two checks on the fiel cumplimiento
  // guarantee below, which speak of a guarantee that can be reduced.
  const conRetencion = retieneGarantia(proyecto);
  const filas: ItemControl[] = [];
  // The INFOBRAS limit alone triggers the notice; the Formato 09 date is just quoted and has no
  // check of its own.
  if (e.limInfobras && hoy > e.limInfobras)
    filas.push(
      informar(
        `${recibida}: INFOBRAS la registra en 10 días hábiles (hasta el ${fechaPe(e.limInfobras)}) y el Formato 09 de Invierte.pe en 60 días (hasta el ${fechaPe(e.limFormato09)})`,
        "—",
        fechaPe(e.limInfobras),
        "INFOBRAS",
      ),
    );
  // The whole literal is compared, so this text must stay identical to the entry type stored in
  // the bitácora; a change in one of them would make the notice appear with the entry already
  // made.
  if (!sesion.db.listado("bitacora").some(({ tipo_cdi }) => tipo_cdi === "y. Recepción de la obra"))
    filas.push(
      informar(
        "Recepción registrada sin el asiento «y. Recepción de la obra» en la Bitácora (el cuaderno se cierra después de la recepción, Directiva 017-2025 10.6.7)",
        "—",
        "Asiento",
        "Bitácora",
      ),
    );
  // Compared with null and not by truthiness, so an amount of 0 would still be announced. The
  // amount on hold is a separate field, reported below together with the penalties that keep it
  // waiting.
  if (e.devolucionRetencion !== null)
    filas.push(
      informar(
        `Desde la recepción se devuelve el 5 % del monto vigente retenido (${f2(e.devolucionRetencion)}, RLGCP 183.3)`,
        e.devolucionRetencion,
        "—",
        "Liquidación",
      ),
    );
  if (e.devolucionEnEspera !== null)
    filas.push(
      revisar(
        `${recibida}: la devolución del 5 % del monto vigente retenido (${f2(e.devolucionEnEspera)}) ${AVISO_PEN_SIN_DEDUCIR(e.penPorDeducir)}`,
        e.penPorDeducir,
        0,
        "Penalidades",
      ),
    );
  // Once the contract is settled there is no reduction left to discuss, so liquidada silences this
  // notice, and also the one about the minimum amount.
  if (e.penPorDeducir > 0 && !conRetencion && !liquidada(sesion))
    filas.push(
      revisar(
        `${recibida}: la garantía de fiel cumplimiento no se reduce al 5 % del monto vigente mientras haya penalidades aplicadas sin deducir de las valorizaciones (${f2(e.penPorDeducir)} por descontar): la reducción procede «siempre que las penalidades aplicadas a ese hito hayan sido deducidas de las valorizaciones» (RLGCP 183.2 a). Lo exigido sigue siendo el 10 %`,
        e.penPorDeducir,
        0,
        "Garantías",
      ),
    );
  if (e.regimen === "Ley 30225" && conRetencion)
    filas.push(informar(RETENCION_30225, "—", "Consentimiento de la liquidación", "Liquidación"));
  const vigente = fielCumplimientoVigente(sesion, r, hoy).monto;
  // The half cent absorbs rounding remainders: against a minimum of 1000.00, a guarantee of
  // 999.996 passes and one of 999.99 is reported.
  if (e.fianzaMinima !== null && !conRetencion && !liquidada(sesion) && vigente + 0.005 < e.fianzaMinima)
    filas.push(
      revisar(
        `${recibida}: la garantía de fiel cumplimiento vigente (${f2(vigente)}) es menor que el 5 % del monto vigente de la obra (${f2(e.fianzaMinima)}). Desde la recepción puede reducirse, pero se mantiene un mecanismo de garantía equivalente al 5 % (RLGCP 183.2 a)`,
        vigente,
        `≥ ${f2(e.fianzaMinima)}`,
        "Garantías",
      ),
    );
  return filas;
}

function enTodoRegimen({ sesion, proyecto, e, norma }: Caso): ItemControl[] {
  const filas: ItemControl[] = [];
  // A row with parcial empty counts as total; just an explicit «Sí» leaves it out.
  const totales = sesion.db.listado("recepcion").filter(({ parcial }) => parcial !== "Sí");
  // Repeated dates collapse and rows without a date drop out, so two total receptions on the same
  // day raise no notice.
  const fechas = [...new Set(totales.map(({ f_recepcion }) => dia(f_recepcion)).filter(Boolean))];
  if (fechas.length > 1)
    filas.push(
      revisar(
        `Recepción: hay ${fechas.length} recepciones totales con fechas distintas (${fechas.map(fechaPe).join(", ")}) y rige la del ${fechaPe(e.recepcion) || "—"}. Deje una, o marque las otras como parciales con su componente`,
        fechas.length,
        1,
        "Recepción",
      ),
    );
  const { pendientes } = e.obs;
  // Pending observations are normal until a reception date exists; it is the combination of both
  // that contradicts itself.
  if (pendientes > 0 && e.recepcion)
    filas.push(
      revisar(
        `La recepción tiene ${pendientes} observaciones pendientes o en discrepancia y fecha de recepción (${fechaPe(e.recepcion)}): la obra se recibe cuando están subsanadas (${cita(proyecto, "RLGCP 212.4 y 212.8", "RLCE 208.7 y 208.9", "según el contrato")}); marque su estado en Recepción → Observaciones o corrija la fecha`,
        pendientes,
        0,
        "Recepción",
      ),
    );
  if (e.privado && e.recepcion && !e.finResponsabilidad)
    filas.push(
      informar(
        `${rotuloNoPublico(proyecto)}: registre la fecha de aceptación de la obra (desde ella corren los 5 años de responsabilidad del contratista, Código Civil art. 1784)`,
        "—",
        "Fecha",
        "Recepción",
      ),
    );
  // An empty field counts as 0, so a work without delay needs no entry in the project.
  const registrados = proyecto.dias_mora_rec ?? 0;
  // Any difference is reported in both directions: 3 days recorded against 0 computed also
  // appears, which catches a penalty left behind after a date was corrected. When there are late
  // days, this notice comes in addition to the one in vencidos.
  if (e.publico && registrados !== e.diasMoraSub)
    filas.push(
      revisar(
        `Recepción: ${enDias(e.diasMoraSub)} de mora en la subsanación de observaciones y ${registrados} registrados en Proyecto para la penalidad (${norma("RLGCP 212.6", "RLCE 208.13")}); use «Llevar a Penalidades» en Recepción`,
        registrados,
        e.diasMoraSub,
        "Recepción",
      ),
    );
  return filas;
}

function controlMetradoFinal({ sesion, r }: Caso): ItemControl[] {
  // With no final quantities registered the task has not begun, so nothing is called incomplete;
  // the first saved row switches the check on.
  if (sesion.db.contar("metrado_final") === 0) return [];
  // A row marked as equal to the valorised quantity already has a final value and is not counted.
  // Lines with nothing valorised are left out as well, even if they have no final quantity.
  const faltan = metradoFinal(sesion, r).filter(
    ({ final, valorizado }) => final === null && valorizado !== 0,
  ).length;
  if (faltan === 0) return [];
  return [
    informar(
      "Metrado final de obra incompleto: hay partidas valorizadas sin metrado final",
      faltan,
      0,
      "Recepción",
    ),
  ];
}
