// Pasar partidas y títulos a otro subpresupuesto.

import type { FilaGrilla } from "../../../grilla/tipos";
import { type CampoDialogo, operarConPermiso, pedirDatos } from "../../../kit/dialogos";
import { mostrarAviso } from "../../../nucleo/avisos";
import type { CodigoYNombre } from "../../../nucleo/formato";
import { codigoYDescripcion } from "../../../nucleo/formato";

/**
 * Moves the selected items and titles to another subbudget: it checks that something is selected,
 * asks for the destination, and sends all the ids in one operation through `operarConPermiso`. The
 * field builder is exported because inserting from the library asks for a subbudget in the same
 * way.
 */
const TITULO = "Asignar a subpresupuesto";

/**
 * An empty or null proposal falls back to the first subbudget; if the list is empty too, the field
 * starts with no value.
 */
export const campoSubpresupuesto = (
  subpresupuestos: readonly CodigoYNombre[],
  propuesto: string | null,
): CampoDialogo => ({
  clave: "subp",
  etiqueta: "Subpresupuesto",
  opciones: subpresupuestos.map(subp => [subp.cod, codigoYDescripcion(subp)]),
  valor: propuesto || subpresupuestos[0]?.cod,
});

export async function asignarASubpresupuesto(
  elegidas: readonly FilaGrilla[],
  subpresupuestos: readonly CodigoYNombre[],
  filtro: string,
): Promise<void> {
  const ids = elegidas.map(({ id }) => id);
  if (ids.length === 0) {
    mostrarAviso("aviso", "Seleccione las filas de Partidas (títulos y partidas) que quiere asignar.");
    return;
  }
  const cuantas = ids.length === 1 ? "1 fila seleccionada" : `${ids.length} filas seleccionadas`;
  const valores = await pedirDatos(
    TITULO,
    [campoSubpresupuesto(subpresupuestos, filtro)],
    "Asignar",
    `${cuantas}. El ítem debe ser único dentro del subpresupuesto.`,
  );
  // A cancelled dialog ends here, before anything is sent.
  if (!valores) return;
  const datos = { op: "asignar", ids, subp: valores.subp };
  const respuesta = await operarConPermiso("subp:operar", datos, TITULO, "Asignar");
  // Shows a notice only when the reply is a success that carries text; in the other cases this
  // function adds none of its own.
  if (respuesta?.ok && respuesta.mensaje) mostrarAviso("ok", respuesta.mensaje);
}
