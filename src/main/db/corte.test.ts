import { fork } from "node:child_process";
import { once } from "node:events";
import { rmSync } from "node:fs";
import { join, resolve } from "node:path";
import { setTimeout as esperar } from "node:timers/promises";
import { build } from "vite";
import { afterAll, beforeAll, expect, it } from "vitest";
import { contextoDePrueba } from "../../../pruebas/sesion-de-prueba";
import { listarRespaldos } from "./archivo/respaldos";
import { ObraSesion } from "./sesion";

const OBRAS = 5;
const CORTES = 10;
// Dentro de node_modules, para que el proceso encuentre el motor de SQLite.
const salida = resolve("node_modules/.prueba-corte");
let ctx: Awaited<ReturnType<typeof contextoDePrueba>>;

beforeAll(async () => {
  ctx = await contextoDePrueba();
  await build({
    configFile: false,
    logLevel: "error",
    ssr: { noExternal: /^@marevia\// },
    build: { ssr: resolve("pruebas/guardar-sin-parar.ts"), outDir: salida, emptyOutDir: true },
  });
}, 30_000);
afterAll(() => {
  for (const carpeta of [salida, ctx.raiz]) rmSync(carpeta, { recursive: true, force: true });
});

function leer(ruta: string): number {
  const obra = ObraSesion.abrir(ctx, ruta, { soloLectura: true });
  const vueltas = new Set(obra.db.listar("partidas").map(({ metd }) => metd!));
  void obra.cerrar();
  expect(vueltas.size).toBe(1);
  return [...vueltas][0]!;
}

it("matar el programa mientras guarda deja la obra anterior o la nueva, entera", async () => {
  const guardadas = await Promise.all(
    Array.from({ length: OBRAS }, async (_, n) => {
      const ruta = join(ctx.raiz, `obra ${n}.vantrel`);
      const obra = ObraSesion.nueva(ctx);
      const filas = Array.from({ length: 300 }, (_, i) => ({
        cod: `${i}`,
        desc: "Muro ".repeat(20),
        metd: 0,
      }));
      obra.guardarFilas("partidas", filas);
      await obra.guardarComo(ruta);
      await obra.cerrar();

      let vuelta = 0;
      for (let corte = 0; corte < CORTES; corte++) {
        const proceso = fork(join(salida, "guardar-sin-parar.js"), [ruta, ctx.carpetaRespaldos]);
        await once(proceso, "message");
        await esperar(Math.random() * 40);
        proceso.kill("SIGKILL");
        await once(proceso, "exit");
        const quedo = leer(ruta);
        expect(quedo).toBeGreaterThanOrEqual(vuelta);
        vuelta = quedo;
      }
      return vuelta;
    }),
  );
  // Si nunca llegó a guardar, no se probó nada.
  expect(Math.max(...guardadas)).toBeGreaterThan(0);
  for (const { archivo } of listarRespaldos(ctx.carpetaRespaldos)) leer(archivo);
}, 300_000);
