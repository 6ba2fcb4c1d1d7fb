/*
 * Checks, on real files, how an obra outside the program's folder is edited through a working copy
 * inside it, how a damaged copy is replaced, and how a backup becomes a new obra. Before each
 * test, externo is a fresh obra, obras is an empty folder and copia is the path where the working
 * copy will go. retomar makes that copy the first time and picks it up afterwards, while the tests
 * alter or damage either file between calls. Sessions are closed before the obra is opened again,
 * because one still open makes it count as in use.
 */
import {
  cpSync,
  existsSync,
  mkdirSync,
  readdirSync,
  readFileSync,
  rmSync,
  symlinkSync,
  truncateSync,
  utimesSync,
  writeFileSync,
} from "node:fs";
import { join } from "node:path";
import { gzipSync } from "node:zlib";
import { afterAll, beforeAll, beforeEach, describe, expect, it } from "vitest";
import { contextoDePrueba } from "../../../pruebas/sesion-de-prueba";
import type { ContextoSesion } from "../db/apertura";
import { ErrorAbierta } from "../db/filas/errores";
import { ObraSesion } from "../db/sesion";
import {
  copiaGestion,
  dentroDeGestion,
  ErrorCopiaDanada,
  resolverCopiaDanada,
  rutaCopiaGestion,
} from "./copias";
import { restaurarCopia } from "./restaurar";

let raiz: string;
let ctx: ContextoSesion;
let obras: string;
let externo: string;
let copia: string;
/**
 * Gives each test its own folder, caso 1, caso 2 and so on, so nothing has to be cleaned between
 * tests; afterAll removes the whole tree.
 */
let n = 0;

// Takes raiz out of the result and keeps the rest as the session context, shared by all tests.
beforeAll(async () => void ({ raiz, ...ctx } = await contextoDePrueba()));
afterAll(() => rmSync(raiz, { recursive: true, force: true }));
beforeEach(async () => {
  const carpeta = join(raiz, `caso ${++n}`);
  obras = join(carpeta, "Obras");
  mkdirSync(obras, { recursive: true });
  externo = join(carpeta, "Puente.vantrel");
  await nuevaExterna("Original");
  // Only the path is worked out here; no copy exists until a test calls retomar.
  copia = rutaCopiaGestion(ctx, externo, obras);
});

/** Otra revisión de la misma obra, en su mismo lugar. */
async function revisarExterna(nombre: string): Promise<void> {
  // Opens the existing file, so the obra keeps its id and only its content changes, unlike
  // nuevaExterna.
  const obra = ObraSesion.abrir(ctx, externo);
  obra.guardarFilas("proyecto", [{ id: "proyecto", nombre }]);
  await obra.cerrar();
}

async function nuevaExterna(nombre: string): Promise<void> {
  // Deleting first makes this a different obra with its own id at the same path. The force option
  // covers the first call, when there is no file yet.
  rmSync(externo, { force: true });
  const obra = ObraSesion.nueva(ctx, externo);
  obra.guardarFilas("proyecto", [{ id: "proyecto", nombre }]);
  await obra.cerrar();
}

const retomar = () => copiaGestion(ctx, externo, obras);
/**
 * Reads the record kept beside the copy, which says where it came from. It is read on each call,
 * so it shows the state after the last operation.
 */
const origen = () => JSON.parse(readFileSync(`${copia}.origen.json`, "utf8"));
/** Una copia con un cambio propio, ya cerrada. */
async function copiaEditada(): Promise<string> {
  const sesion = retomar();
  const { obraId } = sesion;
  sesion.guardarFilas("proyecto", [{ id: "proyecto", nombre: "Editada" }]);
  // Forces a backup as well as the save; the test that recovers from a backup depends on it.
  await sesion.guardar({ forzarRespaldo: true });
  await sesion.cerrar();
  return obraId;
}

describe("copia de trabajo", () => {
  it("el original no se toca, y abrirlo otra vez retoma lo editado", async () => {
    const original = readFileSync(externo);
    const obraId = await copiaEditada();
    const enlace = join(raiz, `enlace ${n}.vantrel`);
    symlinkSync(externo, enlace);
    // The link has another name and folder, yet must lead to the same copy: the obra is recognised
    // by the real file behind the path.
    const sesion = copiaGestion(ctx, enlace, obras);
    expect([sesion.nombre, sesion.obraId, sesion.ruta]).toEqual(["Editada", obraId, copia]);
    expect(sesion.avisoApertura).toMatch(/^Se retomó su copia de trabajo existente\./);
    await sesion.cerrar();
    expect(readFileSync(externo).equals(original)).toBe(true);
  });

  it("avisa cuando el original cambió, no cuando solo le cambió la fecha", async () => {
    await copiaEditada();
    // Changes the date and not a single byte, so the notice must stay informative. The revision
    // below changes the content and raises it to a warning, while the copy keeps its own edits.
    utimesSync(externo, 1000, 1000);
    let sesion = retomar();
    expect(sesion.avisoAperturaTipo).toBe("info");
    await sesion.cerrar();
    await revisarExterna("Revisión B");
    sesion = retomar();
    expect([sesion.nombre, sesion.avisoAperturaTipo]).toEqual(["Editada", "aviso"]);
    expect(sesion.avisoApertura).toMatch(/^El archivo externo cambió desde que se importó/);
    await sesion.cerrar();
  });

  it("otra obra en el mismo lugar tiene su propia copia, y cada una retoma la suya", async () => {
    const memorias: Buffer[] = [readFileSync(externo)];
    await copiaEditada();
    await nuevaExterna("Colegio");
    memorias.push(readFileSync(externo));
    const vistas: unknown[] = [];
    // Index 1 is Colegio and 0 is Puente. The first visit makes Colegio's copy, the second finds
    // it edited, and the third puts Puente back and must find the copy edited at the start.
    for (const memoria of [1, 1, 0]) {
      // Writing the stored bytes back swaps which obra sits at the path, so the path alone cannot
      // decide which copy to use.
      writeFileSync(externo, memorias[memoria]!);
      const sesion = retomar();
      // The first three words are enough to tell the notice of a new copy from that of a resumed
      // one.
      vistas.push([sesion.nombre, sesion.avisoApertura?.split(" ").slice(0, 3).join(" ")]);
      if (memoria) sesion.guardarFilas("proyecto", [{ id: "proyecto", nombre: "Colegio editado" }]);
      await sesion.cerrar();
    }
    expect(vistas).toEqual([
      ["Colegio", "«Puente.vantrel» ya no"],
      ["Colegio editado", "Se retomó su"],
      ["Editada", "Se retomó su"],
    ]);
  });

  it("un original sin descargar no deja una obra en blanco en su lugar", async () => {
    const original = readFileSync(externo);
    truncateSync(externo);
    expect(retomar).toThrow("está vacío (0 bytes)");
    // The failed attempt must leave neither a copy nor its origin record, or the retry below would
    // resume a blank obra.
    expect(readdirSync(obras)).toEqual([]);
    writeFileSync(externo, original);
    const sesion = retomar();
    expect(sesion.nombre).toBe("Original");
    await sesion.cerrar();
  });

  it("un nombre larguísimo con eñes cabe en el disco", async () => {
    // Each ñ takes two bytes in UTF-8: 240 plus 8 for the extension makes 248, under the usual
    // limit of 255 bytes. Adding .origen.json to the full name would need 260, so the copy needs a
    // shorter name.
    const largo = join(raiz, `${"ñ".repeat(120)}.vantrel`);
    cpSync(externo, largo);
    const sesion = copiaGestion(ctx, largo, obras);
    await sesion.guardar();
    await sesion.cerrar();
    rmSync(largo);
  });

  it("una puerta a otra carpeta no vale como copia", () => {
    // If the link were accepted as the copy, edits would go through it into the original.
    symlinkSync(externo, copia);
    expect(retomar).toThrow("La copia de trabajo no tiene una ruta segura.");
  });
});

describe("copia dañada", () => {
  it("ofrece el último respaldo sano de la misma obra y lo recupera", async () => {
    const obraId = await copiaEditada();
    truncateSync(copia);
    let error: unknown;
    // Caught by hand because both the class of the error and the backup it carries are checked.
    try {
      retomar();
    } catch (e) {
      error = e;
    }
    expect(error).toBeInstanceOf(ErrorCopiaDanada);
    expect((error as ErrorCopiaDanada).respaldo?.obraId).toBe(obraId);

    const sesion = resolverCopiaDanada(ctx, externo, obras, "respaldo");
    expect([sesion.nombre, sesion.obraId]).toEqual(["Editada", obraId]);
    // The damaged file stays in the folder under a new name with the suffix .danada- and two
    // groups of digits, and the notice must give that exact name.
    const [apartada] = readdirSync(obras).filter(nombre => /\.danada-\d{8}-\d{6}$/.test(nombre));
    expect(sesion.avisoApertura).toContain(`La copia dañada se conservó como «${apartada}».`);
    await sesion.cerrar();
  });

  it("o importa otra vez el original, como otra obra", async () => {
    const obraId = await copiaEditada();
    // The old id can no longer be read from the copy, yet both the notice and the origin record
    // below must still name it.
    writeFileSync(copia, "esto no es una obra");
    const sesion = resolverCopiaDanada(ctx, externo, obras, "reimportar");
    expect(sesion.nombre).toBe("Original");
    expect(sesion.avisoApertura).toContain(`de la copia anterior (obra ${obraId.slice(0, 8)}).`);
    const [apartada] = readdirSync(obras).filter(nombre => /\.danada-\d{8}-\d{6}$/.test(nombre));
    expect(origen()).toMatchObject({
      obraId: sesion.obraId,
      reimportada: { obraIdAnterior: obraId, apartada },
    });
    await sesion.cerrar();
  });

  it("una copia sana o en uso no se aparta", async () => {
    await copiaEditada();
    // Asking to import again does not override a healthy copy: it is resumed with its edits.
    const abierta = resolverCopiaDanada(ctx, externo, obras, "reimportar");
    expect(abierta.nombre).toBe("Editada");
    // The first session is still open, so the copy counts as in use, not as damaged, and must not
    // be moved.
    expect(() => resolverCopiaDanada(ctx, externo, obras, "reimportar")).toThrow(ErrorAbierta);
    await abierta.cerrar();
    expect(readdirSync(obras).filter(nombre => nombre.includes("danada"))).toEqual([]);
  });

  it("si el original tampoco se puede leer, la copia queda en su lugar", async () => {
    await copiaEditada();
    truncateSync(copia, 5000);
    writeFileSync(externo, "roto");
    expect(() => resolverCopiaDanada(ctx, externo, obras, "reimportar")).toThrow("no es una obra de Marevia");
    // The same length shows the damaged copy was neither moved nor replaced: an unreadable
    // original must not cost the user the copy as well.
    expect(readFileSync(copia)).toHaveLength(5000);
  });
});

it("solo lo que está dentro de la carpeta, sin enlaces, es del programa", () => {
  const dentro = join(obras, "a.vantrel");
  cpSync(externo, dentro);
  // This sibling's path starts with the same text as the folder's, so comparing plain prefixes
  // would wrongly accept it.
  mkdirSync(`${obras}-otra`);
  cpSync(externo, join(`${obras}-otra`, "a.vantrel"));
  symlinkSync(externo, join(obras, "enlace.vantrel"));
  expect(
    [dentro, obras, externo, join(`${obras}-otra`, "a.vantrel"), join(obras, "enlace.vantrel")].map(ruta =>
      dentroDeGestion(ruta, obras),
    ),
  ).toEqual([true, false, false, false, false]);
});

describe("restaurar un respaldo", () => {
  // A function, because obras gets its value in beforeEach, after the body of this describe has
  // run.
  const destino = () => join(obras, "Restaurada.vantrel");

  it.each([
    ["tal cual", (bytes: Buffer) => bytes],
    ["comprimido", (bytes: Buffer) => gzipSync(bytes)],
  ])("%s, es una obra nueva e independiente", async (_, empacar) => {
    await restaurarCopia(ctx, empacar(readFileSync(externo)), destino());
    const [restaurada, original] = [destino(), externo].map(ruta =>
      ObraSesion.abrir(ctx, ruta, { soloLectura: true }),
    );
    expect(restaurada!.nombre).toBe("Original");
    // A different id keeps the restored obra from being taken for the original.
    expect(restaurada!.obraId).not.toBe(original!.obraId);
  });

  const sinProyecto = () => {
    // With no path the obra never touches the disk. Removing its project row leaves a well-formed
    // file that fails only the check for project data.
    const { db } = ObraSesion.nueva(ctx);
    db.borrar("proyecto", "proyecto");
    return db.exportar();
  };
  /** 210 MB de ceros: un comprimido admite varias partes seguidas. */
  const enorme = () => Buffer.concat(Array(21).fill(gzipSync(Buffer.alloc(10 * 1024 * 1024))));
  // The contents are functions so that they are built inside each test, once externo exists. The
  // first 5000 bytes of an obra still look like one, so that case is reported as damaged and not
  // as something else.
  it.each<[string, () => Uint8Array, string]>([
    [
      "otra cosa",
      () => Buffer.from("PK\u0003\u0004 un libro"),
      "La copia no contiene una obra de Marevia válida.",
    ],
    ["una cortada", () => readFileSync(externo).subarray(0, 5000), "La copia está dañada"],
    ["una sin proyecto", sinProyecto, "La copia no contiene los datos de un proyecto."],
    ["un comprimido enorme", enorme, "La copia supera los 200 MB"],
  ])("rechaza %s sin dejar archivo", async (_, bytes, mensaje) => {
    await expect(restaurarCopia(ctx, bytes(), destino())).rejects.toThrow(mensaje);
    expect(existsSync(destino())).toBe(false);
  });

  it("nunca reemplaza un archivo", async () => {
    writeFileSync(destino(), "importante");
    await expect(restaurarCopia(ctx, readFileSync(externo), destino())).rejects.toThrow(
      "Ya existe un archivo con ese nombre. Elija otro para conservar el original.",
    );
    // The error alone would not prove it: the earlier content must still be there.
    expect(readFileSync(destino(), "utf8")).toBe("importante");
  });
});
