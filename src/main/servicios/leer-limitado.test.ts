/*
 * Checks that leerLimitado returns the content of a small file and rejects an oversized one by its
 * size, using a temporary folder removed at the end.
 */
import { mkdtempSync, rmSync, truncateSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { afterAll, expect, it } from "vitest";
import { leerLimitado } from "./leer-limitado";

const carpeta = mkdtempSync(join(tmpdir(), "limitado-"));
afterAll(() => rmSync(carpeta, { recursive: true }));

it("un archivo que no cabría en la memoria se rechaza sin leerlo", async () => {
  const ruta = join(carpeta, "índices.csv");
  writeFileSync(ruta, "1;02;202601;100");
  expect((await leerLimitado(ruta, 1, "")).toString()).toBe("1;02;202601;100");
  // Truncating upwards extends the file without writing 5 GiB of data; 5 × 1024 gives the 5120 MB
  // in the message.
  truncateSync(ruta, 5 * 2 ** 30);
  await expect(leerLimitado(ruta, 8, "divida la tabla.")).rejects.toThrow(
    "«índices.csv» pesa 5120 MB y se leen hasta 8. No se importó nada: divida la tabla.",
  );
});
