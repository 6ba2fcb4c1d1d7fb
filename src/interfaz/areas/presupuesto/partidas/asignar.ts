// Pasar partidas y títulos a otro subpresupuesto.

import type { FilaGrilla } from "../../../grilla/tipos";
import { type CampoDialogo, pedirConfirmacion, pedirDatos } from "../../../kit/dialogos";
import { mostrarAviso } from "../../../nucleo/avisos";
import type { CodigoYNombre } from "../../../nucleo/formato";
import { codigoYDescripcion } from "../../../nucleo/formato";
import { invocarConAviso } from "../../../nucleo/peticiones";

const TITULO = "Asignar a subpresupuesto";

export const campoSubpresupuesto = (
  subpresupuestos: readonly CodigoYNombre[],
  propuesto: string | null,
): CampoDialogo => ({
  clave: "subp",
  etiqueta: "Subpresupuesto",
  opciones: subpresupuestos.map(subp => [subp.cod, codigoYDescripcion(subp)]),
  valor: propuesto || subpresupuestos[0]?.cod,
});

interface Respuesta {
  ok: boolean;
  mensaje?: string;
  /** Lo que el usuario debe consentir para seguir. */
  confirmar?: string;
}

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
  if (!valores) return;
  const datos = { op: "asignar", ids, subp: valores.subp };
  let respuesta = await invocarConAviso<Respuesta>("subp:operar", datos);
  if (respuesta?.ok === false && respuesta.confirmar) {
    if (!(await pedirConfirmacion(TITULO, respuesta.confirmar, "Asignar"))) return;
    respuesta = await invocarConAviso<Respuesta>("subp:operar", { ...datos, confirmado: true });
  }
  if (respuesta?.mensaje) mostrarAviso("ok", respuesta.mensaje);
}
