/*
 * Exercises the library against real SQLite files in a temporary folder, mostly by opening the
 * same path more than once and checking what survived. The first group covers creation, damaged
 * files, locked files and failed writes. The second covers row identity, merging of older files
 * and timestamps from a fast clock. The last covers published price indices. The SQL engine is
 * loaded once, while folder and path are renewed for each test through shared variables.
 */
import { mkdtempSync, readdirSync, readFileSync, rmSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { fmtHlc } from "@marevia/shared/sync/hlc";
import { afterEach, beforeAll, beforeEach, describe, expect, it, vi } from "vitest";
import * as archivos from "../../db/archivo/archivos";
import { cargarSql, type MotorSql } from "../../db/filas/sqlite";
import {
  BOLETINES_INEI_OFICIALES,
  cargarBoletinesOficialesEnBiblioteca,
  listarValoresBoletinesOficiales,
} from "../indices/iu-boletines-inei";
import { Biblioteca } from "./biblioteca";
import { adaptarIuSegunBase } from "./biblioteca-iu";

/**
 * The title row is there to show that seeding skips it: two entries under partidas, but a count of
 * 1.
 */
const SEMILLA = {
  recursos: [{ cod: "M1", desc: "Cemento", tipo: "Material", und: "bls" }],
  partidas: [
    { tipo: "Título", desc: "Muros" },
    { tipo: "Partida", cod: "MUR", desc: "Muro", und: "m2" },
  ],
  apu: [{ par: "MUR", rec: "M1", met: "Cantidad", cant: 0.2 }],
};

let SQL: MotorSql;
let carpeta: string;
let ruta: string;
/**
 * Reads ruta at the moment of the call, so reassigning the variable opens another file. Without a
 * semilla, a new library gets no sample rows.
 */
const abrir = (semilla?: unknown, nodo = "equipoA") => new Biblioteca(SQL, ruta, nodo, semilla);
/**
 * Counts come in the order partidas, recursos, apu, which every expected triple follows.
 */
const conteo = (b: Biblioteca) => {
  const { partidas, recursos, apu } = b.resumen();
  return [partidas, recursos, apu];
};

beforeAll(async () => void (SQL = await cargarSql()));
beforeEach(() => {
  carpeta = mkdtempSync(join(tmpdir(), "biblioteca-"));
  ruta = join(carpeta, "biblioteca.db");
});
// Mocks and the clock are restored here because some tests replace file functions, Atomics.wait or
// Date, and the next test would inherit them.
afterEach(() => {
  vi.restoreAllMocks();
  vi.useRealTimers();
  rmSync(carpeta, { recursive: true, force: true });
});

describe("el archivo", () => {
  it("nace con las partidas de ejemplo, sin nada que subir, y se vuelve a abrir igual", async () => {
    const nueva = abrir(SEMILLA);
    expect([conteo(nueva), nueva.pendientesSync(), nueva.sucio]).toEqual([[1, 1, 1], 0, false]);
    // Deleting a sample row and reopening with the same seed shows that seeding happens only at
    // creation: the count stays at 0 instead of going back to 1.
    nueva.borrar("bib_partidas", nueva.buscar("muro").partidas[0]!.id);
    await nueva.guardarSiHace();
    expect(conteo(abrir(SEMILLA))).toEqual([0, 1, 1]);
    // The index catalogue is complete even when the library is opened without a seed.
    expect(abrir().catalogoIu("1992")).toHaveLength(69);
  });

  // The second case overwrites everything from byte 16384 on, so the header stays readable and the
  // damage must be found in the tables. Each case is a function because the file has to exist
  // before it can be read.
  it.each([
    ["no es una base de datos", () => Buffer.from("basura ".repeat(300))],
    ["tiene dañadas las tablas y no la cabecera", () => readFileSync(ruta).fill(7, 4096 * 4)],
  ])("si %s se aparta, se dice cuál es y se empieza otra", (_, danar) => {
    abrir(SEMILLA);
    const danada = danar();
    writeFileSync(ruta, danada);
    const otra = abrir(SEMILLA);
    const apartada = readdirSync(carpeta).find(nombre => nombre.startsWith("biblioteca.db.danada-"))!;
    // The file set aside must be byte for byte the damaged one, so nothing in it is lost.
    expect(readFileSync(join(carpeta, apartada)).equals(danada)).toBe(true);
    expect(otra.incidencias).toEqual([
      { texto: expect.stringContaining(`«${apartada}»`), detalle: expect.stringContaining(ruta) },
    ]);
    expect(conteo(otra)).toEqual([1, 1, 1]);
  });

  it("mientras otro programa la tiene tomada se espera; si no la suelta, se dice y no se toca", () => {
    abrir(SEMILLA);
    const ocupada = Object.assign(new Error("EBUSY: resource busy"), { code: "EBUSY" });
    // Only the first read fails here, so opening succeeds by trying again.
    const leer = vi.spyOn(archivos, "leerArchivo").mockImplementationOnce(() => {
      throw ocupada;
    });
    expect(conteo(abrir())).toEqual([1, 1, 1]);
    leer.mockImplementation(() => {
      throw ocupada;
    });
    // Makes the pauses between attempts return at once; otherwise the test would really wait.
    vi.spyOn(Atomics, "wait").mockReturnValue("timed-out");
    expect(() => abrir()).toThrow("No se pudo leer su biblioteca de partidas");
    // A busy file is not a damaged one: no copy is set aside and no new library replaces it.
    expect(readdirSync(carpeta)).toEqual(["biblioteca.db"]);
  });

  it("si al arrancar no se puede escribir, se trabaja igual y queda por guardar", async () => {
    // Just the first write fails, so the later guardarSiHace can succeed and the reopened file has
    // the rows.
    vi.spyOn(archivos, "escribirNuevo").mockImplementationOnce(() => {
      throw new Error("disco lleno");
    });
    const biblioteca = abrir(SEMILLA);
    expect([conteo(biblioteca), biblioteca.sucio, biblioteca.incidencias.length]).toEqual([
      [1, 1, 1],
      true,
      1,
    ]);
    await biblioteca.guardarSiHace();
    expect(conteo(abrir())).toEqual([1, 1, 1]);
  });
});

describe("la identidad de las filas", () => {
  // The returned id depends on the code and not on the device, the description or ord, so two
  // devices arrive at the same row. Inserting a deleted code brings back that same id.
  it("dos equipos que escriben el mismo código escriben la misma fila, y escribir revive lo borrado", () => {
    const a = abrir();
    const id = a.insertar("bib_partidas", { cod: "01", desc: "De A" }, 1);
    // A second path stands for the other device's own file.
    ruta = join(carpeta, "otra.db");
    expect(abrir(null, "equipoB").insertar("bib_partidas", { cod: "01", desc: "De B" }, 7)).toBe(id);
    a.borrar("bib_partidas", id);
    expect(a.buscar("").partidas).toEqual([]);
    a.insertar("bib_partidas", { cod: "01", desc: "Otra vez" }, 1);
    expect(a.buscar("").partidas).toMatchObject([{ id, desc: "Otra vez" }]);
  });

  // Builds by hand a file with fewer columns and two rows for M1. The row with the later hlc wins,
  // the absent precio column reads as null, and the upload queued for the losing row still leaves
  // one pending.
  it("un archivo de antes une sus filas repetidas y conserva lo que esperaba subir", () => {
    const vieja = SQL.crear();
    vieja.guion(`
      CREATE TABLE iu_valores (id TEXT PRIMARY KEY, ord REAL NOT NULL DEFAULT 0, hlc TEXT NOT NULL DEFAULT '',
        deleted INTEGER NOT NULL DEFAULT 0, area TEXT, cod TEXT, yyyymm TEXT, valor REAL, tipo TEXT, fuente TEXT);
      CREATE TABLE bib_recursos (id TEXT PRIMARY KEY, ord REAL NOT NULL DEFAULT 0, hlc TEXT NOT NULL DEFAULT '',
        deleted INTEGER NOT NULL DEFAULT 0, cod TEXT, "desc" TEXT);
      CREATE TABLE outbox (seq INTEGER PRIMARY KEY AUTOINCREMENT, tbl TEXT NOT NULL, row_id TEXT NOT NULL, hlc TEXT NOT NULL);
      INSERT INTO bib_recursos (id, hlc, cod, "desc") VALUES ('x', '0000000000002:0000:a', 'M1', 'Nuevo'),
        ('y', '0000000000001:0000:a', 'M1', 'Viejo');
      INSERT INTO outbox (tbl, row_id, hlc) VALUES ('bib_recursos', 'y', '0000000000001:0000:a');
      INSERT INTO iu_valores (id, area, cod, yyyymm, valor) VALUES ('v', '1', '39', '202510', 500);`);
    writeFileSync(ruta, vieja.exportar());
    const biblioteca = abrir();
    expect(biblioteca.buscar("m1").recursos).toMatchObject([{ desc: "Nuevo", precio: null }]);
    expect(biblioteca.pendientesSync()).toBe(1);
    // The old row has neither base nor tipo, yet it is found under the default base 1992 and reads
    // as "Definitivo".
    expect(biblioteca.valorIu("1", "39", "202510")).toEqual({ valor: 500, tipo: "Definitivo" });
  });

  it("lo que dejó en el futuro un reloj adelantado se vuelve a sellar; enlazada, solo lo que no subió", () => {
    const ahora = Date.now();
    // Both rows are stamped 48 hours ahead; then the clock returns to the present, which leaves
    // them in the future.
    vi.useFakeTimers({ now: ahora + 48 * 3_600_000, toFake: ["Date"] });
    const biblioteca = abrir();
    biblioteca.insertar("bib_recursos", { cod: "SUBIDO" }, 1, false);
    // Inserted without the final false, so it counts as not yet uploaded. Once the library is
    // linked, it is the one row realinear may stamp again.
    biblioteca.insertar("bib_recursos", { cod: "LOCAL" }, 2);
    biblioteca.setMetaSync("obra", "nube-1");
    vi.setSystemTime(ahora);
    expect(biblioteca.realinear()).toBe(1);
    // Anything stamped more than one hour ahead counts as future here: SUBIDO remains so, and a
    // second realinear finds nothing to do.
    const limite = fmtHlc(ahora + 3_600_000, 0, "");
    const futuras = biblioteca.base.listas("SELECT cod FROM bib_recursos WHERE hlc > ?", limite);
    expect([futuras, biblioteca.realinear()]).toEqual([[["SUBIDO"]], 0]);
  });
});

describe("los índices publicados", () => {
  const valor = {
    base: "1992",
    area: "1",
    cod: "39",
    yyyymm: "202510",
    valor: 500,
    tipo: "Provisional",
    fuente: "x",
  };

  it("se escriben solo los que cambian algo, y uno malo detiene toda la carga", async () => {
    const biblioteca = abrir();
    const avisado = vi.fn();
    biblioteca.alCambiar.push(avisado);
    expect(await biblioteca.cargarValoresIu([valor])).toBe(1);
    expect([await biblioteca.cargarValoresIu([valor]), await biblioteca.cargarValoresIu([])]).toEqual([0, 0]);
    // Neither the repeated load nor the empty one notifies listeners.
    expect(avisado).toHaveBeenCalledTimes(1);
    // Each load puts a valid change to 501 before the bad row. Reading 500 afterwards from a
    // reopened file proves that the valid row was not written either.
    for (const malo of [{ yyyymm: "202513" }, { area: "7" }, { valor: 0 }]) {
      await expect(
        biblioteca.cargarValoresIu([
          { ...valor, valor: 501 },
          { ...valor, ...malo },
        ]),
      ).rejects.toThrow("Revise la base, área, mes y valor del índice IU.");
    }
    expect(abrir().valorIu(1, "39", "202510")).toEqual({ valor: 500, tipo: "Provisional" });
  });

  it("los boletines del INEI no reemplazan lo que ya está", async () => {
    const biblioteca = abrir();
    // Occupies one published slot with a different value, so the first load must omit exactly one
    // and the second must omit all of them.
    await biblioteca.cargarValoresIu([{ ...valor, cod: "01" }]);
    const todos = listarValoresBoletinesOficiales().length;
    expect(await cargarBoletinesOficialesEnBiblioteca(biblioteca)).toMatchObject({
      agregados: todos - 1,
      omitidos: 1,
    });
    expect(await cargarBoletinesOficialesEnBiblioteca(biblioteca)).toMatchObject({
      agregados: 0,
      omitidos: todos,
    });
    expect(biblioteca.valorIu("1", "01", "202510")?.valor).toBe(500);
    expect(biblioteca.valorIu("13", "92", "202601", "2025")?.valor).toBe(98.61);
    // The same code and month can have a value in one area and none in another; that gives null,
    // not zero.
    expect(biblioteca.valorIu("11", "92", "202601", "2025")).toBeNull();
  });

  it("cada código de un boletín trae un valor por área", () => {
    for (const { areas, codigos } of Object.values(BOLETINES_INEI_OFICIALES)) {
      for (const valores of Object.values(codigos)) expect(valores).toHaveLength(areas);
    }
  });

  // Covers codes converted to the project's base, codes that stay the same and codes that have no
  // match and give null.
  it.each([
    ["22", "2025", "21"],
    ["83", "1992", "39"],
    ["47-1", "2025", "47-1"],
    ["79", "1992", "79"],
    ["xx", "2025", null],
    ["", "2025", null],
  ])("el índice %j en una obra de base %s: %s", (cod, base, esperado) => {
    expect(adaptarIuSegunBase(cod, base)).toBe(esperado);
  });
});
