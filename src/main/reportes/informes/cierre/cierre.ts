// La hoja con que se cierra un período.

import type { FilaDetalleCierre, ResultadoMotor } from "@marevia/engine/tipos";
import { fechaPe } from "@marevia/shared/norma/plazos-habiles";
import { monedaDoc } from "@marevia/shared/texto/moneda";
import { cierrePresentado } from "../../../puente/cierre-presentacion";
import { textosVista } from "../../../puente/textos";
import { estadoCierre, revisionDe } from "../../../puente/vistas/comunes";
import { type Proyecto, proyectoDe } from "../../../servicios/filas";
import type { CtxReporte } from "../../contexto";
import { firmasObra } from "../../firmas";
import { CIFRA, columnas, lista, siHay, TEXTO } from "../../lista";
import { esc } from "../../pagina";
import { num, seccion } from "../../piezas";
import { filasResumen } from "../ejecucion/resumen-periodo";
import { type PieCierre, pieCierre } from "./pie-cierre";

/** El estado es el de la pantalla: un período que el programa no deja cerrar no se imprime como listo. */
export function cuerpoCierre({ sesion, resultado, proyecto, hoy }: CtxReporte): string {
  // The result is read once and held, so the state, the figures and the foot of the sheet all come
  // from the same object.
  const r = resultado();
  const obra = { sesion, r, proyecto: proyectoDe(sesion), hoy };
  // detalle is taken apart from the rest so that only the remaining state fields go through
  // textosVista; it rejoins them untouched in the next step.
  const { detalle, ...estado } = estadoCierre(obra, revisionDe(obra), cierrePresentado(sesion, r));
  // A shallow copy replaces only cierre. r keeps its own closing, and that unmodified r is what
  // pieCierre receives.
  const presentado = { ...r, cierre: { ...textosVista(estado), detalle } };
  return cierre(presentado, pieCierre(sesion, r, proyecto), proyecto);
}

/** El cierre del resultado ya es el que se presenta: el guardado, si el período está cerrado. */
export function cierre(r: ResultadoMotor, pie: PieCierre | undefined, proyecto: Proyecto): string {
  const { periodo, estado, resumen, detalle } = r.cierre;
  // Periods count from 1 and the calendar array from 0, so period 3 reads calendario[2]. A periodo
  // that is not a number leaves the calendar entry undefined and prints as a dash in the heading
  // below.
  const filas = filasResumen(r, {
    periodo: typeof periodo === "number" ? r.calendario[periodo - 1] : undefined,
    resumen: { ...resumen, cde: resumen.cd },
    detraccion: monedaDoc(proyecto).detraccion,
    fila: (clave, rotulo) => ({ rotulo, clase: clave === "neto" ? "neto" : undefined }),
  });
  // The signatures hang on pie as well: when it is undefined, neither the date table nor
  // firmasObra is printed.
  return `<div class="sub">Período ${typeof periodo === "number" ? periodo : "—"} · ${esc(estado)}</div>
<div class="dos">${condiciones(r)}
${seccion("Fila resumen", `<table class="resumen"><tbody>${filas}<tr><td>Control</td>${num(resumen.ctrl)}</tr></tbody></table>`)}</div>
${siHay(detalle, filas => seccion("Detalle por partida", lista(DETALLE, filas)))}${pie ? htmlPie(pie) + firmasObra(proyecto) : ""}`;
}

const GUARDADO =
  "<p>Resumen y detalle conservados al cerrar el período. Estos importes no se recalculan.</p>";

function condiciones({ cierre: { estado, condiciones: todas } }: ResultadoMotor): string {
  // Only the exact text "OK" takes the class ok; any other state, an empty one included, takes
  // rev.
  const filas = todas.map(
    c =>
      `<tr><td>${esc(c.condicion)}</td><td class="${c.estado === "OK" ? "ok" : "rev"}">${esc(c.estado)}</td></tr>`,
  );
  const tabla = `<table class="resumen"><tbody>${filas.join("")}</tbody></table>`;
  // The choice rests on how the state text begins. Rewording that state so it no longer starts
  // with "PERÍODO" would switch a closed period to the plain conditions heading and drop the
  // notice that its amounts are not recalculated.
  return estado.startsWith("PERÍODO")
    ? seccion("Cierre guardado", GUARDADO + tabla)
    : seccion("Condiciones", tabla);
}

const DETALLE = columnas<FilaDetalleCierre>(
  ["Código", f => f.cod, TEXTO],
  ["Ítem", f => f.item, TEXTO],
  ["Descripción", f => f.desc, TEXTO],
  ["Und.", f => f.und, TEXTO],
  ["Cant. vigente", f => f.cvig, CIFRA],
  ["PU", f => f.pu, CIFRA],
  ["Cant. período", f => f.cper, CIFRA],
  ["Cant. acum.", f => f.cacum, CIFRA],
  ["Monto período", f => f.mper, CIFRA],
  ["Monto acum.", f => f.macum, CIFRA],
);

function htmlPie(pie: PieCierre): string {
  const limite = pie.presentarHasta
    ? ` (presentar hasta el ${fechaPe(pie.presentarHasta)}, ${pie.cita})`
    : "";
  // The deadline shows only while there is no presentation date: a date replaces both the blank to
  // be filled by hand and the limit text.
  const fecha = fechaPe(pie.presentacion) || `____ / ____ / ________${limite}`;
  return `<table class="pares" style="width:70%"><tbody><tr><td>Fecha de presentación</td><td>${esc(fecha)}</td></tr></tbody></table>`;
}
