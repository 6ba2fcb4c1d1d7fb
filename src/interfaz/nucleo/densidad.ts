// La vista compacta: filas más bajas y menos aire. La recuerda la página.

import { escribirLocal, leerLocal } from "./local";
import { crearSenal } from "./senal";

const CLAVE = "mv.compacto";
const compacta = crearSenal(leerLocal(CLAVE) === "1");

export const useVistaCompacta = (): boolean => compacta.useValor(c => c);

export function fijarVistaCompacta(activa: boolean): void {
  escribirLocal(CLAVE, activa ? "1" : "0");
  compacta.fijar(activa);
}
