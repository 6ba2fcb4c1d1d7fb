import { writeFileSync } from "node:fs";
import { join } from "node:path";
import { expect, it, vi } from "vitest";
import { type CanalesDePrueba, canalesDePrueba } from "../../../pruebas/canales-de-prueba";
import { CANALES_INVOKE } from "../../common/ipc";
import { pendientes } from "../../common/pendiente";
import { SERVICIOS } from "./servicios";

const atendidos = vi.hoisted(() => [] as string[]);

vi.mock("./registro", async original => {
  const real = await original<typeof import("./registro")>();
  const manejarGrupo: typeof real.manejarGrupo = (app, grupo) => {
    atendidos.push(...Object.keys(grupo));
    real.manejarGrupo(app, grupo);
  };
  return { ...real, manejarGrupo };
});

const esCanal = (nombre: string) => (CANALES_INVOKE as readonly string[]).includes(nombre);

/** Los canales de un servicio se niegan cuando su función todavía no existe. */
async function serviciosPendientes(): Promise<string[]> {
  const sesion = { estaCerrada: false };
  const pedido = { v: { sesion }, s: sesion, datos: { texto: "" }, app: { servicios: {} }, resultado() {} };
  const negados: string[] = [];
  for (const [canal, { atender }] of Object.entries(SERVICIOS)) {
    try {
      await atender(pedido as never);
    } catch (error) {
      if ((error as { codigo?: unknown }).codigo === "pendiente") negados.push(canal);
    }
  }
  return negados;
}

it("cada canal declarado tiene exactamente un manejador", async () => {
  const { escritorio } = await canalesDePrueba();
  escritorio.limpiar();
  const todos = [...atendidos, ...pendientes().filter(esCanal)];
  expect(todos.toSorted()).toEqual([...CANALES_INVOKE].sort());
});

/** Los de la biblioteca y los índices piden un archivo o una obra antes de llegar a su servicio. */
async function biblioteca({ escritorio, abrirObra, invocar }: CanalesDePrueba): Promise<string[]> {
  await abrirObra();
  const archivo = join(escritorio.raiz, "vacio.csv");
  writeFileSync(archivo, "");
  const negados: string[] = [];
  for (const canal of CANALES_INVOKE.filter(nombre => /^(bib|iu|inei):/.test(nombre))) {
    escritorio.dialogos.responder(archivo);
    const respuesta = await invocar(canal);
    if (!respuesta.ok && respuesta.codigo === "pendiente") negados.push(canal);
  }
  return negados;
}

it("dice qué canales siguen pendientes; los del arranque ya responden", async () => {
  const prueba = await canalesDePrueba();
  const { pedir } = prueba;
  const faltan = new Set([
    ...pendientes().filter(esCanal),
    ...(await serviciosPendientes()),
    ...(await biblioteca(prueba)),
  ]);
  console.info(`Canales pendientes (${faltan.size}): ${[...faltan].sort().join(", ")}`);
  expect(await pedir("sync:estado")).toMatchObject({ estado: "sin_nube", pendientes: 0, conflictos: 0 });
  expect(await pedir("update:estado")).toEqual({ estado: "sin_buscar" });
  expect(await pedir("sync:bloqueo", { modulo: "contrato" })).toEqual({ bloqueado: false, bloqueos: [] });
  await prueba.app.cerrarTodo();
  prueba.escritorio.limpiar();
});
