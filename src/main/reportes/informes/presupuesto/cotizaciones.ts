// Resumen de las cotizaciones que sustentan los precios de los recursos.
import type { ResultadoMotor } from "@marevia/engine/tipos";
import { agruparPor } from "@marevia/shared/agrupar-por";
import { f2, porcentaje } from "../../../../common/formato-num";
import { esModoInternacional, etiquetaImpuesto } from "../../../../common/internacional";
import { fechaPe } from "../../../../common/plazos-habiles";
import type { SesionLectura } from "../../../db/lectura";
import { clave, proyectoDe, type Registro, texto } from "../../../servicios/filas";
import {
  cotizacionesTxt,
  INCIDENCIA_COTIZAR,
  minimoCotizaciones,
  type ResumenCotizacion,
  resumenCotizaciones,
} from "../../../servicios/presupuesto/cotizaciones";
import { esc } from "../../pagina";
import { celda, junto } from "../../piezas";

const CABEZA = `<thead><tr><th>Código</th><th>Recurso</th><th class="c">Und.</th><th class="n">Cot.</th><th class="n">Promedio</th><th class="n">Menor</th><th>Regla</th><th class="n">Flete</th><th class="n">Precio adoptado</th><th class="n">Incidencia</th><th>Estado</th></tr></thead>`;

function filaRecurso(r: ResumenCotizacion): string {
  const cifras = (...valores: (number | null)[]) => valores.map(v => celda(f2(v))).join("");
  return `<tr class="tit">${junto(r.cod)}<td>${esc(r.desc)}</td><td class="c">${esc(r.und)}</td>${celda(String(r.n))}${cifras(r.promedio, r.menor)}<td>${esc(r.regla)}</td>${cifras(r.flete, r.adoptado ?? r.actual)}${celda(porcentaje(r.inc))}<td style="font-weight:400">${esc(r.est)}</td></tr>`;
}

const filaCotizacion = ({ proveedor, sust, precio, fecha }: Registro): string =>
  `<tr><td></td><td style="padding-left:14pt">${esc([proveedor, sust].map(texto).filter(Boolean).join(" · "))}</td><td></td><td></td>${celda(f2(precio))}<td colspan="2">${fechaPe(fecha)}</td><td></td><td></td><td></td><td></td></tr>`;

export function notaCotizaciones(sesion: SesionLectura): string {
  const minimo = cotizacionesTxt(minimoCotizaciones(proyectoDe(sesion)));
  if (esModoInternacional())
    return `Precios sin ${etiquetaImpuesto()}. Se piden al menos ${minimo} de los materiales de mayor incidencia (desde ${INCIDENCIA_COTIZAR * 100} % del costo de los insumos). El mínimo se configura en Proyecto.`;
  return `Precios sin IGV. Las guías del MEF y de MINEDU recomiendan al menos ${minimo} de los materiales de mayor incidencia (aquí, desde ${INCIDENCIA_COTIZAR * 100} % del costo de los insumos; tres en saneamiento rural), con proforma membretada y firmada. El mínimo se configura en Proyecto.`;
}

export function pdfCotizaciones(sesion: SesionLectura, r: ResultadoMotor): string {
  const porRecurso = agruparPor(sesion.db.listado("cotizaciones"), ({ rec }) => clave(rec));
  const filas = resumenCotizaciones(sesion, r)
    .filter(({ n, est }) => n > 0 || est !== "OK")
    .map(
      recurso =>
        filaRecurso(recurso) + (porRecurso.get(clave(recurso.cod)) ?? []).map(filaCotizacion).join(""),
    );
  return `<table class="compacta">${CABEZA}<tbody>${filas.join("")}</tbody></table>
<p class="nota">${notaCotizaciones(sesion)}</p>`;
}
