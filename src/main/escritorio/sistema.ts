// Lo que se pide al sistema operativo: sus carpetas, abrir un enlace y mostrar un archivo en su carpeta.
import { exec, spawn } from "node:child_process";
import { chmodSync, mkdirSync, mkdtempSync, readFileSync } from "node:fs";
import { homedir, tmpdir } from "node:os";
import { dirname, join } from "node:path";
import { pathToFileURL } from "node:url";
import { promisify } from "node:util";
import type { RutasSistema, Sistema } from "./contrato";

const ejecutar = promisify(exec);

const carpetaXdg = (): string => process.env.XDG_CONFIG_HOME || join(homedir(), ".config");

/** Donde las aplicaciones guardan sus datos. */
export function carpetaAplicaciones(): string {
  if (process.platform === "win32") return process.env.APPDATA || join(homedir(), "AppData", "Roaming");
  if (process.platform === "darwin") return join(homedir(), "Library", "Application Support");
  return carpetaXdg();
}

/** El valor de `user-dirs.dirs`, que puede empezar por `$HOME`. */
export function leerDocumentosXdg(texto: string, casa: string): string | null {
  const valor = /^\s*XDG_DOCUMENTS_DIR="(.+)"/m.exec(texto)?.[1];
  return valor ? valor.replace(/^\$HOME(?=\/|$)/, () => casa) : null;
}

async function carpetaDocumentos(): Promise<string> {
  const habitual = join(homedir(), "Documents");
  try {
    if (process.platform === "win32") {
      // Puede estar en otra unidad o en la nube: manda el registro.
      const clave = "HKCU\\Software\\Microsoft\\Windows\\CurrentVersion\\Explorer\\User Shell Folders";
      // `reg` escribe con la codificación de la consola, y la ruta puede llevar tildes; la consola propia, oculta,
      // deja la del usuario como estaba.
      const orden = `chcp 65001>nul & reg query "${clave}" /v Personal`;
      const { stdout } = await ejecutar(orden, { windowsHide: true });
      const valor = /REG_(?:EXPAND_)?SZ\s+(.+?)\s*$/m.exec(stdout)?.[1];
      return valor?.replace(/%(\w+)%/g, (todo, nombre) => process.env[nombre] ?? todo) || habitual;
    }
    if (process.platform === "darwin") return habitual;
    return (
      leerDocumentosXdg(readFileSync(join(carpetaXdg(), "user-dirs.dirs"), "utf8"), homedir()) ?? habitual
    );
  } catch {
    return habitual;
  }
}

/** En Linux la carpeta temporal es de todos los usuarios del equipo: la del programa es solo de este. */
export function carpetaTemporal(): string {
  if (process.platform !== "linux") return tmpdir();
  const propia = join(tmpdir(), `marevia-${process.getuid!()}`);
  try {
    mkdirSync(propia, { recursive: true, mode: 0o700 });
    chmodSync(propia, 0o700);
    return propia;
  } catch {
    // La preparó otro.
    return mkdtempSync(`${propia}-`);
  }
}

export async function rutasSistema(usuario: string): Promise<RutasSistema> {
  return { usuario, documentos: await carpetaDocumentos(), temporal: carpetaTemporal() };
}

/** Lanza un programa del sistema; falla si no existe o si termina enseguida con error. */
function lanzar(programa: string, argumentos: string[], literal = false): Promise<void> {
  return new Promise((resolver, rechazar) => {
    const proceso = spawn(programa, argumentos, {
      stdio: "ignore",
      detached: true,
      windowsVerbatimArguments: literal,
    });
    proceso.once("error", rechazar);
    // `explorer.exe` da error aunque abra bien, y un visor puede quedarse abierto.
    proceso.once("exit", codigo =>
      codigo === 0 || process.platform === "win32"
        ? resolver()
        : rechazar(new Error(`${programa} terminó con código ${codigo}`)),
    );
    setTimeout(resolver, 3000).unref();
    proceso.unref();
  });
}

const abrir = (que: string) => lanzar(process.platform === "darwin" ? "open" : "xdg-open", [que]);

export const sistema: Sistema = {
  async abrirEnlace(direccion) {
    const enlace = new URL(direccion);
    if (enlace.protocol !== "https:") throw new Error(`Solo se abren enlaces https: ${direccion}`);
    // El explorador de Windows no abre direcciones con «?» o «=»: muestra una carpeta.
    if (process.platform === "win32")
      await lanzar("rundll32.exe", ["url.dll,FileProtocolHandler", enlace.href]);
    else await abrir(enlace.href);
  },

  // Sin comillas, el explorador corta la ruta en la primera coma.
  abrirArchivo: ruta =>
    process.platform === "win32" ? lanzar("explorer.exe", [`"${ruta}"`], true) : abrir(ruta),

  async mostrarEnCarpeta(ruta) {
    if (process.platform === "win32") return lanzar("explorer.exe", [`/select,"${ruta}"`], true);
    if (process.platform === "darwin") return lanzar("open", ["-R", ruta]);
    // La coma separa elementos en la lista de dbus-send.
    const archivo = pathToFileURL(ruta).href.replaceAll(",", "%2C");
    const destino = [
      "--session",
      "--dest=org.freedesktop.FileManager1",
      "--type=method_call",
      "--print-reply",
    ];
    const llamada = ["/org/freedesktop/FileManager1", "org.freedesktop.FileManager1.ShowItems"];
    return lanzar("dbus-send", [...destino, ...llamada, `array:string:${archivo}`, "string:"]).catch(() =>
      abrir(dirname(ruta)),
    );
  },
};
