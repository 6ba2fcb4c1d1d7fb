// `npm start`: instala lo que falte, construye si hay cambios y abre el programa.
import { spawn } from "node:child_process";
import { join, resolve } from "node:path";
import { construir, estaConstruido } from "./construir.mjs";
import { preparar, RAIZ } from "./preparar.mjs";

preparar();
if (!estaConstruido()) await construir();

// npm cambia la carpeta de trabajo: las rutas son de donde el usuario escribió la orden.
const origen = process.env.INIT_CWD ?? process.cwd();
const argumentos = process.argv.slice(2).map(a => (a.startsWith("-") ? a : resolve(origen, a)));
// Recalcular una obra grande crea muchos objetos breves: con más sitio para ellos tarda un tercio menos.
const opciones = ["--max-semi-space-size=64"];
const programa = spawn(process.execPath, [...opciones, join(RAIZ, "dist/principal/main.js"), ...argumentos], {
  stdio: "inherit",
});
for (const senal of ["SIGINT", "SIGTERM", "SIGHUP"]) {
  // En Windows `kill` lo mataría sin guardar, y terminar antes que él también; la consola ya le avisó.
  process.on(senal, () => process.platform !== "win32" && programa.kill(senal));
}
programa.on("exit", (codigo, senal) => process.exit(codigo ?? (senal ? 1 : 0)));
