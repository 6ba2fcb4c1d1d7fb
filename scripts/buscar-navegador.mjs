import { accessSync, constants } from "node:fs";
import { homedir } from "node:os";
import { delimiter, join } from "node:path";

const NOMBRES = [
  "chromium",
  "chromium-browser",
  "google-chrome",
  "google-chrome-stable",
  "microsoft-edge",
  "microsoft-edge-stable",
];

const EN_MAC = [
  "/Applications/Google Chrome.app/Contents/MacOS/Google Chrome",
  "/Applications/Microsoft Edge.app/Contents/MacOS/Microsoft Edge",
  "/Applications/Chromium.app/Contents/MacOS/Chromium",
];

const EN_WINDOWS = [
  "Google\\Chrome\\Application\\chrome.exe",
  "Microsoft\\Edge\\Application\\msedge.exe",
  "Chromium\\Application\\chrome.exe",
];

function candidatos() {
  // También donde instala quien no administra el equipo.
  if (process.platform === "darwin") return [...EN_MAC, ...EN_MAC.map(ruta => join(homedir(), ruta))];
  if (process.platform === "win32") {
    const bases = [process.env.PROGRAMFILES, process.env["PROGRAMFILES(X86)"], process.env.LOCALAPPDATA];
    return bases.flatMap(base => (base ? EN_WINDOWS.map(ruta => join(base, ruta)) : []));
  }
  const carpetas = (process.env.PATH ?? "").split(delimiter).filter(Boolean);
  return NOMBRES.flatMap(nombre => carpetas.map(carpeta => join(carpeta, nombre)));
}

function ejecutable(ruta) {
  try {
    accessSync(ruta, constants.X_OK);
    return true;
  } catch {
    return false;
  }
}

/**
 * Ruta del navegador instalado que dibuja las ventanas. `VANTREL_NAVEGADOR` manda, aunque no exista:
 * callar esa equivocación abriría otro distinto del pedido.
 * @returns {string | null}
 */
export function buscarNavegador() {
  const pedido = process.env.VANTREL_NAVEGADOR;
  if (pedido) return ejecutable(pedido) ? pedido : null;
  return candidatos().find(ejecutable) ?? null;
}
