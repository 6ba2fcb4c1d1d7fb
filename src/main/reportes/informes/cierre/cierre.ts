// La hoja con que se cierra un período.
import type { FilaDetalleCierre, ResultadoMotor } from "@marevia/engine/tipos";
import { monedaDoc } from "../../../../common/moneda";
import { fechaPe } from "../../../../common/plazos-habiles";
import { cierrePresentado } from "../../../puente/cierre-presentacion";
import { textosVista } from "../../../puente/textos";
import { estadoCierre, revisionDe } from "../../../puente/vistas/comunes";
import { proyectoDe } from "../../../servicios/filas";
import type { CtxReporte } from "../../contexto";
import { firmasCip } from "../../firmas";
import { esc } from "../../pagina";
import { cabecera, num, seccion, textos } from "../../piezas";
import { filasResumen } from "../ejecucion/resumen-periodo";
import { type PieCierre, pieCierre } from "./pie-cierre";

/** El estado es el de la pantalla: un período que el programa no deja cerrar no se imprime como listo. */
export function cuerpoCierre({ sesion, resultado, proyecto, hoy }: CtxReporte): string {
  const r = resultado();
  const obra = { sesion, r, proyecto: proyectoDe(sesion), hoy };
  const { detalle, ...estado } = estadoCierre(obra, revisionDe(obra), cierrePresentado(sesion, r));
  const presentado = { ...r, cierre: { ...textosVista(estado), detalle } };
  return cierre(presentado, pieCierre(sesion, r, proyecto), monedaDoc(proyecto));
}

/** El cierre del resultado ya es el que se presenta: el guardado, si el período está cerrado. */
export function cierre(
  r: ResultadoMotor,
  pie: PieCierre | undefined,
  { detraccion }: Pick<ReturnType<typeof monedaDoc>, "detraccion">,
): string {
  const { periodo, estado, resumen, detalle } = r.cierre;
  const filas = filasResumen(r, {
    periodo: typeof periodo === "number" ? r.calendario[periodo - 1] : undefined,
    resumen: { ...resumen, cde: resumen.cd },
    detraccion,
    fila: (clave, rotulo) => ({ rotulo, clase: clave === "neto" ? "neto" : undefined }),
  });
  return `<div class="sub">Período ${typeof periodo === "number" ? periodo : "—"} · ${esc(estado)}</div>
<div class="dos">${condiciones(r)}
${seccion("Fila resumen", `<table class="resumen"><tbody>${filas}<tr><td>Control</td>${num(resumen.ctrl)}</tr></tbody></table>`)}</div>
${detalle.length > 0 ? tablaDetalle(detalle) : ""}${pie ? htmlPie(pie) : ""}`;
}

const GUARDADO =
  "<p>Resumen y detalle conservados al cerrar el período. Estos importes no se recalculan.</p>";

function condiciones({ cierre: { estado, condiciones: lista } }: ResultadoMotor): string {
  const filas = lista.map(
    c =>
      `<tr><td>${esc(c.condicion)}</td><td class="${c.estado === "OK" ? "ok" : "rev"}">${esc(c.estado)}</td></tr>`,
  );
  const tabla = `<table class="resumen"><tbody>${filas.join("")}</tbody></table>`;
  return estado.startsWith("PERÍODO")
    ? seccion("Cierre guardado", GUARDADO + tabla)
    : seccion("Condiciones", tabla);
}

const TITULOS = ["Código", "Ítem", "Descripción", "Und."];
const CIFRAS = [
  ["cvig", "Cant. vigente"],
  ["pu", "PU"],
  ["cper", "Cant. período"],
  ["cacum", "Cant. acum."],
  ["mper", "Monto período"],
  ["macum", "Monto acum."],
] as const;

function tablaDetalle(detalle: readonly FilaDetalleCierre[]): string {
  const filas = detalle.map(fila => {
    return `<tr>${textos(fila.cod, fila.item, fila.desc, fila.und)}${CIFRAS.map(([clave]) => num(fila[clave])).join("")}</tr>`;
  });
  const titulos = [...TITULOS, ...CIFRAS.map(([, titulo]) => titulo)];
  return seccion(
    "Detalle por partida",
    `<table>${cabecera(titulos, TITULOS.length)}<tbody>${filas.join("")}</tbody></table>`,
  );
}

function htmlPie(pie: PieCierre): string {
  const limite = pie.presentarHasta
    ? ` (presentar hasta el ${fechaPe(pie.presentarHasta)}, ${pie.cita})`
    : "";
  const fecha = fechaPe(pie.presentacion) || `____ / ____ / ________${limite}`;
  return `<table class="pares" style="width:70%"><tbody><tr><td>Fecha de presentación</td><td>${esc(fecha)}</td></tr></tbody></table>
${firmasCip(pie.residente, pie.residenteCip, pie.supervisor, pie.supervisorCip)}`;
}
