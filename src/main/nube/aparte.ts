// Juntar miles de filas detendría las ventanas: se hace en otro hilo, con una copia que la obra toma de una vez.
import { once } from "node:events";
import { setImmediate } from "node:timers/promises";
import { Worker } from "node:worker_threads";
import type { SelloHlc } from "@marevia/shared/sync/hlc";
import type { Adelantar, ObraDb } from "../db/filas/obra-db";
import { cargarSql } from "../db/filas/sqlite";
import { Nombres } from "./fundir/nombres";
import { cuantasJunta, type Juntado, juntar, type PorJuntar } from "./juntar";
import { cuantasRepende, type PorRepender, repender } from "./repender";

/** Con menos, arrancar otro hilo tarda más. */
const MUCHAS = 1000;
/** A quien no deja de escribir más vale detenerlo un momento que dejarlo sin sincronizar. */
const INTENTOS = 4;
/** Enviar más de una vez también las detendría. */
const FILAS = 2000;
const BYTES = 4 * 2 ** 20;

export const TAREAS = { juntar, repender };
const CUANTAS = { juntar: cuantasJunta, repender: cuantasRepende };
interface Pedidos {
  juntar: PorJuntar;
  repender: PorRepender;
}
type Tarea = keyof Pedidos;

/** Lo que el otro hilo sabe al empezar. Después recibe la obra, lo que bajó y, con lo demás del pedido, la orden. */
export interface Partida {
  tarea: Tarea;
  nodeId: string;
  appVersion: string;
  ahora: number;
  sello: SelloHlc;
}
export interface Hecho {
  imagen: Uint8Array;
  sello: SelloHlc;
  juntado: Juntado;
}

interface DeLaObra {
  exigirAbierta?(): void;
  adelantar?: Adelantar | undefined;
}

/** Cambia la obra, todo o nada. `antes`, los nombres que tenía. */
export async function hacer<T extends Tarea>(
  db: ObraDb,
  tarea: T,
  pedido: Pedidos[T],
  { exigirAbierta, adelantar }: DeLaObra,
): Promise<{ juntado: Juntado; antes: Nombres }> {
  let intentos = CUANTAS[tarea](db, pedido as never) < MUCHAS ? 0 : INTENTOS;
  while (intentos-- > 0) {
    const [estado, antes] = [db.estado(), new Nombres(db)];
    const { imagen, sello, juntado } = await enOtroHilo(db, tarea, pedido);
    exigirAbierta?.();
    const copia = db.copiar(await cargarSql(), imagen);
    copia.seEscribieron([["proyecto", "proyecto"], ...juntado.cambiaron]);
    // Con lo que se edite entre tanto se empieza otra vez: lo que se juntó no lo tiene.
    if (!(await db.tomarSiSigueIgual(copia, estado, { exigirAbierta, adelantar }))) continue;
    db.reloj.receive(sello);
    return { antes, juntado };
  }
  const antes = new Nombres(db);
  return { antes, juntado: db.deUnaVez(() => TAREAS[tarea](db, pedido as never)) };
}

async function enOtroHilo(db: ObraDb, tarea: Tarea, { filas, ...pedido }: Pedidos[Tarea]): Promise<Hecho> {
  const { nodeId, reloj, sql } = db;
  const imagen = sql.exportar();
  const partida = { tarea, nodeId, appVersion: db.meta().app_version, ahora: db.now(), sello: reloj.last() };
  const hilo = new Worker(new URL("./hilo-juntar.js", import.meta.url), {
    workerData: partida satisfies Partida,
  });
  try {
    const respuesta = once(hilo, "message");
    respuesta.catch(() => {});
    for (let n = 0; n < imagen.length; n += BYTES) {
      await setImmediate();
      const trozo = new Uint8Array(imagen.subarray(n, n + BYTES));
      hilo.postMessage(trozo, [trozo.buffer]);
    }
    for (let n = 0; n < filas.length; n += FILAS) {
      await setImmediate();
      hilo.postMessage(filas.slice(n, n + FILAS));
    }
    hilo.postMessage(pedido);
    const [hecho] = await respuesta;
    return hecho;
  } finally {
    void hilo.terminate();
  }
}
