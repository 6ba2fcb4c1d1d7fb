// Corre en su propio hilo: recibe una copia de la obra y lo que bajó, y la devuelve con todo junto.
import { parentPort, workerData } from "node:worker_threads";
import type { FilaNube } from "@marevia/shared/nube/formato";
import { componer } from "../composicion";
import { ObraDb } from "../db/filas/obra-db";
import { cargarSql } from "../db/filas/sqlite";
import { type Hecho, type Partida, TAREAS } from "./aparte";

componer();
const SQL = await cargarSql();
const puerto = parentPort!;
const { tarea, nodeId, appVersion, ahora, sello }: Partida = workerData;
const imagen: Uint8Array[] = [];
const filas: FilaNube[] = [];
puerto.on("message", (llega: Uint8Array | FilaNube[] | object) => {
  if (llega instanceof Uint8Array) imagen.push(llega);
  else if (Array.isArray(llega)) for (const fila of llega) filas.push(fila);
  else juntar(llega);
});

function juntar(pedido: object): void {
  const db = ObraDb.abrir(SQL, Buffer.concat(imagen), { nodeId, appVersion, now: () => ahora });
  db.reloj.receive(sello);
  const juntado = db.deUnaVez(() => TAREAS[tarea](db, { ...pedido, filas } as never));
  // Lo que da la base de datos no se puede ceder a otro hilo: su copia, sí.
  const hecho: Hecho = { imagen: new Uint8Array(db.sql.exportar()), sello: db.reloj.last(), juntado };
  puerto.postMessage(hecho, [hecho.imagen.buffer as ArrayBuffer]);
}
