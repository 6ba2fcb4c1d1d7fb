/*
 * Exercises the image codec with pictures built on the fly, whose red and blue halves reveal how
 * they were turned. The fixture stores rotated pixels plus the matching orientation tag, and
 * single-pixel samples of the result show which half ended up where. Other cases cover
 * transparency, damaged bytes and a format the codec doesn't load.
 */
import sharp from "sharp";
import { expect, it } from "vitest";
import { codecImagen } from "./imagen";

/** Mitad izquierda roja y derecha azul, guardada como la deja una cámara girada. */
async function fotoGirada(orientacion: number): Promise<Uint8Array> {
  const derecha = await sharp({ create: { width: 80, height: 40, channels: 3, background: "blue" } })
    .composite([
      {
        input: { create: { width: 40, height: 40, channels: 3, background: "red" } },
        left: 0,
        top: 0,
      },
    ])
    .png()
    .toBuffer();
  // Orientations 6 and 8 are opposite quarter turns and undo each other; the rest undo themselves.
  // For 6, index 5 gives 8.
  const inversa = [1, 2, 3, 4, 5, 8, 7, 6][orientacion - 1]!;
  const alReves = await sharp(derecha).withMetadata({ orientation: inversa }).jpeg().toBuffer();
  // Bakes the inverse turn into the pixels, so the real orientation tag added below brings the
  // picture upright again.
  const guardada = await sharp(alReves).autoOrient().jpeg({ quality: 95 }).toBuffer();
  return sharp(guardada)
    .withExif({ IFD0: { Make: "Cámara" }, IFD3: { GPSLatitudeRef: "S" } })
    .withMetadata({ orientation: orientacion })
    .toBuffer();
}

async function color(bytes: Uint8Array, x: number, y: number) {
  const { data } = await sharp(bytes)
    .extract({ left: x, top: y, width: 1, height: 1 })
    .raw()
    .toBuffer({ resolveWithObject: true });
  const [rojo, , azul] = data;
  // JPEG alters colours slightly, so the stronger channel decides instead of an exact value.
  return rojo! > azul! ? "rojo" : "azul";
}

it.each([1, 2, 3, 4, 5, 6, 7, 8])("orientación %i: la foto queda derecha y sin datos", async orientacion => {
  const foto = await codecImagen.jpeg(await fotoGirada(orientacion), { lado: 40, calidad: 90 });
  expect([foto.ancho, foto.alto]).toEqual([40, 20]);
  // The 80×40 photo shrinks to 40×20 with the colour border at x = 20; both samples sit well
  // inside their halves.
  expect([await color(foto.bytes, 5, 10), await color(foto.bytes, 34, 10)]).toEqual(["rojo", "azul"]);
  expect(await sharp(foto.bytes).metadata()).not.toHaveProperty("exif");
});

it("un cuarto de vuelta lleva la izquierda arriba; lo transparente queda blanco", async () => {
  const { bytes, ancho, alto } = await codecImagen.jpeg(await fotoGirada(1), {
    lado: 80,
    calidad: 90,
    girar: 1,
  });
  expect([ancho, alto, await color(bytes, 20, 10)]).toEqual([40, 80, "rojo"]);
  const transparente = await sharp({ create: { width: 8, height: 8, channels: 4, background: "#0000" } })
    .png()
    .toBuffer();
  const plana = await codecImagen.jpeg(transparente, { lado: 8, calidad: 90 });
  // A minimum of 255 in the three channels means that no pixel is other than white.
  expect((await sharp(plana.bytes).stats()).channels.map(({ min }) => min)).toEqual([255, 255, 255]);
});

it("una imagen dañada o de otro formato se rechaza sin estropear la siguiente", async () => {
  const sana = await fotoGirada(1);
  const svg = new TextEncoder().encode('<svg xmlns="http://www.w3.org/2000/svg" width="9" height="9"/>');
  const opciones = { lado: 9, calidad: 80 };
  // Launched together so that the valid photo waits behind two failures, proving that a rejected
  // job doesn't block the queue.
  const respuestas = await Promise.allSettled([
    codecImagen.jpeg(sana.subarray(0, sana.length / 2), opciones),
    codecImagen.jpeg(svg, opciones),
    codecImagen.jpeg(sana, opciones),
  ]);
  expect(respuestas.map(({ status }) => status)).toEqual(["rejected", "rejected", "fulfilled"]);
  expect(respuestas[0]).toMatchObject({ reason: { message: "No se pudo leer la imagen." } });
  expect(await codecImagen.tamano(svg)).toBeNull();
});
