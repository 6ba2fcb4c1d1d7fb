/*
 * Checks that starting a browser rejects instead of hanging when its process has already exited,
 * with the Node binary standing in for the browser.
 */
import { once } from "node:events";
import { mkdtempSync, rmSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { expect, it, vi } from "vitest";
import { lanzarNavegador } from "./lanzar";
import { Navegador } from "./navegador";

it("un navegador que acaba antes de que el programa lo atienda no lo deja esperando", async () => {
  const perfil = mkdtempSync(join(tmpdir(), "navegador-"));
  // Termina al instante: no entiende esas opciones.
  vi.stubEnv("VANTREL_NAVEGADOR", process.execPath);
  // `invisible` also skips the Linux check for a display.
  const opciones = { perfil, invisible: true };
  const lanzado = lanzarNavegador(opciones);
  // After this, `fallo` has already rejected, so `iniciar` learns of the exit from that promise,
  // not from a new event.
  await once(lanzado.proceso, "close");
  await expect(Navegador.iniciar(opciones, lanzado)).rejects.toThrow("el navegador no arrancó");
  vi.unstubAllEnvs();
  rmSync(perfil, { recursive: true });
});
