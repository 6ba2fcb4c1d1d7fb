import { expect, it } from "vitest";
import { codecImagen } from "./imagen";

const AZUL = [255, 0, 0, 255];
const ROJO = [0, 0, 255, 255];

it("conserva el orden de colores y escala al tamaño pedido", async () => {
  const mitades = new Uint8Array([...AZUL, ...ROJO, ...AZUL, ...ROJO]);
  const png = await codecImagen.png(mitades, 2, 2);
  expect(await codecImagen.tamano(png)).toEqual({ ancho: 2, alto: 2 });
  expect([...(await codecImagen.bitmap(png, 2, 2))]).toEqual([...mitades]);
  expect(await codecImagen.bitmap(png, 40, 10)).toHaveLength(40 * 10 * 4);

  const jpeg = await codecImagen.jpeg(new Uint8Array(Array(64).fill(ROJO).flat()), 8, 8, 90);
  expect([...jpeg.subarray(0, 3)]).toEqual([0xff, 0xd8, 0xff]);
  const [azul, verde, rojo] = await codecImagen.bitmap(jpeg, 8, 8);
  expect([azul! < 10, verde! < 10, rojo! > 245]).toEqual([true, true, true]);
});

it("una imagen dañada se rechaza sin estropear la siguiente", async () => {
  const png = await codecImagen.png(new Uint8Array(16).fill(255), 2, 2);
  const [tamano, rota, sana] = await Promise.allSettled([
    codecImagen.tamano(new TextEncoder().encode("no es una imagen")),
    codecImagen.bitmap(png.subarray(0, 20), 2, 2),
    codecImagen.bitmap(png, 2, 2),
  ]);
  expect(tamano).toMatchObject({ status: "fulfilled", value: null });
  expect(rota).toMatchObject({ status: "rejected", reason: { message: "No se pudo leer la imagen." } });
  expect(sana).toMatchObject({ status: "fulfilled" });
});
