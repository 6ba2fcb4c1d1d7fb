import { join } from "node:path";
import { NubeClient } from "@marevia/shared/nube/cliente";
import { afterEach, beforeEach, expect, it, vi } from "vitest";
import { type CanalesDePrueba, canalesDePrueba } from "../../../pruebas/canales-de-prueba";
import { ServidorNube } from "../../../pruebas/servidor-nube";
import { Biblioteca } from "../servicios/biblioteca/biblioteca";
import { guardarLotePartidas } from "../servicios/biblioteca/biblioteca-lote";
import { sincronizarBiblioteca } from "./biblioteca";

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
  expect(obra).toMatchObject({ tipo: "biblioteca", cambios: [{ data: { precio: 31 } }] });

  vi.useFakeTimers({ now: Date.now() + 3_600_000, toFake: ["Date"] });
  const nueva = new Biblioteca(p.app.SQL, join(p.escritorio.raiz, "otra.db"), "otro", EJEMPLO);
  expect(precio(nueva)).toBe(20);
  const cliente = new NubeClient(DIRECCION, servidor.conexion, async () => "clave");
  const sincronizar = () => sincronizarBiblioteca(cliente, obra!.id, nueva);
  await sincronizar();
  expect(precio(nueva)).toBe(31);

  nueva.insertar("bib_recursos", { ...EJEMPLO.recursos[0]!, precio: 33 }, 1);
  await sincronizar();
  await p.pedir("bib:sincronizar");
  expect(precio(biblioteca)).toBe(33);
  expect(await p.pedir("bib:sincronizar")).toMatchObject({ conflictos: 0 });

  // Si el servidor vuelve a un respaldo, lo corregido sube otra vez.
  const respaldo = servidor.copiar();
  biblioteca.insertar("bib_recursos", { ...EJEMPLO.recursos[0]!, precio: 35 }, 1);
  await p.pedir("bib:sincronizar");
  servidor.restaurar(respaldo);
  expect(await p.pedir("bib:sincronizar")).toMatchObject({ estado: "listo", pendientes: 0 });
  await sincronizar();
  expect(precio(nueva)).toBe(35);
});

const analisis = ({ base }: Biblioteca) =>
  base.listas("SELECT rec FROM bib_apu WHERE deleted = 0 AND par = 'LOSA' ORDER BY ord").flat();

/** Otro equipo de la misma cuenta, y el tiempo que pasa entre lo que hace cada uno. */
async function otroEquipo() {
  const { biblioteca } = p.app.servicios;
  await p.pedir("bib:sincronizar");
  const [obra] = [...servidor.obras.values()];
  const cliente = new NubeClient(DIRECCION, servidor.conexion, async () => "clave");
  const otra = new Biblioteca(p.app.SQL, join(p.escritorio.raiz, "otra.db"), "otro", EJEMPLO);
  let ahora = Date.now();
  const guardar = async (en: Biblioteca, ...recursos: string[]) => {
    vi.useFakeTimers({ now: (ahora += 60_000), toFake: ["Date"] });
    await guardarLotePartidas(en, {
      partidas: [{ tipo: "Partida", cod: "LOSA", desc: "Losa", und: "m3" }],
      apu: recursos.map(rec => ({ par: "LOSA", rec, met: "Cantidad", cant: 1 })),
      recursos: [],
    });
  };
  const sincronizarOtra = () => sincronizarBiblioteca(cliente, obra!.id, otra);
  return { biblioteca, otra, guardar, sincronizarOtra };
}

it.each([[["PREMEZCLADO"]], [[]]])(
  "una partida guardada en dos equipos queda con el análisis del último, sin líneas del otro: %s",
  async ultimo => {
    const { biblioteca, otra, guardar, sincronizarOtra } = await otroEquipo();
    await guardar(biblioteca, "CEM", "ARENA", "AGUA");
    await guardar(otra, ...ultimo);
    for (let i = 0; i < 2; i++) {
      await sincronizarOtra();
      await p.pedir("bib:sincronizar");
    }
    expect([biblioteca, otra].map(analisis)).toEqual([ultimo, ultimo]);

    // Lo que este equipo ya no ve tampoco vuelve con lo que guarda después.
    await guardar(biblioteca, "CEM");
    await p.pedir("bib:sincronizar");
    await sincronizarOtra();
    expect([biblioteca, otra].map(analisis)).toEqual([["CEM"], ["CEM"]]);
  },
);

it("la respuesta que se perdió no cambia por otra la versión que se guardó después", async () => {
  const { biblioteca, otra, guardar, sincronizarOtra } = await otroEquipo();
  await guardar(otra, "PREMEZCLADO");
  await guardar(biblioteca, "CEM");
  await sincronizarOtra();
  servidor.cortar = metodo => (metodo === "POST" ? "despues" : undefined);
  await expect(p.pedir("bib:sincronizar")).rejects.toThrow();
  servidor.cortar = () => undefined;
  await guardar(biblioteca, "CEM", "ARENA");
  await p.pedir("bib:sincronizar");
  await sincronizarOtra();
  expect([biblioteca, otra].map(analisis)).toEqual([
    ["CEM", "ARENA"],
    ["CEM", "ARENA"],
  ]);
});

it("dos equipos que la crean a la vez tienen la misma, y nunca la de otra cuenta", async () => {
  // A los dos se les contestó que no había ninguna.
  const atender = servidor.atender.bind(servidor);
  servidor.atender = (metodo, ruta, ...pedido) =>
    ruta.endsWith("/obras") ? { status: 200, cuerpo: '{"obras":[]}' } : atender(metodo, ruta, ...pedido);
  const deQuienes = async (equipo: string) => {
    const archivo = join(p.escritorio.raiz, `${equipo}.db`);
    p.app.servicios.biblioteca = new Biblioteca(p.app.SQL, archivo, equipo, EJEMPLO);
    await p.pedir("bib:sincronizar");
    return [...servidor.obras.values()].map(({ miembros }) => [...miembros.keys()].join());
  };
  expect([await deQuienes("oficina"), await deQuienes("casa")]).toEqual([["ana"], ["ana"]]);
  // Ana se fue, y otra persona usa ahora ese nombre.
  for (const obra of servidor.obras.values()) obra.miembros = new Map([["ana-anterior", "propietario"]]);
  expect(await deQuienes("nueva")).toEqual(["ana-anterior", "ana"]);
});

it("la que el servidor olvidó se crea otra vez, con todo lo suyo", async () => {
  const { biblioteca, guardar } = await otroEquipo();
  await guardar(biblioteca, "CEM");
  await p.pedir("bib:sincronizar");
  servidor.restaurar(new Map());
  expect(await p.pedir("bib:sincronizar")).toMatchObject({ estado: "listo", pendientes: 0 });
  const [obra] = [...servidor.obras.values()];
  const nueva = new Biblioteca(p.app.SQL, join(p.escritorio.raiz, "nueva.db"), "nuevo", EJEMPLO);
  const cliente = new NubeClient(DIRECCION, servidor.conexion, async () => "clave");
  await sincronizarBiblioteca(cliente, obra!.id, nueva);
  expect(analisis(nueva)).toEqual(["CEM"]);
});
