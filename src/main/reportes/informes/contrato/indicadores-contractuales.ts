// Cómo va el contrato, para el informe del período: indicadores, garantías y lo que vence.
import type { ResultadoMotor } from "@marevia/engine/tipos";
import { fechaPe } from "@marevia/shared/norma/plazos-habiles";
import { cita } from "@marevia/shared/norma/regimen";
import { conImpuesto } from "@marevia/shared/texto/internacional";
import { muestraAbono } from "@marevia/shared/texto/moneda";
import { type EstadoGarantia, estadoGarantias } from "../../../servicios/contrato/garantias";
import { incidenciaModificaciones } from "../../../servicios/contrato/incidencia";
import { estaBajo80 } from "../../../servicios/contrato/indicadores-80";
import {
  kpisContractuales,
  type Vencimiento,
  vencimientos,
} from "../../../servicios/contrato/panel-contractual";
import { topesPenalidad } from "../../../servicios/contrato/penalidades";
import { notaAcumulado } from "../../../servicios/contrato/programa-versiones";
import { filaSuspension } from "../../../servicios/contrato/suspension-nota";
import { tramiteDelPeriodo } from "../../../servicios/ejecucion/expediente-documentos";
import { estadoValorizaciones } from "../../../servicios/ejecucion/valorizacion-tramite";
import { type Lectura, numero, proyectoDe } from "../../../servicios/filas";
import { columnas, lista } from "../../lista";
import { esc, n4, pct3 } from "../../pagina";
import { nota, seccion } from "../../piezas";

/**
 * Escapes the content itself, so callers pass plain text and not HTML.
 */
const parrafo = (contenido: string): string => `<p>${esc(contenido)}</p>`;

/**
 * Each section computes its own data from the same session, engine result and date, so they can be
 * reordered or removed independently.
 */
export const indicadoresContractuales = (sesion: Lectura, r: ResultadoMotor, hoy: string): string =>
  [
    seccion("Indicadores contractuales", indicadores(sesion, r, hoy), "bloque"),
    seccion("Garantías", garantias(sesion, r, hoy), "bloque"),
    seccion("Próximos vencimientos", proximos(sesion, r, hoy), "bloque"),
  ].join("");

// ——— Indicadores ———

function indicadores(sesion: Lectura, r: ResultadoMotor, hoy: string): string {
  const proyecto = proyectoDe(sesion);
  const kpi = kpisContractuales(sesion, r, hoy);
  const detalle = r.liquidacion.penalidades;
  // Zero and null are both falsy and read "sin atraso".
  const atraso = kpi.diasAtraso ? `${kpi.diasAtraso} días` : "sin atraso";
  const { pct, tramo, aprobador, nivel } = incidenciaModificaciones(sesion, r);
  // Label and value pairs in plain text; escaping happens once, when the rows become HTML.
  // Optional rows are spread in, so an empty array leaves no gap. Without a penalties detail, a
  // single row explains why there are no figures. The net payment needs a non-null abono and the
  // approval of muestraAbono for the cut-off period; corte counts from 1 and the calendar from 0,
  // so corte 3 reads calendario[2].
  const filas: (readonly [rotulo: string, valor: string])[] = [
    [
      `Valorizado / programado vigente (control del 80 %, ${cita(proyecto, "RLGCP 207.1", "RLCE 203.1")})`,
      kpi.ia80 === null ? "—" : pct3(kpi.ia80) + (estaBajo80(kpi.ia80) ? " · menos del 80 %" : ""),
    ],
    ["Término vigente · días de atraso al corte", `${fechaPe(kpi.fin) || "—"} · ${atraso}`],
    ...filaSuspension(sesion),
    ...(detalle
      ? [
          ["Penalidades aplicadas (mora y otras)", n4(detalle.aplicadas)] as const,
          ...topesPenalidad(detalle, numero(r.presupuesto.vigente.tot)).map(
            tope => [tope.rotulo, n4(tope.valor)] as const,
          ),
        ]
      : [["Penalidades", "La versión de cálculo 1 no las calcula"] as const]),
    [
      "Incidencia acumulada de las modificaciones",
      pct === null ? "—" : `${n4(pct)} %${nivel === 0 ? "" : ` · tramo ${tramo}: ${aprobador}`}`,
    ],
    ["Adelantos por amortizar", kpi.adelantosPendientes === null ? "—" : n4(kpi.adelantosPendientes)],
    ...(kpi.abono === null || !muestraAbono(r.calendario[Number(r.config.corte) - 1])
      ? []
      : [["Neto a abonar del período (neto − detracción − retención del IGV)", n4(kpi.abono)] as const]),
  ];
  // Values over 60 characters lose the class "n", so long phrases are not laid out like figures;
  // one of exactly 60 keeps it. conImpuesto has to act before esc, while the label is still plain
  // text.
  const html = filas.map(
    ([rotulo, valor]) =>
      `<tr><td>${esc(conImpuesto(rotulo))}</td><td${valor.length > 60 ? "" : ' class="n"'}>${esc(valor)}</td></tr>`,
  );
  return `<table class="pares" style="width:85%"><tbody>${html.join("")}</tbody></table>${nota(notaAcumulado(sesion))}`;
}

// ——— Garantías ———

const TERMINADAS = ["Devuelta", "Ejecutada", "Renovada"];

function garantias(sesion: Lectura, r: ResultadoMotor, hoy: string): string {
  // Filters by estado, whereas the table prints est. A guarantee with no estado is compared as an
  // empty string, which is not in TERMINADAS, so it stays in the list.
  const abiertas = estadoGarantias(sesion, r, hoy).filter(({ estado }) => !TERMINADAS.includes(estado ?? ""));
  if (abiertas.length === 0) return parrafo("Sin garantías registradas.");
  // Passes the value alone, because n4 takes an optional second argument that a formatter call
  // should not fill by accident.
  const importe = (valor: unknown) => n4(valor);
  // Vence falls back in two steps: if fechaPe gives an empty text, the stored value is shown as
  // written, and a dash appears when that is empty too.
  return lista(
    columnas<EstadoGarantia>(
      ["Tipo", g => g.tipo],
      ["N°", g => g.numero],
      ["Forma", g => g.forma],
      ["Monto", g => g.monto, importe],
      ["Exigido", g => g.exigido, importe],
      ["Vence", g => fechaPe(g.vence) || g.vence || "—"],
      ["Estado", g => g.est],
    ),
    abiertas,
  );
}

// ——— Lo que vence ———

const MAX_VENCIMIENTOS = 6;

function deLaValorizacion(sesion: Lectura, r: ResultadoMotor, hoy: string): Vencimiento[] {
  const corte = numero(r.config.corte);
  // Looks for the valuation whose period is the cut-off; if there is none, the section is left
  // with the general due dates.
  const t = estadoValorizaciones(sesion, r, hoy).find(({ per }) => per === corte);
  if (!t) return [];
  const proyecto = proyectoDe(sesion);
  const tramite = tramiteDelPeriodo(sesion, t.per);
  // Each tuple holds what proves the step done, its deadline, the opening words and the citation
  // under each regime. The first two steps are proved by a date in the period's paperwork, which
  // may not exist yet; payment is proved by the valuation's own state.
  const plazos = [
    [tramite?.f_presenta, t.limPresentacion, "Presentación de la", "RLGCP 210.2", "RLCE 194.6"],
    [tramite?.f_informe, t.limInforme, "Informe del supervisor sobre la", "RLGCP 210.2", "RLCE 194.7"],
    [t.estado === "Pagada", t.limPago, "Pago de la", "RLGCP 210.3", "RLCE 194.7"],
  ] as const;
  // Keeps a step that is not done and whose deadline is today or later. With hoy 2025-10-07, a
  // deadline of 2025-10-07 stays and one of 2025-10-06 goes. The dates are compared as text.
  return plazos.flatMap(([hecho, fecha, que, rlgcp, rlce]) =>
    hecho || fecha < hoy
      ? []
      : [{ fecha, que: `${que} valorización N° ${t.per} (${cita(proyecto, rlgcp, rlce)})` }],
  );
}

function proximos(sesion: Lectura, r: ResultadoMotor, hoy: string): string {
  // Sorting has to come before the cut; otherwise an early date from the second source could be
  // lost among the first six. Ties on the date are settled by the text, which keeps the order
  // repeatable. The spread makes a new array, so sorting in place does not alter the sources.
  const filas = [...deLaValorizacion(sesion, r, hoy), ...vencimientos(sesion, r, hoy)]
    .sort((a, b) => a.fecha.localeCompare(b.fecha) || a.que.localeCompare(b.que))
    .slice(0, MAX_VENCIMIENTOS);
  if (filas.length === 0) return parrafo(`Sin vencimientos registrados desde el ${fechaPe(hoy)}.`);
  return lista(columnas<Vencimiento>(["Fecha", v => fechaPe(v.fecha)], ["Qué vence", v => v.que]), filas);
}
