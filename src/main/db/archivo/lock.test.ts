import {
  existsSync,
  mkdtempSync,
  readFileSync,
  rmSync,
  statSync,
  symlinkSync,
  utimesSync,
  writeFileSync,
} from "node:fs";
import { hostname, tmpdir, uptime } from "node:os";
import { join } from "node:path";
import { afterEach, beforeEach, describe, expect, it, test, vi } from "vitest";
import { ErrorAbierta, ErrorLockPerdido } from "../filas/errores";
import { describirLock, type InfoLock } from "../filas/titular";
import { sha256 } from "./archivos";
import {
  estadoLock,
  forzarLock,
  leerLock,
  lockVigente,
  olvidarLock,
  renovarLock,
  rutaLock,
  soltarLock,
  tomarLock,
} from "./lock";

vi.mock("node:os", async original => {
  const os = await original<typeof import("node:os")>();
  return { ...os, uptime: vi.fn(os.uptime) };
});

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

const MIN = 60_000;
const PID_MUERTO = 2 ** 22 + 1;
const ajeno: InfoLock = {
  pid: 77,
  host: "OFICINA-2",
  app: "Marevia",
  fecha: "2026-03-01T14:00:00.000Z",
  usuario: "rosa",
};

function dejarLock(contenido: InfoLock | string, edad = 0) {
  writeFileSync(rutaLock(obra), typeof contenido === "string" ? contenido : JSON.stringify(contenido));
  const f = new Date(Date.now() - edad);
  utimesSync(rutaLock(obra), f, f);
}

describe("quién tiene la obra abierta", () => {
  const local = { ...ajeno, host: hostname() };
  it.each<[string, InfoLock | string, number, boolean]>([
    ["otro equipo, hace 4:55", ajeno, 5 * MIN - 5000, true],
    ["otro equipo, hace 5:05", ajeno, 5 * MIN + 5000, false],
    ["otro proceso vivo de este equipo", { ...local, pid: process.ppid }, MIN, true],
    ["otro proceso de este equipo sin renovar", { ...local, pid: process.ppid }, 6 * MIN, false],
    ["un proceso muerto de este equipo", { ...local, pid: PID_MUERTO }, 0, false],
    ["este mismo proceso, que ya no la tiene", { ...local, pid: process.pid }, 0, false],
    ["ilegible y reciente", "{", MIN, true],
    ["ilegible y antiguo", "{", 6 * MIN, false],
    ["JSON que no es un bloqueo", "null", MIN, true],
  ])("%s", (_, contenido, edad, vigente) => {
    dejarLock(contenido, edad);
    expect(lockVigente(obra) !== null).toBe(vigente);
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
  dejarLock(mio, 6 * MIN);
  expect(lockVigente(obra)).toEqual(mio);
  expect(renovarLock(obra, huella)).toBe(true);
  expect(Date.now() - statSync(rutaLock(obra)).mtimeMs).toBeLessThan(MIN);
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

it.each([-6, 6])("con el reloj de este equipo a %i minutos, el bloqueo vale igual", minutos => {
  const relojDe = (mins: number) => vi.useFakeTimers({ now: Date.now() + mins * MIN, toFake: ["Date"] });
  try {
    dejarLock(ajeno);
    relojDe(minutos);
    expect(lockVigente(obra)).toEqual(ajeno);
    vi.useRealTimers();
    rmSync(rutaLock(obra));

    // Quien lo renueva es el del reloj cambiado; lo mira otro equipo.
    tomarLock(obra);
    dejarLock(leerLock(obra)!, 4 * MIN);
    relojDe(minutos);
    renovarLock(obra, huella);
    vi.useRealTimers();
    expect(Math.abs(Date.now() - statSync(rutaLock(obra)).mtimeMs)).toBeLessThan(MIN);
  } finally {
    vi.useRealTimers();
  }
});

test("tras reiniciar el equipo, otro programa con el mismo número no retiene la obra", () => {
  const fecha = new Date(Date.now() - 2 * MIN).toISOString();
  dejarLock({ ...ajeno, host: hostname(), pid: process.ppid, fecha }, MIN);
  expect(lockVigente(obra)).not.toBeNull();
  vi.mocked(uptime).mockReturnValueOnce(30);
  expect(lockVigente(obra)).toBeNull();
});

test("si el bloqueo desaparece, decide el contenido de la obra", () => {
  const mio = tomarLock(obra);
  const sinLock = () => rmSync(rutaLock(obra), { force: true });
  sinLock();
  expect(estadoLock(obra, huella)).toBe("propio");
  expect(existsSync(rutaLock(obra))).toBe(true);
  sinLock();
  writeFileSync(obra, "lo guardó otro");
  expect(estadoLock(obra, huella)).toBe("ajeno");
  rmSync(obra);
  expect(estadoLock(obra, huella)).toBe("sinArchivo");
  dejarLock(mio);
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
