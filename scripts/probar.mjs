// `npm test`: instala lo que falte, construye y corre todas las pruebas.
import { spawnSync } from "node:child_process";
import { readFileSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { construir, estaConstruido } from "./construir.mjs";
import { preparar, RAIZ } from "./preparar.mjs";

// This may not return: when the packaged Node.js is not the one running, the same command starts
// again there and this process exits with its code.
await preparar({ pruebas: true });
if (!estaConstruido()) await construir();

const informe = join(RAIZ, "node_modules", ".pruebas.json");
// Overwrites the report of the last run before vitest starts, so old counts cannot be printed as
// if they were new.
writeFileSync(informe, "");
const corrida = spawnSync(
  process.execPath,
  [
    join(RAIZ, "node_modules/vitest/vitest.mjs"),
    "run",
    "--reporter=default",
    "--reporter=json",
    `--outputFile.json=${informe}`,
    ...process.argv.slice(2),
  ],
  { cwd: RAIZ, stdio: "inherit" },
);
try {
  const { numPassedTests, numFailedTests } = JSON.parse(readFileSync(informe, "utf8"));
  console.log(`${numPassedTests} passed, ${numFailedTests} failed`);
} catch {
  console.error("Las pruebas no llegaron a correr.");
}
// The status is null when a signal ended vitest; that counts as a failure.
process.exit(corrida.status ?? 1);
