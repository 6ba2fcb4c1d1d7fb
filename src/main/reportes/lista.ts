// Una lista de registros: de cada columna, su título y cómo se escribe el dato de cada fila.
import { conImpuesto } from "../../common/internacional";
import { esc } from "./pagina";
import { junto } from "./piezas";

export interface ColumnaLista<F> {
  titulo: string;
  dato: (fila: F) => unknown;
  /** Solo las cifras: van a la derecha, y el texto que da entra tal cual. */
  cifra?: (dato: unknown) => string;
}

/** `[título, dato, cifra]` por columna. */
export const columnas = <F>(
  ...definidas: readonly (readonly [string, (fila: F) => unknown, ((dato: unknown) => string)?])[]
): ColumnaLista<F>[] => definidas.map(([titulo, dato, cifra]) => ({ titulo, dato, cifra }));

/** Lo que falta se ve como una raya. */
export const oRaya = (dato: unknown): string => esc(dato ?? "—");

/** Un código no se parte por su guion. */
const celdaDeTexto = (dato: unknown): string =>
  /^\S{1,14}$/.test(String(dato ?? "")) ? junto(dato) : `<td>${esc(dato)}</td>`;

/** `pie` son las filas de los totales, ya armadas. */
export function lista<F>(
  cuales: readonly ColumnaLista<F>[],
  filas: readonly F[],
  pie = "",
  clase = "",
): string {
  const cabeza = cuales
    .map(({ titulo, cifra }) => `<th${cifra ? ' class="n"' : ""}>${esc(conImpuesto(titulo))}</th>`)
    .join("");
  const celdas = (fila: F) =>
    cuales
      .map(({ dato, cifra }) =>
        cifra ? `<td class="n">${cifra(dato(fila))}</td>` : celdaDeTexto(dato(fila)),
      )
      .join("");
  const cuerpo = filas.map(fila => `<tr>${celdas(fila)}</tr>`).join("");
  return `<table${clase && ` class="${clase}"`}><thead><tr>${cabeza}</tr></thead><tbody>${cuerpo}${pie}</tbody></table>`;
}

/** Los datos de un registro, uno por línea. */
export const pares = (filas: readonly (readonly [rotulo: string, valor: unknown])[]): string =>
  `<table class="pares"><tbody>${filas
    .map(([rotulo, valor]) => `<tr><td>${esc(conImpuesto(rotulo))}</td><td>${esc(valor)}</td></tr>`)
    .join("")}</tbody></table>`;

/** Un apartado, si tiene registros. */
export const siHay = <F>(filas: readonly F[], armar: (filas: readonly F[]) => string): string =>
  filas.length > 0 ? armar(filas) : "";
