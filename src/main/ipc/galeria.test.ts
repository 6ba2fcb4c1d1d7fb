/*
 * Exercises the photo gallery channels against a test program, from adding and linking photos to
 * exporting, printing and receiving them from a phone. Each test starts with a newly opened obra
 * and checks both the channel replies and the rows in sesion.db. The tests use pedir when they
 * need the reply itself, and invocar when they expect a refusal and want to look at its ok and
 * codigo.
 */
import { readdirSync, readFileSync, writeFileSync } from "node:fs";
import { dirname, join } from "node:path";
import sharp from "sharp";
import { afterEach, beforeEach, expect, it } from "vitest";
import { type CanalesDePrueba, canalesDePrueba } from "../../../pruebas/canales-de-prueba";
import type { ObraSesion } from "../db/sesion";

let prueba: CanalesDePrueba;
let sesion: ObraSesion;
beforeEach(async () => {
  prueba = await canalesDePrueba({ test: true });
  sesion = await prueba.abrirObra();
});
afterEach(async () => {
  await prueba.app.cerrarTodo();
  prueba.escritorio.limpiar();
});

const destino = { documento: "valorizacion", per: 1 };
/**
 * Encodes a real 9 by 9 JPEG, so code that decodes the image receives valid bytes. Different
 * colours give different content.
 */
const foto = (color: string) =>
  sharp({ create: { width: 9, height: 9, channels: 3, background: color } })
    .jpeg()
    .toBuffer();

/** Fotos vinculadas a la primera valorización; devuelve los vínculos. */
async function vincular(...colores: string[]): Promise<string[]> {
  const ids: string[] = [];
  for (const color of colores) {
    const datos = { nombre: `${color}.jpg`, bytes: new Uint8Array(await foto(color)) };
    ids.push((await prueba.pedir<{ id: string }>("galeria:agregar", datos)).id);
  }
  await prueba.pedir("galeria:vincular", { ids, destino });
  // These are the ids of the galeria_uso rows, not of the photos; galeria:editarUso works on the
  // former.
  return sesion.db.listado("galeria_uso").map(({ id }) => id);
}

it("la segunda foto del SEACE no reemplaza un archivo que ya estaba", async () => {
  for (const id of await vincular("red", "blue"))
    await prueba.pedir("galeria:editarUso", { id, cambios: { seace: true } });
  const elegida = join(prueba.escritorio.raiz, "Foto.jpg");
  // Takes the name the second photo would get. The search starts at 2, finds this file and moves
  // on to "Foto (3).jpg".
  writeFileSync(join(dirname(elegida), "Foto (2).jpg"), "ajena");
  const { ruta } = await prueba.pedir<{ ruta: string }>("galeria:exportarSeace", { per: 1, ruta: elegida });
  expect(ruta).toBe([elegida, elegida.replace(".jpg", " (3).jpg")].join(" · "));
  expect(readFileSync(join(dirname(elegida), "Foto (2).jpg"), "utf8")).toBe("ajena");
});

it("solo quien responde por la obra cambia sus fotos, y un lote no pasa a otra obra", async () => {
  const nueva = { nombre: "a.jpg", bytes: new Uint8Array(await foto("red")) };
  expect(await prueba.invocar("galeria:agregar", { ...nueva, obra: "otra" })).toMatchObject({
    ok: false,
    codigo: "sin_obra",
  });
  prueba.ventana.rol = "supervisor";
  expect(await prueba.invocar("galeria:agregar", nueva)).toMatchObject({ ok: false, codigo: "rol" });
  // Neither the wrong obra nor the wrong role left a row behind.
  expect(sesion.db.contar("galeria_foto")).toBe(0);
});

it("el PDF de la valorización termina con sus fotos, y sigue saliendo si una perdió su imagen", async () => {
  const pdf = async () => {
    await prueba.pedir("obra:exportarPdf", { reporte: "valorizacion" });
    return prueba.escritorio.impresora.impresos.at(-1)!.html;
  };
  expect(await pdf()).not.toContain("<figure");
  await vincular("red", "blue");
  expect((await pdf()).match(/<img src="data:image\/jpeg/g)).toHaveLength(2);
  // Removes one stored attachment while the photo and its link remain, so the report has to print
  // a placeholder instead of failing.
  sesion.db.borrar("adjuntos", sesion.db.listado("adjuntos")[0]!.id);
  expect(await pdf()).toContain("Imagen no disponible");
});

it("lo que llega del teléfono entra al aceptarlo; al cambiar de obra no queda nada escuchando", async () => {
  const { url } = await prueba.pedir<{ url: string }>("galeria:qrIniciar", { ip: "127.0.0.1" });
  // The token comes after "/#" in the address, so it is split off here and sent in the
  // Authorization header of each upload.
  const [origen, token] = url.split("/#");
  for (const color of ["red", "blue"]) {
    const headers = { Authorization: `Bearer ${token}`, "Content-Type": "application/octet-stream" };
    await fetch(`${origen}/foto`, { method: "POST", headers, body: new Uint8Array(await foto(color)) });
  }
  const estado = () => prueba.pedir<{ pendientes: { id: string }[] }>("galeria:qrEstado");
  const [primera] = (await estado()).pendientes;
  await prueba.pedir("galeria:qrAceptar", primera);
  // Accepting moves just one photo into the gallery; the other keeps waiting.
  expect([sesion.db.contar("galeria_foto"), (await estado()).pendientes.length]).toEqual([1, 1]);
  // The reception is still open with a photo pending, so starting another one is refused.
  expect(await prueba.invocar("galeria:qrIniciar", { ip: "127.0.0.1" })).toMatchObject({ ok: false });

  // Opening another obra must end the reception: no pending photos, no server answering at the old
  // address and no temporary folder left.
  await prueba.abrirObra("Otra");
  expect((await estado()).pendientes).toEqual([]);
  await expect(fetch(origen!)).rejects.toThrow();
  expect(readdirSync(prueba.escritorio.rutas.temporal).filter(n => n.startsWith("mv-fotos-qr"))).toEqual([]);
});
