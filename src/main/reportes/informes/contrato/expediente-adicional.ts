// El expediente de un documento de modificación: un índice, sus nueve secciones y lo que comprueba la Contraloría.

import { DIFERENCIA_REDONDEO, esRedondeo } from "@marevia/shared/base/centimos";
import { r2 } from "@marevia/shared/base/round";
import { cronograma } from "@marevia/shared/gestion/cronograma";
import type { DocumentoGestion } from "@marevia/shared/gestion/modelo";
import { fechaPe } from "@marevia/shared/norma/plazos-habiles";
import { cita, rotuloNoPublico } from "@marevia/shared/norma/regimen";
import { f2 } from "@marevia/shared/texto/formato-num";
import {
  type DatosExpedienteAdicional,
  datosExpedienteAdicional,
  delDocumento,
  partidasNuevas,
} from "../../../servicios/contrato/expediente-adicional";
import {
  cotejarCronograma,
  cronogramaConAdicional,
  MSG_SIN_PROGRAMA_OBRA,
} from "../../../servicios/contrato/expediente-adicional-cronograma";
import { verificacionCgr } from "../../../servicios/contrato/expediente-adicional-verificacion";
import { type EtapaPlazo, plazosAdicional } from "../../../servicios/contrato/incidencia-plazos";
import { fmtPctIncidencia } from "../../../servicios/contrato/incidencia-tramos";
import { resumenMayores, type TotalesMayores } from "../../../servicios/contrato/mayores-valorizaciones";
import { conMayuscula } from "../../../servicios/contrato/observar";
import { deCodigo, numero, texto } from "../../../servicios/filas";
import { cambioTrasAprobar } from "../../../servicios/presupuesto/presupuesto-adicional-estados";
import { cifras } from "../../cifras";
import { TITULOS } from "../../claves";
import type { CtxReporte, Cuerpo } from "../../contexto";
import { firmasObra } from "../../firmas";
import { columnas, lista, pares } from "../../lista";
import { esc } from "../../pagina";
import { nota, seccion } from "../../piezas";
import {
  filasTotales,
  seccionAnalisis,
  seccionDeductivo,
  seccionFormula,
  seccionGastos,
  seccionMetrados,
  seccionPresupuesto,
} from "./expediente-adicional-presupuesto";

/**
 * Gathers the data once and hands the same object to the sections, so they describe the same state
 * of the document. A code for which no data is found gives a body with an explanation instead of
 * an error.
 */
export function pdfExpedienteAdicional(c: CtxReporte): Cuerpo {
  const doc = texto(c.opciones.doc);
  const datos = datosExpedienteAdicional(c.sesion, c.resultado(), doc);
  if (!datos)
    return {
      cuerpo: `<p>${esc(`El documento ${doc} no está en Modificaciones ni tiene su presupuesto propio en Subpresupuestos.`)}</p>`,
      subtitulo: doc,
    };
  // The order of this list is the order of the dossier: the index and the headings both come from
  // it, and the heading number is the position plus one. Inserting a section renumbers those that
  // follow in both places.
  const secciones: readonly (readonly [titulo: string, cuerpo: string])[] = [
    ["Hoja resumen", hojaResumen(c, datos)],
    [`Presupuesto ${delDocumento(datos.tipo)} ${datos.doc}`, seccionPresupuesto(c, datos)],
    ["Presupuesto del deductivo vinculado", seccionDeductivo(c, datos)],
    ["APU de las partidas nuevas y acta de precios pactados", seccionAnalisis(c, datos)],
    [TITULOS.gastos, seccionGastos(datos)],
    ["Fórmula polinómica del adicional", seccionFormula(c, datos)],
    ["Planilla de metrados y cuadro de duración por partida", seccionMetrados(c, datos)],
    ["Cuadro resumen de las modificaciones del monto del contrato", cuadroMontos(c, datos)],
    ["Anexo: programa vigente con el adicional (MS Project)", programa(c, datos)],
  ];
  const indice = `<ol>${secciones.map(([titulo]) => `<li>${esc(titulo)}</li>`).join("")}</ol>`;
  // This sheet is added after the numbered sections and does not appear in the index. When
  // verificacionCgr returns nothing it is simply omitted.
  const hoja = verificacionCgr(c.sesion, datos, c.hoy);
  return {
    cuerpo: [
      seccion("Índice", indice),
      // Una sola línea no necesita su hoja.
      ...secciones.map(([titulo, cuerpo], i) =>
        seccion(`${i + 1}. ${titulo}`, cuerpo, cuerpo.includes("<table") ? "salto" : "bloque"),
      ),
      hoja ? seccion(hoja.titulo, lista(COLUMNAS_CGR, hoja.items), "salto") : "",
      firmasObra(c.proyecto),
    ].join(""),
    subtitulo: datos.doc,
  };
}

/**
 * The item type is derived from what verificacionCgr returns, without the null case, so the
 * columns follow any change in that function.
 */
type ItemCgr = NonNullable<ReturnType<typeof verificacionCgr>>["items"][number];
const COLUMNAS_CGR = columnas<ItemCgr>(
  ["N°", ({ n }) => n],
  ["Ítem", ({ item }) => item],
  ["Estado", ({ estado }) => estado],
);

// ——— 1. Hoja resumen ———

function hojaResumen(c: CtxReporte, d: DatosExpedienteAdicional): string {
  const { doc, tipo, regimen, reg, pp, inc, p, heredado } = d;
  // The search can return several records for one code, while reg is a single one. The causal,
  // resolution, authority and term come from these records; the Contraloría data comes from reg.
  const registros = deCodigo(c.sesion.db.listado("modif_docs"), "cod", doc);
  // An empty text cuts its && short and leaves an empty string, which filter(Boolean) removes, so
  // the joined line has no loose separators.
  const contraloria = [
    texto(reg?.cgr_sol) && `solicitud del ${fechaPe(reg?.cgr_sol)}`,
    texto(reg?.cgr_resp) && `pronunciamiento del ${fechaPe(reg?.cgr_resp)}`,
    texto(reg?.cgr_res),
    texto(reg?.cgr_doc) && `${texto(reg?.cgr_doc)} ${fechaPe(reg?.cgr_fecha)}`,
  ].filter(Boolean);
  const cambio = pp && cambioTrasAprobar(pp);
  // With no record, the list holding a single null still produces the four rows, blank or with a
  // dash; with two records it produces eight. The loose comparison with null covers undefined too,
  // so a term of 0 days is still printed.
  const ficha = pares([
    ["Documento", `${doc} · ${tipo}${pp ? ` · subpresupuesto ${pp.cod}` : ""}`],
    // Dos personas pudieron registrar el suyo con el mismo código.
    ...(registros.length > 0 ? registros : [null]).flatMap(fila => [
      ["Causal", texto(fila?.causal)] as const,
      ["Resolución", `${texto(fila?.resolucion)} ${fechaPe(fila?.res_fecha)}`.trim()] as const,
      ["Autoridad", texto(fila?.autoridad)] as const,
      ["Plazo del adicional", fila?.plazo_dias == null ? "—" : `${fila.plazo_dias} días`] as const,
    ]),
    [
      "Presupuesto",
      (pp && "Propio (con APU y desagregado de GG)") ||
        (heredado ? "Heredado (migración): PU escrito en Contrato" : "A precios del contrato"),
    ],
    ...(cambio ? [["Revisar", conMayuscula(cambio)] as const] : []),
    ...(contraloria.length > 0 ? [["Contraloría", contraloria.join(" · ")] as const] : []),
  ]);
  // The exact percentage is preferred and the other one is used only when it is null or undefined.
  // An exact value of 0 is kept.
  const pct = d.acumuladaExacta ?? d.acumulada;
  const montos = cifras([
    ...filasTotales(d),
    ["Incidencia parcial", d.parcial === null ? "—" : `${f2(d.parcial)} %`],
    [
      `Incidencia acumulada ${d.enTramite ? "(si se aprobara)" : "(hasta este documento)"}`,
      pct === null ? "—" : `${fmtPctIncidencia(pct)} %`,
    ],
    ["Tramo y aprobación", `${d.tramo} · ${d.aprobador}`],
  ]);
  const base = cita(
    regimen,
    "Anexo 1 de la Directiva 003-2026-CG/SCP",
    "RLCE 205.1 y 206.1 (restándole los deductivos vinculados; con los mayores metrados en precios unitarios)",
    `${rotuloNoPublico(p)}: según el contrato; como referencia, Anexo 1 de la Directiva 003-2026-CG/SCP`,
  );
  // The percentage is already computed; the note lets the reader redo it from the amounts in inc.
  // With ΣPA 120,000, ΣMM 30,000, ΣPDV 50,000 and MC 1,000,000 the formula gives 100,000 ÷
  // 1,000,000, that is 10 %.
  return [
    ficha,
    montos,
    nota(
      `${base}. I % = (ΣPA + ΣMM − ΣPDV) ÷ MC: ΣPA ${f2(inc.sumPA)} · ΣMM ${f2(inc.sumMM)} · ΣPDV ${f2(inc.sumPDV)} · MC (contrato original con IGV) ${f2(inc.mc)}. Los reajustes y los mayores gastos generales no entran.`,
    ),
    reg && tipo === "Adicional" ? plazos(c, d) : "",
  ].join("");
}

const COLUMNAS_PLAZOS = columnas<EtapaPlazo>(
  ["Etapa", ({ etapa }) => etapa],
  ["Desde", ({ desde }) => fechaPe(desde)],
  ["Hasta", ({ hasta }) => fechaPe(hasta)],
  ["Días", ({ dias }) => dias ?? "—"],
  ["Plazo", ({ plazo }) => plazo],
  ["Vence", ({ vence }) => fechaPe(vence)],
  ["Norma", etapa => etapa.cita],
  ["Estado", ({ est }) => est],
);

/**
 * Must be called with a registered document: reg! relies on the check that hojaResumen makes
 * before calling.
 */
function plazos({ hoy }: CtxReporte, { regimen, reg, p, d, nivel }: DatosExpedienteAdicional): string {
  // The Contraloría stage is requested at level 3 once the document has left "Borrador"; with d
  // null it is not requested.
  const requiereCgr = nivel === 3 && d !== null && d.estado !== "Borrador";
  const etapas = plazosAdicional(reg!, { regimen, habiles: p.dias_no_habiles, hoy, requiereCgr });
  const norma = cita(regimen, "RLGCP 194.2", "RLCE 205.2 a 205.6");
  return `<h3>Plazos del procedimiento (${esc(norma)})</h3>${lista(COLUMNAS_PLAZOS, etapas)}`;
}

// ——— 8. Cuadro resumen ———

const RESTAN: ReadonlySet<string> = new Set(["Deductivo vinculado", "Reducción"]);
/**
 * Rows with this label inform but do not take part in the path from the original contract to the
 * current one.
 */
const APARTE = "dato aparte, fuera del total";

/**
 * Goes from the original amount to the current one: additionals and approved greater quantities
 * add, linked deductives and reductions subtract, and annulled documents that remain in the
 * contract keep their sign. The in-process document, the merely authorised quantities and the
 * adjustments are shown outside that sum.
 */
function cuadroMontos(c: CtxReporte, datos: DatosExpedienteAdicional): string {
  const { doc, tipo, inc, enTramite, anulados, tot } = datos;
  const r = c.resultado();
  const { original, vigente } = r.presupuesto;
  const reajustes = r2(r.calendario.reduce((suma, { reaj }) => suma + (numero(reaj) ?? 0), 0));
  const { sumPA, sumPDV, reducciones } = inc;
  // A document in process already has its own row, so its code is kept to exclude it from the
  // greater quantities and avoid showing its amount twice.
  const enCurso = enTramite ? doc : null;
  const mayoresCon = (estado: string) => {
    const suyos = inc.docs.filter(
      d => d.tipo === "Mayor metrado" && d.estado === estado && d.doc !== enCurso,
    );
    return r2(suyos.reduce((suma, { total }) => suma + total, 0));
  };
  const aprobados = mayoresCon("Aprobado");
  const autorizados = mayoresCon("Autorizado");
  // Annulled documents that subtract are turned negative here, so they can be summed and printed
  // without looking at their type again: a reduction of 5,000 becomes −5,000.
  const queSiguen = anulados.map(({ doc, tipo, total }) => ({
    doc,
    monto: RESTAN.has(tipo) ? -total : total,
  }));
  // Whatever the rows do not explain between both totals. From 1,000,000.00 to 1,080,000.01, with
  // 100,000 in additionals and 20,000 in deductives, 0.01 is left. It gets a row only if
  // esRedondeo accepts it. A new row that counts towards the total must also be discounted here.
  const redondeo = r2(
    (numero(vigente.tot) ?? 0) -
      (numero(original.tot) ?? 0) -
      sumPA -
      aprobados +
      sumPDV +
      reducciones.total -
      queSiguen.reduce((suma, { monto }) => suma + monto, 0),
  );
  // Negating a zero gives −0 in JavaScript, as happens when there are no deductives. That value is
  // not below zero, so it takes the second branch, where Math.abs turns it into a plain 0 and no
  // stray sign is printed.
  const conSigno = (monto: number) => (monto < 0 ? `−${f2(-monto)}` : f2(Math.abs(monto)));
  const propio = conSigno(RESTAN.has(tipo) ? -(tot ?? 0) : (tot ?? 0));
  return cifras([
    ["Contrato original (con IGV)", f2(original.tot)],
    ["Adicionales aprobados", f2(sumPA)],
    ...(enTramite ? [[`${doc} en trámite (si se aprobara; ${APARTE})`, propio] as const] : []),
    ["Mayores metrados aprobados", f2(aprobados)],
    ...(autorizados
      ? [[`Otros mayores metrados autorizados, sin aprobar (${APARTE})`, f2(autorizados)] as const]
      : []),
    ["Deductivos vinculados aprobados", conSigno(-sumPDV)],
    ["Reducciones", conSigno(-reducciones.total)],
    ...queSiguen.map(({ doc, monto }) => [`${doc}, anulado: sigue en el contrato`, conSigno(monto)] as const),
    ...(esRedondeo(redondeo) ? [[DIFERENCIA_REDONDEO, conSigno(redondeo)] as const] : []),
    ...mayores(c),
    ["Contrato vigente (con IGV, según el programa)", f2(vigente.tot), "tot"],
    ["Reajustes valorizados (dato aparte, fuera de la incidencia)", f2(reajustes)],
  ]);
}

/**
 * These two rows are complementary: if their summary throws, an empty list is returned and the
 * rest of the table is still printed.
 */
function mayores({ sesion, resultado, hoy }: CtxReporte): (readonly [string, string])[] {
  let totales: { mgg: TotalesMayores; mcd: TotalesMayores };
  try {
    totales = resumenMayores(sesion, resultado(), hoy);
  } catch {
    return [];
  }
  return [
    [`Mayores gastos generales aprobados (sin IGV; ${APARTE})`, f2(totales.mgg.sub)],
    [`Mayores costos directos aprobados (sin IGV; ${APARTE})`, f2(totales.mcd.sub)],
  ];
}

// ——— 9. Programa ———

/** Cuándo empieza cada actividad con sus predecesoras; ninguna si el cronograma no se puede programar. */
function iniciosDe(g: DocumentoGestion): ReadonlyMap<string, string> {
  try {
    return new Map(cronograma(g).map(({ id, inicio }) => [id, inicio]));
  } catch {
    // With an empty map, programa falls back to the start date stored in each activity.
    return new Map();
  }
}

function programa({ sesion, resultado }: CtxReporte, datos: DatosExpedienteAdicional): string {
  const conAdicional = cronogramaConAdicional(sesion, resultado(), datos.doc);
  // Both the schedule with the additional and an own budget are needed; if either is missing, the
  // section is reduced to a note on where to export it.
  if (!conAdicional || !datos.pp)
    return nota(
      "El programa vigente con el adicional se exporta desde Gestión (Cronograma → MS Project XML).",
    );
  const { g, agregadas, propias } = conAdicional;
  const { suyas } = cotejarCronograma(g, partidasNuevas(datos));
  // The start worked out from predecessors is used before the stored date, which may differ from
  // it.
  const inicios = iniciosDe(g);
  const n = agregadas.length;
  // Endings for the Spanish sentence: 1 gives "1 partida … no está … se agrega" and 3 gives "3
  // partidas … no están … se agregan".
  const [s, plural] = n === 1 ? ["", ""] : ["s", "n"];
  const nuevas =
    n === 0
      ? ""
      : ` ${n} partida${s} del adicional no está${plural} en el cronograma: se agrega${plural} desde la fecha de la resolución con la duración del cuadro; revise sus predecesoras en Gestión.`;
  return [
    lista(
      columnas<(typeof suyas)[number]>(
        ["Código", ({ codigo }) => codigo],
        ["Actividad", ({ nombre }) => nombre],
        ["Duración (días laborables)", ({ duracion }) => duracion],
        ["Desde", ({ id, desde }) => fechaPe(inicios.get(id) ?? desde)],
      ),
      suyas,
    ),
    propias === 0 ? nota(MSG_SIN_PROGRAMA_OBRA, true) : "",
    nota(
      `El programa vigente con el adicional se exporta en MS Project XML (Modificaciones → «Programa (MS Project)», con el exportador del cronograma de Gestión).${nuevas}`,
    ),
  ].join("");
}
