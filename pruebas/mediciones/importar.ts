// Importar un presupuesto de S10 de 5 000 partidas: cuánto tarda y cuánto detiene a las demás ventanas.
import { writeFileSync } from "node:fs";
import { join } from "node:path";
import { setTimeout } from "node:timers/promises";
import type { CanalInvoke } from "@marevia/shared/programa/ipc";
import ExcelJS, { type CellValue } from "exceljs";
import { libroS10 } from "../../src/main/servicios/importar/s10-de-prueba";
import { canalesDePrueba } from "../canales-de-prueba";

const VECES = 5;
/** Lo que sigue a la respuesta: el cálculo y las vistas. */
const DESPUES_MS = 600;

async function escribirLibro(ruta: string): Promise<void> {
  const libro = new ExcelJS.Workbook();
  for (const [nombre, filas] of Object.entries(libroS10({ partidas: 5000 }))) {
    // Formula cells come as objects with f and v, and just the value is written: { f: "A1*2", v:
    // 10 } becomes 10. Null is tested first because typeof null is also "object".
    const valores = filas.map(fila =>
      fila.map(celda => (celda !== null && typeof celda === "object" && "f" in celda ? celda.v : celda)),
    );
    libro.addWorksheet(nombre).addRows(valores as CellValue[][]);
  }
  writeFileSync(ruta, new Uint8Array(await libro.xlsx.writeBuffer()));
}

export async function medir(): Promise<{ nombre: string; ms: number }[]> {
  const prueba = await canalesDePrueba({ test: true });
  const ruta = join(prueba.escritorio.raiz, "s10.xlsx");
  await escribirLibro(ruta);
  await prueba.abrirObra();

  let [vuelta, parada] = [0, 0];
  // Measures stalls by the gap between ticks of a 1 ms timer. If the event loop is held for 80 ms,
  // the next tick arrives about 80 ms late and parada keeps that gap if it is the largest so far.
  const reloj = setInterval(() => {
    const ahora = performance.now();
    parada = Math.max(parada, ahora - vuelta);
    vuelta = ahora;
  }, 1);
  const tiempos = new Map<string, number[]>();
  const anotar = (nombre: string, ms: number) => tiempos.set(nombre, [...(tiempos.get(nombre) ?? []), ms]);
  const pedir = async <T>(nombre: string, canal: CanalInvoke, datos = {}): Promise<T> => {
    // Both values restart together. Without a fresh vuelta, the first tick could count time from
    // before this request.
    [vuelta, parada] = [performance.now(), 0];
    const inicio = vuelta;
    const respuesta = await prueba.pedir<T>(canal, datos);
    anotar(nombre, performance.now() - inicio);
    await setTimeout(DESPUES_MS);
    // The response time was noted before the pause, so it excludes those 600 ms. The longest stall
    // is read after it, so it also covers work that goes on once the answer has arrived.
    anotar(`${nombre}: lo más que se detienen las ventanas`, parada);
    return respuesta;
  };
  for (let i = 0; i < VECES; i++) {
    // The three steps form a chain: the preview yields the token that the import needs, and the
    // undo acts on that import before the next round.
    const { token } = await pedir<{ token: string }>("vista previa", "s10:previa", { ruta });
    await pedir("importar", "s10:importarEnObra", { token });
    await pedir("deshacer", "datos:deshacer");
  }
  clearInterval(reloj);
  await prueba.app.cerrarTodo();
  prueba.escritorio.limpiar();
  // Each name collects one value per round, so index 2 is the middle of five. The Map keeps
  // insertion order, which keeps each stall figure right after its response time.
  return [...tiempos].map(([nombre, ms]) => ({ nombre, ms: ms.sort((a, b) => a - b)[VECES >> 1]! }));
}
