/*
 * Runs the gallery's storing, linking and SEACE export functions against a session that is new for
 * each test, with small images drawn by sharp and compressed by the codecImagen codec. Each case
 * adds photos first, since links need an existing photo id, and then edits, links or closes a
 * period before reading the result back through the same functions or straight from sesion.db. The
 * session and its folder are shared through two variables that the hooks set up and clean away.
 */
import { rmSync } from "node:fs";
import type { DestinoFoto } from "@marevia/shared/programa/galeria";
import sharp from "sharp";
import { afterEach, beforeEach, describe, expect, it, vi } from "vitest";
import { contextoDePrueba } from "../../../../pruebas/sesion-de-prueba";
import { ObraSesion } from "../../db/sesion";
import { codecImagen } from "../../escritorio/imagen";
import {
  agregarFotoGaleria,
  borrarFotos,
  bytesGaleria,
  editarFotos,
  leerGaleria,
  originalGaleria,
} from "./almacen";
import { fotosSeace } from "./fotos-seace";
import {
  destinoValido,
  editarUso,
  fotosDocumento,
  ordenarUsos,
  quitarUso,
  usosDe,
  vincularFotos,
} from "./vinculos";

let ctx: Awaited<ReturnType<typeof contextoDePrueba>>;
/**
 * Reassigned by the test that reopens the work from disk, so afterEach closes whichever session is
 * current.
 */
let sesion: ObraSesion;
beforeEach(async () => {
  ctx = await contextoDePrueba();
  sesion = ObraSesion.nueva(ctx);
  // The start date fixes the numbering of periods: the Bitácora test expects 2025-03-02 to fall in
  // period 3.
  sesion.guardarFilas("proyecto", [{ id: "proyecto", inicio: "2025-01-10" }]);
});
afterEach(async () => {
  // The session closes before its folder is removed, so nothing is still using the files being
  // deleted.
  await sesion.cerrar();
  rmSync(ctx.raiz, { recursive: true, force: true });
});

/**
 * The same colour gives the same bytes and so counts as a duplicate; tests that need distinct
 * photos use distinct colours. The 40 × 20 size is checked again through fotosDocumento.
 */
const foto = (color: string) =>
  sharp({ create: { width: 40, height: 20, channels: 3, background: color } })
    .jpeg()
    .toBuffer();
/**
 * The default name makes the colour the title, which later shows up as the caption of a link.
 */
const agregar = async (color: string, nombre = `${color}.jpg`, original = false) =>
  (await agregarFotoGaleria(sesion, nombre, await foto(color), codecImagen, { original })).id;
const cerrarPeriodo = (per: number) =>
  sesion.aplicarOperacion("", { cierres: [{ per, estado: "Cerrado" }] }, {});
const valorizacion = (per: number): DestinoFoto => ({ documento: "valorizacion", per, registro: "" });

describe("fotos", () => {
  it.each([
    ["C:\\fotos\\obra:1.jpg", "obra_1.jpg", "obra_1"],
    ["", "foto", "foto"],
  ])("el archivo «%s» se guarda como %s", async (dado, nombre, titulo) => {
    const id = await agregar("red", dado);
    expect(sesion.db.obtener("galeria_foto", id)).toMatchObject({ nombre, titulo, fuente: "Sin fecha" });
  });

  it("dos envíos a la vez del mismo archivo dejan una foto, y deshacer la quita con su imagen", async () => {
    const bytes = await foto("red");
    // Neither call has stored a row when it starts waiting for compression, so both pass the first
    // duplicate check. Only the check after the wait can stop the second one.
    const envios = await Promise.all(
      ["a.jpg", "b.jpg"].map(nombre => agregarFotoGaleria(sesion, nombre, bytes, codecImagen)),
    );
    expect(envios.map(({ duplicada }) => duplicada)).toEqual([false, true]);
    expect(envios[0]!.id).toBe(envios[1]!.id);
    // No original was kept, so the gallery's total is exactly the length of the one compressed
    // copy.
    expect(bytesGaleria(sesion, envios[0]!.id)).toHaveLength(leerGaleria(sesion).bytes);
    // One undo must remove the photo row and its attachment together, because they were written in
    // a single edit.
    sesion.deshacer();
    expect(leerGaleria(sesion)).toMatchObject({ fotos: [], bytes: 0 });
  });

  it("si la obra se cierra o pierde el permiso mientras se comprime, la foto no entra", async () => {
    // The first call passes and later ones throw. agregarFotoGaleria calls comprobar once before
    // compressing and once after, so this stands for a permission lost during the wait.
    const comprobar = vi.fn().mockImplementationOnce(() => {});
    comprobar.mockImplementation(() => {
      throw new Error("Otra obra");
    });
    const entrando = agregarFotoGaleria(sesion, "a.jpg", await foto("red"), codecImagen, { comprobar });
    await expect(entrando).rejects.toThrow("Otra obra");
    expect(sesion.db.contar("galeria_foto")).toBe(0);
  });

  it("el original se recupera byte por byte, y no si le falta un trozo", async () => {
    // The padding takes the file past one 8 MiB piece, so it is stored in two, and the JPEG header
    // at the front still makes it a valid photo.
    const ruido = Buffer.concat([await foto("red"), Buffer.alloc(9 * 1024 * 1024, 7)]);
    const { id } = await agregarFotoGaleria(sesion, "a.jpg", ruido, codecImagen, { original: true });
    const trozos = sesion.db.listado("adjuntos").filter(({ nombre }) => nombre!.startsWith("original-"));
    expect(trozos).toHaveLength(2);
    expect(ruido.equals(originalGaleria(sesion, id))).toBe(true);
    // Without the first piece the joined length no longer matches bytes_original.
    sesion.db.borrar("adjuntos", trozos[0]!.id);
    expect(() => originalGaleria(sesion, id)).toThrow("El original está incompleto.");
  });

  it("solo cambian los datos marcados; una fecha o una partida que no existen se rechazan", async () => {
    const ids = [await agregar("red"), await agregar("blue")];
    // The date is read as day/month, the text is trimmed, and the titles stay as they were because
    // titulo is absent from the changes.
    editarFotos(sesion, ids, { fecha: "5/3/2025", frente: " Torre A " });
    expect(leerGaleria(sesion).fotos.map(f => [f.titulo, f.fecha, f.fuente, f.frente])).toEqual([
      ["red", "2025-03-05", "Manual", "Torre A"],
      ["blue", "2025-03-05", "Manual", "Torre A"],
    ]);
    expect(() => editarFotos(sesion, ids, { fecha: "31/02/2025" })).toThrow("Fecha no válida.");
    expect(() => editarFotos(sesion, ids, { par: "99" })).toThrow("La partida no existe");
    // Length is measured before trimming, so 161 spaces are rejected although they would trim to
    // nothing.
    expect(() => editarFotos(sesion, ids, { titulo: " ".repeat(161) })).toThrow("Revise titulo: máximo 160");
  });

  it("lo borrado deja de ocupar el archivo al volver a abrir la obra", async () => {
    await sesion.guardarComo(`${ctx.raiz}/obra.vantrel`);
    borrarFotos(sesion, [await agregar("red")]);
    await sesion.cerrar();
    sesion = ObraSesion.abrir(ctx, `${ctx.raiz}/obra.vantrel`);
    // The raw count has no filter on deleted, so it also proves that no row merely marked as
    // deleted remains.
    expect(sesion.db.sql.valor("SELECT count(*) FROM adjuntos")).toBe(0);
  });
});

describe("vínculos", () => {
  it("una foto entra una vez en cada documento, con su leyenda, y así ya no se borra", async () => {
    const ids = [await agregar("red"), await agregar("blue")];
    expect(vincularFotos(sesion, ids.slice(0, 1), valorizacion(1))).toBe(1);
    // Red is already linked, so only blue counts as new.
    expect(vincularFotos(sesion, ids, valorizacion(1))).toBe(1);
    // The deletion fails because both photos are linked; with one of them free, that one would be
    // deleted.
    expect(() => borrarFotos(sesion, ids)).toThrow("Hay fotos vinculadas");
    const [rojo, azul] = fotosDocumento(sesion, valorizacion(1));
    expect([rojo, azul]).toMatchObject([
      { leyenda: "red", ancho: 40, alto: 20, adjunto: expect.any(String) },
      { leyenda: "blue" },
    ]);
    ordenarUsos(sesion, [azul!.id, rojo!.id]);
    expect(fotosDocumento(sesion, valorizacion(1)).map(({ leyenda }) => leyenda)).toEqual(["blue", "red"]);
  });

  it("un período cerrado conserva sus fotos y leyendas", async () => {
    const id = await agregar("red");
    vincularFotos(sesion, [id], valorizacion(1));
    cerrarPeriodo(1);
    const [uso] = usosDe(sesion, valorizacion(1));
    // The third change would add nothing, as the photo is already linked, yet it must still be
    // refused: a closed period rejects the attempt itself.
    for (const cambio of [
      () => editarUso(sesion, uso!.id, { leyenda: "Otra" }),
      () => quitarUso(sesion, uso!.id),
      () => vincularFotos(sesion, [id], valorizacion(1)),
    ])
      expect(cambio).toThrow("El período 1 está cerrado: sus fotos y leyendas se conservan.");
    // Passing false lets a closed period be resolved as a destination without the error.
    expect(destinoValido(sesion, valorizacion(1), false)).toEqual(valorizacion(1));
  });

  it("al SEACE van dos fotos de la valorización, y solo de ella", async () => {
    const ids = [await agregar("red"), await agregar("blue"), await agregar("lime")];
    vincularFotos(sesion, ids, valorizacion(2));
    // The same photos in the informe of the same period get links of their own, which must not mix
    // with those of the valorización.
    vincularFotos(sesion, ids, { ...valorizacion(2), documento: "informe" });
    const usos = usosDe(sesion, valorizacion(2)).map(({ id }) => id);
    expect(() => fotosSeace(sesion, 2)).toThrow("Elija en la Galería");
    for (const id of usos.slice(0, 2)) editarUso(sesion, id, { seace: true });
    expect(() => editarUso(sesion, usos[2]!, { seace: true })).toThrow("El SEACE recibe hasta 2 fotos");
    expect(fotosSeace(sesion, 2).map(({ nombre }) => nombre)).toEqual([
      "Valorización 2 - foto 1.jpg",
      "Valorización 2 - foto 2.jpg",
    ]);
    const [deInforme] = usosDe(sesion, { ...valorizacion(2), documento: "informe" });
    expect(() => editarUso(sesion, deInforme!.id, { seace: true })).toThrow(
      "Solo las fotos de la valorización",
    );
    // Period 3 has no chosen photos. With cloud_obra_id set, the error speaks of the computer that
    // added them instead of asking the user to choose.
    sesion.db.setMeta({ cloud_obra_id: "puente" });
    expect(() => fotosSeace(sesion, 3)).toThrow("están en el equipo que las agregó");
  });

  it("un asiento de la Bitácora toma el período de su fecha y se reconoce aunque ella cambie", async () => {
    sesion.guardarFilas("bitacora", [{ id: "b1", fecha: "2025-03-02" }]);
    // No period is given here; destinoValido works it out from the entry's date.
    const asiento = { documento: "bitacora", registro: "b1" };
    const id = await agregar("red");
    vincularFotos(sesion, [id], asiento);
    expect(usosDe(sesion, destinoValido(sesion, asiento))).toMatchObject([{ per: 3 }]);
    sesion.db.escribir("bitacora", { id: "b1", fecha: "2025-04-02" });
    // The new date moves the entry to another month, but the existing link is still found, so
    // nothing is added twice.
    expect(vincularFotos(sesion, [id], asiento)).toBe(0);
    expect(fotosDocumento(sesion, destinoValido(sesion, asiento))).toHaveLength(1);
  });
});
