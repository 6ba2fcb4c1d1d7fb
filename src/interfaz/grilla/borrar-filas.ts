/*
 * Deletes the chosen grid rows. Computed grouping rows are dropped first; then a screen with its
 * own handler takes over, closed rows included. Otherwise the open rows are deleted from the table
 * after a confirmation that also counts the closed ones left behind.
 */
import { esSintetica } from "../../common/agrupar";
import { pedirConfirmacion } from "../kit/dialogos";
import { mostrarAviso } from "../nucleo/avisos";
import { borrarDeTabla } from "../nucleo/peticiones";
import { textoConfirmarBorrado } from "./borrado";
import type { ControlGrilla } from "./control";
import type { FilaGrilla } from "./tipos";

/** Borra filas tras preguntar; las de períodos cerrados se quedan. */
export async function borrarFilasGrilla(
  { datos }: ControlGrilla,
  elegidas: readonly FilaGrilla[],
): Promise<void> {
  const filas = elegidas.filter(fila => !esSintetica(fila));
  if (filas.length === 0) return;
  const { onEliminarFilas, tabla } = datos.props;
  if (onEliminarFilas) return onEliminarFilas(filas);
  if (!tabla) return;
  const abiertas = filas.filter(({ _bloq }) => !_bloq);
  // Checked before asking, so the question is never about zero rows.
  if (abiertas.length === 0) {
    mostrarAviso("aviso", "Las filas de un período cerrado no se pueden eliminar.");
    return;
  }
  const cerradas = filas.length - abiertas.length;
  const texto = textoConfirmarBorrado(abiertas, datos.tabla!.label, cerradas, datos.regimen);
  if (await pedirConfirmacion("Eliminar filas", texto, "Eliminar", true)) {
    await borrarDeTabla(
      tabla,
      abiertas.map(({ id }) => id),
    );
  }
}
