/*
 * Plays scripted turns among three people and checks what Carla, who approves nothing herself, is
 * told once an approval she could see is gone. Both cases share one helper: a first script leaves
 * the item approved for her, a second undoes it, and her last sync returns the list to check.
 */
import { NubeClient } from "@marevia/shared/nube/cliente";
import { expect, it } from "vitest";
import { Partida, type Persona } from "../../../pruebas/avances-entre-varios";
import { componer } from "../composicion";
import { cargarSql } from "../db/sqlite";
import { listarConflictos } from "./conflictos";
import { sincronizarObra } from "./sincronizar";

componer();

/** Carla solo mira: qué lee que quedó por aprobar después de lo que hacen los demás. */
async function leeCarla(guion: string, despues: string) {
  const partida = new Partida(await cargarSql(), ["Ana", "Beto", "Carla"]);
  const [, beto, carla] = partida.personas as [Persona, Persona, Persona];
  await partida.compartir();
  for (const paso of guion.split(", ")) await partida.paso(paso);
  // Without this starting point, the 0 expected after the second script would prove nothing.
  expect(carla.aprobado(1)).toBe(5);
  for (const paso of despues.split(", ")) await partida.paso(paso);
  const nube = new NubeClient("http://nube", partida.servidor.conexion, async () => "Carla");
  // Synced directly instead of through a scripted step, because the list comes in the return
  // value.
  const { porAprobar } = await sincronizarObra(nube, carla.sesion.db, () => {});
  expect(carla.aprobado(1)).toBe(0);
  expect(listarConflictos(carla.sesion)).toEqual([]);
  return { porAprobar, beto };
}

it("quien veía aprobado un avance que otro cambiaba a la vez lee que ya no lo está; quien lo aprobó, en Conflictos", async () => {
  const { porAprobar, beto } = await leeCarla(
    "Ana escribe 1 5, Ana sube, Beto sube, Beto aprueba 1, Beto sube, Carla sube",
    "Ana escribe 1 7, Ana sube, Beto sube",
  );
  expect(porAprobar).toEqual(["AV-001 P Losa"]);
  const leidos = listarConflictos(beto.sesion).flatMap(({ campos }) => campos);
  // Beto gave the approval, so he gets the lost value as a conflict, while Carla has none.
  expect(leidos).toContainEqual({ campo: "Estado", quedo: "Borrador", perdio: "Aprobado" });
});

it("si el servidor vuelve a un respaldo de antes de aprobarlo, no lee que dos lo cambiaron", async () => {
  const { porAprobar } = await leeCarla(
    "Ana escribe 1 5, Ana sube, Beto sube, Servidor respalda, Beto aprueba 1, Beto sube, Carla sube",
    "Servidor vuelve, Carla queda lector",
  );
  // Her approval disappears here too, but a restored backup is not a clash between two edits, so
  // the list stays empty.
  expect(porAprobar).toEqual([]);
});
