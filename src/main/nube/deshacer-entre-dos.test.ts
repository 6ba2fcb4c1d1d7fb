/*
 * Plays scripted sessions in which Ana and Beto edit one shared project, and checks what undo and
 * redo leave once the other person's changes have arrived. Each case gives a rule, the steps that
 * follow a common start, and the line that must describe the result. The steps run in order, two
 * closing rounds let both copies catch up, and the two must then show the same single advance.
 */
import { expect, it } from "vitest";
import { Partida, type Persona } from "../../../pruebas/avances-entre-varios";
import { mesDe } from "../../../pruebas/memoria-avances";
import { componer } from "../composicion";
import { cargarSql } from "../db/sqlite";

componer();
const SQL = await cargarSql();
/**
 * Every script starts from here: month 1 holds rows 1 and 2, which add up to 3, approved and known
 * to both. Correcting row 1 to 104 therefore gives 106, shown as 104 + 2.
 */
const COMPARTIDA = "Ana mide 1 1, Ana agrega 1 2, Ana aprueba 1, Ana sube, Beto sube";

const avances = ({ sesion: { db } }: Persona) =>
  db.listado("avances").map(({ id, fecha, cant, estado }) => {
    // Rows belong to an advance through reg; their order is part of the compared text, so 104 + 2
    // and 2 + 104 would differ.
    const filas = db.listarDonde("planilla_avance", "reg", id).map(({ cdir }) => cdir);
    return `Mes ${mesDe(fecha)}: ${cant} ${estado}, ${filas.join(" + ") || "sin planilla"}`;
  });

it.each([
  [
    "rehacer un borrado no se lleva la planilla que otro corrigió",
    "Beto retira 1, Beto deshace, Ana corrige 1 104 1, Ana sube, Beto sube, Beto rehace",
    "Mes 1: 106 Aprobado, 104 + 2",
  ],
  [
    "ni lo que otro le agregó",
    "Beto retira 1, Beto deshace, Ana agrega 1 4, Ana sube, Beto sube, Beto rehace",
    "Mes 1: 7 Aprobado, 1 + 2 + 4",
  ],
  [
    "la planilla que vuelve no reemplaza la cantidad que otro escribió sin ella",
    "Ana quita 1 1, Ana quita 1 1, Ana sube, Beto sube, Beto escribe 1 7, Beto sube, Ana sube, Ana deshace, Ana deshace",
    "Mes 1: 7 Aprobado, sin planilla",
  ],
  [
    "tampoco si la escribió antes, y llega después",
    "Ana quita 1 1, Ana sube, Beto sube, Beto quita 1 1, Beto escribe 1 7, Ana quita 1 1, Beto sube, Ana sube, Ana deshace",
    "Mes 1: 7 Aprobado, sin planilla",
  ],
  [
    "lo medido en una fila se deshace, aunque otro midiera en otra",
    "Ana corrige 1 10 1, Beto corrige 1 20 2, Ana sube, Beto sube, Ana sube, Ana deshace",
    "Mes 1: 21 Borrador, 1 + 20",
  ],
  [
    "lo que uno deshizo antes de sincronizar se rehace después",
    "Beto mueve 1 2, Beto corrige 2 10 1, Beto deshace, Beto deshace, Beto sube, Beto rehace, Beto rehace",
    "Mes 2: 12 Aprobado, 10 + 2",
  ],
  [
    "si otro cerró el mes de que venía, se deshace lo demás, y no solo la planilla",
    "Ana mueve 1 2, Ana sube, Beto sube, Beto cierra, Beto sube, Ana sube, Ana deshace, Ana deshace, Ana deshace, Ana deshace",
    "Mes 2: 0 Borrador, sin planilla",
  ],
  [
    "el avance borrado vuelve con la cantidad que otro había escrito, y aquí no se había recibido",
    "Ana quita 1 1, Ana quita 1 1, Ana escribe 1 28, Ana sube, Beto sube, Beto escribe 1 13, Beto sube, Ana retira 1, Ana sube, Ana deshace",
    "Mes 1: 13 Aprobado, sin planilla",
  ],
  [
    "también con su planilla",
    "Beto corrige 1 104 1, Beto sube, Ana retira 1, Ana sube, Ana deshace",
    "Mes 1: 106 Aprobado, 104 + 2",
  ],
  [
    "y la fila que se quitó de ella",
    "Beto corrige 1 104 1, Beto sube, Ana quita 1 1, Ana sube, Ana deshace",
    "Mes 1: 106 Aprobado, 104 + 2",
  ],
  [
    "si después se escribió otra aquí, y se deshizo, vuelve con la que se borró",
    "Ana quita 1 1, Ana quita 1 1, Ana escribe 1 28, Ana sube, Beto sube, Beto escribe 1 13, Beto sube, Ana retira 1, Ana sube, Ana escribe 1 5, Ana deshace, Ana deshace",
    "Mes 1: 28 Aprobado, sin planilla",
  ],
  [
    "si los dos lo borraron, vuelve con lo último que aquí se escribió",
    "Ana quita 1 1, Ana quita 1 1, Ana escribe 1 28, Ana sube, Beto sube, Ana escribe 1 50, Beto retira 1, Beto sube, Ana retira 1, Ana sube, Ana deshace",
    "Mes 1: 50 Aprobado, sin planilla",
  ],
])("%s", async (_, guion, queda) => {
  const partida = new Partida(SQL, ["Ana", "Beto"]);
  await partida.compartir();
  // The separator is a comma and one space, and each step is awaited because the next acts on the
  // state it leaves.
  for (const paso of `${COMPARTIDA}, ${guion}`.split(", ")) await partida.paso(paso);
  await partida.subenTodos();
  // One round may not be enough: whoever goes first in it can miss what the other sends
  // afterwards.
  await partida.subenTodos();
  // Exactly one line per person is expected, so a duplicated or lost advance fails too, as does a
  // difference between the copies.
  expect(partida.personas.map(avances)).toEqual([[queda], [queda]]);
  for (const { sesion } of partida.personas) await sesion.cerrar({ guardar: false });
});
