/*
 * Runs the library against a database file and a new obra: searching, pricing, copying a partida
 * into the obra and saving an obra back. Before each test the library file is deleted and both
 * objects are created again, so tests do not depend on one another. Most of them load the same
 * partida, MUR, with four lines and four resources, and many expected counts and prices come from
 * it.
 */
import { readFileSync, rmSync } from "node:fs";
import { join } from "node:path";
import { compute } from "@marevia/engine/compute";
import { afterAll, beforeAll, beforeEach, describe, expect, it } from "vitest";
import { contextoDePrueba } from "../../../../pruebas/sesion-de-prueba";
import { ObraSesion } from "../../db/sesion";
import { armarInput } from "../entrada";
import { Biblioteca } from "./biblioteca";

const EJEMPLOS = JSON.parse(
  readFileSync(join(import.meta.dirname, "../../../../datos/biblioteca.json"), "utf8"),
);

let ctx: Awaited<ReturnType<typeof contextoDePrueba>>;
let biblioteca: Biblioteca;
let obra: ObraSesion;

beforeAll(async () => void (ctx = await contextoDePrueba()));
afterAll(() => rmSync(ctx.raiz, { recursive: true, force: true }));
beforeEach(() => {
  rmSync(join(ctx.raiz, "biblioteca.db"), { force: true });
  // The old file must be gone first, because the constructor opens what it finds. With no fourth
  // argument no sample partidas are loaded, which the exact lists expected below rely on.
  biblioteca = new Biblioteca(ctx.SQL, join(ctx.raiz, "biblioteca.db"), "equipo");
  obra = ObraSesion.nueva(ctx);
});

/**
 * One resource for each way of pricing: labour hours, quantity with waste, percentage of labour
 * (no price of its own) and plain quantity.
 */
const RECURSOS = [
  { cod: "OP", desc: "Operario", tipo: "Mano de obra", und: "hh", precio: 25, iu: "47" },
  { cod: "CEM", desc: "Cemento", tipo: "Material", und: "bls", precio: 30, iu: "21" },
  { cod: "HER", desc: "Herramientas", tipo: "Equipo", und: "%MO", iu: "37" },
  { cod: "CAS", desc: "Casco", tipo: "Material", und: "und", precio: 40, iu: "83" },
];
/**
 * The accent, the capitals and the `50%` serve the search tests; `rend` 10 enters the price.
 */
const MURO = { tipo: "Partida", cod: "MUR", desc: "MURO DE ALBAÑILERÍA 50% caravista", und: "m2", rend: 10 };
/**
 * The order matters: one test takes the first two lines and another expects the four in this
 * sequence.
 */
const ANALISIS = [
  { par: "MUR", rec: "OP", met: "Cuadrilla", cuad: 1 },
  { par: "MUR", rec: "CEM", met: "Cantidad", cant: 0.5, desp: 0.1 },
  { par: "MUR", rec: "HER", met: "% MO", pct: 0.03 },
  { par: "MUR", rec: "CAS", met: "Cantidad", cant: 0.01 },
];
const conMuro = () =>
  biblioteca.guardarLotePartidas({ partidas: [MURO], apu: ANALISIS, recursos: RECURSOS, categoria: "Muros" });
const codigos = (texto: string, literal = false) =>
  biblioteca.buscar(texto, 30, literal).partidas.map(({ cod }) => cod);

describe("buscar", () => {
  beforeEach(async () => {
    await conMuro();
    await biblioteca.guardarLotePartidas({
      partidas: [{ tipo: "Partida", cod: "TAR", desc: "TARRAJEO EN MUROS INTERIORES", und: "m2" }],
      apu: [],
      recursos: [],
    });
  });

  // Empty text lists everything, while text made only of signs finds nothing. MUR's description
  // says MURO, in the singular; its category is Muros.
  it.each([
    ["", ["MUR", "TAR"]],
    ["albañilería", ["MUR"]],
    ["albanileria", ["MUR"]],
    ["muros", ["MUR", "TAR"]],
    ["tar%interiores", ["TAR"]],
    ["¡!", []],
  ])("%j: %j", (texto, esperados) => {
    expect(codigos(texto)).toEqual(esperados);
  });

  it("al pie de la letra, los comodines son texto", () => {
    // MUR's description has "muro" and, further on, "cara", so a `%` acting as a wildcard would
    // find it; taken literally it does not.
    expect([codigos("50%", true), codigos("muro%cara", true)]).toEqual([["MUR"], []]);
  });

  it("al asistente le basta con las palabras, y recibe la composición", () => {
    expect(biblioteca.buscarParaIa("Tarrajeo de muros").partidas.map(({ cod }) => cod)).toEqual(["TAR"]);
    // `toMatchObject` also checks the length of an array, so there must be exactly four lines, in
    // this order.
    expect(biblioteca.detalleParaApu("MUR")).toMatchObject({
      rend: 10,
      lineas: [{ rec: "OP", recurso: { precio: 25 } }, { rec: "CEM" }, { rec: "HER" }, { rec: "CAS" }],
      omitidas: 0,
    });
    expect(biblioteca.detalleParaApu("NO")).toBeNull();
  });

  // The parts are 20 + 16.5 + 0.6 + 0.4 = 37.5. The 0.55 is the quantity 0.5 plus 10 % waste, and
  // the 20 is the labour.
  it("el precio de referencia suma mano de obra, materiales con desperdicio y herramientas", () => {
    // 25 × 8 / 10 + 30 × 0.55 + 3 % de 20 + 40 × 0.01
    expect(biblioteca.puEstimado("MUR")).toBe(37.5);
    // Without lines the answer is null, not a price of 0.
    expect(biblioteca.puEstimado("TAR")).toBeNull();
  });
});

describe("a la obra", () => {
  // The expected arrays below follow this order of tables.
  const contar = () => ["iu", "recursos", "partidas", "apu"].map(tabla => obra.db.contar(tabla));

  it("copia la partida, su análisis y lo que la obra no tiene; cada tabla se deshace aparte", async () => {
    await conMuro();
    obra.guardarFilas("proyecto", [{ base_io: "1992" }]);
    // Same code as in the library, but at 28 instead of 30: the obra's own row must survive.
    obra.guardarFilas("recursos", [
      { cod: "CEM", desc: "Cemento de la obra", tipo: "Material", und: "bls", precio: 28 },
    ]);
    // A new obra already brings indices, so their count is taken as the starting point.
    const [iu] = contar();
    // Measured after the preparatory saves, so that only the steps of the insertion count.
    const pasos = obra.historial.tamano;
    const destino = { codNuevo: "03.01", item: "03.01", subp: "002", ord: 2.5 };
    // Four lines but three resources, since CEM was already there.
    expect(biblioteca.insertarPartida(obra, { cod: "MUR", ...destino })).toEqual({
      cod: "03.01",
      lineas: 4,
      recursos: 3,
    });
    expect(contar()).toEqual([iu, 4, 1, 4]);
    expect(obra.db.listar("partidas")[0]).toMatchObject({
      cod: "03.01",
      item: "03.01",
      subp: "002",
      ord: 2.5,
      rend: 10,
    });
    const recursos = Object.fromEntries(obra.db.listar("recursos").map(r => [r.cod, r]));
    // CEM keeps the obra's price; CAS goes from index 83 to 39 because the project is in base
    // 1992.
    expect([recursos.CEM!.precio, recursos.CAS!.iu]).toEqual([28, "39"]);
    // One step for each table written. They are undone last first, and what remains is the CEM row
    // saved by hand.
    expect(obra.historial.tamano - pasos).toBe(3);
    for (const etiqueta of ["APU", "partida", "recursos"])
      expect(obra.deshacer()).toBe(`Biblioteca: ${etiqueta}`);
    expect(contar()).toEqual([iu, 1, 0, 0]);
  });

  it("eliminada y vuelta a insertar, no suma su análisis al que quedó de la anterior", async () => {
    await conMuro();
    biblioteca.insertarPartida(obra, { cod: "MUR" });
    obra.borrarFilas("partidas", [obra.db.listar("partidas")[0]!.id]);
    biblioteca.insertarPartida(obra, { cod: "MUR" });
    // Adding the analysis to the one left from the first insertion would give 8 lines.
    expect([obra.db.contar("partidas"), obra.db.contar("apu")]).toEqual([1, 4]);
  });

  it("usa los recursos que la obra ya tiene, escritos con otras mayúsculas, y los guarda con su análisis", async () => {
    await conMuro();
    obra.guardarFilas("recursos", [{ cod: "cem", desc: "Cemento", precio: 99 }]);
    const { lineas } = biblioteca.insertarPartida(obra, { cod: "MUR" });
    const codigos = obra.db.listado("recursos").map(({ cod }) => cod!.toUpperCase());
    // Comparing in capitals shows that no second CEM was added next to `cem`.
    expect(codigos).toEqual([...new Set(codigos)]);
    expect(obra.db.listado("apu").map(({ rec }) => rec)).toContain("cem");
    // Así quedaron en obras anteriores.
    for (const { id } of obra.db.listado("apu")) obra.db.escribir("apu", { id, par: "mur" });
    // The lines now say `mur` and the partida `MUR`, and all of them are still found.
    expect(await biblioteca.guardarPartida(obra, { cod: "MUR" })).toEqual({ cod: "MUR", lineas });
    expect(await biblioteca.guardarObra(obra, {})).toMatchObject({ partidas: 1, lineas });
  });

  it("agrega a la obra el índice que le falta", async () => {
    await conMuro();
    // Index 83 comes with a new obra; it is removed so that the insertion has to bring it back. No
    // base is set here, so the code stays as it is and is not turned into 39.
    const casco = obra.db.listar("iu").find(({ cod }) => cod === "83")!;
    obra.borrarFilas("iu", [casco.id]);
    biblioteca.insertarPartida(obra, { cod: "MUR" });
    expect(obra.db.listar("iu").at(-1)).toMatchObject({ cod: "83", desc: casco.desc, base: "2025" });
  });

  it("un código ocupado o una línea que la obra no admite no dejan nada a medias", async () => {
    await conMuro();
    expect(() => biblioteca.insertarPartida(obra, { cod: "X" })).toThrow(
      "La partida X no está en la biblioteca.",
    );
    // Replaces the analysis with a line whose resource, SIN, is in neither list, to make the
    // insertion fail.
    await biblioteca.guardarLotePartidas({
      partidas: [MURO],
      apu: [{ par: "MUR", rec: "SIN" }],
      recursos: [],
    });
    expect(() => biblioteca.insertarPartida(obra, { cod: "MUR" })).toThrow("no está en la lista de recursos");
    // The failed attempts leave neither a partida nor a step to undo.
    expect([obra.db.contar("partidas"), obra.historial.puedeDeshacer]).toEqual([0, false]);
    // A title occupies the code too, and capitals make no difference.
    obra.guardarFilas("partidas", [{ tipo: "Título", cod: "MUR" }]);
    for (const codNuevo of ["MUR", "mur"])
      expect(() => biblioteca.insertarPartida(obra, { cod: "MUR", codNuevo })).toThrow(
        `La obra ya tiene una partida con código ${codNuevo}. Indique otro código.`,
      );
  });

  it("todas las partidas de ejemplo entran y, con precios, el motor no les observa nada", () => {
    // The samples go into a new file at the same path. Without `force`, this also fails if the
    // setup had not created one.
    rmSync(biblioteca.ruta);
    const ejemplos = new Biblioteca(ctx.SQL, biblioteca.ruta, "equipo", EJEMPLOS);
    for (const { cod } of EJEMPLOS.partidas) ejemplos.insertarPartida(obra, { cod });
    // The `%MO` resources take their amount from labour, so they are given no price.
    const conPrecio = obra.db.listar("recursos").filter(({ und }) => und !== "%MO");
    obra.guardarFilas(
      "recursos",
      conPrecio.map(({ id }) => ({ id, precio: 1 })),
    );
    // A fixed day keeps the result independent of when the test runs.
    const { apu, recursos } = compute(armarInput(obra), { hoy: "2026-01-01" });
    expect(apu).toHaveLength(EJEMPLOS.apu.length);
    // Comparing the observed rows with an empty list makes a failure show which ones they are.
    expect([...apu, ...recursos].filter(({ est }) => est !== "OK")).toEqual([]);
  });
});

describe("de la obra", () => {
  const guardadas = () =>
    biblioteca.buscar("").partidas.map(({ cod, categoria, lineas }) => [cod, categoria, lineas]);

  it("volver a guardar una partida reemplaza su análisis y sus recursos", async () => {
    await conMuro();
    // The id derives from the code, so it must be the same after saving again.
    const { id } = biblioteca.buscar("").partidas[0]!;
    obra.guardarFilas("recursos", [
      { cod: "CEM", desc: "Cemento", tipo: "Material", und: "bls", precio: 33 },
    ]);
    obra.guardarFilas("partidas", [{ tipo: "Partida", cod: "MUR", desc: "Muro", und: "m2" }]);
    obra.guardarFilas("apu", [{ par: "MUR", rec: "CEM", met: "Cantidad", cant: 1 }]);
    expect(await biblioteca.guardarPartida(obra, { cod: "MUR" })).toEqual({ cod: "MUR", lineas: 1 });
    // A second instance on the same file reads what reached the disk, not what the first holds in
    // memory.
    const otra = new Biblioteca(ctx.SQL, biblioteca.ruta, "equipo");
    expect(otra.buscar("muro").partidas).toMatchObject([{ id, lineas: 1, pu: 33, origen: "Usuario" }]);
    await expect(biblioteca.guardarPartida(obra, { cod: "NO" })).rejects.toThrow(
      "No existe la partida NO en la obra.",
    );
  });

  it("una obra entera lleva sus títulos de categoría; un subpresupuesto, solo los recursos que usa", async () => {
    await expect(biblioteca.guardarObra(obra, {})).rejects.toThrow(
      "La obra aún no tiene partidas registradas",
    );
    // SP_1 has the prefix and the text that mark a synthetic resource, and no line uses it.
    obra.guardarFilas("recursos", [
      ...RECURSOS,
      { cod: "SP_1", desc: "Global", tipo: "Material", und: "glb", sust: "Sin hoja APU" },
    ]);
    // PIN comes after the title Muros, but its item 02.02 hangs from 02, so its category is
    // Arquitectura. SIN has no description and is dropped.
    obra.guardarFilas("partidas", [
      { tipo: "Título", item: "02", desc: "Arquitectura", subp: "ARQ" },
      { tipo: "Título", item: "02.01", desc: "Muros", subp: "ARQ" },
      { ...MURO, item: "02.01.01", subp: "ARQ" },
      { tipo: "Partida", item: "02.02", cod: "PIN", desc: "Pintura", und: "m2", subp: "ARQ" },
      { tipo: "Partida", cod: "SIN", desc: "", und: "m2" },
    ]);
    obra.guardarFilas("apu", ANALISIS.slice(0, 2));
    await expect(biblioteca.guardarObra(obra, { subp: "EST" })).rejects.toThrow(
      "El subpresupuesto EST no tiene partidas",
    );
    // The two lines use only OP and CEM, hence two resources.
    expect(await biblioteca.guardarObra(obra, { subp: "ARQ" })).toEqual({
      partidas: 2,
      lineas: 2,
      recursos: 2,
    });
    expect(guardadas()).toEqual([
      ["MUR", "Muros", 2],
      ["PIN", "Arquitectura", 0],
    ]);
    // The whole obra also brings the loose HER and CAS: 4 of its 5 resources, without SP_1.
    expect((await biblioteca.guardarObra(obra, {})).recursos).toBe(RECURSOS.length);
  });

  it("en un lote vale la última partida de cada código, y la que viene sin análisis pierde el que tenía", async () => {
    await conMuro();
    const repetidas = [MURO, { ...MURO, desc: "Otro muro" }];
    expect(await biblioteca.guardarLotePartidas({ partidas: repetidas, apu: [], recursos: [] })).toEqual({
      partidas: 1,
      lineas: 0,
      recursos: 0,
    });
    // The second row wins, and the empty `apu` removes the four earlier lines, which leaves no
    // price.
    expect(biblioteca.buscar("").partidas).toMatchObject([{ desc: "Otro muro", lineas: 0, pu: null }]);
    // MUR is in the library but not in this batch, so its lines are dropped and nothing is left to
    // write.
    await expect(
      biblioteca.guardarLotePartidas({ partidas: [], apu: ANALISIS, recursos: [] }),
    ).rejects.toThrow("No se encontraron partidas ni recursos válidos");
  });
});
