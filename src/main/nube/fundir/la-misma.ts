// Con qué se reconoce que dos personas registraron a la vez lo mismo: un papel cuenta una vez.

import { clave, numeroDocumento } from "@marevia/shared/base/leer";
import type { FilaObra } from "@marevia/shared/base/tipos";
import { marcasDe } from "@marevia/shared/catalogo";
import { claveUnicaFila } from "@marevia/shared/catalogo/claves-unicas";
import { esLaMisma, tieneCitas } from "../../db/edicion/seguir-codigos";

export const loMismo = (tabla: string): readonly string[] | undefined => marcasDe(tabla).loMismo;
/** Los que son el número de un papel: cada uno lo escribe a su manera. */
const NUMEROS: readonly string[] = ["numero", "doc", "garantia", "adelanto", "resolucion"];
const leer = (columna: string, valor: unknown): string =>
  (NUMEROS.includes(columna) ? numeroDocumento : clave)(valor);

/** Nulo si a la fila le falta un dato. */
export function nombreUnico(tabla: string, fila: FilaObra): string | null {
  const campos = loMismo(tabla);
  if (!campos) return claveUnicaFila(tabla, fila);
  const partes = campos.map(campo => leer(campo, fila[campo]));
  return partes.includes("") ? null : partes.join("\0");
}

/** Dos con el mismo código pueden ser dos, si es lo que otras filas nombran; o con el mismo número, si las dos lo dicen. */
export function sonLaMisma(tabla: string, una: FilaObra, otra: FilaObra): boolean {
  if (tieneCitas(tabla)) return esLaMisma(tabla, una, otra);
  const campo = marcasDe(tabla).distingue ?? "";
  const [suyo, ajeno] = [una, otra].map(fila => leer(campo, fila[campo]));
  return !suyo || !ajeno || suyo === ajeno;
}
