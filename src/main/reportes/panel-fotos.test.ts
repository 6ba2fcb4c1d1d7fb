import { basename } from "node:path";
import sharp from "sharp";
import { afterEach, beforeEach, expect, it } from "vitest";
import { type CanalesDePrueba, canalesDePrueba } from "../../../pruebas/canales-de-prueba";

let prueba: CanalesDePrueba;
beforeEach(async () => {
  prueba = await canalesDePrueba({ test: true });
  await prueba.abrirObra();
});
afterEach(async () => {
  await prueba.app.cerrarTodo();
  prueba.escritorio.limpiar();
});

it("el panel lleva cada foto elegida una vez, en el orden en que se eligió", async () => {
  const ids: string[] = [];
  for (const background of ["red", "blue"]) {
    const foto = sharp({ create: { width: 9, height: 9, channels: 3, background } }).jpeg();
    const datos = { nombre: `${background}.jpg`, bytes: new Uint8Array(await foto.toBuffer()) };
    ids.push((await prueba.pedir<{ id: string }>("galeria:agregar", datos)).id);
  }
  const pedido = { formato: "pdf", ids: [ids[1], ids[0], ids[1]], porPagina: 2 };
  const { ruta } = await prueba.pedir<{ ruta: string }>("galeria:exportar", pedido);
  expect(basename(ruta)).toBe("Puente - Panel fotográfico.pdf");
  const { html } = prueba.escritorio.impresora.impresos.at(-1)!;
  expect([...html.matchAll(/data-foto="([^"]+)"/g)].map(([, id]) => id)).toEqual([ids[1], ids[0]]);
  expect(html).not.toContain("Índice");
  expect(await prueba.invocar("galeria:exportar", { ...pedido, porPagina: 3 })).toMatchObject({
    ok: false,
    error: "Elija 2, 4 o 6 fotos por página.",
  });
});
