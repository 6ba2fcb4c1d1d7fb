// `npm run bench`: cada archivo de pruebas/mediciones da sus cifras, medianas de varias corridas.
import { readdirSync } from "node:fs";
import { join } from "node:path";
import { construir, estaConstruido } from "./construir.mjs";
import { preparar, RAIZ } from "./preparar.mjs";

preparar({ pruebas: true });
if (!estaConstruido()) await construir();

const { createServer, isRunnableDevEnvironment } = await import("vite");
const servidor = await createServer({
  configFile: false,
  root: RAIZ,
  logLevel: "error",
  appType: "custom",
  server: { middlewareMode: true, ws: false, watch: null },
  ssr: { noExternal: [/^@marevia\//] },
});
const entorno = servidor.environments.ssr;
if (!isRunnableDevEnvironment(entorno)) throw new Error("El entorno de medición no puede ejecutar módulos.");

const pedidas = process.argv.slice(2);
const carpeta = "pruebas/mediciones";
for (const archivo of readdirSync(join(RAIZ, carpeta)).sort()) {
  if (pedidas.length > 0 && !pedidas.some(p => archivo.includes(p))) continue;
  const { medir } = await entorno.runner.import(`/${carpeta}/${archivo}`);
  console.log(`\n${archivo.replace(/\.ts$/, "")}`);
  for (const { nombre, ms } of await medir()) console.log(`  ${ms.toFixed(1).padStart(9)} ms  ${nombre}`);
}
await servidor.close();
process.exit(0);
