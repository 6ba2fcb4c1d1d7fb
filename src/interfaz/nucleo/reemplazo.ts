// Lo que llegó de otra persona donde se estaba escribiendo se reemplaza a sabiendas.

import { mostrarAviso } from "./avisos";
import { leerEstado } from "./estado";

export const ultimaSincronizacion = (): string | undefined => leerEstado().sync.ultima;

/** Desde esa sincronización hubo otra: lo que cambió sin tocarlo aquí pudo traerlo ella. */
export const llegoDeOtro = (desde: string | undefined): boolean => ultimaSincronizacion() !== desde;

const LARGO = 80;

/** `suyo`: lo que la otra persona había puesto, como se lee en pantalla. */
export function avisarReemplazo(suyo: string, donde: string, conCtrlZ = "Con Ctrl+Z"): void {
  const breve = suyo.length > LARGO ? `${suyo.slice(0, LARGO).trimEnd()}…` : suyo;
  const hizo = breve ? `puso «${breve}» en` : "vació";
  mostrarAviso(
    "aviso",
    `Mientras usted escribía, otra persona ${hizo} ${donde}.`,
    `Quedó lo que usted escribió. ${conCtrlZ} vuelve lo otro.`,
  );
}
