/*
 * Checks single-instance startup with real locks and sockets in a fresh temporary folder per test.
 * Several starts compete within one process, the winner collects what the others hand over, and
 * releasing it lets a later start take its place. A hand-made connection covers the refusal of a
 * wrong token.
 */
import { mkdtempSync, rmSync, writeFileSync } from "node:fs";
import { createConnection } from "node:net";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { afterEach, beforeEach, expect, it } from "vitest";
import { type Arranque, type Instancia, tomarInstancia } from "./instancia";

let carpeta: string;
beforeEach(() => {
  carpeta = mkdtempSync(join(tmpdir(), "instancia-"));
});
afterEach(() => rmSync(carpeta, { recursive: true }));

const arranque = (n: number): Arranque => ({
  argumentos: ["marevia", `obra ${n}.vantrel`],
  carpeta: `/c${n}`,
});

it("de varios arranques simultáneos queda uno y recibe a los demás, aunque aún no escuche", async () => {
  // Restos de un proceso muerto.
  writeFileSync(join(carpeta, "instancia.sock"), "");
  writeFileSync(join(carpeta, "instancia.ficha"), "vieja");
  // This isn't a SQLite file, so taking the lock must delete it and create it anew.
  writeFileSync(join(carpeta, "instancia.cerrojo"), "dañado por un corte ".repeat(100));
  const resultados = await Promise.all([1, 2, 3].map(n => tomarInstancia(carpeta, arranque(n))));
  const [unica, ...otras] = resultados.filter(instancia => instancia !== null);
  expect(otras).toEqual([]);
  const recibidos: Arranque[] = [];
  unica!.alArrancarOtra(otro => recibidos.push(otro));
  expect(await tomarInstancia(carpeta, arranque(4))).toBeNull();
  // Drops the winner's own start. The fourth has no entry in resultados, so it stays, leaving
  // three.
  const esperados = [1, 2, 3, 4].map(arranque).filter((_, i) => resultados[i] !== unica);
  expect(recibidos).toHaveLength(3);
  // Arrival order among competing starts isn't fixed, so only the contents are compared.
  expect(recibidos).toEqual(expect.arrayContaining(esperados));
  unica!.soltar();
  const siguiente = await tomarInstancia(carpeta, arranque(5));
  expect(siguiente).not.toBeNull();
  siguiente!.soltar();
});

it("no atiende a quien no trae la ficha de la carpeta", async () => {
  const instancia = (await tomarInstancia(carpeta, arranque(1))) as Instancia;
  const recibidos: Arranque[] = [];
  instancia.alArrancarOtra(otro => recibidos.push(otro));
  const conexion = createConnection(join(carpeta, "instancia.sock"));
  // The message is well formed except for its token, so nothing else can cause the refusal.
  conexion.write(`${JSON.stringify({ ficha: "inventada", ...arranque(2) })}\n`);
  const respuesta = await new Promise(resolver => {
    conexion.once("data", resolver).once("close", () => resolver(null));
  });
  expect([respuesta, recibidos]).toEqual([null, []]);
  instancia.soltar();
});
