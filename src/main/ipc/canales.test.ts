import { CANALES_INVOKE } from "@marevia/shared/programa/ipc";
import { expect, it, vi } from "vitest";
import { canalesDePrueba } from "../../../pruebas/canales-de-prueba";

const atendidos = vi.hoisted(() => [] as string[]);

vi.mock("../programa/registro", async original => {
  const real = await original<typeof import("../programa/registro")>();
  const manejarGrupo: typeof real.manejarGrupo = (app, grupo) => {
    atendidos.push(...Object.keys(grupo));
    real.manejarGrupo(app, grupo);
  };
  return { ...real, manejarGrupo };
});

it("cada canal declarado tiene exactamente un manejador", async () => {
  const { escritorio } = await canalesDePrueba();
  escritorio.limpiar();
  expect(atendidos.toSorted()).toEqual([...CANALES_INVOKE].sort());
});

it("sin servidor, los canales de la nube y de las versiones responden igual", async () => {
  const { pedir, app, escritorio } = await canalesDePrueba();
  expect(await pedir("sync:estado")).toMatchObject({ estado: "sin_nube", pendientes: 0, conflictos: 0 });
  expect(await pedir("update:estado")).toEqual({ estado: "sin_buscar" });
  expect(await pedir("sync:bloqueo", { modulo: "contrato" })).toEqual({ bloqueado: false, bloqueos: [] });
  await app.cerrarTodo();
  escritorio.limpiar();
});
