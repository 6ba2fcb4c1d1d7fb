import { expect, it } from "vitest";
import { Partida, type Persona } from "../../../pruebas/avances-entre-varios";
import { componer } from "../composicion";
import { cargarSql } from "../db/sqlite";

componer();
const SQL = await cargarSql();

/** Lo que creó un programa anterior no dice qué veía quien lo escribió. */
const callar = ({ sesion }: Persona) =>
  sesion.db.sql.guion(`
    UPDATE local SET valor = json_remove(valor, '$.sellos') WHERE clave LIKE 'sync_fila:%';
    DELETE FROM local WHERE clave LIKE 'sync_sellos%avances%'`);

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
  // Quien escribió allí contaba con el que vuelve, aunque su programa no lo diga.
  [
    "Ana escribe 2 850, Ana mueve 2 3, Ana sube, Carla sube, Carla escribe 2 313, Carla calla, Ana mueve 3 2",
    ["313 en 2026-04", "850 en 2026-04"],
  ],
])("%s: queda %j", async (guion, quedan) => {
  const partida = new Partida(SQL, ["Ana", "Beto", "Carla"]);
  await partida.compartir();
  for (const paso of guion.split(", "))
    if (paso === "Carla calla") callar(partida.personas[2]!);
    else await partida.paso(paso);
  for (let vuelta = 0; vuelta < 3; vuelta++) await partida.subenTodos();
  for (const { sesion } of partida.personas) {
    const avances = sesion.db.listado("avances").map(({ cant, fecha }) => `${cant} en ${fecha?.slice(0, 7)}`);
    expect(avances.sort()).toEqual(quedan.toSorted());
    await sesion.cerrar({ guardar: false });
  }
});
