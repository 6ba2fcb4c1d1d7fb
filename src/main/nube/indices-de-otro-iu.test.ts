/*
 * Checks that an index is dropped when the IU code it was written for changes at the same time on
 * another computer. Ana changes the code of one monomio while Beto adds an index to that one and
 * to another.
 */
import { expect, it } from "vitest";
import { dosPersonas } from "../../../pruebas/dos-personas";
import { llenarObra } from "../puente/obra-de-prueba";
import { listarConflictos } from "./conflictos";

it("un índice que se agrega mientras otro cambia el IU de su monomio no vale para el nuevo", async () => {
  const { ana, beto, luego, alDia } = await dosPersonas(sesion => llenarObra(sesion));
  const antes = ana.sesion.db.listado("reajuste_indice");
  const [monomio] = ana.sesion.db.listado("reajuste_monomio");
  luego(() => ana.sesion.guardarFilas("reajuste_monomio", [{ id: monomio!.id, iu: "21" }]));
  luego(() =>
    beto.sesion.guardarFilas(
      "reajuste_indice",
      [1, 2].map(num => ({ num, per: 4, valor: 225 })),
    ),
  );
  await alDia();
  // Beto's index for num 2 survives because its monomio kept its code.
  for (const { sesion } of [ana, beto])
    expect(sesion.db.listado("reajuste_indice")).toMatchObject([...antes, { num: 2, valor: 225 }]);
  expect(listarConflictos(ana.sesion)).toEqual([]);
  expect(listarConflictos(beto.sesion)).toMatchObject([{ motivo: expect.stringContaining("cambió el IU") }]);
});
