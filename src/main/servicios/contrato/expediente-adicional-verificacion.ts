// Lo que la Contraloría comprueba en el expediente de un adicional, y cómo está cada pieza en la obra.

import { roundHalfAwayFromZero } from "@marevia/shared/base/round";
import { fechaPe, Habiles } from "@marevia/shared/norma/plazos-habiles";
import { cita, claveRegimen } from "@marevia/shared/norma/regimen";
import { f2 } from "@marevia/shared/texto/formato-num";
import type { ObraSesion } from "../../db/sesion";
import { clave, deCodigo, texto } from "../filas";
import { sinGravedad } from "../item-control";
import { esDelAdicional } from "../presupuesto/presupuesto-adicional-estados";
import { recursosPactadosSinDeflactar } from "../presupuesto/presupuesto-adicional-precios";
import type { PartidaPropia } from "../presupuesto/presupuesto-adicional-tipos";
import { type DatosExpedienteAdicional, partidasNuevas } from "./expediente-adicional";
import { cotejarCronograma, leerGestionSegura } from "./expediente-adicional-cronograma";
import { autorizacionCgr } from "./incidencia-plazos";
import { dia } from "./observar";

/**
 * n is text because the numbering has two levels, as in "6.1"; estado is the sentence shown for
 * that piece.
 */
interface ItemVerificacionCgr {
  n: string;
  item: string;
  estado: string;
}
export interface VerificacionCgr {
  titulo: string;
  items: readonly ItemVerificacionCgr[];
}

/**
 * GENERA is mostly a prefix, completed with the section or sheet. The next two are answers that do
 * not depend on the data.
 */
const GENERA = "Lo genera el programa";
const ENTIDAD = "Documento de la entidad (no lo genera el programa)";
const EXPEDIENTE = "Documento del expediente técnico (adjuntar)";

const codigos = (partidas: readonly PartidaPropia[]): string => partidas.map(({ cod }) => cod).join(", ");

/** Nula en una obra que no es pública. */
export function verificacionCgr(
  sesion: ObraSesion,
  datos: DatosExpedienteAdicional,
  hoy: string,
): VerificacionCgr | null {
  const { regimen, reg, dvs, nivel } = datos;
  // Leaves before any row is built, so the functions below run for public works alone.
  if (claveRegimen(regimen) === "Privado") return null;
  const emergencia = texto(reg?.causal) === "Emergencia";
  // Emergency wins over linked deductions: an emergency addition with deductivos takes annex 4,
  // and row 7, tied to annex 3, does not appear.
  const anexo = emergencia ? 4 : dvs.length > 0 ? 3 : 2;
  const clase = { 2: "sin deductivo vinculado", 3: "con deductivo vinculado", 4: "de emergencia" }[anexo];
  // The sheet keeps this order. The functions called here return a sentence and write nothing.
  // Rows 7 and 8 are spread in when they apply, and as const fixes them as three-part tuples, the
  // shape the array type asks for.
  const filas: readonly (readonly [n: string, item: string, estado: string])[] = [
    ["1", "Resolución que aprueba la prestación adicional", resolucion(datos)],
    [
      "2.1",
      "Informe presupuestal: cuadro resumen de las modificaciones del monto del contrato hasta el monto vigente",
      `${GENERA} (sección 8)`,
    ],
    [
      "2.2",
      "Certificación del crédito presupuestario, previsión, reportes SIAF y cronograma de pagos",
      ENTIDAD,
    ],
    [
      "2.3",
      "Cuadro detallado de pagos (valorizaciones, adelantos, adicionales, reajustes, GG, mayores metrados)",
      ENTIDAD,
    ],
    ["3", "Informe legal", ENTIDAD],
    ["4", "Informe técnico de la entidad, con la opinión del proyectista", opinionProyectista(datos)],
    [
      "5",
      "Informe del supervisor con las copias de los asientos del cuaderno de obra que muestran la necesidad",
      informeSupervisor(datos),
    ],
    [
      "6.1",
      "Presupuesto adicional detallado según la modalidad de pago, en hoja de cálculo editable",
      presupuesto(datos),
    ],
    ["6.2", "Análisis de los gastos generales fijos y variables desagregados", gastosGenerales(datos)],
    ["6.3", "APU de las partidas nuevas, con el sustento de rendimientos y cuadrillas", analisis(datos)],
    ["6.4", "Acta de precios pactados", preciosPactados(sesion, datos)],
    ["6.5", "Fórmula polinómica del adicional", formula(datos)],
    [
      "6.6",
      "Planillas de metrados referidas a planos, sin deductivos, en hoja editable",
      planillas(sesion, datos),
    ],
    ["6.7", "Cuadro de duración por partida con metrados, rendimiento y cuadrillas", duracion(datos)],
    [
      "6.8",
      "Programa de ejecución (Gantt y CPM) vigente con el adicional y su archivo en MS Project",
      programa(sesion, datos),
    ],
    [
      "6.9",
      "Especificaciones técnicas, memorias de cálculo, estudios, permisos y planos (PDF y DWG)",
      EXPEDIENTE,
    ],
    ...(anexo === 3
      ? [
          [
            "7",
            "Presupuesto del deductivo vinculado",
            dvs.map(({ doc, estado, total }) => `${doc}: ${estado}, total ${f2(total)}`).join("; "),
          ] as const,
        ]
      : []),
    ...(nivel === 3
      ? [["8", "Autorización previa de la Contraloría", contraloria(datos, hoy)] as const]
      : []),
  ];
  // The title for Ley 30225 cites its own directive and leaves the annex number out; the rows are
  // built the same way under both titles.
  return {
    titulo:
      regimen === "Ley 30225"
        ? "Hoja de verificación del expediente del adicional (Directiva 010-2023-CG/VCST, para los contratos de la Ley 30225; ítems de referencia de la Directiva 003-2026-CG/SCP)"
        : `Hoja de verificación de la Contraloría (Directiva 003-2026-CG/SCP, Anexo ${anexo}: adicional ${clase})`,
    items: filas.map(([n, item, estado]) => ({ n, item, estado })),
  };
}

type Datos = DatosExpedienteAdicional;

/**
 * Both are needed: a number without a date, or a date without a number, still counts as missing.
 */
function resolucion({ reg }: Datos): string {
  const [numero, fecha] = [texto(reg?.resolucion), fechaPe(reg?.res_fecha)];
  return numero && fecha
    ? `Registrado: ${numero} del ${fecha}`
    : "Falta registrar la resolución y su fecha (Documentos de modificación)";
}

function opinionProyectista({ reg }: Datos): string {
  const fecha = fechaPe(reg?.f_opinion_proy);
  const opinion = fecha
    ? `Opinión del proyectista registrada el ${fecha}`
    : "Falta registrar la opinión del proyectista";
  return `${opinion}; ${ENTIDAD.toLowerCase()}`;
}

/**
 * The two pieces are reported apart, joined by a full stop, so one can read as registered while
 * the other is missing.
 */
const informeSupervisor = ({ reg }: Datos): string =>
  [
    ["asiento de la necesidad", fechaPe(reg?.f_necesidad)],
    ["informe", fechaPe(reg?.f_informe_sup)],
  ]
    .map(([pieza, fecha]) => (fecha ? `Registrado: ${pieza} del ${fecha}` : `Falta registrar el ${pieza}`))
    .join(". ");

function presupuesto({ pp, heredado }: Datos): string {
  // Lacking an own budget has two meanings. With heredado false, the document is valued at
  // contract prices and that is enough; with heredado true, it is an addition priced only in
  // Contrato, and the budget is reported as missing.
  if (!pp && !heredado) return `${GENERA} (sección 2), a precios del contrato`;
  if (!pp) return "Falta: el adicional no tiene presupuesto propio (heredado de la migración)";
  // The first estado that starts with "Revisar" is the one shown; the rest stay out of the
  // sentence.
  const porRevisar = pp.estados.find(estado => estado.startsWith("Revisar"));
  return porRevisar ? `Revisar: ${sinGravedad(porRevisar)}` : `${GENERA} (sección 2 y hoja «Presupuesto»)`;
}

function gastosGenerales({ pp }: Datos): string {
  // Covers two cases at once: no own budget, and one whose overheads come from another source.
  if (pp?.ggFuente !== "Desagregado") return "Falta: registre el desagregado del GG del adicional";
  const estado = pp.gastos?.estado ?? "";
  return estado === "OK"
    ? `${GENERA} (sección 5 y hoja «Gastos generales»)`
    : `Revisar: ${sinGravedad(estado)}`;
}

function analisis(datos: Datos): string {
  // The length check is needed because every gives true on an empty list, and an addition without
  // new partidas would pass as complete. A single null pu is enough to fail.
  const nuevas = partidasNuevas(datos);
  return nuevas.length > 0 && nuevas.every(({ pu }) => pu !== null)
    ? `${GENERA} (sección 4 y hoja «APU»)`
    : "Falta: APU de las partidas nuevas";
}

/**
 * Reports one problem at a time, in this order: prices not deflated, missing acta, provisional
 * price. A later one stays hidden until the earlier ones are solved.
 */
function preciosPactados(sesion: ObraSesion, datos: Datos): string {
  const { doc, p, regimen } = datos;
  const contrato = sesion.db.listado("contrato");
  const nuevas = partidasNuevas(datos);
  // Rows of Contrato that belong to the addition join its own partidas, so an addition without an
  // own budget is also checked for deflation. The Set removes repeated codes. The acta and
  // provisional checks further down look at nuevas alone.
  const contratadas = contrato.filter(fila => esDelAdicional(fila, doc));
  const suyas = new Set([...nuevas, ...contratadas].map(({ cod }) => clave(cod)));
  if (suyas.size === 0) return "Falta: partidas nuevas";
  const sinDeflactar = recursosPactadosSinDeflactar(sesion, suyas);
  if (sinDeflactar.length > 0) {
    const precios = sinDeflactar.map(({ cod, fecha }) => `${cod} (${fechaPe(fecha)})`).join(", ");
    return `Revisar: precios pactados con fecha posterior al presupuesto base (${fechaPe(p.fecha_ppto)}) sin deflactar en ${precios} (Opiniones OSCE 087-2019/DTN y 007-2024/DTN; D.S. 011-79-VC, art. 2)`;
  }
  const sinActa = nuevas.filter(({ acta }) => !acta);
  if (sinActa.length > 0) return `Falta el acta en Contrato de ${codigos(sinActa)}`;
  const provisionales = nuevas.filter(({ tipoPrecio }) => tipoPrecio === "Provisional del supervisor");
  return provisionales.length > 0
    ? `Revisar: precio provisional del supervisor en ${codigos(provisionales)} (${cita(regimen, "RLGCP 196.3", "RLCE 205.13")})`
    : "Registrado (Contrato, «Acta de precio pactado»)";
}

function formula({ pp }: Datos): string {
  // Null coefficients count as zero and are dropped along with negative ones, so a formula made of
  // zeros reads as missing.
  const coeficientes = (pp?.formulaRegistrada ?? []).map(({ coef }) => Number(coef ?? 0)).filter(c => c > 0);
  if (coeficientes.length === 0) return "Falta: use «Proponer fórmula del adicional» (Subpresupuestos)";
  // The sum is rounded to three decimals before it is compared with 1: 0.9996 becomes 1.000 and
  // passes, while three coefficients of 0.333 give 0.999 and ask for a revision.
  const suma = roundHalfAwayFromZero(
    coeficientes.reduce((s, c) => s + c, 0),
    3,
  );
  return Math.abs(suma - 1) < 1e-9
    ? "Registrada en Reajuste (suma 1.000)"
    : `Revisar: los coeficientes suman ${suma.toFixed(3)}`;
}

function planillas({ db }: ObraSesion, datos: Datos): string {
  const nuevas = partidasNuevas(datos);
  if (nuevas.length === 0) return "Falta: partidas nuevas";
  // A partida is direct when Metrados has no row under its code; the message names those and not
  // the rest.
  const directas = nuevas.filter(({ cod }) => deCodigo(db.listado("metrados"), "par", cod).length === 0);
  return directas.length > 0
    ? `Revisar: ${codigos(directas)} con metrado directo, sin planilla`
    : `${GENERA} (sección 7 y hoja «Metrados»)`;
}

function duracion(datos: Datos): string {
  // One partida without dias sends the whole row to revision, and so does an empty list.
  const nuevas = partidasNuevas(datos);
  return nuevas.length > 0 && nuevas.every(({ dias }) => dias !== null)
    ? `${GENERA} (sección 7 y hoja «Duración»)`
    : "Revisar: indique el rendimiento de cada partida nueva";
}

function programa(sesion: ObraSesion, datos: Datos): string {
  const nuevas = partidasNuevas(datos);
  // An unreadable schedule is treated as an empty one: propias is 0 and the row says the
  // activities are missing, instead of the whole sheet failing.
  const { faltan, propias } = cotejarCronograma(leerGestionSegura(sesion) ?? { actividades: [] }, nuevas);
  if (propias === 0) return "Falta: el cronograma de Gestión no tiene las actividades de la obra (sección 9)";
  // With two new partidas and one already scheduled, n is 1. The export adds the other through
  // cronogramaConAdicional without predecessors, hence the closing advice.
  const n = faltan.length;
  return nuevas.length > 0 && n === 0
    ? `${GENERA} (sección 9; exportación MS Project XML)`
    : `${GENERA} (sección 9): ${n} partida${n === 1 ? "" : "s"} del adicional se agregan al cronograma de Gestión en la exportación; revise sus predecesoras`;
}

function contraloria({ reg, p }: Datos, hoy: string): string {
  // When hoy is empty, the date of the resolution takes its place. The calendar is built with the
  // project's own non-working days.
  const { ok, motivo } = autorizacionCgr(reg, hoy || dia(reg?.res_fecha), new Habiles(p.dias_no_habiles));
  const resultado = texto(reg?.cgr_res);
  return ok ? `Autorizado${resultado && ` (${resultado})`}` : `Pendiente ${motivo}`;
}
