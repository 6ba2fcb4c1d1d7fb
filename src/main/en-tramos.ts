// Un plano o un presupuesto grande tarda segundos. Se trabaja a tramos cortos para que las demás ventanas sigan
// respondiendo; en otro hilo costaría más traer el resultado.
import { setImmediate } from "node:timers/promises";

const TRAMO_MS = 15;
/** Los pasos son de microsegundos: mirar el reloj en cada uno cuesta tanto como darlos. */
const PASOS = 16;

/** Corre el trabajo hasta el final y cede el paso cada pocos milisegundos. */
export async function enTramos<T>(trabajo: Generator<unknown, T>): Promise<T> {
  let hasta = performance.now() + TRAMO_MS;
  for (let n = 1; ; n++) {
    const paso = trabajo.next();
    if (paso.done) return paso.value;
    if (n % PASOS !== 0 || performance.now() < hasta) continue;
    await setImmediate();
    hasta = performance.now() + TRAMO_MS;
  }
}

/** Para pasos que ya son largos: cede tras cada uno. */
export async function deUnoEnUno(trabajo: Iterable<unknown>): Promise<void> {
  for (const _ of trabajo) await setImmediate();
}

export function deCorrido<T>(trabajo: Generator<unknown, T>): T {
  for (;;) {
    const paso = trabajo.next();
    if (paso.done) return paso.value;
  }
}
