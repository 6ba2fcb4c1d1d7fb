// `npm run bench`: cada archivo de pruebas/mediciones da sus cifras, medianas de varias corridas.
import { readdirSync, rmSync } from "node:fs";
import { join } from "node:path";
import { pathToFileURL } from "node:url";
import { construir, estaConstruido } from "./construir.mjs";
import { preparar, RAIZ } from "./preparar.mjs";

await preparar({ pruebas: true });
if (!estaConstruido()) await construir();

const pedidas = process.argv.slice(2);
const carpeta = join(RAIZ, "pruebas/mediciones");
const nombres = readdirSync(carpeta)
  .map(archivo => archivo.replace(/\.ts$/, ""))
  .filter(nombre => pedidas.length === 0 || pedidas.some(p => nombre.includes(p)));

// Se mide el código ya unido, como el que se entrega: módulo a módulo, el motor tarda el doble.
const salida = join(RAIZ, ".mediciones");
const { build } = await import("vite");
await build({
  configFile: false,
  root: RAIZ,
  logLevel: "error",
  publicDir: false,
  ssr: { noExternal: [/^@marevia\//] },
  build: {
    ssr: true,
    outDir: salida,
    target: "es2023",
    rollupOptions: { input: Object.fromEntries(nombres.map(n => [n, join(carpeta, `${n}.ts`)])) },
  },
});
for (const nombre of nombres) {
  const { medir } = await import(pathToFileURL(join(salida, `${nombre}.js`)).href);
  console.log(`\n${nombre}`);
  // Varias cifras son la misma medida con obras cada vez más grandes.
  for (const { nombre, ms, mb } of await medir()) {
    const cifras = [ms ?? mb].flat().map(n => n.toFixed(1).padStart(9));
    console.log(`  ${cifras.join(" →")} ${ms === undefined ? "MB" : "ms"}  ${nombre}`);
  }
}
rmSync(salida, { recursive: true, force: true });
process.exit(0);
