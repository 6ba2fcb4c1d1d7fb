/*
 * Runs enSuLugar against a session created in a temporary folder and checks the order in which the
 * table lists its rows afterwards. The same five rows of subpresupuesto 001 are loaded before each
 * test, and the folder is removed after it. The save helper passes a batch through enSuLugar and
 * stores what comes back, so the listed order reflects the ord values assigned there. Saving a
 * lone row with an id follows the cell-by-cell path, while batches and rows without an id are
 * placed by the general one.
 */
import { rmSync } from "node:fs";
import { join } from "node:path";
import { afterEach, beforeEach, expect, it } from "vitest";
import { contextoDePrueba } from "../../../../pruebas/sesion-de-prueba";
import type { FilaParcial } from "../../db/filas/filas-db";
import { ObraSesion } from "../../db/sesion";
import { enSuLugar } from "./orden-partidas";

let sesion: ObraSesion;
let raiz: string;

beforeEach(async () => {
  const { raiz: carpeta, ...ctx } = await contextoDePrueba();
  raiz = carpeta;
  sesion = ObraSesion.nueva(ctx, join(raiz, "obra.vantrel"));
  guardar(["01", "01.01", "01.02", "02", "02.01"].map(item => ({ id: item, item, subp: "001" })));
});
afterEach(async () => {
  // The session must be closed before its folder goes: the obra file lives inside it, and some
  // platforms refuse to delete an open file.
  await sesion.cerrar();
  rmSync(raiz, { recursive: true, force: true });
});

const guardar = (filas: readonly FilaParcial[]) =>
  sesion.guardarFilas(
    "partidas",
    enSuLugar(sesion, filas).map(fila => ({ ...(!fila.id && { tipo: "Título" }), ...fila })),
  );
const lista = () => sesion.db.listado("partidas").map(({ item }) => item);

it.each([
  ["tras la última de su capítulo", ["01.03"], "01 01.01 01.02 01.03 02 02.01"],
  ["en orden entre las pegadas con ella", ["01.03", "01.04"], "01 01.01 01.02 01.03 01.04 02 02.01"],
  ["1.10 después de 1.9", ["01.9", "01.10"], "01 01.01 01.02 01.9 01.10 02 02.01"],
  ["antes de todas", ["00"], "00 01 01.01 01.02 02 02.01"],
  ["al final si nada la sigue", ["03"], "01 01.01 01.02 02 02.01 03"],
])("una partida nueva queda %s", (_, items, esperada) => {
  // No row carries an id, so even a lone one skips the cell-by-cell path. For "00" nothing
  // precedes it: tras is -1 and its ord becomes that of "01" minus 1 plus 0.001.
  guardar(items.map(item => ({ item, subp: "001" })));
  expect(lista().join(" ")).toBe(esperada);
});

it("busca su lugar solo entre las de su subpresupuesto", () => {
  guardar(["01", "02"].map(item => ({ item, subp: "002" })));
  guardar([{ item: "01.01", subp: "002" }]);
  expect(lista().slice(5)).toEqual(["01", "01.01", "02"]);
});

it("no mueve las partidas que ya estaban", () => {
  guardar([{ id: "01.02", item: "09" }]);
  expect(lista()).toEqual(["01", "01.01", "09", "02", "02.01"]);
});

it("la que se escribe celda por celda llega a su lugar al saberse su subpresupuesto", () => {
  guardar([{ id: "nueva", item: "01.03" }]);
  guardar([{ id: "nueva", desc: "Solado" }]);
  expect(lista().at(-1)).toBe("01.03");
  guardar([{ id: "nueva", subp: "001" }]);
  expect(lista()).toEqual(["01", "01.01", "01.02", "01.03", "02", "02.01"]);
  // The row already had an item, yet it moves again because it is still the last one created in
  // this session; an older row would stay put.
  guardar([{ id: "nueva", item: "03" }]);
  expect(lista().at(-1)).toBe("03");
});

it("el adicional que se escribe celda por celda bajo un contrato sin dividir queda junto", () => {
  sesion.borrarFilas("partidas", ["01", "01.01", "01.02", "02", "02.01"]);
  guardar(["01", "01.01", "01.02"].map(item => ({ id: `c${item}`, item })));
  for (const item of ["01", "01.01", "01.02"]) {
    guardar([{ id: item, item }]);
    // Without a subpresupuesto, "01" sorts among the undivided rows, right after c01. Receiving
    // 002, which has no rows yet, sends it to the end, and the next ones then line up behind it.
    guardar([{ id: item, subp: "002" }]);
    guardar([{ id: item, desc: `Partida ${item}` }]);
  }
  const ids = sesion.db.listado("partidas").map(({ id }) => id);
  expect(ids.join(" ")).toBe("c01 c01.01 c01.02 01 01.01 01.02");
});

it("las que se crean sin ítem llegan a su lugar al numerarlas, en cualquier orden", () => {
  const nuevas = ["01.03", "02.02", "01.04", "02.03", "01.05"];
  for (const id of nuevas) guardar([{ id, desc: `Partida ${id}` }]);
  // Index 4 is the last one created; the others move because they receive a subpresupuesto they
  // lacked.
  for (const i of [3, 0, 4, 1, 2]) {
    guardar([{ id: nuevas[i], item: nuevas[i] }]);
    guardar([{ id: nuevas[i], subp: "001" }]);
  }
  expect(lista().join(" ")).toBe("01 01.01 01.02 01.03 01.04 01.05 02 02.01 02.02 02.03");
});

it("repartir en subpresupuestos la lista de una obra que no los tenía no mueve nada", () => {
  const sinSubp = ["03", "03.01", "03.02", "04", "04.01"];
  guardar(sinSubp.map(item => ({ id: item, item })));
  const antes = lista();
  for (const id of ["04", "03", "03.02", "04.01", "03.01"]) guardar([{ id, subp: "002" }]);
  expect(lista()).toEqual(antes);
});

it("miles pegadas en medio conservan su orden", () => {
  const items = Array.from({ length: 2500 }, (_, i) => `01.02.${i + 1}`);
  guardar(items.map(item => ({ item, subp: "001" })));
  expect(lista()).toEqual(["01", "01.01", "01.02", ...items, "02", "02.01"]);
});
