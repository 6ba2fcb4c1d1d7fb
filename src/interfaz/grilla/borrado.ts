// Las preguntas y avisos al eliminar filas.

import { rotuloLista } from "../../common/regimen";
import { textoConteo } from "../nucleo/formato";
import { estaVacio } from "./celda";
import type { FilaGrilla } from "./tipos";

export const AVISO_ELEGIR_FILAS =
  "Elija primero las filas que desea eliminar: haga clic en una celda o en el número de la fila (Mayús + clic para varias).";

const REFERENCIAS = ["ref", "cod", "num", "item", "rec", "doc"];
const DESCRIPCIONES = ["desc", "concepto", "detalle", "asunto", "elem"];
const MAX_ROTULO = 80;

function rotuloFila(fila: FilaGrilla, regimen: string): string {
  const primero = (campos: string[]) => campos.map(campo => fila[campo]).find(valor => !estaVacio(valor));
  const desc = primero(DESCRIPCIONES);
  const rotulo = [primero(REFERENCIAS), desc && rotuloLista(String(desc), regimen)]
    .filter(parte => !estaVacio(parte))
    .join(" · ");
  return rotulo.length > MAX_ROTULO ? `${rotulo.slice(0, MAX_ROTULO - 1)}…` : rotulo;
}

/** `cerradas`: cuántas de las elegidas no se borran por ser de períodos cerrados. */
export function textoConfirmarBorrado(
  filas: readonly FilaGrilla[],
  tabla: string,
  cerradas = 0,
  regimen = "",
): string {
  const rotulo = filas.length === 1 ? rotuloFila(filas[0]!, regimen) : "";
  const cantidad = textoConteo(filas.length, "fila", "filas") + (rotulo && ` (${rotulo})`);
  const quedan =
    cerradas === 0
      ? ""
      : ` ${textoConteo(cerradas, "fila", "filas")} de períodos cerrados no se ${cerradas === 1 ? "borra" : "borran"}.`;
  return `¿Eliminar ${cantidad} de ${tabla}?${quedan} Puede deshacerlo con Ctrl+Z.`;
}
