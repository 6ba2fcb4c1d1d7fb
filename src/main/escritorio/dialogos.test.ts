/*
 * Exercises `crearDialogos` against a real temporary folder, with the system dialog mocked and a
 * bare object standing in for the window's page. The mocked dialog returns the path it was
 * offered, so the results show what `dialogos.ts` adds afterwards: the extension, the replacement
 * question and the in-window fallback. Both tests share the folder, and files made by one remain
 * for the next.
 */
import { mkdtempSync, rmSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { afterAll, expect, it, vi } from "vitest";
import type { Cuadro } from "../../enlace/mensajes";
import { crearDialogos } from "./dialogos";
import type { VentanaNavegador } from "./ventana-nativa";

const carpeta = mkdtempSync(join(tmpdir(), "dialogos-"));
afterAll(() => rmSync(carpeta, { recursive: true }));

/**
 * `vi.mock` is hoisted above the imports, so the function its factory uses must be hoisted as
 * well.
 */
const elegir = vi.hoisted(() => vi.fn(async ({ inicio }: { inicio: string }) => inicio));
vi.mock("./cuadros-sistema", () => ({ cuadrosDelSistema: () => ({ elegir }) }));

it("al nombre escrito sin extensión le pone la suya, y entonces pregunta si ya existe", async () => {
  writeFileSync(join(carpeta, "Puente.vantrel"), "");
  let boton = 0;
  const pagina = {
    // The veil asks with no buttons and its answer is ignored; only the replacement question
    // receives `boton`.
    preguntar: async ({ botones }: Cuadro) => ({ boton: botones.length > 0 ? boton : 0 }),
    quitarCuadro: () => {},
  };
  const ventana = { pagina, mostrar: () => {}, enfocar: () => {} } as unknown as VentanaNavegador;
  const dialogos = crearDialogos(() => [ventana], carpeta);
  const filtros = [{ nombre: "Obras", extensiones: ["vantrel"] }];
  const guardar = (nombre: string) =>
    dialogos.guardarArchivo(null, { titulo: "Guardar", propuesta: join(carpeta, nombre), filtros });
  expect(await guardar("Puente")).toBe(join(carpeta, "Puente.vantrel"));
  boton = 1;
  // Button 1 declines replacing the existing file, giving null. `Canal.vantrel` does not exist
  // yet, so no question is asked.
  expect([await guardar("Puente"), await guardar("Canal")]).toEqual([null, join(carpeta, "Canal.vantrel")]);
});

it("si el sistema no puede mostrar su cuadro, se elige dentro de la ventana", async () => {
  writeFileSync(join(carpeta, "Canal.vantrel"), "");
  elegir.mockRejectedValueOnce(new Error("PowerShell no pudo mostrar el cuadro."));
  const pagina = {
    preguntar: async ({ lista = [] }: Cuadro) => ({ boton: 0, elemento: lista.indexOf("Canal.vantrel") }),
    quitarCuadro: () => {},
  };
  const ventana = { pagina, mostrar: () => {}, enfocar: () => {} } as unknown as VentanaNavegador;
  const abierto = await crearDialogos(() => [ventana], carpeta).abrirArchivo(null, { titulo: "Abrir" });
  expect(abierto).toBe(join(carpeta, "Canal.vantrel"));
});
