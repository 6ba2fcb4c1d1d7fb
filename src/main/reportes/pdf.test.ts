import { mkdirSync, readdirSync, statSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { afterEach, beforeEach, expect, it } from "vitest";
import { EscritorioFalso } from "../escritorio/falso";
import type { DocumentoReporte } from "./pagina";
import { buscarFuentes, htmlAPdf, quitarPaginasAbandonadas } from "./pdf";

const doc = (titulo: string): DocumentoReporte => ({
  titulo,
  cuerpo: titulo,
  horizontal: true,
  obra: "Puente",
  membrete: "Andina",
  empresaSub: "",
  logoDataUri: null,
  ocultarMarcaSoftware: true,
  pie: "Costo al: —",
});

let escritorio: EscritorioFalso;
beforeEach(() => {
  escritorio = new EscritorioFalso();
});
afterEach(() => escritorio.limpiar());

it("cada impresión usa su propio archivo, que solo lee el usuario, y de una en una", async () => {
  const { temporal } = escritorio.rutas;
  const vistos: string[] = [];
  let simultaneas = 0;
  escritorio.impresora.pdf = async archivo => {
    expect(++simultaneas).toBe(1);
    expect(readdirSync(temporal)).toHaveLength(1);
    if (process.platform !== "win32") expect(statSync(archivo).mode & 0o777).toBe(0o600);
    vistos.push(archivo);
    await new Promise(resolver => setTimeout(resolver, 5));
    simultaneas--;
    if (vistos.length === 1) throw new Error("sin papel");
    return new Uint8Array([vistos.length]);
  };
  const resultados = await Promise.allSettled(
    ["a", "b", "c"].map(titulo => htmlAPdf(escritorio, doc(titulo), escritorio.raiz)),
  );
  expect(resultados.map(r => r.status)).toEqual(["rejected", "fulfilled", "fulfilled"]);
  expect(new Set(vistos).size).toBe(3);
  expect(readdirSync(temporal)).toEqual([]);
});

it("solo se borran las páginas de un programa que ya terminó", () => {
  const { temporal } = escritorio.rutas;
  const [muerta, viva] = [999_999_999, process.pid].map(pid => `vantrel-rep-${pid}-x.html`);
  for (const nombre of [muerta!, viva!]) writeFileSync(join(temporal, nombre), "");
  quitarPaginasAbandonadas(temporal);
  expect(readdirSync(temporal)).toEqual([viva]);
});

it("la página lleva la tipografía del programa y la hoja, su encabezado y su pie", async () => {
  const pagina = join(escritorio.raiz, "pagina con espacios");
  mkdirSync(join(pagina, "assets"), { recursive: true });
  writeFileSync(join(pagina, "assets", "inter-latin-600-normal-Ab1.woff2"), "");
  writeFileSync(join(pagina, "assets", "inter-latin-400-normal-Ab1.woff"), "");
  expect(buscarFuentes(pagina)).toEqual({
    regular: undefined,
    semibold: expect.stringMatching(/^file:\/\/.*pagina%20con%20espacios.*600-normal-Ab1\.woff2$/),
  });
  await htmlAPdf(escritorio, doc("Kárdex"), pagina);
  const [{ html, opciones }] = escritorio.impresora.impresos as [{ html: string; opciones: object }];
  expect(html).toContain("inter-latin-600-normal-Ab1.woff2");
  expect(html).toContain('@top-right { content: "Kárdex"');
  expect(html).toContain('@bottom-right { content: "Costo al: —');
  expect(opciones).toEqual({ horizontal: true, etiquetado: true });
});
