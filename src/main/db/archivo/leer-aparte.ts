// Un archivo que llega de fuera puede estar hecho para no terminar de leerse y detener el programa con todas
// sus obras abiertas: se lee en otro hilo, con plazo y memoria contados.
import { once } from "node:events";
import { Worker } from "node:worker_threads";

const PLAZO_MS = 30_000;
const MEMORIA_MB = 1024;

/** Corre en el otro hilo. Se envía como texto, así que no puede usar nada de fuera. */
export type Lector<E, T> = (entrada: E, cargar: NodeJS.Require) => Promise<T>;

export async function leerAparte<E, T>(
  lector: Lector<E, T>,
  entrada: E,
  plazo = PLAZO_MS,
  memoria = MEMORIA_MB,
): Promise<T> {
  const guion = `
    const { parentPort, workerData } = require("node:worker_threads");
    const cargar = require("node:module").createRequire(workerData.modulo);
    (${lector})(workerData.entrada, cargar).then(leido => parentPort.postMessage(leido));`;
  const hilo = new Worker(guion, {
    eval: true,
    workerData: { modulo: import.meta.url, entrada },
    resourceLimits: { maxOldGenerationSizeMb: memoria },
  });
  return conHilo(hilo, plazo, memoria, async signal => {
    const [leido] = await once(hilo, "message", { signal });
    return leido;
  });
}

/** Da lo que se recibe del hilo y lo termina. Al pasar el plazo o la memoria, corta la espera. */
export async function conHilo<T>(
  hilo: Worker,
  plazo: number,
  memoria: number,
  recibir: (signal: AbortSignal) => Promise<T>,
): Promise<T> {
  // Vencido el plazo ya nadie lo escucha, y todavía puede quedarse sin memoria.
  hilo.on("error", () => {});
  const corte = new AbortController();
  const hasta = performance.now() + plazo;
  // El límite del hilo no cuenta lo que una biblioteca descomprime; la memoria del programa, sí.
  const tope = process.memoryUsage.rss() + memoria * 2 ** 20;
  const vigia = setInterval(() => {
    if (performance.now() > hasta || process.memoryUsage.rss() > tope) corte.abort();
  }, 50);
  try {
    return await recibir(corte.signal);
  } finally {
    clearInterval(vigia);
    // Sin esperarlo: el hilo solo se detiene cuando la biblioteca suelta lo que esté haciendo.
    void hilo.terminate();
  }
}
