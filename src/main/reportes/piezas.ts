// Las piezas con que se arma el cuerpo de un informe.
import { f2 } from "@marevia/shared/texto/formato-num";
import { conImpuesto } from "@marevia/shared/texto/internacional";
import { MOTIVO_FALTA_INDICE } from "@marevia/shared/texto/valor-motivo";
import { cls, esc, n4 } from "./pagina";

/** Una celda de cifra, con su texto ya escrito. */
export const celda = (contenido: string): string => `<td class="n">${contenido}</td>`;

export const num = (valor: unknown, decimales?: number): string => celda(n4(valor, decimales));

/** Lo que se calcula con los índices del reajuste; si no se puede, es porque falta alguno. */
export const deIndices = (valor: unknown, decimales?: number): string =>
  celda(n4(valor, decimales, MOTIVO_FALTA_INDICE));

/** Una cifra que se ve en rojo si es negativa. */
export const conSigno = (valor: unknown, decimales?: number, motivo?: string): string =>
  `<td class="n${cls(valor) && " neg"}">${n4(valor, decimales, motivo)}</td>`;

export const textos = (...valores: readonly unknown[]): string =>
  valores.map(valor => `<td>${esc(valor)}</td>`).join("");

/** Un texto corto que no se parte en líneas. */
export const junto = (valor: unknown): string => `<td style="white-space:nowrap">${esc(valor)}</td>`;

/** Un importe; lo que falta deja la celda vacía. */
export const monto = (valor: unknown): string =>
  typeof valor === "number" && Number.isFinite(valor) ? f2(valor) : "";

/**
 * Un título con lo suyo. En su propia caja: sueltos en la página, el navegador no sabe pasarlos a la otra hoja
 * junto con las firmas, y las deja solas.
 */
export const seccion = (titulo: string, html: string, clase = ""): string =>
  `<section${clase && ` class="${clase}"`}><h2>${esc(conImpuesto(titulo))}</h2>${html}</section>`;

export const nota = (texto: string, porRevisar = false): string =>
  texto && `<div class="nota${porRevisar ? " rev" : ""}">${esc(conImpuesto(texto))}</div>`;
