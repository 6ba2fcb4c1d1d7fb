// `npm start`: instala lo que falte, construye si hay cambios y abre el programa.
import { spawnSync } from "node:child_process";
import { join, resolve } from "node:path";
import { pathToFileURL } from "node:url";
import { estaConstruido } from "./construir.mjs";
import { preparar, RAIZ } from "./preparar.mjs";

await preparar();
if (!estaConstruido()) {
  // Aparte: lo que hace falta para construir no se queda en la memoria del programa.
  const { status } = spawnSync(process.execPath, [join(RAIZ, "scripts/construir.mjs")], { stdio: "inherit" });
  if (status !== 0) process.exit(1);
}

// npm cambia la carpeta de trabajo: las rutas son de donde el usuario escribió la orden.
const origen = process.env.INIT_CWD ?? process.cwd();
const argumentos = process.argv.slice(2).map(a => (a.startsWith("-") ? a : resolve(origen, a)));
// El programa corre en este mismo proceso: otro tardaría más en arrancar.
const programa = join(RAIZ, "dist/principal/arranque.js");
process.argv = [process.execPath, programa, ...argumentos];
await import(pathToFileURL(programa).href);
