/*
 * Feeds verificarSustentos one hand-built change to a progress row of quantity 5 and checks
 * whether it throws. The sheet is written to a fresh session first, because the rule reads it from
 * the database, while the before and after rows are passed straight in and never stored. Refused
 * edits come first, then accepted ones, then undoing.
 */
import type { CambioFila, FilaObra } from "@marevia/shared/base/tipos";
import { expect, it } from "vitest";
import { escribir, obraVacia } from "../presupuesto-de-prueba";
import { verificarSustentos } from "./sustentos-reglas";

const avance = (propio = {}): FilaObra => ({ id: "a1", ord: 1, ref: "AV-1", par: "P-1", cant: 5, ...propio });

/** Un avance de 5 con la planilla dada, que alguien edita por otra vía. */
function editar(planilla: object, despues: object, deshacer = false): void {
  const sesion = obraVacia();
  escribir(sesion, "partidas", { cod: "P-1", tipo: "Partida", und: "glb" });
  escribir(sesion, "planilla_avance", { reg: "a1", par: "P-1", tipo: "Fila", ...planilla });
  const cambio: CambioFila = { tbl: "avances", id: "a1", antes: avance(), despues: avance(despues) };
  verificarSustentos(sesion.db, "avances", [cambio], deshacer);
}

it.each([
  ["otra cantidad", { cdir: 5 }, { cant: 6 }, "La cantidad del avance AV-1 sale de su planilla (5.00)."],
  ["con filas por revisar", { cdir: 5, largo: 2 }, { cant: 6 }, "que tiene filas por revisar"],
  [
    "otra partida",
    { cdir: 5 },
    { par: "P-2" },
    "El avance AV-1 tiene planilla de sustento de la partida P-1",
  ],
])("no admite %s", (_, planilla, despues, mensaje) =>
  expect(() => editar(planilla, despues)).toThrow(mensaje),
);

// A lone Nota gives no total and nothing to correct, so 8 passes. In the last case the quantity
// stays at 5, so the sheet total of 9 is not compared.
it.each([
  ["el total de la planilla", { cdir: 6 }, { cant: 6 + 1e-10 }],
  ["cualquier cantidad si nada cuenta", { elem: "Nota" }, { cant: 8 }],
  ["otro dato", { cdir: 9 }, { estado: "Aprobado" }],
])("admite %s", (_, planilla, despues) => expect(() => editar(planilla, despues)).not.toThrow());

it("al deshacer, la cantidad vuelve antes que la planilla; la partida sigue sin cambiar", () => {
  expect(() => editar({ cdir: 5 }, { cant: 6 }, true)).not.toThrow();
  // The item check runs before the early exit for undoing, so this still throws.
  expect(() => editar({ cdir: 5 }, { par: "P-2" }, true)).toThrow("no se cambia su partida");
});
