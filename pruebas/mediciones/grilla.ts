import puppeteer from "puppeteer-core";
import { build } from "vite";
import { buscarNavegador } from "../../scripts/buscar-navegador.mjs";

const PAGINA = "src/interfaz/grilla/grilla.medicion.tsx";

async function construirPagina(): Promise<{ codigo: string; estilos: string }> {
  const salida = await build({
    configFile: false,
    logLevel: "error",
    define: { "process.env.NODE_ENV": '"production"' },
    oxc: { jsx: { runtime: "automatic", development: false } },
    build: { write: false, lib: { entry: PAGINA, formats: ["iife"], name: "medicion" } },
  });
  const [libro] = [salida].flat();
  if (!libro || !("output" in libro)) throw new Error("La página de medición no se construyó.");
  const archivos = { codigo: "", estilos: "" };
  for (const archivo of libro.output) {
    if (archivo.type === "chunk") archivos.codigo += archivo.code;
    else archivos.estilos += archivo.source;
  }
  return archivos;
}

const mediana = (tiempos: number[]) => tiempos.sort((a, b) => a - b)[tiempos.length >> 1] ?? 0;

export async function medir(): Promise<{ nombre: string; ms: number }[]> {
  const { codigo, estilos } = await construirPagina();
  const navegador = await puppeteer.launch({
    executablePath: buscarNavegador() ?? undefined,
    args: ["--no-sandbox"],
    defaultViewport: { width: 1440, height: 900 },
  });
  try {
    const pagina = await navegador.newPage();
    await pagina.setContent(`<style>${estilos}</style><div id="raiz"></div>`);
    await pagina.addScriptTag({ content: codigo });
    const tiempos = (await pagina.evaluate("medir()")) as Record<string, number[]>;
    return Object.entries(tiempos).map(([nombre, valores]) => ({ nombre, ms: mediana(valores) }));
  } finally {
    await navegador.close();
  }
}
