import { join } from "node:path";
import { NubeClient } from "@marevia/shared/nube/cliente";
import { SyncClient } from "@marevia/shared/nube/sincronizar";
import { afterEach, beforeEach, expect, it, vi } from "vitest";
import { type CanalesDePrueba, canalesDePrueba } from "../../../pruebas/canales-de-prueba";
import { ServidorNube } from "../../../pruebas/servidor-nube";
import { Biblioteca } from "../servicios/biblioteca/biblioteca";
import { almacenBiblioteca } from "./almacen-biblioteca";

const DIRECCION = "https://nube.empresa.example";
const EJEMPLO = {
  recursos: [{ cod: "CEM", desc: "Cemento", tipo: "MAT", und: "bol", precio: 20 }],
  partidas: [],
  apu: [],
};
let servidor: ServidorNube;
let p: CanalesDePrueba;

beforeEach(async () => {
  servidor = new ServidorNube();
  servidor.cuentas.set("clave", { usuario: "ana", ia: false });
  p = await canalesDePrueba({ conexion: servidor.conexion });
  await p.pedir("sync:configurar", { servidor: DIRECCION, clave: "clave" });
});
afterEach(async () => {
  vi.useRealTimers();
  await p.app.cerrarTodo();
  p.escritorio.limpiar();
});

const precio = (biblioteca: Biblioteca) =>
  biblioteca.base.valor("SELECT precio FROM bib_recursos WHERE cod = 'CEM' AND deleted = 0");

it("un equipo instalado después toma el precio corregido, no el de su ejemplo", async () => {
  const { biblioteca } = p.app.servicios;
  biblioteca.insertar("bib_recursos", { ...EJEMPLO.recursos[0]!, precio: 31 }, 1);
  expect(await p.pedir("bib:sincronizar")).toMatchObject({ estado: "listo", pendientes: 0, conflictos: 0 });
  const [obra] = [...servidor.obras.values()];
  expect(obra).toMatchObject({ tipo: "biblioteca", filas: { size: 1 } });

  vi.useFakeTimers({ now: Date.now() + 3_600_000, toFake: ["Date"] });
  const nueva = new Biblioteca(p.app.SQL, join(p.escritorio.raiz, "otra.db"), "otro", EJEMPLO);
  expect(precio(nueva)).toBe(20);
  const cliente = new NubeClient(DIRECCION, servidor.conexion, async () => "clave");
  const sincronizar = () =>
    new SyncClient(cliente, obra!.id, almacenBiblioteca(nueva, "otro"), 13).sincronizar();
  await sincronizar();
  expect(precio(nueva)).toBe(31);

  nueva.insertar("bib_recursos", { ...EJEMPLO.recursos[0]!, precio: 33 }, 1);
  await sincronizar();
  await p.pedir("bib:sincronizar");
  expect(precio(biblioteca)).toBe(33);
  expect(await p.pedir("bib:sincronizar")).toMatchObject({ conflictos: 0 });
});
