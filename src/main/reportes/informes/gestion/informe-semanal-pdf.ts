// El informe ejecutivo de la reunión semanal.
import { addDays } from "@marevia/shared/dates";
import { type DocumentoGestion, porId } from "@marevia/shared/gestion/modelo";
import { recibido } from "@marevia/shared/gestion/modelo-almacen";
import { actividadesEntre, impedimentos, ppc, resumenGestion } from "@marevia/shared/gestion/modelo-lean";
import { cifra } from "../../../../common/formato-num";
import {
  type AvanceFechado,
  calcularCurvaSemanal,
  type ResultadoCurvaSemanal,
  type SemanaCurva,
} from "../../../../common/gestion/curva-semanal";
import { type DosPlanes, notaDelPlan } from "../../../../common/gestion/dos-planes";
import { calcularConsolidadoPpc } from "../../../../common/gestion/lps-calculos";
import { hoyGestion } from "../../../../common/hora-local";
import { identidadDeApp } from "../../../../common/membrete";
import { simboloMoneda } from "../../../../common/moneda";
import { fechaPe } from "../../../../common/plazos-habiles";
import type { ObraSesion } from "../../../db/sesion";
import type { AppVantrel } from "../../../programa/app";
import { proyectoDe, texto } from "../../../servicios/filas";
import { avancesContrato, montosPartida } from "../../../servicios/gestion/vista";
import { esc } from "../../pagina";
import { htmlAPdf } from "../../pdf";
import { cabecera, celda, textos } from "../../piezas";
import { COLOR, svgCurvaSemanal } from "./informe-semanal-curva";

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
const DIAS_POR_VENIR = 27;
const MAX = { actividades: 25, restricciones: 20, compras: 15, incidencias: 15 } as const;
const IMPACTO_NOTABLE = -0.5;
const NADA = 1e-6;

const fecha = (v: string): string => fechaPe(v) || v || "—";
const fmt = (x: number | null | undefined, decimales = 2): string =>
  x === null || x === undefined || !Number.isFinite(x) ? "—" : cifra(x, decimales);
const signo = (x: number | null | undefined, decimales = 2): string =>
  (x ?? 0) > 0 ? `+${fmt(x, decimales)}` : fmt(x, decimales);
const con = (valor: string, unidad: string): string => (valor === "—" ? valor : `${valor} ${unidad}`);

const negrita = (html: string): string => `<b>${html}</b>`;
const fila = (celdas: string, porRevisar = false): string =>
  `<tr${porRevisar ? ' class="rev"' : ""}>${celdas}</tr>`;
const tabla = (titulos: readonly string[], aLaIzquierda: number, filas: readonly string[]): string =>
  `<table>${cabecera(titulos, aLaIzquierda)}<tbody>${filas.join("")}</tbody></table>`;
const parrafo = (frase: string): string => `<p>${esc(frase)}</p>`;

// ——— Encabezado ———

interface Tarjeta {
  rotulo: string;
  valor: string;
  nota: string;
  color?: string;
}

function tarjetas(d: DatosInformeSemanal, curva: ResultadoCurvaSemanal, alDia: string): string {
  const resumen = resumenGestion(d.g, alDia);
  const corte = curva.semanas[curva.indiceCorte];
  const { ppcAcumuladoGlobal } = calcularConsolidadoPpc(d.g, alDia);
  const desvio = corte?.desvPtsPct ?? null;
  const lista: Tarjeta[] = [
    { rotulo: "Fecha de corte", valor: fecha(d.corte), nota: corte?.etiqueta ?? "Sin semana activa" },
    {
      rotulo: "Meta acumulada",
      valor: con(fmt(corte?.metaAcumPct), "%"),
      nota: curva.criterioPeso === "monto_contrato" ? "Ponderado por CD" : "Ponderado por duración",
    },
    {
      rotulo: "Real confirmado",
      valor: con(fmt(corte?.realAcumPct), "%"),
      nota: `${resumen.partes} partes confirmados`,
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
  const cajas = lista.map(
    ({ rotulo, valor, nota, color }) =>
      `<div style="padding:5px 7px;border:1px solid #c3ccd9;border-radius:4px;min-width:0"><div style="color:#526075">${rotulo}</div><b style="display:block;font-size:14px;white-space:nowrap${color ? `;color:${color}` : ""}">${valor}</b><div style="color:#526075;overflow-wrap:anywhere">${nota}</div></div>`,
  );
  return `<div style="display:grid;grid-template-columns:repeat(6,1fr);gap:6px;font-size:11px">${cajas.join("")}</div>`;
}

// ——— 1. La curva ———

export function semanasALaVista({ semanas, indiceCorte }: ResultadoCurvaSemanal): readonly SemanaCurva[] {
  const ultimo = Math.max(0, semanas.length - SEMANAS_A_LA_VISTA);
  const desde = Math.min(ultimo, Math.max(0, Math.max(0, indiceCorte) - ANTES_DEL_CORTE));
  return semanas.slice(desde, desde + SEMANAS_A_LA_VISTA);
}

function seccionCurva(curva: ResultadoCurvaSemanal, planes: DosPlanes): string {
  const semanas = semanasALaVista(curva);
  const titulo = `<h2>1. Curva S semanal de producción y desviación</h2>${svgCurvaSemanal(curva)}${parrafo(notaDelPlan("cronograma", planes))}`;
  if (semanas.length === 0) return titulo;
  const columnas = semanas.map(
    ({ etiqueta, esCorte, inicio }) =>
      `<th class="n">${esc(etiqueta)}${esCorte ? " ★" : ""}<br><span style="font-weight:400">${fecha(inicio).slice(0, 5)}</span></th>`,
  );
  const linea = (rotulo: string, valor: (semana: SemanaCurva) => string, fuerte = true) =>
    fila(`<td>${fuerte ? negrita(rotulo) : rotulo}</td>${semanas.map(semana => valor(semana)).join("")}`);
  const desvio = ({ desvPtsPct }: SemanaCurva) =>
    `<td class="n${(desvPtsPct ?? 0) < 0 ? " rev" : ""}">${negrita(signo(desvPtsPct))}</td>`;
  const filas = [
    curva.tieneLineaBase
      ? linea("Línea base acum. (%)", ({ baseAcumPct }) => celda(fmt(baseAcumPct)), false)
      : "",
    linea("Meta vigente acum. (%)", ({ metaAcumPct }) => celda(negrita(fmt(metaAcumPct)))),
    linea("Real confirmado acum. (%)", ({ realAcumPct }) => celda(negrita(fmt(realAcumPct)))),
    linea("Desviación Δ (puntos)", desvio),
    linea("Ritmo (semanas)", ({ ritmoSemanas }) => celda(signo(ritmoSemanas, 1)), false),
  ];
  return `${titulo}<table class="compacta" style="font-size:10px;margin-top:6px"><thead><tr><th>Concepto</th>${columnas.join("")}</tr></thead><tbody>${filas.join("")}</tbody></table>`;
}

// ——— 2. Los frentes ———

function seccionFrentes({ frentes }: ResultadoCurvaSemanal): string {
  if (frentes.length === 0) return "";
  const titulos = [
    ...["Código", "Frente", "Sector", "Activ.", "Peso (%)", "Meta corte (%)", "Real corte (%)"],
    ...["Desv. frente (%)", "Impacto global (pts)", "Horas-persona"],
  ];
  const filas = frentes.map(f =>
    fila(
      [
        textos(f.codigo, f.nombre, f.sector || "—"),
        celda(String(f.actividades)),
        ...[f.pesoPct, f.metaAlCortePct, f.realAlCortePct].map(pct => celda(con(fmt(pct), "%"))),
        celda(con(signo(f.desvFrentePct), "%")),
        celda(negrita(con(signo(f.impactoGlobalPts), "pts"))),
        celda(fmt(f.horasPersona, 1)),
      ].join(""),
      f.impactoGlobalPts < IMPACTO_NOTABLE,
    ),
  );
  return `<h2>2. Estado e impacto ponderado por frente / sector</h2>${tabla(titulos, 3, filas)}`;
}

// ——— 3. El cumplimiento ———

function seccionPpc({ g }: DatosInformeSemanal, curva: ResultadoCurvaSemanal, alDia: string): string {
  const semanas = calcularConsolidadoPpc(g, alDia).semanas.filter(({ estado }) => estado !== "Borrador");
  const filas = semanas.map(({ id, etiqueta, inicio, estado, ppcSemanal }) => {
    const { total, cumplidos } = ppc(g, id);
    const situacion = estado === "Cerrada" ? estado : ppcSemanal === null ? "En curso" : "Abierta";
    return fila(
      [
        textos(etiqueta, fecha(inicio)),
        celda(String(total)),
        celda(String(cumplidos)),
        celda(negrita(con(fmt(ppcSemanal, 1), "%"))),
        textos(situacion),
      ].join(""),
    );
  });
  const titulos = ["Semana", "Inicio", "Compromisos", "Cumplidos", "PPC (%)"].map(
    (t, i) => `<th${i < 2 ? "" : ' class="n"'}>${t}</th>`,
  );
  const causas = curva.paretoCausas.map(({ causa, cantidad, pct, acumPct }) =>
    fila(
      textos(causa) +
        celda(String(cantidad)) +
        [pct, acumPct].map(parte => celda(con(fmt(parte, 1), "%"))).join(""),
    ),
  );
  return [
    "<h2>3. Cumplimiento semanal (PPC) y causas de incumplimiento</h2>",
    filas.length > 0
      ? `<table><thead><tr>${titulos.join("")}<th>Estado</th></tr></thead><tbody>${filas.join("")}</tbody></table>`
      : parrafo("No hay semanas comprometidas registradas aún."),
    causas.length > 0
      ? `<h3>Pareto de causas de no cumplimiento (CNC)</h3>${tabla(["Causa raíz", "Incumplimientos", "Incidencia (%)", "Acumulado (%)"], 1, causas)}`
      : "",
  ].join("");
}

// ——— 4. Lo que viene ———

function seccionPorVenir({ g, corte }: DatosInformeSemanal, alDia: string): string {
  const hasta = addDays(corte, DIAS_POR_VENIR);
  const [frentes, personas, actividades] = [porId(g.frentes), porId(g.personas), porId(g.actividades)];
  const nombreDe = (registro: { readonly nombre: string } | undefined) => registro?.nombre || "—";
  const proximas = actividadesEntre(g, corte, hasta)
    .slice(0, MAX.actividades)
    .map(f => {
      const trabas = impedimentos(g, f.id);
      return fila(
        [
          textos(
            f.codigo,
            f.nombre,
            nombreDe(frentes.get(f.frente)),
            fecha(f.inicio),
            fecha(f.fin) + (f.atrasada ? " (Atrasada)" : ""),
          ),
          celda(`${fmt(f.cantidad)} ${esc(f.unidad)}`),
          textos(nombreDe(personas.get(f.responsable)), trabas.join(" · ") || "Liberada"),
        ].join(""),
        trabas.length > 0 || f.atrasada,
      );
    });
  const titulos = ["Código", "Actividad", "Frente", "Inicio", "Fin", "Meta", "Responsable"].map(
    t => `<th${t === "Meta" ? ' class="n"' : ""}>${t}</th>`,
  );
  const abiertas = g.restricciones
    .filter(({ estado }) => estado !== "Liberada")
    .slice(0, MAX.restricciones)
    .map(r => {
      const tarea = actividades.get(r.actividad);
      const vencida = (r.hasta || "") < alDia;
      return fila(
        textos(
          tarea ? `${tarea.codigo} ${tarea.nombre}` : "—",
          r.tipo,
          r.detalle,
          nombreDe(personas.get(r.responsable)),
          fecha(r.hasta) + (vencida ? " (Vencida)" : ""),
        ),
        vencida,
      );
    });
  return [
    `<h2 class="salto">4. Lookahead de próximas 4 semanas (${fecha(corte)} al ${fecha(hasta)})</h2>`,
    proximas.length > 0
      ? `<table class="compacta"><thead><tr>${titulos.join("")}<th>Estado de preparación</th></tr></thead><tbody>${proximas.join("")}</tbody></table>`
      : parrafo("No hay actividades programadas dentro del horizonte de 4 semanas desde la fecha de corte."),
    abiertas.length > 0
      ? `<h3>Restricciones abiertas por liberar</h3>${tabla(["Actividad", "Tipo", "Restricción", "Responsable", "Fecha límite"], 5, abiertas)}`
      : "",
  ].join("");
}

// ——— 5. Compras y campo ———

function seccionPendientes({ g }: DatosInformeSemanal): string {
  const [cotizaciones, requerimientos] = [porId(g.cotizaciones), porId(g.requerimientos)];
  const [materiales, actividades, personas] = [porId(g.materiales), porId(g.actividades), porId(g.personas)];
  const compras = g.compras
    .filter(c => c.estado === "Aprobada" && recibido(g, c.id) + NADA < c.cantidad)
    .slice(0, MAX.compras)
    .map(c => {
      const cotizacion = cotizaciones.get(c.cotizacion);
      const requerimiento = requerimientos.get(cotizacion?.requerimiento ?? "");
      const llegado = recibido(g, c.id);
      return fila(
        textos(
          `${c.documento} · ${cotizacion?.proveedor ?? ""}`,
          materiales.get(requerimiento?.material ?? "")?.nombre ?? "—",
        ) +
          celda(fmt(c.cantidad)) +
          celda(fmt(llegado)) +
          celda(negrita(fmt(Math.max(0, c.cantidad - llegado)))),
      );
    });
  const incidencias = g.incidencias
    .filter(({ estado }) => estado !== "Cerrada")
    .slice(0, MAX.incidencias)
    .map(i =>
      fila(
        textos(
          i.tipo,
          actividades.get(i.actividad)?.codigo ?? "—",
          i.detalle,
          personas.get(i.responsable)?.nombre ?? "—",
          fecha(i.hasta),
        ),
      ),
    );
  return [
    "<h2>5. Abastecimiento pendiente y ocurrencias de campo</h2>",
    compras.length > 0
      ? tabla(["Orden / sustento", "Material", "Comprado", "Recibido", "Pendiente"], 2, compras)
      : parrafo("Sin órdenes de compra aprobadas pendientes de recepción."),
    incidencias.length > 0
      ? `<h3>Calidad, seguridad y consultas abiertas</h3>${tabla(["Tipo", "Actividad", "Detalle", "Responsable", "Fecha límite"], 5, incidencias)}`
      : "",
  ].join("");
}

// ——— El informe ———

export function cuerpoInformeSemanalHtml(d: DatosInformeSemanal): string {
  // La curva llega hasta el corte; lo que vence y lo prometido se juzgan a lo más hasta hoy.
  const alDia = [d.hoy, d.corte].sort()[0]!;
  const curva = calcularCurvaSemanal(d.g, d.corte, d.montosPartida, d.avancesContrato, alDia);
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
  const proyecto = proyectoDe(sesion) ?? {};
  const cuerpo = cuerpoInformeSemanalHtml({
    ...{ g, corte, responsable, planes },
    hoy: hoyGestion(),
    simboloMoneda: simboloMoneda(proyecto),
    montosPartida: montosPartida(sesion),
    avancesContrato: avancesContrato(sesion, g),
  });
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
