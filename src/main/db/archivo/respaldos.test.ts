import {
  mkdirSync,
  mkdtempSync,
  readdirSync,
  readFileSync,
  rmSync,
  statfsSync,
  utimesSync,
  writeFileSync,
} from "node:fs";
import { tmpdir } from "node:os";
import { basename, join } from "node:path";
import { utf8 } from "@marevia/shared/base/codec";
import { afterEach, beforeEach, describe, expect, it, test, vi } from "vitest";
import { sha256, todoEscrito } from "./archivos";
import { carpetaRespaldo, RESERVA_RESPALDO, verificarEspacioRespaldo } from "./carpetas-respaldo";
import { respaldoMigracion } from "./respaldo-migracion";
import {
  listarRespaldos,
  respaldoCierre,
  respaldoDiario,
  respaldoOperacion,
  respaldoRotativo,
} from "./respaldos";

vi.mock("node:fs", async original => {
  const fs = await original<typeof import("node:fs")>();
  return { ...fs, statfsSync: vi.fn(fs.statfsSync) };
});

const ID = "3f2a9c10-aaaa-bbbb-cccc-000000000001";
const OBRA = utf8("obra");
const AHORA = new Date(2026, 2, 1, 14, 5, 9).getTime();
const MIN = 60_000;
const DIA = 24 * 60 * MIN;
let raiz: string;
beforeEach(() => (raiz = mkdtempSync(join(tmpdir(), "respaldos-"))));
afterEach(() => rmSync(raiz, { recursive: true }));

const copias = (dir: string) => readdirSync(dir).filter(n => n.endsWith(".vantrel"));

describe("carpeta de cada obra", () => {
  test("lleva su nombre y lo conserva aunque la obra se renombre", async () => {
    const dir = carpetaRespaldo(raiz, ID, ' I.E. N° 5: "Los Olivos"/2 . ');
    expect(basename(dir)).toBe("I.E. N° 5 Los Olivos 2-3f2a9c10");
    expect(carpetaRespaldo(raiz, ID, "Otro nombre")).toBe(dir);
    await todoEscrito();
    expect(JSON.parse(readFileSync(join(dir, "obra.json"), "utf8"))).toEqual({
      obraId: ID,
      nombre: "Otro nombre",
    });
  });
  test("dos obras con el mismo nombre y comienzo de identificador no se mezclan", () => {
    const otra = ID.replace(/1$/, "2");
    carpetaRespaldo(raiz, ID, "Obra");
    expect(basename(carpetaRespaldo(raiz, otra, "Obra"))).toBe(`Obra-${otra}`);
  });
  test("un identificador no sale de la carpeta de respaldos", () => {
    expect(() => carpetaRespaldo(raiz, "../fuera")).toThrow("Identificador de obra no válido.");
  });
});

test("rotativos: dos en el mismo segundo se distinguen y quedan los diez últimos", async () => {
  await respaldoRotativo(raiz, ID, OBRA, 10, AHORA);
  for (let i = 0; i < 10; i++) await respaldoRotativo(raiz, ID, OBRA, 10, AHORA + Math.max(0, i - 1) * MIN);
  const quedan = copias(join(raiz, ID));
  expect(quedan).toHaveLength(10);
  expect(quedan).not.toContain("20260301-140509.vantrel");
  expect(quedan).toContain("20260301-140509-1.vantrel");
});

test("lo que dejó una copia interrumpida se borra al día siguiente", async () => {
  const dir = carpetaRespaldo(raiz, ID);
  const deHoy = "20260301-101010.vantrel.0a1b2c3d.tmp";
  const deAyer = ["20260228-101010.vantrel.tmp", "20260228-101010.vantrel.0a1b2c3d.tmp.4e5f6a7b.tmp-journal"];
  for (const resto of [deHoy, ...deAyer]) {
    writeFileSync(join(dir, resto), "");
    const fecha = new Date(Date.now() - (resto === deHoy ? 1 : 25) * 3_600_000);
    utimesSync(join(dir, resto), fecha, fecha);
  }
  await respaldoRotativo(raiz, ID, OBRA);
  expect(readdirSync(dir).filter(nombre => nombre.includes(".tmp"))).toEqual([deHoy]);
});

test("una copia fechada con el reloj adelantado no desplaza a las nuevas", async () => {
  for (const i of [1, 2]) await respaldoRotativo(raiz, ID, OBRA, 2, AHORA + i * 900 * DIA);
  const nueva = await respaldoRotativo(raiz, ID, OBRA, 2, AHORA);
  expect(copias(join(raiz, ID))).toContain(basename(nueva));
});

test("diarios: uno por día de Lima, los siete últimos", async () => {
  const noche = Date.parse("2026-03-02T04:59:00Z");
  for (let d = 0; d < 8; d++) await respaldoDiario(raiz, ID, OBRA, noche + d * DIA);
  const ultimo = await respaldoDiario(raiz, ID, utf8("más tarde"), noche + 7 * DIA - MIN);
  expect(readFileSync(ultimo, "utf8")).toBe("obra");
  expect(copias(join(raiz, ID))).toEqual([2, 3, 4, 5, 6, 7, 8].map(d => `diario-2026030${d}.vantrel`));
});

test("la lista reconoce cada copia por su nombre", async () => {
  await respaldoCierre(raiz, ID, 3, OBRA, AHORA, "Puente");
  respaldoOperacion(raiz, ID, "Antes de migrar a V2", OBRA, AHORA, "Puente");
  await respaldoRotativo(raiz, ID, OBRA, 10, AHORA, "Puente");
  mkdirSync(join(raiz, "abcdefghij"));
  writeFileSync(join(raiz, "abcdefghij", "diario-20260301.vantrel"), "x");
  const lista = listarRespaldos(raiz).map(r => [r.nombreObra, r.nombre, r.tipo]);
  expect(lista.sort()).toEqual([
    ["Obra abcdefgh", "diario-20260301.vantrel", "diario"],
    ["Puente", "20260301-140509.vantrel", "rotativo"],
    ["Puente", "antes-de-migrar-a-v2-20260301-140509.vantrel", "operacion"],
    ["Puente", "cierre-P03-20260301-140509.vantrel", "cierre"],
  ]);
  expect(listarRespaldos(raiz, ID)).toHaveLength(3);
});

it.each([
  [0, true],
  [-1, false],
])("espacio justo %i byte: pasa %s", (sobra, pasa) => {
  const bavail = 2 * 5000 + RESERVA_RESPALDO + sobra;
  vi.mocked(statfsSync).mockReturnValueOnce({ bavail, bsize: 1 } as never);
  const verificar = () => verificarEspacioRespaldo(raiz, 5000);
  if (pasa) verificar();
  else expect(verificar).toThrow("quedan 201 MB libres y se necesitan 201 MB");
});

test("antes de migrar: reutiliza la copia sana y aparta la dañada", () => {
  const hash = sha256(OBRA);
  const copiar = () => respaldoMigracion(raiz, ID, 12, hash, OBRA, "Puente", AHORA);
  const primera = copiar();
  expect(basename(primera.archivo)).toBe(`premigracion-v12-${hash}.vantrel`);
  expect(copiar()).toEqual(primera);
  writeFileSync(primera.archivo, "alterada");
  const segunda = copiar();
  expect(basename(segunda.archivo)).toBe(`premigracion-v12-${hash}-20260301-140509.vantrel`);
  expect(segunda.apartadas).toEqual([`${primera.archivo}.danada-20260301-140509`]);
  expect(JSON.parse(readFileSync(`${segunda.apartadas[0]}.json`, "utf8"))).toMatchObject({
    sha256Esperado: hash,
    sha256Encontrado: sha256(utf8("alterada")),
    bytes: 8,
  });
  expect(copiar().archivo).toBe(segunda.archivo);
  expect(() => respaldoMigracion(raiz, ID, 12, hash, utf8("otra"))).toThrow(
    "La huella del archivo no coincide con su contenido.",
  );
});
