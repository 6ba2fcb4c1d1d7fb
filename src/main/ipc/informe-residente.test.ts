/*
 * Exercises the channels of the resident's report through a test harness: each case sends requests
 * as a window would, then looks at the reply, the stored rows or the HTML that reached the fake
 * printer. The hooks build an application with one open work before a test and close it
 * afterwards, so what one case writes does not reach the next. Rights and the period limit come
 * first, then export with photos, then the list of sections still to be written, for an open month
 * and for a closed one.
 */
import { basename } from "node:path";
import sharp from "sharp";
import { afterEach, beforeEach, expect, it } from "vitest";
import { type CanalesDePrueba, canalesDePrueba } from "../../../pruebas/canales-de-prueba";
import type { ObraSesion } from "../db/sesion";
import { bytesGaleria } from "../servicios/galeria/almacen";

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

/**
 * The case's own data is spread last, so it can replace the defaults; that is how the period 61
 * gets in below.
 */
const guardar = (datos: object) => prueba.invocar("ir:guardarSeccion", { per: 3, sec: "trabajos", ...datos });

it("solo el residente y el administrador escriben el informe; los demás lo leen", async () => {
  // The refused role goes first. The table must then hold just the resident's text, which shows
  // that the refusal left no row behind.
  for (const [rol, ok] of [
    ["supervisor", false],
    ["residente", true],
  ] as const) {
    prueba.ventana.rol = rol;
    expect(await guardar({ texto: rol })).toMatchObject({ ok });
    expect((await prueba.invocar("ir:vistaPrevia", { per: 3 })).ok).toBe(true);
  }
  expect(sesion.db.listado("informe_residente").map(({ texto }) => texto)).toEqual(["residente"]);
  // The window still has the resident's role from the loop, so the role check passes and the error
  // comes from the period: 61 is one above the limit.
  expect(await guardar({ per: 61 })).toMatchObject({
    ok: false,
    error: "Elija un período de valorización (1 a 60).",
  });
});

it("el informe sale en el formato pedido y con las fotos del período", async () => {
  const rojo = sharp({ create: { width: 9, height: 9, channels: 3, background: "red" } });
  const bytes = new Uint8Array(await rojo.jpeg().toBuffer());
  const { id } = await prueba.pedir<{ id: string }>("galeria:agregar", { nombre: "a.jpg", bytes });
  await prueba.pedir("galeria:vincular", { ids: [id], destino: { documento: "informe", per: 3 } });

  const exportar = (formato: string) =>
    prueba.pedir<{ ruta: string; fotos: number }>("ir:exportar", { per: 3, formato });
  const { ruta, fotos } = await exportar("pdf");
  expect(basename(ruta)).toBe("Puente - Informe del residente N° 03 (período 3).pdf");
  expect(fotos).toBe(1);
  // The comparison uses the stored bytes themselves, so a reduced copy of the photo in the PDF
  // would not pass.
  const guardada = Buffer.from(bytesGaleria(sesion, id)!).toString("base64");
  expect(prueba.escritorio.impresora.impresos.at(-1)!.html).toContain(guardada);
  expect(basename((await exportar("docx")).ruta)).toMatch(/\.docx$/);
  expect((await prueba.pedir<{ html: string }>("ir:vistaPrevia", { per: 3 })).html).toContain(
    "data:image/jpeg",
  );
}, 30_000);

it("antes de exportar se dice qué falta escribir; un mes cerrado ya no lo pide", async () => {
  const revisar = (per: number) =>
    prueba.pedir<{ porCompletar?: { clave: string }[] }>("ir:exportar", {
      per,
      formato: "docx",
      revisar: true,
    });
  const html = async (per: number) => (await prueba.pedir<{ html: string }>("ir:vistaPrevia", { per })).html;
  await guardar({ texto: "Vaciado de zapatas." });
  const faltan = (await revisar(3)).porCompletar!.map(({ clave }) => clave);
  expect(faltan).toContain("problemas");
  expect(faltan).not.toContain("trabajos");
  expect(await html(3)).toContain("Por completar");

  sesion.aplicarOperacion("Cerrar", { cierres: [{ per: 1, estado: "Cerrado" }] }, {});
  // Period 1 has no section written either, so it is the closing that removes the list; the
  // request then goes on to export.
  expect((await revisar(1)).porCompletar).toBeUndefined();
  expect(await html(1)).toContain("Sin información registrada para el período.");
  expect(await html(1)).toContain("No se agregaron fotos para este período.");
  // De una obra compartida, pueden estar en otro equipo.
  sesion.db.setMeta({ cloud_obra_id: "puente" });
  expect(await html(1)).toContain("Esta copia no incluye las fotos del período.");
  expect(await revisar(1)).toMatchObject({ aviso: expect.stringContaining("el equipo que las agregó") });
}, 30_000);
