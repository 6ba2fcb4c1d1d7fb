// Una sola orden construye la página, el enlace de la página y el proceso principal.
import {
  copyFileSync,
  existsSync,
  mkdirSync,
  readdirSync,
  readFileSync,
  statSync,
  writeFileSync,
} from "node:fs";
import { join } from "node:path";
import { fileURLToPath, pathToFileURL } from "node:url";
import { preparar, RAIZ } from "./preparar.mjs";

const DIST = join(RAIZ, "dist");
const MARCA = join(DIST, ".construido");
const FUENTES = ["src", "packages", "datos", "package-lock.json", "scripts"];

function sumarFechas(ruta) {
  const estado = statSync(ruta);
  if (!estado.isDirectory()) return Math.round(estado.mtimeMs);
  return readdirSync(ruta)
    .filter(nombre => nombre !== "node_modules")
    .reduce((suma, nombre) => suma + sumarFechas(join(ruta, nombre)), 0);
}

/** Cambia con cualquier archivo, también si otro más antiguo lo reemplaza, como al copiar encima un ZIP. */
const sello = () => String(FUENTES.reduce((suma, fuente) => suma + sumarFechas(join(RAIZ, fuente)), 0));

export const estaConstruido = () => existsSync(MARCA) && readFileSync(MARCA, "utf8") === sello();

/** Un icono de Windows puede llevar dentro el PNG tal cual, tras una cabecera de 22 bytes. */
function iconoDeWindows(png) {
  const cabecera = Buffer.alloc(22);
  cabecera.writeUInt16LE(1, 2);
  cabecera.writeUInt16LE(1, 4);
  cabecera.writeUInt8(png.readUInt32BE(16) % 256, 6);
  cabecera.writeUInt8(png.readUInt32BE(20) % 256, 7);
  cabecera.writeUInt16LE(1, 10);
  cabecera.writeUInt16LE(32, 12);
  cabecera.writeUInt32LE(png.length, 14);
  cabecera.writeUInt32LE(22, 18);
  return Buffer.concat([cabecera, png]);
}

/** Icono y material de partida: se leen del disco al usarse. */
async function escribirRecursos() {
  const recursos = join(DIST, "recursos");
  const semilla = join(recursos, "semilla");
  mkdirSync(semilla, { recursive: true });
  const icono = readFileSync(join(RAIZ, "src/interfaz/kit/logo.png"));
  writeFileSync(join(recursos, "icon.png"), icono);
  writeFileSync(join(recursos, "icon.ico"), iconoDeWindows(icono));
  copyFileSync(join(RAIZ, "datos/biblioteca.json"), join(semilla, "biblioteca.json"));
  const { escribirSemillas } = await import(pathToFileURL(join(DIST, "principal/semillas.js")).href);
  await escribirSemillas(semilla);
}

export async function construir() {
  const inicio = Date.now();
  const construido = sello();
  const [{ build }, { default: react }] = await Promise.all([import("vite"), import("@vitejs/plugin-react")]);
  const comun = { configFile: false, logLevel: "warn" };
  const salida = (carpeta, resto) => ({
    outDir: join(DIST, carpeta),
    emptyOutDir: carpeta !== "",
    target: "es2023",
    chunkSizeWarningLimit: 3000,
    reportCompressedSize: false,
    ...resto,
  });
  await Promise.all([
    build({
      ...comun,
      root: join(RAIZ, "src/interfaz"),
      base: "./",
      plugins: [react()],
      // Los informes buscan las fuentes en `assets` por su nombre: nunca van incrustadas.
      build: salida("interfaz", {
        assetsInlineLimit: 0,
        // Lo de la primera ventana, en un solo archivo y con sus estilos en orden; las demás pantallas llegan después.
        rolldownOptions: { output: { codeSplitting: { groups: [{ name: "inicio", tags: ["$initial"] }] } } },
      }),
    }),
    build({
      ...comun,
      root: RAIZ,
      build: salida("enlace", {
        lib: {
          entry: "src/enlace/index.ts",
          formats: ["iife"],
          name: "mareviaEnlace",
          fileName: () => "enlace.js",
        },
      }),
    }),
    build({
      ...comun,
      root: RAIZ,
      publicDir: false,
      ssr: { noExternal: [/^@marevia\//] },
      build: salida("principal", {
        ssr: true,
        rollupOptions: {
          input: {
            arranque: "src/main/arranque.ts",
            main: "src/main/main.ts",
            semillas: "src/main/semillas/index.ts",
            "hilo-plano": "src/main/servicios/planos/hilo-plano.ts",
            "hilo-juntar": "src/main/nube/hilo-juntar.ts",
          },
          // Todo en la misma carpeta: el programa halla a su lado lo que corre en otro hilo.
          output: { chunkFileNames: "[name]-[hash].js" },
        },
        minify: false,
        sourcemap: true,
      }),
    }),
  ]);
  await escribirRecursos();
  writeFileSync(MARCA, construido);
  console.log(`Construido en ${((Date.now() - inicio) / 1000).toFixed(1)} s.`);
}

if (process.argv[1] === fileURLToPath(import.meta.url)) {
  await preparar();
  await construir();
}
