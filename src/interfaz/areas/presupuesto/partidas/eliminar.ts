// Eliminar partidas o líneas de un análisis, siempre tras preguntar.

import { esSintetica } from "@marevia/shared/metrados/agrupar";
import { AVISO_ELEGIR_FILAS, textoConfirmarBorrado } from "../../../grilla/borrado";
import type { FilaGrilla } from "../../../grilla/tipos";
import { eliminarSiConfirma } from "../../../kit/dialogos";
import { mostrarAviso } from "../../../nucleo/avisos";
import { textoConteo } from "../../../nucleo/formato";
import { borrarDeTabla } from "../../../nucleo/peticiones";

/**
 * The wording arrives as a function because it has to count the rows that remain after filtering,
 * not the raw selection.
 */
async function eliminar(
  tabla: "partidas" | "apu",
  elegidas: readonly FilaGrilla[],
  titulo: string,
  texto: (filas: readonly FilaGrilla[]) => string,
) {
  // Rows recognised by `esSintetica` leave before anything is counted or asked: with three rows
  // chosen and one of them synthetic, the question speaks of two and two ids are sent. When none
  // remain, the notice replaces both the question and the request.
  const filas = elegidas.filter(fila => !esSintetica(fila));
  if (filas.length === 0) mostrarAviso("aviso", AVISO_ELEGIR_FILAS);
  else {
    // The ids are fixed before the question opens, so the rows described in it are the ones
    // deleted.
    const ids = filas.map(({ id }) => id);
    await eliminarSiConfirma(titulo, texto(filas), () => borrarDeTabla(tabla, ids));
  }
}

export const eliminarPartidas = (elegidas: readonly FilaGrilla[]): Promise<void> =>
  eliminar(
    "partidas",
    elegidas,
    "Eliminar partidas",
    ({ length }) =>
      `¿Eliminar ${textoConteo(length, "fila", "filas")} del presupuesto? Las líneas de APU y metrados de esas partidas quedan con observaciones hasta que las borre. Ctrl+Z deshace.`,
  );

/**
 * Without a code the question names the analysis in general.
 */
export const eliminarLineas = (elegidas: readonly FilaGrilla[], cod: string | null): Promise<void> =>
  eliminar("apu", elegidas, "Eliminar líneas del APU", filas =>
    textoConfirmarBorrado(filas, cod ? `la partida ${cod} (APU)` : "el APU"),
  );
