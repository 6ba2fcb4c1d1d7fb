// Un presupuesto grande tarda segundos. Se trabaja a tramos cortos para que las demás ventanas sigan respondiendo;
// en otro hilo costaría más traer el resultado.
import { setImmediate } from "node:timers/promises";

const TRAMO_MS = 15;
/** Los pasos son de microsegundos: mirar el reloj en cada uno cuesta tanto como darlos. */
const PASOS = 16;
/** Lo que da un paso de milisegundos, para que se mire el reloj tras él. */
export const LARGO = Symbol("largo");

/** Corre el trabajo hasta el final y cede el paso cada pocos milisegundos. */
export async function enTramos<T>(trabajo: Generator<unknown, T>): Promise<T> {
  let hasta = performance.now() + TRAMO_MS;
  for (let n = 1; ; n++) {
    const paso = trabajo.next();
    if (paso.done) return paso.value;
    if ((n % PASOS !== 0 && paso.value !== LARGO) || performance.now() < hasta) continue;
    await setImmediate();
    hasta = performance.now() + TRAMO_MS;
  }
}

export function deCorrido<T>(trabajo: Generator<unknown, T>): T {
  for (;;) {
    const paso = trabajo.next();
    if (paso.done) return paso.value;
  }
}
