// Un plano o un presupuesto grande tarda segundos. Se trabaja a tramos cortos para que las demás ventanas sigan
// respondiendo; en otro hilo costaría más traer el resultado.
import { setImmediate } from "node:timers/promises";

const TRAMO_MS = 15;

/** Corre el trabajo hasta el final y cede el paso cada pocos milisegundos. */
export async function enTramos<T>(trabajo: Generator<unknown, T>): Promise<T> {
  const ceder = turnos();
  for (;;) {
    const paso = trabajo.next();
    if (paso.done) return paso.value;
    await ceder();
  }
}

/** Cede el paso solo si ya pasó un tramo desde la última vez. */
export function turnos(): () => Promise<void> | undefined {
  let hasta = performance.now() + TRAMO_MS;
  return () => {
    if (performance.now() < hasta) return undefined;
    return setImmediate().then(() => {
      hasta = performance.now() + TRAMO_MS;
    });
  };
}

export function deCorrido<T>(trabajo: Generator<unknown, T>): T {
  for (;;) {
    const paso = trabajo.next();
    if (paso.done) return paso.value;
  }
}
