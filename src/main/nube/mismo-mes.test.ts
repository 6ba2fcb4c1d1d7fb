import { expect, it } from "vitest";
import { Partida } from "../../../pruebas/avances-entre-varios";
import { componer } from "../composicion";
import { cargarSql } from "../db/sqlite";

componer();
const SQL = await cargarSql();

it.each([
  // Los dos lo habían pasado a otro mes: lo que se escribe después en el suyo es otro trabajo.
  [
    "Ana mide 2 824, Beto mide 2 138, Beto mueve 2 3, Ana agrega 2 274, Ana mueve 2 3, Beto escribe 2 244",
    ["244 en 2026-04", "1098 en 2026-05"],
  ],
  // Uno lo devolvió a su mes, y otro, que no lo sabía, ya había escrito allí.
  [
    "Beto mide 1 6, Beto mueve 1 2, Carla escribe 1 13, Carla mueve 1 2, Carla escribe 1 27, Beto deshace",
    ["27 en 2026-03"],
  ],
])("%s: queda %j", async (guion, quedan) => {
  const partida = new Partida(SQL, ["Ana", "Beto", "Carla"]);
  await partida.compartir();
  for (const paso of guion.split(", ")) await partida.paso(paso);
  for (let vuelta = 0; vuelta < 3; vuelta++) await partida.subenTodos();
  for (const { sesion } of partida.personas) {
    const avances = sesion.db.listado("avances").map(({ cant, fecha }) => `${cant} en ${fecha?.slice(0, 7)}`);
    expect(avances.sort()).toEqual(quedan.toSorted());
    await sesion.cerrar({ guardar: false });
  }
});
