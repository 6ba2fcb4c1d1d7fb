import { expect, it } from "vitest";
import { dosPersonas } from "../../../pruebas/dos-personas";
import type { ObraSesion } from "../db/sesion";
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
