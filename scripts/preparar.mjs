// Deja el equipo listo: paquetes, Node.js y navegador. Solo módulos de Node: corre antes de instalar nada.
import { execFileSync, spawn, spawnSync } from "node:child_process";
import { createHash } from "node:crypto";
import { existsSync, readFileSync, realpathSync, renameSync, writeFileSync } from "node:fs";
import { dirname, join } from "node:path";
import { fileURLToPath } from "node:url";
import { buscarNavegador } from "./buscar-navegador.mjs";

export const RAIZ = dirname(dirname(fileURLToPath(import.meta.url)));
const PAQUETES = join(RAIZ, "node_modules");
const MARCA = join(PAQUETES, ".marevia-instalado");

/** Termina con una frase que el usuario pueda seguir, sin traza. */
function terminar(mensaje) {
  console.error(mensaje);
  process.exit(1);
}

/** Las fechas no sirven: las de un ZIP son las de quien lo hizo. */
const sello = () =>
  createHash("sha256")
    .update(readFileSync(join(RAIZ, "package-lock.json")))
    .digest("hex");

/** npm deja su copia de la lista al terminar de instalar, y quita la marca anterior. */
const estaInstalado = () =>
  existsSync(join(PAQUETES, ".package-lock.json")) &&
  (!existsSync(MARCA) || readFileSync(MARCA, "utf8") === sello());

/** El Node.js que viene con los paquetes; npm instala solo el de este equipo. */
function nodePropio() {
  const { optionalDependencies } = JSON.parse(readFileSync(join(RAIZ, "package.json"), "utf8"));
  const archivo = process.platform === "win32" ? "bin/node.exe" : "bin/node";
  return Object.keys(optionalDependencies)
    .map(paquete => join(PAQUETES, paquete, archivo))
    .find(existsSync);
}

const enUso = ejecutable => realpathSync.native(ejecutable) === realpathSync.native(process.execPath);

function instalarPaquetes() {
  console.log("Instalando los paquetes del programa…");
  const propio = nodePropio();
  // Windows no deja borrar un programa que está corriendo, pero sí cambiarlo de lugar.
  if (process.platform === "win32" && propio && enUso(propio))
    renameSync(propio, join(RAIZ, ".node-anterior.exe"));
  // Los avisos de npm son sobre el Node.js del equipo, que solo instala.
  const npm = spawnSync("npm ci --no-audit --no-fund --loglevel=error", {
    cwd: RAIZ,
    stdio: "inherit",
    shell: true,
  });
  if (npm.status !== 0)
    terminar(
      "No se pudieron instalar los paquetes. Cierre Marevia si está abierta, revise la conexión a internet y vuelva a intentarlo.",
    );
}

/** La misma orden, en otro Node.js; este solo espera a que termine. */
async function seguirEn(ejecutable) {
  const proceso = spawn(ejecutable, [...process.execArgv, ...process.argv.slice(1)], { stdio: "inherit" });
  // Lo que pasa en la consola, como Ctrl+C o cerrarla, les llega a los dos.
  process.on("SIGINT", () => {}).on("SIGHUP", () => {});
  process.on("SIGTERM", () => proceso.kill());
  const codigo = await new Promise(resolver => proceso.once("exit", resolver));
  process.exit(codigo ?? 1);
}

/** Prefijo para instalar paquetes del sistema sin preguntar, o null si no se puede. */
function permisoDeSistema() {
  if (process.platform !== "linux" || spawnSync("apt-get", ["--version"]).status !== 0) return null;
  if (process.getuid?.() === 0) return [];
  return spawnSync("sudo", ["-n", "true"]).status === 0 ? ["sudo", "-n"] : null;
}

function instalarDeSistema(paquetes) {
  const prefijo = permisoDeSistema();
  if (!prefijo) return false;
  console.log(`Instalando ${paquetes.join(", ")}…`);
  const apt = (...argumentos) => {
    const [orden, ...resto] = [...prefijo, "env", "DEBIAN_FRONTEND=noninteractive", "apt-get", ...argumentos];
    execFileSync(orden, resto, { stdio: ["ignore", "ignore", "inherit"] });
  };
  try {
    apt("update");
    apt("install", "-y", "--no-install-recommends", ...paquetes);
    return true;
  } catch {
    return false;
  }
}

const hay = orden => spawnSync(orden, ["-help"], { stdio: "ignore" }).error === undefined;

/** Con `pruebas` se instala también la pantalla virtual en que se abren las ventanas de prueba. */
export async function preparar({ pruebas = false } = {}) {
  const falta = !estaInstalado();
  if (falta) instalarPaquetes();
  if (!existsSync(MARCA)) writeFileSync(MARCA, sello());
  const propio = nodePropio();
  if (propio && (falta || !enUso(propio))) await seguirEn(propio);
  if (!propio && Number.parseInt(process.versions.node, 10) < 22) {
    // npm no avisa si no pudo bajar lo que no sirve a todos los equipos: la próxima vez se instala de nuevo.
    writeFileSync(MARCA, "");
    terminar(
      "Falta el Node.js que trae Marevia. Vuelva a intentarlo; si se repite, instale Node.js 22 o más reciente.",
    );
  }
  const pedido = process.env.VANTREL_NAVEGADOR;
  if (pedido && !buscarNavegador())
    terminar(
      `VANTREL_NAVEGADOR señala «${pedido}», y ahí no hay un navegador que se pueda abrir. Corrija la ruta o quítela.`,
    );
  const faltan = [];
  if (!buscarNavegador()) faltan.push("chromium", "chromium-l10n");
  if (pruebas && process.platform === "linux" && !process.env.DISPLAY && !hay("Xvfb")) faltan.push("xvfb");
  if (faltan.length > 0) instalarDeSistema(faltan);
  if (!buscarNavegador())
    terminar(
      "Marevia usa un navegador para dibujar sus ventanas: instale Chromium, Google Chrome o Microsoft Edge, o indique su ruta en VANTREL_NAVEGADOR.",
    );
}

if (process.argv[1] === fileURLToPath(import.meta.url)) await preparar({ pruebas: true });
