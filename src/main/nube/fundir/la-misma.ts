// Con qué se reconoce que dos personas registraron a la vez lo mismo: un papel cuenta una vez.
import { claveUnicaFila } from "@marevia/shared/claves-unicas";
import { clave, numeroDocumento } from "@marevia/shared/leer";
import type { FilaObra } from "@marevia/shared/tipos";
import { esLaMisma, tieneCitas } from "../../db/seguir-codigos";

export const LO_NOMBRA: Readonly<Record<string, readonly string[]>> = {
  recursos: ["cod"],
  subpresupuestos: ["cod"],
  iu: ["cod"],
  contrato: ["cod"],
  modif_docs: ["cod"],
  modificaciones: ["num", "doc", "par"],
  ampliaciones: ["cod"],
  suspensiones: ["cod"],
  mgg: ["cod"],
  adelantos: ["tipo", "numero", "fecha"],
  adelanto_cam: ["adelanto", "insumo"],
  garantias: ["tipo", "numero"],
  garantia_renov: ["garantia", "fecha"],
  mgg_comprobantes: ["mgg", "numero", "fecha"],
  mcd: ["cod"],
  mcd_comprobantes: ["mcd", "doc", "fecha"],
  cobros: ["concepto", "fecha", "importe"],
  costos: ["fecha", "doc", "importe"],
  penalidades: ["tipo", "supuesto", "fecha"],
  recepcion: ["f_solicitud"],
  recepcion_obs: ["num", "descripcion"],
  liquidacion_tramite: ["f_presenta"],
  liq_conceptos: ["concepto", "monto"],
};
/** Los que son el número de un papel: cada uno lo escribe a su manera. */
const NUMEROS: readonly string[] = ["numero", "doc", "garantia", "adelanto", "resolucion"];
/** Quién da un papel, o con cuál otro se impuso: cada emisor numera los suyos. */
const LO_DISTINGUE: Readonly<Record<string, string>> = { mgg_comprobantes: "emisor", penalidades: "doc" };

const leer = (columna: string, valor: unknown): string =>
  (NUMEROS.includes(columna) ? numeroDocumento : clave)(valor);

/** Nulo si a la fila le falta un dato. */
export function nombreUnico(tabla: string, fila: FilaObra): string | null {
  const campos = LO_NOMBRA[tabla];
  if (!campos) return claveUnicaFila(tabla, fila);
  const partes = campos.map(campo => leer(campo, fila[campo]));
  return partes.includes("") ? null : partes.join("\0");
}

/** Dos con el mismo código pueden ser dos, si es lo que otras filas nombran; o con el mismo número, si las dos lo dicen. */
export function sonLaMisma(tabla: string, una: FilaObra, otra: FilaObra): boolean {
  if (tieneCitas(tabla)) return esLaMisma(tabla, una, otra);
  const campo = LO_DISTINGUE[tabla] ?? "";
  const [suyo, ajeno] = [una, otra].map(fila => leer(campo, fila[campo]));
  return !suyo || !ajeno || suyo === ajeno;
}
