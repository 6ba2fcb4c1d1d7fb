import { expect, it } from "vitest";
import { Partida, type Persona } from "../../../pruebas/avances-entre-varios";
import { dosPersonas } from "../../../pruebas/dos-personas";
import type { ObraSesion } from "../db/sesion";
import { cargarSql } from "../db/sqlite";
import { listarConflictos } from "./conflictos";

function enObra(sesion: ObraSesion): void {
  sesion.guardarFilas("proyecto", [{ id: "proyecto", inicio: "2026-03-01", plazo: 90, corte: 1 }]);
  sesion.db.escribir("contrato", { cod: "P", und: "m2", cbase: 100, pu: 10, estado: "Aprobado" });
}

it("a quien cambió la cantidad mientras se aprobaba no le falta nada cuando se aprueba la nueva", async () => {
  const obra = await dosPersonas(enObra);
  const { ana, beto } = obra;
  const escribir = ({ sesion }: typeof ana, avance: object) =>
    obra.luego(() => sesion.guardarFilas("avances", [{ id: "v", ...avance }]));
  escribir(beto, { fecha: "2026-03-10", par: "P", cant: 12, estado: "Borrador" });
  await obra.alDia();
  escribir(ana, { estado: "Aprobado" });
  escribir(beto, { cant: 15 });
  await obra.alDia();
  expect(ana.sesion.db.obtener("avances", "v")).toMatchObject({ cant: 15, estado: "Borrador" });
  escribir(ana, { estado: "Aprobado" });
  await obra.alDia();
  expect(beto.sesion.db.obtener("avances", "v")).toMatchObject({ cant: 15, estado: "Aprobado" });
  expect([ana, beto].map(({ sesion }) => listarConflictos(sesion))).toEqual([[], []]);
});

it.each([
  [
    "no lo tenía",
    "Servidor respalda, Ana escribe 1 5, Ana sube, Beto sube, Beto aprueba 1, Beto sube, Servidor vuelve",
  ],
  [
    "tenía otra cantidad",
    "Ana escribe 1 4, Ana sube, Servidor respalda, Ana escribe 1 5, Ana sube, Beto sube, Beto aprueba 1, Beto sube, Servidor vuelve",
  ],
  [
    "lo perdió antes de recibir la aprobación",
    "Servidor respalda, Ana escribe 1 5, Ana sube, Beto sube, Servidor vuelve, Beto aprueba 1",
  ],
])("la aprobación del supervisor queda cuando llega el avance, si el respaldo %s", async (_, guion) => {
  const partida = new Partida(await cargarSql(), ["Ana", "Beto"]);
  await partida.compartir();
  for (const paso of ["Beto queda supervisor", ...guion.split(", "), "Beto sube"]) await partida.paso(paso);
  const [ana, beto] = partida.personas as [Persona, Persona];
  expect(beto.aprobado(1)).toBe(0);
  for (let vuelta = 0; vuelta < 2; vuelta++) await partida.subenTodos();
  expect([ana.aprobado(1), beto.aprobado(1)]).toEqual([5, 5]);
  expect(listarConflictos(beto.sesion)).toEqual([]);
});

it("al supervisor que aprobó un avance que otra persona había borrado se le dice eso", async () => {
  const partida = new Partida(await cargarSql(), ["Ana", "Beto"]);
  await partida.compartir();
  const guion = "Beto queda supervisor, Ana escribe 1 5, Ana sube, Beto sube, Ana borra 1, Beto aprueba 1";
  for (const paso of guion.split(", ")) await partida.paso(paso);
  await partida.subenTodos();
  const [, beto] = partida.personas as [Persona, Persona];
  expect(listarConflictos(beto.sesion)).toMatchObject([
    { motivo: expect.stringMatching(/^Otra persona borró/), recuperable: false },
  ]);
});
