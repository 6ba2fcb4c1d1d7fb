/*
 * Exercises attachments through the test channels: adding from the file dialog, listing, opening
 * and deleting, and then the cases where adding is refused. The dialog answers and the files
 * opened are simulated by the test desktop, which also records what would have reached the system.
 */
import { existsSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { afterEach, beforeEach, expect, it } from "vitest";
import { type CanalesDePrueba, canalesDePrueba } from "../../../pruebas/canales-de-prueba";

let prueba: CanalesDePrueba;
beforeEach(async () => {
  prueba = await canalesDePrueba();
  const sesion = await prueba.abrirObra();
  // Rows have to be saved beforehand, because a file cannot be attached to one that does not
  // exist.
  sesion.guardarFilas("costos", [{ id: "c1" }, { id: "c2" }]);
});
afterEach(async () => {
  await prueba.app.cerrarTodo();
  prueba.escritorio.limpiar();
});

it("cada fila tiene sus sustentos: se agregan de un cuadro, se abren y se quitan", async () => {
  const { escritorio, pedir } = prueba;
  const [factura, macro] = ["factura.pdf", "macro.xlsm"].map(nombre => join(escritorio.raiz, nombre));
  for (const ruta of [factura!, macro!]) writeFileSync(ruta, "x");
  const c1 = { ref_tbl: "costos", ref_id: "c1" };
  // Answers are used up in order: null cancels the first dialog, then come the PDF and the macro
  // workbook.
  escritorio.dialogos.responder(null, factura!, macro!);
  expect(await pedir("adj:agregar", c1)).toBeNull();
  const { id } = await pedir<{ id: string }>("adj:agregar", c1);
  const otro = await pedir<{ id: string }>("adj:agregar", { ...c1, ref_id: "c2" });
  const listar = () => pedir<object[]>("adj:listar", c1);
  // The workbook went to `c2`, so the list for `c1` must not include it.
  expect(await listar()).toEqual([
    { id, nombre: "factura.pdf", mime: "application/pdf", sha256: expect.any(String), fotoInforme: false },
  ]);

  const abierto = await pedir<{ ruta: string }>("adj:abrir", { id });
  expect([abierto, existsSync(abierto.ruta)]).toMatchObject([{ nombre: "factura.pdf", abierto: true }, true]);
  expect(await pedir("adj:abrir", otro)).toMatchObject({ abierto: false });
  const { abiertos, mostrados } = escritorio.sistema;
  // The PDF is opened, while the workbook with macros is just shown to the user.
  expect([abiertos, mostrados.length]).toEqual([[abierto.ruta], 1]);

  await pedir("adj:borrar", { id });
  expect(await listar()).toEqual([]);
});

// The first case fails because of its table, the second because the table is valid but the row was
// never saved.
it.each([
  ["partidas", "p1", "Esta tabla no admite sustentos."],
  ["costos", "c9", "Guarde la fila antes de adjuntar su sustento."],
])("a %s %s no se le adjunta nada", async (ref_tbl, ref_id, error) => {
  expect(await prueba.invocar("adj:agregar", { ref_tbl, ref_id })).toMatchObject({ ok: false, error });
});
