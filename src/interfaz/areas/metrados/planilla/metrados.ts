// Cómo se guarda una planilla de metrados del presupuesto.

import type { FormaPlanilla } from "@marevia/shared/metrados/metrados-planilla";
import type { FilaGrilla } from "../../../grilla/tipos";
import { textoConteo } from "../../../nucleo/formato";
import { operar } from "../datos";
import { esGrupo } from "./filas";
import type { OperacionPlanilla, Planilla } from "./operaciones";

/**
 * The names the server operation expects for each action of the sheet. Being a Record over
 * OperacionPlanilla, it will not compile if an action is added without its name.
 */
const OPERACIONES: Readonly<Record<OperacionPlanilla, string>> = {
  guardar: "guardarFilas",
  agregar: "agregarFila",
  descuento: "descuento",
  mover: "moverAGrupo",
  eliminar: "eliminarFilas",
};

export function textoBorrado(elegidas: readonly FilaGrilla[], filas: readonly FilaGrilla[]): string {
  // Rows point to their group by id, so these ids are enough to count what goes with it: one
  // chosen group with 3 rows adds "Se eliminan también las 3 filas de su grupo."
  const grupos = new Set(elegidas.filter(esGrupo).map(({ id }) => id));
  // String lets a row without a group be compared too; its "null" or "undefined" matches none of
  // the chosen ids.
  const miembros = filas.filter(({ grupo }) => grupos.has(String(grupo))).length;
  const suyo = grupos.size > 1 ? "de sus grupos" : "de su grupo";
  const arrastra =
    miembros === 0
      ? ""
      : miembros === 1
        ? ` Se elimina también la fila ${suyo}.`
        : ` Se eliminan también las ${miembros} filas ${suyo}.`;
  const cuales =
    grupos.size === 0 && elegidas.length === 1
      ? "la fila seleccionada"
      : textoConteo(elegidas.length, "fila", "filas");
  return `¿Eliminar ${cuales}?${arrastra} Ctrl+Z deshace.`;
}

const TEXTOS: Planilla["textos"] = {
  ejemploGrupo: "Primer piso, eje A, zapatas Z-1…",
  sinDescuento: "Seleccione las filas que son descuento (vanos, cruces).",
  borrado: textoBorrado,
};

/**
 * seccionesAnteriores holds just for sections without a template. While it does, cambioCompleto
 * does not turn an old row into "Fila" when its quantities are edited.
 */
export const planillaMetrados = (
  filas: readonly FilaGrilla[],
  forma: FormaPlanilla,
  plantilla: string | null,
  cod?: string,
): Planilla => ({
  forma,
  filas,
  seccionesAnteriores: forma === "secc" && plantilla === null,
  // The request is spread last, so a key op or cod inside it would replace the ones set here.
  enviar: (que, pedido, textoOk) => operar({ op: OPERACIONES[que], cod, ...pedido }, textoOk),
  textos: TEXTOS,
});
