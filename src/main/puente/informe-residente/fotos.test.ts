/*
 * Checks the photos of period 3 when one belongs to the report and the other is linked from the
 * gallery. Setup writes the own photo and its attachment straight to the database, while the
 * gallery one goes through the services that add and link it. The cases then follow both kinds
 * through the same functions: shared ordering, closing of the period, turning, captions and
 * removal. Session and folder are made anew for each test, and the session closes before the
 * folder is deleted.
 */
import { rmSync } from "node:fs";
import sharp from "sharp";
import { afterEach, beforeEach, expect, it } from "vitest";
import { contextoDePrueba } from "../../../../pruebas/sesion-de-prueba";
import { ObraSesion } from "../../db/sesion";
import { codecImagen } from "../../escritorio/imagen";
import { agregarFotoGaleria } from "../../servicios/galeria/almacen";
import { vincularFotos } from "../../servicios/galeria/vinculos";
import { actualizarFoto, borrarFoto, bytesFoto, fotosPeriodo, girar, reordenarFotos } from "./fotos";

let raiz: string;
let sesion: ObraSesion;
let vinculada: string;
/**
 * The image is deliberately not square: after a quarter turn, 40 by 20 must read 20 by 40.
 */
const jpeg = () =>
  sharp({ create: { width: 40, height: 20, channels: 3, background: "red" } })
    .jpeg()
    .toBuffer();

/** Una foto propia y otra de la galería, las dos del período 3. */
beforeEach(async () => {
  const ctx = await contextoDePrueba();
  raiz = ctx.raiz;
  sesion = ObraSesion.nueva(ctx);
  const { db } = sesion;
  db.escribir("informe_foto", { id: "propia", per: 3, leyenda: "Muro", ancho: 40, alto: 20 });
  db.escribir("adjuntos", {
    ref_tbl: "informe_foto",
    ref_id: "propia",
    mime: "image/jpeg",
    bytes: await jpeg(),
  });
  const { id } = await agregarFotoGaleria(sesion, "Losa.jpg", await jpeg(), codecImagen);
  vincularFotos(sesion, [id], { documento: "informe", per: 3 });
  // Setup creates a single link, so the first row listed is the one wanted. Its id is that of the
  // link, not of the gallery photo.
  vinculada = db.listado("galeria_uso")[0]!.id;
});
afterEach(async () => {
  await sesion.cerrar();
  rmSync(raiz, { recursive: true, force: true });
});
const orden = () => fotosPeriodo(sesion, 3).map(({ id }) => id);

it("las dos clases de foto comparten un orden, que un cierre conserva", () => {
  expect(orden()).toEqual(["propia", vinculada]);
  // Naming part of the photos is enough: those left out follow in their previous order.
  reordenarFotos(sesion, 3, [vinculada]);
  expect(orden()).toEqual([vinculada, "propia"]);
  expect(() => reordenarFotos(sesion, 3, ["propia", "propia"])).toThrow("repetidas");
  // The photo exists, but in period 3, so period 4 must not accept it.
  expect(() => reordenarFotos(sesion, 4, ["propia"])).toThrow("otro documento");
  sesion.aplicarOperacion("", { cierres: [{ per: 3, estado: "Cerrado" }] }, {});
  expect(() => reordenarFotos(sesion, 3, ["propia"])).toThrow("El período está cerrado");
  expect(() => borrarFoto(sesion, "propia")).toThrow("El período está cerrado");
});

it("una propia se gira y se quita con su imagen; la de la galería no se toca", async () => {
  await girar(sesion, "propia", 1, codecImagen);
  expect(fotosPeriodo(sesion, 3)[0]).toMatchObject({ ancho: 20, alto: 40 });
  // The dimensions in the row and those of the stored bytes are checked separately, because they
  // live in different tables.
  expect(await codecImagen.tamano(bytesFoto(sesion, "propia")!)).toEqual({ ancho: 20, alto: 40 });
  await expect(girar(sesion, vinculada, 1, codecImagen)).rejects.toThrow("se comparte desde la Galería");

  actualizarFoto(sesion, vinculada, { leyenda: "Losa vaciada" });
  expect(fotosPeriodo(sesion, 3)[1]!.leyenda).toBe("Losa vaciada");
  for (const id of orden()) borrarFoto(sesion, id);
  // Both photos leave the report, yet the gallery photo and one attachment remain: removing a link
  // does not delete what it points to, while the own photo takes its image with it.
  expect([orden(), sesion.db.contar("galeria_foto"), sesion.db.contar("adjuntos")]).toEqual([[], 1, 1]);
});
