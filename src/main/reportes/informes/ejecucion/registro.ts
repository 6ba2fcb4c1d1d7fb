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
import { columnas, lista, TEXTO } from "../../lista";
import { esc, fechaHoyPe } from "../../pagina";

/**
 * Each entry carries the stored row as f and its moment as m; the date column prints m.local,
 * while the remaining columns read from f.
 */
const ENTRADAS = columnas<ReturnType<typeof entradasRegistro>[number]>(
  ["Fecha y hora", ({ m }) => m.local, TEXTO],
  ["Acción", ({ f }) => f.accion, TEXTO],
  ["Período", ({ f }) => f.per, TEXTO],
  ["Usuario", ({ f }) => quien(f), TEXTO],
  ["Detalle", ({ f }) => detalleRegistro(f), TEXTO],
);

export function htmlRegistro(filas: readonly Registro[], filtro: FiltroRegistro): string {
  const entradas = entradasRegistro(filas, filtro);
  // Only criteria that end up with a value are mentioned below, so a date that diaDe does not
  // accept is absent from the sentence.
  const [tipo, desde, hasta] = [texto(filtro.tipo), diaDe(filtro.desde), diaDe(filtro.hasta)];
  const criterios = [
    tipo && `tipo «${tipo}»`,
    desde && `desde el ${fechasRegistro(desde)}`,
    hasta && `hasta el ${fechasRegistro(hasta)}`,
  ].filter(Boolean);
  // Uses filas.length, the count before filtering, so the reader can tell the list is partial: "2
  // anotaciones (…; 3 en total)". With no criteria the parentheses disappear.
  const filtrado = criterios.length > 0 ? ` (${criterios.join(", ")}; ${filas.length} en total)` : "";
  // The criteria include the type text received in the filter, so they are escaped here.
  return `${lista(ENTRADAS, entradas)}
<p class="nota">${entradas.length} anotaciones${esc(filtrado)} al ${fechaHoyPe()}. Fechas y horas locales. Solo admite nuevas filas.</p>`;
}

/**
 * Reads the entries from the session; htmlRegistro takes plain rows and can run without one.
 */
export const pdfRegistro = (sesion: ObraSesion, opciones: FiltroRegistro): string =>
  htmlRegistro(anotaciones(sesion), opciones);
