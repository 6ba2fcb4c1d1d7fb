// Cuánto tarda la grilla, la tabla que se edita como hoja de cálculo, en un navegador de verdad.
import { rmSync } from "node:fs";
import { build } from "vite";
import { Navegador } from "../../src/main/escritorio/navegador";
import { carpetaTemporal } from "../apoyo-escritorio";

const PAGINA = "src/interfaz/grilla/grilla.medicion.tsx";

async function construirPagina(): Promise<{ codigo: string; estilos: string }> {
  // The bundle stays in memory, and as an iife it can be pasted into an evaluated expression.
  // NODE_ENV is replaced by hand because a library build leaves it in place and the page has no
  // process object.
  const salida = await build({
    configFile: false,
    logLevel: "error",
    define: { "process.env.NODE_ENV": '"production"' },
    oxc: { jsx: { runtime: "automatic", development: false } },
    build: { write: false, lib: { entry: PAGINA, formats: ["iife"], name: "medicion" } },
  });
  // Vite may return one output, a list of them or a watcher. Flattening covers the first two, and
  // the check for output rejects a watcher or an empty list.
  const [libro] = [salida].flat();
  if (!libro || !("output" in libro)) throw new Error("La página de medición no se construyó.");
  const archivos = { codigo: "", estilos: "" };
  for (const archivo of libro.output) {
    if (archivo.type === "chunk") archivos.codigo += archivo.code;
    else archivos.estilos += archivo.source;
  }
  return archivos;
}

/**
 * Sorts the list in place. With an even count it takes the upper of the two middle values, so 1,
 * 2, 3, 4 gives 3, and an empty list gives 0.
 */
const mediana = (tiempos: number[]) => tiempos.sort((a, b) => a - b)[tiempos.length >> 1] ?? 0;

export async function medir(): Promise<{ nombre: string; ms: number }[]> {
  const { codigo, estilos } = await construirPagina();
  const perfil = carpetaTemporal();
  const navegador = await Navegador.iniciar({ perfil, invisible: true });
  try {
    const { conexion } = navegador;
    const { targetId } = await conexion.send("Target.createTarget", {
      url: "about:blank",
      width: 1440,
      height: 900,
    });
    const { sessionId } = await conexion.send("Target.attachToTarget", { targetId, flatten: true });
    // Order matters here: the root element and the styles are in place before the bundle runs, and
    // the final medir() is the page's own function, whose value the evaluation returns.
    // JSON.stringify turns the styles into a valid string literal whatever quotes or line breaks
    // they contain.
    const expression = `
      document.body.innerHTML = '<div id="raiz"></div>';
      document.head.append(Object.assign(document.createElement("style"), { textContent: ${JSON.stringify(estilos)} }));
      ${codigo}
      medir()`;
    const { result, exceptionDetails } = await conexion
      .sesion(sessionId)
      .send("Runtime.evaluate", { expression, awaitPromise: true, returnByValue: true });
    // An exception in the page does not reject the protocol call. It arrives as data, so it has to
    // be raised here.
    if (exceptionDetails) throw new Error(exceptionDetails.exception?.description);
    const tiempos = result.value as Record<string, number[]>;
    return Object.entries(tiempos).map(([nombre, valores]) => ({ nombre, ms: mediana(valores) }));
  } finally {
    await navegador.cerrar();
    rmSync(perfil, { recursive: true, force: true });
  }
}
