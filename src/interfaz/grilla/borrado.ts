// Eliminar filas: la pregunta, los avisos y qué se borra.

import { esSintetica } from "@marevia/shared/metrados/agrupar";
import { rotuloLista } from "@marevia/shared/norma/regimen";
import { eliminarSiConfirma } from "../kit/dialogos";
import { mostrarAviso } from "../nucleo/avisos";
import { textoConteo } from "../nucleo/formato";
import { borrarDeTabla } from "../nucleo/peticiones";
import { campoGuardado, columnaEditable, estaVacio } from "./celda";
import type { ControlGrilla } from "./control";
import type { ColumnaGrilla, FilaGrilla } from "./tipos";

export const AVISO_ELEGIR_FILAS =
  "Elija primero las filas que desea eliminar: haga clic en una celda o en el número de la fila (Mayús + clic para varias).";

/**
 * The order is a priority: `rotuloFila` takes the first of these fields that has a value, so a row
 * with both `cod` and `item` is labelled by its `cod`.
 */
const REFERENCIAS = ["ref", "cod", "num", "item", "rec", "doc"];
const DESCRIPCIONES = ["desc", "concepto", "detalle", "asunto", "elem"];
const MAX_ROTULO = 80;

export function rotuloFila(fila: FilaGrilla, regimen: string): string {
  const primero = (campos: string[]) => campos.map(campo => fila[campo]).find(valor => !estaVacio(valor));
  const desc = primero(DESCRIPCIONES);
  const rotulo = [primero(REFERENCIAS), desc && rotuloLista(String(desc), regimen)]
    .filter(parte => !estaVacio(parte))
    .join(" · ");
  // The ellipsis counts towards the limit: a label of 95 characters keeps 79 and ends up at
  // exactly 80.
  return rotulo.length > MAX_ROTULO ? `${rotulo.slice(0, MAX_ROTULO - 1)}…` : rotulo;
}

/** `cerradas`: cuántas de las elegidas no se borran por ser de períodos cerrados. */
export function textoConfirmarBorrado(
  filas: readonly FilaGrilla[],
  tabla: string,
  cerradas = 0,
  regimen = "",
): string {
  // Only a lone row is named; if none of its label fields has a value, the label is empty and the
  // parentheses go with it.
  const rotulo = filas.length === 1 ? rotuloFila(filas[0]!, regimen) : "";
  const cantidad = textoConteo(filas.length, "fila", "filas") + (rotulo && ` (${rotulo})`);
  const quedan =
    cerradas === 0
      ? ""
      : ` ${textoConteo(cerradas, "fila", "filas")} de períodos cerrados no se ${cerradas === 1 ? "borra" : "borran"}.`;
  return `¿Eliminar ${cantidad} de ${tabla}?${quedan} Puede deshacerlo con Ctrl+Z.`;
}

/** Borra las filas tras preguntar; las de períodos cerrados se quedan. `de`: de dónde se eliminan. */
export async function borrarAbiertas(
  tabla: string,
  filas: readonly FilaGrilla[],
  de: string,
  regimen: string,
): Promise<void> {
  const abiertas = filas.filter(({ _bloq }) => !_bloq);
  const texto = textoConfirmarBorrado(abiertas, de, filas.length - abiertas.length, regimen);
  // Taken before asking, so the rows deleted are the same ones the question counted.
  const ids = abiertas.map(({ id }) => id);
  await eliminarSiConfirma("Eliminar filas", texto, () => borrarDeTabla(tabla, ids));
}

/** Vacía celdas de la fila a medio escribir; sin nada escrito en ella, desaparece sin preguntar. */
export async function vaciarFilaNueva(
  { datos }: ControlGrilla,
  columnas: readonly ColumnaGrilla[],
  entera = false,
): Promise<void> {
  const linea = datos.filas.at(-1)!;
  const elegidas = columnas.filter(
    columna => columnaEditable(columna) && !estaVacio(linea[campoGuardado(columna)]),
  );
  const vacios = new Set(elegidas.map(campoGuardado));
  const escrito = Object.entries(datos.filaEnCurso?.escrito ?? {});
  // The row goes when nothing written in it would survive the clearing. With `cod` "A" and `desc`
  // "" written, clearing `cod` discards the row; with `desc` "x", just `cod` is emptied. If
  // nothing was written, `every` holds on the empty list and the row goes too.
  if (entera || escrito.every(([campo, valor]) => vacios.has(campo) || estaVacio(valor))) {
    const id = await datos.descartarFilaNueva();
    // An id means there is a stored row to delete as well; without one, dropping the line is
    // enough.
    if (id) await borrarDeTabla(datos.props.tabla!, [id]);
  } else {
    // Not awaited: the promise of this function settles without waiting for these saves.
    for (const columna of elegidas) void datos.guardarCelda(linea, columna, null);
  }
}

/** Lo que piden las teclas de la hoja; la pantalla puede encargarse ella. */
export async function borrarFilasGrilla(
  { datos }: ControlGrilla,
  elegidas: readonly FilaGrilla[],
): Promise<void> {
  const filas = elegidas.filter(fila => !esSintetica(fila));
  const { onEliminarFilas, tabla } = datos.props;
  if (filas.length === 0) return;
  // The screen's handler comes before the `_bloq` check, so rows of closed periods reach it too.
  if (onEliminarFilas) return onEliminarFilas(filas);
  if (!tabla) return;
  // One open row is enough to ask; with none, `borrarAbiertas` would ask about zero rows.
  if (filas.some(({ _bloq }) => !_bloq)) {
    await borrarAbiertas(tabla, filas, datos.tabla!.label, datos.regimen);
  } else {
    mostrarAviso("aviso", "Las filas de un período cerrado no se pueden eliminar.");
  }
}
