// Las líneas que identifican el presupuesto y la planilla de metrados.
import { identificar } from "@marevia/engine/compute/configuracion";
import { leerParametros } from "@marevia/engine/compute/parametros";
import { normaliza } from "@marevia/shared/base/leer";
import { fechaPe } from "@marevia/shared/norma/plazos-habiles";
import { monedaConSimbolo } from "@marevia/shared/texto/moneda";
import type { SesionLectura } from "../db/filas/lectura";
import { periodoPresentado } from "../servicios/contrato/mayores-cierre";
import { type Proyecto, proyectoDe, texto } from "../servicios/filas";
import { proyectoDelPeriodo } from "../servicios/periodos-cerrados";
import { nombraALosDelMes } from "./claves";
import type { Opciones } from "./contexto";

const SEPARADOR = "     ·     ";
/**
 * Empty values are dropped before joining, so a missing province leaves no dangling separator.
 */
const unir = (valores: readonly unknown[], con: string): string =>
  valores.map(texto).filter(Boolean).join(con);
const codigoYNombre = ({ codigo, nombre }: Proyecto): string => unir([codigo, nombre], " ") || "Sin nombre";
/**
 * A value that `fechaPe` cannot format is printed as it was typed; the dash is left for an empty
 * one.
 */
const fecha = (valor: unknown): string => fechaPe(valor) || texto(valor) || "—";

/** Un presupuesto importado puede traer el mismo lugar también en su ubicación. */
function lugarObra({ dpto, prov, dist, ubic }: Proyecto): string {
  // "Cajamarca", "Celendín", "Celendín" join as "Cajamarca - Celendín - Celendín". If `ubic`
  // normalises to the same text it is left out; otherwise it follows, as in "Cusco · Km 4". With
  // both empty the result is an empty string, which the caller turns into a dash.
  const lugar = unir([dpto, prov, dist], " - ");
  return normaliza(texto(ubic)) === normaliza(lugar) ? lugar : unir([lugar, ubic], " · ");
}

const clienteYLugar = (proyecto: Proyecto): string =>
  `Cliente: ${texto(proyecto.cliente) || "—"}${SEPARADOR}Lugar: ${lugarObra(proyecto) || "—"}`;

/** La obra como la nombran ese informe o ese libro: la de hoy, la del mes o la del cierre de su documento. */
export function proyectoQueNombra(
  sesion: SesionLectura,
  clave: string,
  corte: unknown,
  { tipo, doc }: Opciones = {},
): Proyecto {
  // These three keys take their period from the document named in `doc`. The cut-off still wins
  // below if the report names those of the month, and with neither the period passed on is null.
  const deMayores = clave === "seace" || clave === "mgg" || clave === "val_mayores";
  const delDocumento = deMayores ? periodoPresentado(sesion, texto(doc)) : null;
  return proyectoDelPeriodo(sesion, nombraALosDelMes(clave, tipo) ? corte : delDocumento);
}

/**
 * `id` and `ord` go before the spread, so they just fill gaps: a project that brings its own keeps
 * them.
 */
export const identObra = (proyecto: Proyecto): string =>
  identificar(leerParametros({ id: "proyecto", ord: 0, ...proyecto }));

export function identPresupuesto(sesion: SesionLectura): string {
  // A session without a project row still gets its three lines, with "Sin nombre" and dashes.
  const proyecto: Proyecto = proyectoDe(sesion) ?? {};
  return [
    `Presupuesto: ${codigoYNombre(proyecto)}`,
    clienteYLugar(proyecto),
    `Costo al: ${fecha(proyecto.fecha_ppto)}${SEPARADOR}Moneda: ${monedaConSimbolo(proyecto)}`,
  ].join("\n");
}

export function identMetrados(sesion: SesionLectura): string {
  const proyecto: Proyecto = proyectoDe(sesion) ?? {};
  return [
    `Proyecto: ${codigoYNombre(proyecto)}`,
    clienteYLugar(proyecto),
    `Fecha del expediente: ${fecha(proyecto.fecha_ppto)}`,
  ].join("\n");
}
