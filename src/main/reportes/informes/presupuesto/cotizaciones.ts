// Resumen de las cotizaciones que sustentan los precios de los recursos.

import type { ResultadoMotor } from "@marevia/engine/tipos";
import { agruparPor } from "@marevia/shared/base/agrupar-por";
import { fechaPe } from "@marevia/shared/norma/plazos-habiles";
import { f2, porcentaje } from "@marevia/shared/texto/formato-num";
import { esModoInternacional, etiquetaImpuesto } from "@marevia/shared/texto/internacional";
import type { SesionLectura } from "../../../db/filas/lectura";
import { clave, proyectoDe, type Registro, texto } from "../../../servicios/filas";
import {
  cotizacionesTxt,
  INCIDENCIA_COTIZAR,
  minimoCotizaciones,
  type ResumenCotizacion,
  resumenCotizaciones,
} from "../../../servicios/presupuesto/cotizaciones";
import { CENTRADO, columnas, Franja, JUNTO, lista, TEXTO, vacia } from "../../lista";
import { esc } from "../../pagina";
import { celda } from "../../piezas";

/**
 * These eleven columns also fix the layout of filaCotizacion, which counts its cells by position.
 * Adding, moving or removing a column here means adjusting the cells there.
 */
const RECURSOS = columnas<ResumenCotizacion>(
  ["Código", r => r.cod, JUNTO],
  ["Recurso", r => r.desc, TEXTO],
  ["Und.", r => r.und, CENTRADO],
  ["Cot.", r => r.n, String],
  ["Promedio", r => r.promedio, f2],
  ["Menor", r => r.menor, f2],
  ["Regla", r => r.regla, TEXTO],
  ["Flete", r => r.flete, f2],
  ["Precio adoptado", r => r.adoptado ?? r.actual, f2],
  ["Incidencia", r => porcentaje(r.inc), String],
  ["Estado", r => r.est, { celda: est => `<td style="font-weight:400">${esc(est)}</td>` }],
);

/** Bajo su recurso, con su precio en la columna de los promedios. */
const filaCotizacion = ({ proveedor, sust, precio, fecha }: Registro): Franja => {
  // Blank parts are dropped before joining, so a quotation without sust prints just the supplier
  // and no loose separator.
  const quien = [proveedor, sust].map(texto).filter(Boolean).join(" · ");
  // Five cells go before the date and four after it. Out of eleven columns that leaves Menor and
  // Regla for the date, and puts the price, as fifth cell, under Promedio.
  return new Franja({
    antes: [vacia(), `<td style="padding-left:14pt">${esc(quien)}</td>`, vacia(), vacia(), celda(f2(precio))],
    rotulo: fechaPe(fecha),
    despues: Array<string>(4).fill(vacia()),
  });
};

export function notaCotizaciones(sesion: SesionLectura): string {
  const minimo = cotizacionesTxt(minimoCotizaciones(proyectoDe(sesion)));
  // INCIDENCIA_COTIZAR is a fraction, hence the factor of 100 in both texts: 0.05 would print as 5
  // %. The international text leaves out IGV and the Peruvian guides.
  if (esModoInternacional())
    return `Precios sin ${etiquetaImpuesto()}. Se piden al menos ${minimo} de los materiales de mayor incidencia (desde ${INCIDENCIA_COTIZAR * 100} % del costo de los insumos). El mínimo se configura en Proyecto.`;
  return `Precios sin IGV. Las guías del MEF y de MINEDU recomiendan al menos ${minimo} de los materiales de mayor incidencia (aquí, desde ${INCIDENCIA_COTIZAR * 100} % del costo de los insumos; tres en saneamiento rural), con proforma membretada y firmada. El mínimo se configura en Proyecto.`;
}

export function pdfCotizaciones(sesion: SesionLectura, r: ResultadoMotor): string {
  // Grouped by clave(rec) because the lookup below uses clave(recurso.cod). Both sides have to go
  // through the same function or the quotations would not be found.
  const porRecurso = agruparPor(sesion.db.listado("cotizaciones"), ({ rec }) => clave(rec));
  // A resource with no quotations and state OK is left out. One that has quotations, or whose
  // state is anything else, stays, followed directly by its own quotation rows; a resource without
  // quotations adds just its own row.
  const filas = resumenCotizaciones(sesion, r)
    .filter(({ n, est }) => n > 0 || est !== "OK")
    .flatMap(recurso => [recurso, ...(porRecurso.get(clave(recurso.cod)) ?? []).map(filaCotizacion)]);
  return `${lista(RECURSOS, filas, { clase: "compacta", deFila: () => "tit" })}
<p class="nota">${notaCotizaciones(sesion)}</p>`;
}
