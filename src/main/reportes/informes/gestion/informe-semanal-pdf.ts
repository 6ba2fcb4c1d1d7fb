// El informe ejecutivo de la reunión semanal.

import { addDays } from "@marevia/shared/base/dates";
import {
  type AvanceFechado,
  calcularCurvaSemanal,
  type ResultadoCurvaSemanal,
  type SemanaCurva,
} from "@marevia/shared/gestion/curva-semanal";
import { type DosPlanes, notaDelPlan } from "@marevia/shared/gestion/dos-planes";
import { calcularConsolidadoPpc } from "@marevia/shared/gestion/lps-calculos";
import { type DocumentoGestion, porId } from "@marevia/shared/gestion/modelo";
import { recibido } from "@marevia/shared/gestion/modelo-almacen";
import { actividadesEntre, impedimentos, ppc, resumenGestion } from "@marevia/shared/gestion/modelo-lean";
import { fechaPe } from "@marevia/shared/norma/plazos-habiles";
import { cifra } from "@marevia/shared/texto/formato-num";
import { hoyGestion } from "@marevia/shared/texto/hora-local";
import { identidadDeApp } from "@marevia/shared/texto/membrete";
import { simboloMoneda } from "@marevia/shared/texto/moneda";
import type { ObraSesion } from "../../../db/sesion";
import type { AppVantrel } from "../../../programa/app";
import { proyectoDe, texto } from "../../../servicios/filas";
import { avancesContrato, montosPartida } from "../../../servicios/gestion/vista";
import { cifraCon, columnas, lista, siHay, TEXTO } from "../../lista";
import { esc } from "../../pagina";
import { htmlAPdf } from "../../pdf";
import { celda } from "../../piezas";
import { COLOR, svgCurvaSemanal } from "./informe-semanal-curva";

/**
 * Gathers the data of a site and produces the weekly meeting report as a PDF. The entry function
 * reads amounts, progress and currency from the session and hands them over in this record, and
 * the body is then built from the record alone, without touching the session. The body computes
 * the curve once and passes it to the cards and the first three sections; the last two work
 * directly on the management document. Two dates run through it: the cut, which bounds the curve
 * and starts the lookahead, and a second one, never later than today, which decides what is
 * overdue.
 */
export interface DatosInformeSemanal {
  readonly g: DocumentoGestion;
  /** Puede ser el fin del mes en curso. */
  readonly corte: string;
  readonly hoy: string;
  readonly simboloMoneda: string;
  readonly responsable: string;
  readonly montosPartida: Readonly<Record<string, number>>;
  readonly avancesContrato: readonly AvanceFechado[];
  readonly planes: DosPlanes;
}

const SEMANAS_A_LA_VISTA = 14;
const ANTES_DEL_CORTE = 8;
/**
 * Counting both ends, the cut plus 27 days spans 28 days, the four weeks named in the heading of
 * section 4.
 */
const DIAS_POR_VENIR = 27;
/**
 * Row limits for the lists of sections 4 and 5. Rows past the limit are dropped without a notice
 * in the report.
 */
const MAX = { actividades: 25, restricciones: 20, compras: 15, incidencias: 15 } as const;
const IMPACTO_NOTABLE = -0.5;
/**
 * Tolerance when comparing quantities, so that a rounding remainder in a sum of receipts does not
 * leave an order looking incomplete.
 */
const NADA = 1e-6;

/**
 * Text that fechaPe turns into an empty result is printed as it came; only an empty value becomes
 * the dash.
 */
const fecha = (v: string): string => fechaPe(v) || v || "—";
/**
 * Null, undefined, NaN and infinities become the dash. The helper con relies on that exact
 * character, so both must change together.
 */
const fmt = (x: number | null | undefined, decimales = 2): string =>
  x === null || x === undefined || !Number.isFinite(x) ? "—" : cifra(x, decimales);
/**
 * The plus is added only above zero. Null counts as zero in the test but reaches fmt as null, so
 * it prints as the dash and not as 0.
 */
const signo = (x: number | null | undefined, decimales = 2): string =>
  (x ?? 0) > 0 ? `+${fmt(x, decimales)}` : fmt(x, decimales);
/**
 * Leaves a lone dash without its unit, so a missing value does not read as "— %".
 */
const con = (valor: string, unidad: string): string => (valor === "—" ? valor : `${valor} ${unidad}`);

/**
 * Takes HTML and inserts it as it stands; plain text has to go through esc first.
 */
const negrita = (html: string): string => `<b>${html}</b>`;
const fuerte = cifraCon((texto: string) => negrita(texto));
/**
 * Row class for the lists whose rows carry a revisar flag, worked out beforehand when the rows are
 * built.
 */
const porRevisar = ({ revisar }: { readonly revisar?: boolean }): string => (revisar ? "rev" : "");
const parrafo = (frase: string): string => `<p>${esc(frase)}</p>`;

// ——— Encabezado ———

interface Tarjeta {
  rotulo: string;
  /**
   * Inserted as HTML, like nota. That is why the currency symbol and the name of the person
   * responsible are escaped while the cards are being built.
   */
  valor: string;
  nota: string;
  color?: string;
}

function tarjetas(d: DatosInformeSemanal, curva: ResultadoCurvaSemanal, alDia: string): string {
  const resumen = resumenGestion(d.g, alDia);
  // Undefined when the cut index matches no week. The optional reads below then give dashes, and
  // the first card says "Sin semana activa".
  const corte = curva.semanas[curva.indiceCorte];
  const { ppcAcumuladoGlobal } = calcularConsolidadoPpc(d.g, alDia);
  // Null is kept apart from zero because it also picks the colour: no colour without data, red
  // below zero, green from zero up.
  const desvio = corte?.desvPtsPct ?? null;
  const todas: Tarjeta[] = [
    { rotulo: "Fecha de corte", valor: fecha(d.corte), nota: corte?.etiqueta ?? "Sin semana activa" },
    {
      rotulo: "Meta acumulada",
      valor: con(fmt(corte?.metaAcumPct), "%"),
      nota: curva.criterioPeso === "monto_contrato" ? "Ponderado por CD" : "Ponderado por duración",
    },
    {
      rotulo: "Real confirmado",
      valor: con(fmt(corte?.realAcumPct), "%"),
      nota: resumen.partes === 1 ? "1 parte confirmado" : `${resumen.partes} partes confirmados`,
      color: COLOR.real,
    },
    {
      rotulo: "Desviación Δ / Ritmo",
      valor: con(signo(desvio), "pts"),
      nota: con(signo(corte?.ritmoSemanas, 1), "sem"),
      color: desvio === null ? undefined : desvio < 0 ? COLOR.corte : "#15703a",
    },
    {
      rotulo: "PPC promedio Lean",
      valor: con(fmt(ppcAcumuladoGlobal, 1), "%"),
      nota: `${resumen.restricciones} restric. (${resumen.vencidas} venc.)`,
    },
    {
      rotulo: "Valor en almacén",
      valor: `${esc(d.simboloMoneda)} ${fmt(resumen.valorAlmacen)}`,
      nota: `Resp.: ${esc(d.responsable)}`,
    },
  ];
  const cajas = todas.map(
    ({ rotulo, valor, nota, color }) =>
      `<div style="padding:5px 7px;border:1px solid #c3ccd9;border-radius:4px;min-width:0"><div style="color:#526075">${rotulo}</div><b style="display:block;font-size:14px;white-space:nowrap${color ? `;color:${color}` : ""}">${valor}</b><div style="color:#526075;overflow-wrap:anywhere">${nota}</div></div>`,
  );
  // Six fixed columns for six cards; a seventh would start a second row.
  return `<div style="display:grid;grid-template-columns:repeat(6,1fr);gap:6px;font-size:11px">${cajas.join("")}</div>`;
}

// ——— 1. La curva ———

export function semanasALaVista({ semanas, indiceCorte }: ResultadoCurvaSemanal): readonly SemanaCurva[] {
  // Picks a window of up to 14 weeks, starting 8 before the cut but never so late that the window
  // runs short. With 30 weeks the latest start is 16: a cut at 20 starts at 12, and a cut at 27
  // would start at 19 but is held to 16. A negative index counts as 0.
  const ultimo = Math.max(0, semanas.length - SEMANAS_A_LA_VISTA);
  const desde = Math.min(ultimo, Math.max(0, Math.max(0, indiceCorte) - ANTES_DEL_CORTE));
  return semanas.slice(desde, desde + SEMANAS_A_LA_VISTA);
}

/**
 * The drawing receives the whole curve, while the table under it shows only the window of weeks
 * that fits across the page.
 */
function seccionCurva(curva: ResultadoCurvaSemanal, planes: DosPlanes): string {
  const semanas = semanasALaVista(curva);
  const titulo = `<h2>1. Curva S semanal de producción y desviación</h2>${svgCurvaSemanal(curva)}${parrafo(notaDelPlan("cronograma", planes))}`;
  // Without weeks there are no columns to build, and the drawing has already put its own message
  // in place of the chart.
  if (semanas.length === 0) return titulo;
  // The table is turned on its side: weeks are columns and measures are rows. Each column keeps
  // its week in a closure and asks the row's function for the value.
  const titulos = columnas<LineaCurva>(
    ["Concepto", ([rotulo, , tenue]) => (tenue ? rotulo : negrita(rotulo)), { celda: r => `<td>${r}</td>` }],
    ...semanas.map(semana => {
      const { etiqueta, esCorte, inicio } = semana;
      // Day and month only: "09/03/2026" is cut to "09/03" to keep the column narrow.
      const bajo = `<br><span style="font-weight:400">${fecha(inicio).slice(0, 5)}</span>`;
      // The row functions already return a complete td, some with a class of their own, so String
      // passes it through instead of wrapping it in another cell.
      const forma = { clase: "n", bajo, celda: String };
      return [etiqueta + (esCorte ? " ★" : ""), ([, valor]: LineaCurva) => valor(semana), forma] as const;
    }),
  );
  // The base row is recognised by its label, so the row and this test must use the same constant.
  // Both constants are defined further down, which works because they are read when the function
  // runs, after the module has loaded.
  const lineas = LINEAS_CURVA.filter(([rotulo]) => curva.tieneLineaBase || rotulo !== LINEA_BASE);
  return titulo + lista(titulos, lineas, { clase: "compacta", estilo: "font-size:10px;margin-top:6px" });
}

/**
 * The third element marks a secondary row, whose label is left out of bold.
 */
type LineaCurva = readonly [rotulo: string, valor: (semana: SemanaCurva) => string, tenue?: true];

const LINEA_BASE = "Línea base acum. (%)";
/**
 * Builds its own cell because the class depends on the value. A missing deviation counts as zero
 * here, so it prints a dash without the warning class.
 */
const desvio = ({ desvPtsPct }: SemanaCurva): string =>
  `<td class="n${(desvPtsPct ?? 0) < 0 ? " rev" : ""}">${negrita(signo(desvPtsPct))}</td>`;
const LINEAS_CURVA: readonly LineaCurva[] = [
  [LINEA_BASE, ({ baseAcumPct }) => celda(fmt(baseAcumPct)), true],
  ["Meta vigente acum. (%)", ({ metaAcumPct }) => celda(negrita(fmt(metaAcumPct)))],
  ["Real confirmado acum. (%)", ({ realAcumPct }) => celda(negrita(fmt(realAcumPct)))],
  ["Desviación Δ (puntos)", desvio],
  ["Ritmo (semanas)", ({ ritmoSemanas }) => celda(signo(ritmoSemanas, 1)), true],
];

// ——— 2. Los frentes ———

const FRENTES = columnas<ResultadoCurvaSemanal["frentes"][number]>(
  ["Código", f => f.codigo, TEXTO],
  ["Frente", f => f.nombre, TEXTO],
  ["Sector", f => f.sector || "—", TEXTO],
  ["Activ.", f => f.actividades, String],
  ["Peso (%)", f => con(fmt(f.pesoPct), "%"), String],
  ["Meta corte (%)", f => con(fmt(f.metaAlCortePct), "%"), String],
  ["Real corte (%)", f => con(fmt(f.realAlCortePct), "%"), String],
  ["Desv. frente (%)", f => con(signo(f.desvFrentePct), "%"), String],
  ["Impacto global (pts)", f => con(signo(f.impactoGlobalPts), "pts"), fuerte],
  ["Horas-persona", f => fmt(f.horasPersona, 1), String],
);

/**
 * With no fronts the heading disappears together with the table, so the report goes from section 1
 * to 3. A row is marked only below −0.5 points: −0.6 is, −0.5 exactly is not.
 */
const seccionFrentes = ({ frentes }: ResultadoCurvaSemanal): string =>
  siHay(
    frentes,
    filas =>
      `<h2>2. Estado e impacto ponderado por frente / sector</h2>${lista(FRENTES, filas, {
        deFila: ({ impactoGlobalPts }) => (impactoGlobalPts < IMPACTO_NOTABLE ? "rev" : ""),
      })}`,
  );

// ——— 3. El cumplimiento ———

const SEMANAS = columnas<SemanaPpc & ReturnType<typeof ppc>>(
  ["Semana", s => s.etiqueta, TEXTO],
  ["Inicio", s => fecha(s.inicio), TEXTO],
  ["Compromisos", s => s.total, String],
  ["Cumplidos", s => s.cumplidos, String],
  ["PPC (%)", s => con(fmt(s.ppcSemanal, 1), "%"), fuerte],
  [
    "Estado",
    s => (s.estado === "Cerrada" ? s.estado : s.ppcSemanal === null ? "En curso" : "Abierta"),
    TEXTO,
  ],
);
const CAUSAS = columnas<ResultadoCurvaSemanal["paretoCausas"][number]>(
  ["Causa raíz", c => c.causa, TEXTO],
  ["Incumplimientos", c => c.cantidad, String],
  ["Incidencia (%)", c => con(fmt(c.pct, 1), "%"), String],
  ["Acumulado (%)", c => con(fmt(c.acumPct, 1), "%"), String],
);

/**
 * A week as the consolidated calculation returns it. The table rows add the result of ppc for the
 * same week, hence the intersection type in SEMANAS.
 */
type SemanaPpc = ReturnType<typeof calcularConsolidadoPpc>["semanas"][number];

function seccionPpc({ g }: DatosInformeSemanal, curva: ResultadoCurvaSemanal, alDia: string): string {
  // Drafts are left out of the table. Each remaining week is merged with ppc for its id, and where
  // both have a field of the same name the one from ppc wins, since it is spread last.
  const semanas = calcularConsolidadoPpc(g, alDia).semanas.filter(({ estado }) => estado !== "Borrador");
  return [
    "<h2>3. Cumplimiento semanal (PPC) y causas de incumplimiento</h2>",
    siHay(semanas, filas =>
      lista(
        SEMANAS,
        filas.map(semana => ({ ...semana, ...ppc(g, semana.id) })),
      ),
    ) || parrafo("No hay semanas comprometidas registradas aún."),
    siHay(
      curva.paretoCausas,
      filas => `<h3>Pareto de causas de no cumplimiento (CNC)</h3>${lista(CAUSAS, filas)}`,
    ),
  ].join("");
}

// ——— 4. Lo que viene ———

function seccionPorVenir({ g, corte }: DatosInformeSemanal, alDia: string): string {
  // A cut on 2026-03-31 gives 2026-04-27.
  const hasta = addDays(corte, DIAS_POR_VENIR);
  // Indexed once by id, because the columns below look up a front, a person or an activity for
  // each row.
  const [frentes, personas, actividades] = [porId(g.frentes), porId(g.personas), porId(g.actividades)];
  const nombreDe = (registro: { readonly nombre: string } | undefined) => registro?.nombre || "—";
  const proximas = actividadesEntre(g, corte, hasta)
    .slice(0, MAX.actividades)
    .map(f => {
      // Kept with the row because it serves twice: any impediment marks the row, and the joined
      // texts fill the last column, which says "Liberada" when there are none.
      const trabas = impedimentos(g, f.id);
      return { f, trabas, revisar: trabas.length > 0 || f.atrasada };
    });
  const porHacer = columnas<(typeof proximas)[number]>(
    ["Código", ({ f }) => f.codigo, TEXTO],
    ["Actividad", ({ f }) => f.nombre, TEXTO],
    ["Frente", ({ f }) => nombreDe(frentes.get(f.frente)), TEXTO],
    ["Inicio", ({ f }) => fecha(f.inicio), TEXTO],
    ["Fin", ({ f }) => fecha(f.fin) + (f.atrasada ? " (Atrasada)" : ""), TEXTO],
    ["Meta", ({ f }) => `${fmt(f.cantidad)} ${f.unidad}`, esc],
    ["Responsable", ({ f }) => nombreDe(personas.get(f.responsable)), TEXTO],
    ["Estado de preparación", ({ trabas }) => trabas.join(" · ") || "Liberada", TEXTO],
  );
  // Overdue is judged against alDia and not the cut. Dates in year-month-day form compare
  // correctly as text: with alDia 2026-03-10, a limit of 2026-03-09 is overdue, while 2026-03-10
  // and 2026-03-14 are not.
  const abiertas = g.restricciones
    .filter(({ estado }) => estado !== "Liberada")
    .slice(0, MAX.restricciones)
    .map(r => ({ r, tarea: actividades.get(r.actividad), revisar: (r.hasta || "") < alDia }));
  const porLiberar = columnas<(typeof abiertas)[number]>(
    ["Actividad", ({ tarea }) => (tarea ? `${tarea.codigo} ${tarea.nombre}` : "—"), TEXTO],
    ["Tipo", ({ r }) => r.tipo, TEXTO],
    ["Restricción", ({ r }) => r.detalle, TEXTO],
    ["Responsable", ({ r }) => nombreDe(personas.get(r.responsable)), TEXTO],
    ["Fecha límite", ({ r, revisar }) => fecha(r.hasta) + (revisar ? " (Vencida)" : ""), TEXTO],
  );
  return [
    `<h2 class="salto">4. Lookahead de próximas 4 semanas (${fecha(corte)} al ${fecha(hasta)})</h2>`,
    siHay(proximas, filas => lista(porHacer, filas, { clase: "compacta", deFila: porRevisar })) ||
      parrafo("No hay actividades programadas dentro del horizonte de 4 semanas desde la fecha de corte."),
    siHay(
      abiertas,
      filas =>
        `<h3>Restricciones abiertas por liberar</h3>${lista(porLiberar, filas, { deFila: porRevisar })}`,
    ),
  ].join("");
}

// ——— 5. Compras y campo ———

function seccionPendientes({ g }: DatosInformeSemanal): string {
  const [cotizaciones, requerimientos] = [porId(g.cotizaciones), porId(g.requerimientos)];
  const [materiales, actividades, personas] = [porId(g.materiales), porId(g.actividades), porId(g.personas)];
  // Only approved orders still short of their quantity: of 10 ordered, 9.5 received is listed,
  // while 9.9999999 is taken as complete.
  const compras = g.compras
    .filter(c => c.estado === "Aprobada" && recibido(g, c.id) + NADA < c.cantidad)
    .slice(0, MAX.compras)
    .map(c => {
      // The order does not carry its material: it is reached through the quotation and then the
      // requirement. When the chain does not lead to a material, the cell shows the dash.
      const cotizacion = cotizaciones.get(c.cotizacion);
      const requerimiento = requerimientos.get(cotizacion?.requerimiento ?? "");
      const llegado = recibido(g, c.id);
      const material = materiales.get(requerimiento?.material ?? "")?.nombre ?? "—";
      return {
        orden: `${c.documento} · ${cotizacion?.proveedor ?? ""}`,
        material,
        pedido: c.cantidad,
        llegado,
      };
    });
  const porRecibir = columnas<(typeof compras)[number]>(
    ["Orden / sustento", c => c.orden, TEXTO],
    ["Material", c => c.material, TEXTO],
    ["Comprado", c => fmt(c.pedido), String],
    ["Recibido", c => fmt(c.llegado), String],
    ["Pendiente", c => fmt(Math.max(0, c.pedido - c.llegado)), fuerte],
  );
  // Incidents in a state other than "Cerrada", in the document's order, up to the limit.
  const incidencias = g.incidencias.filter(({ estado }) => estado !== "Cerrada").slice(0, MAX.incidencias);
  const porCerrar = columnas<(typeof incidencias)[number]>(
    ["Tipo", i => i.tipo, TEXTO],
    ["Actividad", i => actividades.get(i.actividad)?.codigo ?? "—", TEXTO],
    ["Detalle", i => i.detalle, TEXTO],
    ["Responsable", i => personas.get(i.responsable)?.nombre ?? "—", TEXTO],
    ["Fecha límite", i => fecha(i.hasta), TEXTO],
  );
  return [
    "<h2>5. Abastecimiento pendiente y ocurrencias de campo</h2>",
    siHay(compras, filas => lista(porRecibir, filas)) ||
      parrafo("Sin órdenes de compra aprobadas pendientes de recepción."),
    siHay(incidencias, filas => `<h3>Calidad, seguridad y consultas abiertas</h3>${lista(porCerrar, filas)}`),
  ].join("");
}

// ——— El informe ———

export function cuerpoInformeSemanalHtml(d: DatosInformeSemanal): string {
  // La curva llega hasta el corte; lo que vence y lo prometido se juzgan a lo más hasta hoy.
  const alDia = [d.hoy, d.corte].sort()[0]!;
  // Calculated once so that the cards, the drawing, its table and the fronts show the same
  // figures. With today 2026-03-10 and the cut at 2026-03-31, alDia is 2026-03-10, the first of
  // the two when sorted as text.
  const curva = calcularCurvaSemanal(d.g, d.corte, d.montosPartida, d.avancesContrato, alDia);
  // The order here must follow the numbers written in the section headings.
  return [
    tarjetas(d, curva, alDia),
    seccionCurva(curva, d.planes),
    seccionFrentes(curva),
    seccionPpc(d, curva, alDia),
    seccionPorVenir(d, alDia),
    seccionPendientes(d),
  ].join("");
}

export function informeSemanal(
  app: AppVantrel,
  sesion: ObraSesion,
  g: DocumentoGestion,
  corte: string,
  responsable: string,
  planes: DosPlanes,
): Promise<Uint8Array> {
  // An empty object stands in for a missing project, so the currency and letterhead helpers
  // receive an object either way.
  const proyecto = proyectoDe(sesion) ?? {};
  const cuerpo = cuerpoInformeSemanalHtml({
    ...{ g, corte, responsable, planes },
    hoy: hoyGestion(),
    simboloMoneda: simboloMoneda(proyecto),
    montosPartida: montosPartida(sesion),
    avancesContrato: avancesContrato(sesion, g),
  });
  // The letterhead fields are spread last, so they replace any field of the same name above them.
  // Without a project code, the identification falls back to a fixed text.
  const documento = {
    titulo: "Informe ejecutivo de reunión semanal de obra",
    subtitulo: `Corte semanal al ${fecha(corte)}`,
    identificacion: texto(proyectoDe(sesion)?.codigo) || "Seguimiento semanal Lean + Curva S",
    cuerpo,
    horizontal: true,
    obra: sesion.nombre,
    ...identidadDeApp(app, proyecto),
  };
  return htmlAPdf(app.escritorio, documento, app.rutas.dirRenderer);
}
