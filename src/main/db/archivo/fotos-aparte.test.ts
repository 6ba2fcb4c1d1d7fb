/*
 * Checks how a work's photos leave its backups for a shared folder and come back. Before each test
 * a new work gets three random photos; the tests then back it up, alter files on disk, and
 * restore, open or prune. Photos are compared by SHA-256, which is also the file name each one has
 * in that folder. The work and its temporary root are shared by the tests through two variables,
 * rebuilt every time.
 */
import { randomBytes } from "node:crypto";
import {
  appendFileSync,
  copyFileSync,
  cpSync,
  mkdirSync,
  readdirSync,
  readFileSync,
  rmSync,
  statSync,
  utimesSync,
  writeFileSync,
} from "node:fs";
import { basename, dirname, join } from "node:path";
import { afterEach, beforeEach, expect, it } from "vitest";
import { contextoDePrueba } from "../../../../pruebas/sesion-de-prueba";
import { copiaGestion } from "../../programa/copias";
import { restaurarCopia } from "../../programa/restaurar";
import { ObraSesion } from "../sesion";
import { sha256 } from "./archivos";
import { quitarFotosSueltas } from "./fotos-aparte";

const MB = 1024 ** 2;
/**
 * Random content gives three different hashes, so no two photos collapse into one file. At 3 MB
 * each, a single photo left inside a copy would push it over the 2 MB limit checked below.
 */
const FOTOS = [1, 2, 3].map(n => ({
  id: `f${n}`,
  nombre: `IMG_${n}.jpg`,
  bytes: randomBytes(3 * MB),
}));
const huella = (n: number) => sha256(FOTOS[n - 1]!.bytes);

let ctx: Awaited<ReturnType<typeof contextoDePrueba>>;
let obra: ObraSesion;
beforeEach(async () => {
  ctx = await contextoDePrueba();
  obra = ObraSesion.nueva(ctx, join(ctx.raiz, "obra.vantrel"));
  obra.aplicarOperacion(
    "Fotos",
    {
      galeria_foto: FOTOS.map(({ id, nombre }) => ({ id, nombre })),
      adjuntos: FOTOS.map(({ id, bytes }) => ({ id, ref_tbl: "galeria_foto", ref_id: id, bytes })),
    },
    {},
  );
});
afterEach(async () => {
  await obra.cerrar({ guardar: false });
  rmSync(ctx.raiz, { recursive: true });
});

const fotosDe = ({ db }: ObraSesion) =>
  FOTOS.map(({ id }) => {
    // A missing row and a NULL cell both give null, so a photo that was deleted and one that was
    // not found look the same here.
    const bytes = db.obtener("adjuntos", id)?.bytes;
    return bytes ? sha256(bytes) : null;
  });
const todas = [1, 2, 3].map(huella);

it("las copias comparten las fotos, y cada una restaura la obra entera", async () => {
  await obra.guardar({ forzarRespaldo: true });
  const cierre = await obra.respaldarCierre(3);
  const dir = dirname(cierre);
  const pesos = readdirSync(dir)
    .filter(nombre => /^(2|cierre)/.test(nombre))
    .map(nombre => statSync(join(dir, nombre)).size);
  expect(pesos.filter(peso => peso < 2 * MB).length).toBeGreaterThan(1);
  expect(readdirSync(join(dir, "fotos")).sort()).toEqual(todas.toSorted());

  const restaurada = join(ctx.raiz, "restaurada.vantrel");
  await restaurarCopia(ctx, readFileSync(cierre), restaurada);
  const otra = ObraSesion.abrir(ctx, restaurada, { soloLectura: true });
  expect([otra.avisoApertura, fotosDe(otra)]).toEqual([undefined, todas]);
  await otra.cerrar();
});

it("una foto perdida o dañada se nombra y no impide las demás; la copia siguiente la repone", async () => {
  const cierre = await obra.respaldarCierre(3);
  const fotos = join(dirname(cierre), "fotos");
  rmSync(join(fotos, huella(1)));
  // Same size as the real photo but all zeros: only a check of the content can tell that it is
  // damaged.
  writeFileSync(join(fotos, huella(2)), Buffer.alloc(3 * MB));
  const restaurada = join(ctx.raiz, "restaurada.vantrel");
  await restaurarCopia(ctx, readFileSync(cierre), restaurada);
  const incompleta = ObraSesion.abrir(ctx, restaurada, { soloLectura: true });
  // The full stop right after IMG_2 matters: it shows that the list ends there and IMG_3 is not
  // reported.
  expect(incompleta.avisoApertura).toContain("«IMG_1.jpg», «IMG_2.jpg».");
  expect(fotosDe(incompleta)).toEqual([null, null, todas[2]]);
  await incompleta.cerrar();

  await obra.respaldarCierre(4);
  expect(readdirSync(fotos).map(nombre => sha256(readFileSync(join(fotos, nombre))))).toEqual(
    readdirSync(fotos),
  );
});

it.each([
  ["sola, abre y dice qué fotos no trae", false],
  ["con su carpeta, abre entera", true],
])("llevada a otro equipo %s", async (_, conCarpeta) => {
  const cierre = await obra.respaldarCierre(3);
  const usb = join(ctx.raiz, "usb");
  mkdirSync(usb);
  copyFileSync(cierre, join(usb, basename(cierre)));
  if (conCarpeta) cpSync(join(dirname(cierre), "fotos"), join(usb, "fotos"), { recursive: true });
  // With another backup folder, the photos can only be found beside the copy itself.
  const otroEquipo = { ...ctx, carpetaRespaldos: join(ctx.raiz, "otros respaldos") };
  const abierta = copiaGestion(otroEquipo, join(usb, basename(cierre)), join(ctx.raiz, "obras"));
  expect(fotosDe(abierta)).toEqual(conCarpeta ? todas : [null, null, null]);
  expect(abierta.avisoApertura?.includes("«IMG_1.jpg», «IMG_2.jpg», «IMG_3.jpg»") ?? false).toBe(!conCarpeta);
  await abierta.cerrar();
});

it("la que faltó en otro equipo vuelve cuando la obra regresa al suyo, con lo que allá se cambió", async () => {
  const cierre = await obra.respaldarCierre(3);
  const otroEquipo = { ...ctx, carpetaRespaldos: join(ctx.raiz, "otros respaldos") };
  const llevada = join(ctx.raiz, "llevada.vantrel");
  // Only the bytes are passed, not the path, so nothing beside the backup can be searched: the
  // three photos stay noted as missing.
  await restaurarCopia(otroEquipo, readFileSync(cierre), llevada);
  const alla = ObraSesion.abrir(otroEquipo, llevada);
  const nueva = randomBytes(9 * MB);
  alla.aplicarOperacion("Otra foto", { adjuntos: [{ id: "f1", bytes: nueva }] }, { adjuntos: ["f2"] });
  await alla.guardar();
  const copiaDeAlla = await alla.respaldarCierre(4);
  await alla.cerrar();

  // The backup made there left the new f1 in the other computer's folder, so here it is null; the
  // old f1 has another hash and does not replace it. The work file itself still carries the new
  // bytes. In both, f2 was deleted and f3 returns from this computer's backups.
  for (const [archivo, primera] of [
    [copiaDeAlla, null],
    [llevada, sha256(nueva)],
  ] as const) {
    const devuelta = join(ctx.raiz, basename(archivo));
    // The work file is already in the root, so its source and destination are the same path.
    if (archivo !== devuelta) copyFileSync(archivo, devuelta);
    const aqui = ObraSesion.abrir(ctx, devuelta);
    expect(fotosDe(aqui)).toEqual([primera, null, todas[2]]);
    expect(aqui.avisoApertura?.includes("«IMG_1.jpg».") ?? false).toBe(primera === null);
    await aqui.cerrar();
  }
});

it("solo se borra la foto que ninguna copia usa desde hace un día, si todas se pueden leer", async () => {
  const dir = dirname(await obra.respaldarCierre(3));
  const fotos = join(dir, "fotos");
  // Sixty-four hexadecimal letters pass as a hash; any other name would be skipped by the cleanup.
  const [vieja, reciente] = ["a", "b"].map(letra => letra.repeat(64));
  const ayer = new Date(Date.now() - 25 * 3_600_000);
  for (const nombre of [vieja!, reciente!]) writeFileSync(join(fotos, nombre), "foto");
  // Both are 25 hours old, past the one-day limit, but a copy still uses the first photo, so only
  // the unused one may go.
  for (const nombre of [vieja!, huella(1)]) utimesSync(join(fotos, nombre), ayer, ayer);
  const danada = join(dir, "cierre-P01-20260101-000000.vantrel");
  appendFileSync(danada, "no es una obra");
  await expect(quitarFotosSueltas(dir)).rejects.toThrow();
  // Every copy is read before anything is deleted, so the failure leaves all five files: three
  // real photos and two invented ones.
  expect(readdirSync(fotos)).toHaveLength(5);
  rmSync(danada);
  await quitarFotosSueltas(dir);
  expect(readdirSync(fotos).sort()).toEqual([...todas, reciente].sort());
});
