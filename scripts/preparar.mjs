// Deja el equipo listo: paquetes y navegador. Solo módulos de Node: corre antes de instalar nada.
import { execFileSync, spawnSync } from "node:child_process";
import { createHash } from "node:crypto";
import { existsSync, readFileSync, writeFileSync } from "node:fs";
import { dirname, join } from "node:path";
import { fileURLToPath } from "node:url";
import { buscarNavegador } from "./buscar-navegador.mjs";

export const RAIZ = dirname(dirname(fileURLToPath(import.meta.url)));
const MARCA = join(RAIZ, "node_modules", ".marevia-instalado");

/** Termina con una frase que el usuario pueda seguir, sin traza. */
function terminar(mensaje) {
  console.error(mensaje);
  process.exit(1);
}

/** Qué paquetes se instalaron y para qué Node. Las fechas no sirven: las de un ZIP son las de quien lo hizo. */
const sello = () =>
  `${process.versions.modules} ${createHash("sha256")
    .update(readFileSync(join(RAIZ, "package-lock.json")))
    .digest("hex")}`;

/** npm deja su copia de la lista al terminar de instalar, y quita la marca anterior. */
const estaInstalado = () =>
  existsSync(join(RAIZ, "node_modules/.package-lock.json")) &&
  (!existsSync(MARCA) || readFileSync(MARCA, "utf8") === sello());

function instalarPaquetes() {
  if (!estaInstalado()) {
    console.log("Instalando los paquetes del programa (la primera vez tarda unos minutos)…");
    const npm = spawnSync("npm ci --no-audit --no-fund", { cwd: RAIZ, stdio: "inherit", shell: true });
    if (npm.status !== 0)
      terminar(
        "No se pudieron instalar los paquetes. Cierre Marevia si está abierta, revise la conexión a internet y vuelva a intentarlo.",
      );
  }
  if (!existsSync(MARCA)) writeFileSync(MARCA, sello());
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
export function preparar({ pruebas = false } = {}) {
  const [mayor = 0, menor = 0] = process.versions.node.split(".").map(Number);
  if (mayor < 20 || (mayor === 20 && menor < 19))
    terminar(`Marevia necesita Node.js 20.19 o más reciente; este equipo tiene ${process.versions.node}.`);
  instalarPaquetes();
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

if (process.argv[1] === fileURLToPath(import.meta.url)) preparar({ pruebas: true });
