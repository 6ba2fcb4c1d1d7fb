// Lo que necesitan las pruebas con ventanas: el puente construido, una pantalla virtual y una carpeta temporal.
import { spawn } from "node:child_process";
import { mkdtempSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { build } from "vite";

/** El puente tal como lo recibe la página: un solo guion. */
export async function construirPuente(): Promise<string> {
  const salida = await build({
    configFile: false,
    logLevel: "error",
    build: {
      write: false,
      lib: { entry: join(import.meta.dirname, "../src/enlace/index.ts"), formats: ["iife"], name: "_" },
    },
  });
  const [resultado] = salida as { output: { code: string }[] }[];
  return resultado!.output[0]!.code;
}

export interface Pantalla {
  kill(): void;
}

/** Las ventanas de verdad necesitan una pantalla; sin ella se abre una virtual. */
export async function asegurarPantalla(): Promise<Pantalla | null> {
  if (process.env.DISPLAY || process.platform !== "linux") return null;
  const xvfb = spawn("Xvfb", ["-displayfd", "1", "-screen", "0", "1600x1000x24"], {
    stdio: ["ignore", "pipe", "ignore"],
  });
  const numero = await new Promise<string>((resolver, rechazar) => {
    xvfb.once("error", rechazar);
    xvfb.stdout.once("data", (datos: Buffer) => resolver(String(datos).trim()));
  });
  process.env.DISPLAY = `:${numero}`;
  return {
    kill() {
      // La siguiente que se pida en este proceso abre la suya.
      delete process.env.DISPLAY;
      xvfb.kill();
    },
  };
}

export const carpetaTemporal = (): string => mkdtempSync(join(tmpdir(), "marevia-prueba-"));
