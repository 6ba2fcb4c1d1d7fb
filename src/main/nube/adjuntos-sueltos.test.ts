/*
 * Checks what happens to an attachment when the row it hangs from disappears on another person's
 * side. Two people start from the same work, change it separately with `luego`, and exchange
 * changes with `subir` or, until both agree, with `alDia`. The tests then compare both databases
 * and the conflicts each person is told about.
 */
import { expect, it } from "vitest";
import { dosPersonas } from "../../../pruebas/dos-personas";
import { escribir } from "../servicios/presupuesto-de-prueba";
import { listarConflictos } from "./conflictos";

// Runs once with each person uploading first, because the result must not depend on who arrives
// before.
it.each(["ana", "beto"] as const)(
  "quien adjunta un sustento a una fila que otro borró lo sabe, y si la fila vuelve, vuelve con ella: sube antes %s",
  async primero => {
    const personas = await dosPersonas(sesion => escribir(sesion, "garantias", { id: "g", numero: "CF-1" }));
    const { ana, beto, luego, alDia } = personas;
    const carta = {
      ref_tbl: "garantias",
      ref_id: "g",
      nombre: "carta.pdf",
      bytes: Buffer.from("PDF"),
    };
    luego(() => ana.sesion.guardarFilas("adjuntos", [{ id: "a", ...carta }]));
    luego(() => beto.sesion.borrarFilas("garantias", ["g"]));
    await personas[primero].subir();
    await alDia();
    // The one who deleted the row has lost nothing; only the one who attached the file is told.
    expect(beto.sesion.db.conflictos()).toEqual([]);
    const [perdido] = listarConflictos(ana.sesion);
    expect(perdido).toMatchObject({ fila: "Carta.pdf", recuperable: false });

    // Undoing the deletion brings back the row and, with it, the attachment with its original
    // content on both sides, and the notice goes away.
    luego(() => beto.sesion.deshacer());
    await alDia();
    expect(listarConflictos(ana.sesion)).toEqual([]);
    for (const { sesion } of [ana, beto]) expect(sesion.db.obtener("adjuntos", "a")).toMatchObject(carta);

    // Deleting the attachment on purpose is an ordinary change and must not be announced as a
    // loss.
    luego(() => ana.sesion.borrarFilas("adjuntos", ["a"]));
    await alDia();
    for (const { sesion } of [ana, beto]) expect(listarConflictos(sesion)).toEqual([]);
  },
);

it("también lo sabe quien lo había subido, lo deshizo y lo rehizo", async () => {
  const { ana, beto, luego, alDia } = await dosPersonas(sesion =>
    escribir(sesion, "garantias", { id: "g", numero: "CF-1" }),
  );
  luego(() => ana.sesion.guardarFilas("adjuntos", [{ id: "a", ref_tbl: "garantias", ref_id: "g" }]));
  await ana.subir();
  luego(() => beto.sesion.borrarFilas("garantias", ["g"]));
  await beto.subir();
  // The undo and redo happen after the attachment was uploaded and the row deleted elsewhere, so
  // the attachment is again a local change over a row that no longer exists for the other person.
  luego(() => ana.sesion.deshacer());
  luego(() => ana.sesion.rehacer());
  await alDia();
  expect(beto.sesion.db.listado("adjuntos")).toEqual([]);
  expect(listarConflictos(ana.sesion)).toHaveLength(1);
});

it("lo adjunto a una de dos iguales sigue con la que quedó, aunque se adjuntara después de quitar la otra", async () => {
  const { ana, beto, luego, alDia } = await dosPersonas(sesion =>
    escribir(sesion, "proyecto", { id: "proyecto", inicio: "2026-03-01", plazo: 90 }),
  );
  const carta = { tipo: "Fiel cumplimiento", numero: "CF-1" };
  // Both people create the same guarantee, equal in type and number, under different ids. After
  // the exchange only "a" remains.
  luego(() => beto.sesion.guardarFilas("garantias", [{ id: "b", ...carta }]));
  await beto.subir();
  luego(() => ana.sesion.guardarFilas("garantias", [{ id: "a", ...carta }]));
  await ana.subir();
  // Beto still sees his own "b" and attaches the file to it, although Ana has already uploaded
  // "a". The reference must end up pointing to "a", without a conflict for either.
  luego(() => beto.sesion.guardarFilas("adjuntos", [{ id: "pdf", ref_tbl: "garantias", ref_id: "b" }]));
  await alDia();
  for (const { sesion } of [ana, beto]) {
    expect(sesion.db.listado("garantias")).toMatchObject([{ id: "a" }]);
    expect(sesion.db.listado("adjuntos")).toMatchObject([{ id: "pdf", ref_id: "a" }]);
    expect(listarConflictos(sesion)).toEqual([]);
  }
});
