// El informe del registro de cambios.
import type { ObraSesion } from "../../../db/sesion";
import { type Registro, texto } from "../../../servicios/filas";
import {
  anotaciones,
  detalleRegistro,
  diaDe,
  entradasRegistro,
  type FiltroRegistro,
  fechasRegistro,
  quien,
} from "../../../servicios/registro";
import { esc, fechaHoyPe } from "../../pagina";
import { textos } from "../../piezas";

const TITULOS = ["Fecha y hora", "Acción", "Período", "Usuario", "Detalle"];

export function htmlRegistro(filas: readonly Registro[], filtro: FiltroRegistro): string {
  const entradas = entradasRegistro(filas, filtro);
  const cuerpo = entradas.map(({ f, m }) => {
    return `<tr>${textos(m.local, f.accion, f.per, quien(f), detalleRegistro(f))}</tr>`;
  });
  const [tipo, desde, hasta] = [texto(filtro.tipo), diaDe(filtro.desde), diaDe(filtro.hasta)];
  const criterios = [
    tipo && `tipo «${tipo}»`,
    desde && `desde el ${fechasRegistro(desde)}`,
    hasta && `hasta el ${fechasRegistro(hasta)}`,
  ].filter(Boolean);
  const filtrado = criterios.length > 0 ? ` (${criterios.join(", ")}; ${filas.length} en total)` : "";
  return `<table><thead><tr>${TITULOS.map(t => `<th>${t}</th>`).join("")}</tr></thead><tbody>${cuerpo.join("")}</tbody></table>
<p class="nota">${entradas.length} anotaciones${esc(filtrado)} al ${fechaHoyPe()}. Fechas y horas locales. Solo admite nuevas filas.</p>`;
}

export const pdfRegistro = (sesion: ObraSesion, opciones: FiltroRegistro): string =>
  htmlRegistro(anotaciones(sesion), opciones);
