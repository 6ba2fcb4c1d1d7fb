// Una obra que lleva meses cerrándose: qué cuesta seguir, y cuánto crece con sus partidas. Cada fila da lo mismo con
// 5 000 partidas y con 20 000.
import { rmSync } from "node:fs";
import { join } from "node:path";
import { setFlagsFromString } from "node:v8";
import { runInNewContext } from "node:vm";
import { enTramos } from "../../src/main/db/filas/en-tramos";
import { ObraSesion } from "../../src/main/db/sesion";
import { ImpresoraNavegador } from "../../src/main/escritorio/impresora";
import { PuenteMotor } from "../../src/main/puente/puente";
import { construirVista } from "../../src/main/puente/vistas";
import { generarPdf } from "../../src/main/reportes/generar-pdf";
import { cerrarMes, obraPorCerrar, puentePorCerrar } from "../obra-por-cerrar";
import { contextoDePrueba } from "../sesion-de-prueba";

const TAMANOS = [5000, 20_000] as const;
const CERRADOS = 12;
/**
 * The first four closings are not measured. The averages come from the remaining eight.
 */
const CALENTAMIENTO = 4;
const MB = 2 ** 20;

type Medida = { nombre: string; ms?: number[]; mb?: number[] };

const tardar = async (tarea: () => unknown): Promise<number> => {
  const inicio = performance.now();
  await tarea();
  return performance.now() - inicio;
};

/** Lo más que el programa deja de atender mientras corre la tarea. */
async function detiene(tarea: () => Promise<unknown>): Promise<number> {
  // Keeps the longest gap between two looks at the clock. While the task holds the event loop the
  // timer cannot fire, so the gap grows by that much.
  let mayor = 0;
  let ultimo = performance.now();
  const mirar = () => {
    mayor = Math.max(mayor, performance.now() - ultimo);
    ultimo = performance.now();
  };
  const reloj = setInterval(mirar, 1);
  await tarea();
  // Closes the last gap by hand. A task that ends in a long synchronous stretch may resume this
  // function before the timer gets another turn, and that stretch would be lost.
  mirar();
  clearInterval(reloj);
  return mayor;
}

// The flag has to be set before the context is created, because gc is exposed in contexts made
// afterwards. Running "gc" there returns the function itself.
setFlagsFromString("--expose-gc");
const limpiar: () => void = runInNewContext("gc");
const enUso = (): number => {
  limpiar();
  return process.memoryUsage().heapUsed / MB;
};

async function medirObra(partidas: number): Promise<Record<string, { ms?: number; mb?: number }>> {
  const { raiz, ...ctx } = await contextoDePrueba();
  const ruta = join(raiz, "antigua.vantrel");
  const sesion = ObraSesion.nueva(ctx, ruta);
  // Thirteen periods for twelve closings, so the work still has an open month at the end.
  sesion.aplicarOperacion("Generar", obraPorCerrar({ partidas, periodos: CERRADOS + 1 }), {});
  const puente = puentePorCerrar(sesion);
  const cerrar = () => {
    cerrarMes(sesion, puente);
    construirVista(sesion, puente, "panel");
  };
  for (let n = 0; n < CALENTAMIENTO; n++) cerrar();
  // Memory is read first, so its forced collection finishes before the clock starts. At the other
  // end the time is taken before the second reading, for the same reason: 800 ms over eight
  // closings gives 100 ms each.
  const [antes, inicio] = [enUso(), performance.now()];
  for (let n = CALENTAMIENTO; n < CERRADOS; n++) cerrar();
  const veces = CERRADOS - CALENTAMIENTO;
  const unCierre = (performance.now() - inicio) / veces;
  const retiene = (enUso() - antes) / veces;
  // The session is closed before the same file is opened again, so what follows measures a work
  // loaded from disk.
  await sesion.cerrar();

  let abierta!: ObraSesion;
  let motor!: PuenteMotor;
  const leer = await detiene(async () => {
    abierta = ObraSesion.abrir(ctx, ruta);
    await new Promise(setImmediate);
    await enTramos(abierta.db.adelantarListado("cierre_detalle"));
  });
  // The bridge is created inside the timed task, so the calculation that the first Panel needs is
  // part of its cost. The same bridge is then reused for the PDF.
  const panel = await tardar(() => {
    motor = new PuenteMotor(abierta, () => {});
    construirVista(abierta, motor, "panel");
  });
  // Changes one field so that the first save after opening has something to write.
  abierta.guardarFilas("proyecto", [{ id: "proyecto", cliente: "MTC" }]);
  const guardar = await detiene(() => abierta.guardar());

  const navegador = new ImpresoraNavegador(join(raiz, "perfil"));
  const rutas = { usuario: raiz, documentos: raiz, temporal: raiz };
  const programa = { escritorio: { impresora: navegador, rutas }, ent: { config: {} } };
  // Timed once and with a newly created printer, so any browser start-up is included.
  const imprimir = await tardar(() =>
    generarPdf(programa, join(raiz, "pagina"), { s: abierta, motor }, { reporte: "fichas" }),
  );
  await navegador.cerrar();
  await abierta.cerrar();
  rmSync(raiz, { recursive: true, force: true });
  return {
    "cerrar un mes": { ms: unCierre },
    "lo que cada cierre deja en memoria": { mb: retiene },
    "lo más que abrirla detiene las ventanas": { ms: leer },
    "y después, el Panel": { ms: panel },
    "lo más que las detiene el primer guardado": { ms: guardar },
    "todos sus análisis en PDF": { ms: imprimir },
  };
}

export async function medir(): Promise<Medida[]> {
  // The awaits inside the literal run one size after the other. Heap use belongs to the whole
  // process, so overlapping runs would mix their memory figures.
  const [chica, grande] = [await medirObra(TAMANOS[0]), await medirObra(TAMANOS[1])];
  // Pairs the small and the large value under each name. Comparing with undefined keeps a
  // legitimate 0, which a plain truth test would drop.
  return Object.entries(chica).map(([nombre, { ms, mb }]) => ({
    nombre,
    ...(ms !== undefined && { ms: [ms, grande[nombre]!.ms!] }),
    ...(mb !== undefined && { mb: [mb, grande[nombre]!.mb!] }),
  }));
}
