/*
 * Checks capturaExif on tiny images that sharp writes with EXIF dates, in both JPEG and PNG, and
 * then on damaged JPEG data. The damage test asks only that reading does not throw, whatever it
 * returns.
 */
import sharp from "sharp";
import { expect, it } from "vitest";
import { capturaExif } from "./exif";

const VACIA = { fecha: null, toma: null, zona: null };

// An offset out of range loses only zona, while an impossible date or hour empties the whole
// capture even if the offset is valid.
it.each([
  ["2024:02:29 23:59:59", "-05:00", { fecha: "2024-02-29", toma: "2024-02-29T23:59:59", zona: "-05:00" }],
  ["2024:02:29 08:00:00", "+14:00", { zona: "+14:00" }],
  ["2024:02:29 08:00:00", "+14:30", { fecha: "2024-02-29", zona: null }],
  ["2024:02:30 10:00:00", "-05:00", VACIA],
  ["0000:00:00 00:00:00", "-05:00", VACIA],
  ["2024:02:29 24:00:00", "-05:00", VACIA],
])("la toma %s %s se lee en JPG y en PNG", async (DateTimeOriginal, OffsetTimeOriginal, captura) => {
  const imagen = sharp({ create: { width: 4, height: 4, channels: 3, background: "red" } }).withExif({
    IFD0: { Make: "Cámara" },
    IFD2: { DateTimeOriginal, OffsetTimeOriginal },
  });
  for (const bytes of [await imagen.clone().jpeg().toBuffer(), await imagen.clone().png().toBuffer()])
    expect(capturaExif(bytes)).toMatchObject(captura);
});

it("unos datos cortados o cambiados no impiden guardar la foto", async () => {
  const jpeg = await sharp({ create: { width: 4, height: 4, channels: 3, background: "red" } })
    .withExif({ IFD2: { DateTimeOriginal: "2024:02:29 08:00:00" } })
    .jpeg()
    .toBuffer();
  const exif = jpeg.indexOf("Exif");
  // Cuts the file at each position and also sets that byte to 0xff, which can turn lengths and
  // offsets into values far outside the block.
  for (let i = exif; i < exif + 120; i++) {
    expect(() => capturaExif(jpeg.subarray(0, i))).not.toThrow();
    const cambiada = Buffer.from(jpeg);
    cambiada[i] = 0xff;
    expect(() => capturaExif(cambiada)).not.toThrow();
  }
});
