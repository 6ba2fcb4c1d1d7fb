// Piezas de las tablas de los informes.
import { f2 } from "../../common/formato-num";
import { esc, n4 } from "./pagina";

/** Una celda de cifra, con su texto ya escrito. */
export const celda = (contenido: string): string => `<td class="n">${contenido}</td>`;

export const num = (valor: unknown, decimales?: number): string => celda(n4(valor, decimales));

/** Un importe; lo que falta deja la celda vacía. */
export const monto = (valor: unknown): string =>
  typeof valor === "number" && Number.isFinite(valor) ? f2(valor) : "";

/** Las primeras `textos` columnas a la izquierda; las demás son cifras. */
export const cabecera = (titulos: readonly string[], textos: number): string =>
  `<thead><tr>${titulos.map((t, i) => `<th${i < textos ? "" : ' class="n"'}>${esc(t)}</th>`).join("")}</tr></thead>`;
