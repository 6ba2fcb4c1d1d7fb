/*
 * Tests how notices are piled up, merged and retired, reading what is left in the shared state.
 * Time is simulated: lifetimes are checked by moving the fake clock. anotarGesto marks someone as
 * present before each test, since a notice does not expire while nobody is there.
 */
import type { TipoAviso } from "@marevia/shared/programa/ipc";
import { afterEach, beforeEach, expect, it, vi } from "vitest";
import { compactarAvisos, mostrarAviso, seguirEnlace } from "./avisos";
import { type Aviso, fijarEstado, leerEstado } from "./estado";
import { anotarGesto } from "./presencia";

beforeEach(() => {
  vi.useFakeTimers();
  fijarEstado({ avisos: [] });
  anotarGesto();
});
afterEach(() => vi.useRealTimers());

const enPantalla = () => leerEstado().avisos.map(({ texto }) => texto);

it.each<[string, TipoAviso[], TipoAviso, string[]]>([
  ["el leve más antiguo cede su sitio", ["ok", "error", "ok"], "aviso", ["1", "2", "nuevo"]],
  ["el nuevo no se va aunque sea leve", ["aviso", "aviso", "aviso"], "ok", ["Otros 2 avisos", "2", "nuevo"]],
  [
    "sin leves, se reúnen los dos primeros",
    ["aviso", "error", "aviso"],
    "aviso",
    ["Otros 2 avisos", "2", "nuevo"],
  ],
])("con tres avisos y uno más, %s", (_, tipos, nuevo, esperados) => {
  const lista = tipos.map((tipo, id): Aviso => ({ id, tipo, texto: String(id) }));
  // The limit is 3 and the new notice would be the fourth. With ok, error, ok only the first ok
  // goes; with no ok among the earlier ones, 0 and 1 become a single notice.
  const avisos = compactarAvisos(lista, { id: 9, tipo: nuevo, texto: "nuevo" }, 3, () => 10);
  expect(avisos.map(({ texto }) => texto)).toEqual(esperados);
});

it("un aviso reunido sigue contando a todos y conserva la gravedad del peor", () => {
  mostrarAviso("error", "Uno", "línea 1\n  línea 2");
  // Cuatro merges Uno with Dos, and Cinco adds Tres to them, so the count must reach 3: a merged
  // notice counts for those it holds, not for one.
  for (const texto of ["Dos", "Tres", "Cuatro", "Cinco"]) mostrarAviso("aviso", texto);
  const [reunido] = leerEstado().avisos;
  expect(reunido).toMatchObject({ tipo: "error", texto: "Otros 3 avisos" });
  expect(reunido?.detalle).toBe("• Uno — línea 1; línea 2\n• Dos\n• Tres");
  // Vive lo que un error desde que se reunió, no lo que le quedaba al primero.
  vi.advanceTimersByTime(6000);
  expect(enPantalla()).toEqual(["Otros 3 avisos"]);
  // 6000 + 14000 = 20000 ms in all for the merged error; Cuatro and Cinco, of type aviso, were
  // already gone at 6000.
  vi.advanceTimersByTime(14000);
  expect(enPantalla()).toEqual([]);
});

it("el enlace que lleva a otra pantalla retira los avisos leves que había y pliega el suyo; el que no sale de ella, no", async () => {
  fijarEstado({ pantalla: "cierre" });
  mostrarAviso("ok", "Período 2 cerrado.");
  mostrarAviso("aviso", "Falta un índice.");
  const { id } = leerEstado().avisos[1]!;
  await seguirEnlace(id, () => {});
  expect(enPantalla()).toHaveLength(2);
  // Only the ok notice that was there before the jump is withdrawn: the one shown inside the
  // callback is ok as well and stays.
  await seguirEnlace(id, () => {
    fijarEstado({ pantalla: "avances" });
    mostrarAviso("ok", "Período de corte: 3.");
  });
  expect(enPantalla()).toEqual(["Falta un índice.", "Período de corte: 3."]);
  expect(leerEstado().avisos.map(({ plegado }) => plegado)).toEqual([true, undefined]);
});

it("no repite lo que ya está en pantalla, con o sin el nombre del campo", () => {
  mostrarAviso("error", "Escriba un número.");
  // A different type does not make it new either: this aviso says what the error already on screen
  // says.
  mostrarAviso("aviso", "Precio: Escriba un número.");
  mostrarAviso("error", "Escriba un número.");
  expect(enPantalla()).toEqual(["Escriba un número."]);
});

it("el mismo aviso con otro detalle reemplaza al de antes", () => {
  // The second Línea 18 adds nothing and Línea 20 takes the place of the one shown, so a single
  // notice is left.
  for (const linea of ["Línea 18", "Línea 18", "Línea 20"]) mostrarAviso("error", "Fecha no válida.", linea);
  expect(leerEstado().avisos).toMatchObject([{ texto: "Fecha no válida.", detalle: "Línea 20" }]);
});

it("el que llega cuando no hay nadie espera a que alguien vuelva", () => {
  vi.advanceTimersByTime(3_600_000);
  mostrarAviso("aviso", "Otra persona cerró el período 2.");
  vi.advanceTimersByTime(3_600_000);
  expect(enPantalla()).toHaveLength(1);
  anotarGesto();
  // The 6000 ms run from the gesture, not from the arrival an hour earlier.
  vi.advanceTimersByTime(5999);
  expect(enPantalla()).toHaveLength(1);
  vi.advanceTimersByTime(1);
  expect(enPantalla()).toEqual([]);
});
