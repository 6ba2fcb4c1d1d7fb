// Conceptos con su cifra, uno por línea, y sus totales.
import { f2 } from "@marevia/shared/texto/formato-num";
import { conImpuesto } from "@marevia/shared/texto/internacional";
import { esc } from "./pagina";
import { celda } from "./piezas";

/** Un número se escribe como importe; un texto, como está. */
export type FilaCifra = readonly [concepto: string, cifra: number | string | null, clase?: "tot" | "neto"];

export const cifras = (filas: readonly FilaCifra[]): string =>
  `<table class="resumen"><tbody>${filas
    .map(
      ([concepto, cifra, clase]) =>
        `<tr${clase ? ` class="${clase}"` : ""}><td>${esc(conImpuesto(concepto))}</td>${celda(typeof cifra === "string" ? esc(cifra) : f2(cifra))}</tr>`,
    )
    .join("")}</tbody></table>`;
