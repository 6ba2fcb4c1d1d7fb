import {
  existsSync,
  mkdtempSync,
  readFileSync,
  rmSync,
  symlinkSync,
  utimesSync,
  writeFileSync,
} from "node:fs";
import { hostname, tmpdir } from "node:os";
import { join } from "node:path";
import { afterEach, beforeEach, describe, expect, it, test } from "vitest";
import { sha256 } from "./archivos";
import {
  describirLock,
  ErrorAbierta,
  ErrorLockPerdido,
  estadoLock,
  forzarLock,
  type InfoLock,
  leerLock,
  lockVigente,
  olvidarLock,
  renovarLock,
  rutaLock,
  soltarLock,
  tomarLock,
} from "./lock";

let dir: string;
let obra: string;
let huella: string;
beforeEach(() => {
  dir = mkdtempSync(join(tmpdir(), "lock-"));
  obra = join(dir, "obra.vantrel");
  writeFileSync(obra, "contenido");
  huella = sha256(readFileSync(obra));
});
afterEach(() => {
  olvidarLock(obra);
  rmSync(dir, { recursive: true });
});

const AHORA = Date.parse("2026-03-01T14:05:09.123Z");
const MIN = 60_000;
const PID_MUERTO = 2 ** 22 + 1;
const ajeno: InfoLock = {
  pid: 77,
  host: "OFICINA-2",
  app: "Marevia",
  fecha: "2026-03-01T14:00:00.000Z",
  usuario: "rosa",
};

function dejarLock(contenido: InfoLock | string, edad = 0, ahora = Date.now()) {
  writeFileSync(rutaLock(obra), typeof contenido === "string" ? contenido : JSON.stringify(contenido));
  const f = new Date(ahora - edad);
  utimesSync(rutaLock(obra), f, f);
}

describe("quién tiene la obra abierta", () => {
  const local = { ...ajeno, host: hostname() };
  it.each<[string, InfoLock | string, number, boolean]>([
    ["otro equipo, hace 4:59", ajeno, 5 * MIN - 1000, true],
    ["otro equipo, hace 5:00", ajeno, 5 * MIN, false],
    ["otro proceso vivo de este equipo", { ...local, pid: process.ppid }, MIN, true],
    ["otro proceso de este equipo sin renovar", { ...local, pid: process.ppid }, 5 * MIN, false],
    ["un proceso muerto de este equipo", { ...local, pid: PID_MUERTO }, 0, false],
    ["este mismo proceso, que ya no la tiene", { ...local, pid: process.pid }, 0, false],
    ["ilegible y reciente", "{", MIN, true],
    ["ilegible y antiguo", "{", 6 * MIN, false],
    ["JSON que no es un bloqueo", "null", MIN, true],
  ])("%s", (_, contenido, edad, vigente) => {
    dejarLock(contenido, edad, AHORA);
    expect(lockVigente(obra, AHORA) !== null).toBe(vigente);
  });
});

test("tomar, chocar consigo mismo, renovar y soltar", () => {
  dejarLock(ajeno, 6 * MIN);
  const mio = tomarLock(obra);
  expect(Object.keys(JSON.parse(readFileSync(rutaLock(obra), "utf8")))).toEqual([
    "pid",
    "host",
    "app",
    "fecha",
    "usuario",
  ]);
  for (const abrir of [tomarLock, forzarLock]) expect(() => abrir(obra)).toThrow(ErrorAbierta);
  expect(estadoLock(obra, huella)).toBe("propio");
  dejarLock(mio, 4 * MIN);
  expect(renovarLock(obra, huella)).toBe(true);
  expect(lockVigente(obra, Date.now() + 4 * MIN)).toEqual(mio);
  soltarLock(obra);
  expect(existsSync(rutaLock(obra))).toBe(false);
  expect(estadoLock(obra, huella)).toBe("ajeno");
});

test("otro equipo la toma por la fuerza: se detecta y su bloqueo queda", () => {
  dejarLock(ajeno);
  expect(() => tomarLock(obra)).toThrow(
    /^La obra está abierta en otra ventana o equipo \(usuario rosa en el equipo OFICINA-2, desde \d\d\/03\/2026 \d\d:00\)\.$/,
  );
  forzarLock(obra);
  dejarLock(ajeno);
  expect(estadoLock(obra, huella)).toBe("ajeno");
  expect(renovarLock(obra, huella)).toBe(false);
  soltarLock(obra);
  expect(leerLock(obra)).toEqual(ajeno);
});

test("si el bloqueo desaparece, decide el contenido de la obra", () => {
  tomarLock(obra);
  const sinLock = () => rmSync(rutaLock(obra), { force: true });
  sinLock();
  expect(estadoLock(obra, huella)).toBe("propio");
  expect(existsSync(rutaLock(obra))).toBe(true);
  sinLock();
  writeFileSync(obra, "lo guardó otro");
  expect(estadoLock(obra, huella)).toBe("ajeno");
  rmSync(obra);
  expect(estadoLock(obra, huella)).toBe("sinArchivo");
});

it.skipIf(process.platform === "win32")(
  "un bloqueo que es un enlace no cambia el archivo al que lleva",
  () => {
    const otro = join(dir, "memoria.docx");
    writeFileSync(otro, "memoria");
    utimesSync(otro, 0, 0);
    symlinkSync(otro, rutaLock(obra));
    tomarLock(obra);
    expect([estadoLock(obra, huella), readFileSync(otro, "utf8")]).toEqual(["propio", "memoria"]);
  },
);

test("textos del titular", () => {
  expect(describirLock({ ...ajeno, usuario: "?", fecha: "ayer" })).toBe("equipo OFICINA-2");
  expect(new ErrorAbierta({ ...ajeno, host: "?" }).message).toBe(
    "La obra está abierta en otra ventana o equipo.",
  );
  expect(new ErrorLockPerdido(null, true).message).toMatch(
    /^Otra sesión abrió y guardó esta obra mientras usted la tenía abierta\. /,
  );
});
