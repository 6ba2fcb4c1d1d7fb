// Un archivo que llega de fuera puede estar hecho para no terminar de leerse y detener el programa con todas
// sus obras abiertas: se lee en otro hilo, con plazo y memoria contados.
import { once } from "node:events";
import { Worker } from "node:worker_threads";

const PLAZO_MS = 30_000;
const MEMORIA_MB = 1024;

/** Corre en el otro hilo. Se envía como texto, así que no puede usar nada de fuera. */
export type Lector<T> = (bytes: Uint8Array, cargar: NodeJS.Require) => Promise<T>;

export async function leerAparte<T>(lector: Lector<T>, bytes: Uint8Array, plazo = PLAZO_MS): Promise<T> {
  const guion = `
    const { parentPort, workerData } = require("node:worker_threads");
    const cargar = require("node:module").createRequire(workerData.modulo);
    (${lector})(workerData.bytes, cargar).then(leido => parentPort.postMessage(leido));`;
  const hilo = new Worker(guion, {
    eval: true,
    workerData: { modulo: import.meta.url, bytes },
    resourceLimits: { maxOldGenerationSizeMb: MEMORIA_MB },
  });
  // Vencido el plazo ya nadie lo escucha, y todavía puede quedarse sin memoria.
  hilo.on("error", () => {});
  try {
    const [leido] = await once(hilo, "message", { signal: AbortSignal.timeout(plazo) });
    return leido;
  } finally {
    // Sin esperarlo: el hilo solo se detiene cuando la biblioteca suelta lo que esté haciendo.
    void hilo.terminate();
  }
}
