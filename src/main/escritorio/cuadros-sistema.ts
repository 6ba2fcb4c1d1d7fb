// Los cuadros de archivos de cada sistema. Ninguno pasa por un intérprete de órdenes: los datos van
// como argumentos sueltos o como JSON.

import { execFile } from "node:child_process";
import { accessSync, constants } from "node:fs";
import { basename, delimiter, dirname, join } from "node:path";
import type { FiltroArchivos } from "./contrato";

export interface PedidoArchivo {
  clase: "abrir" | "guardar" | "carpeta";
  titulo: string;
  /** Carpeta donde empieza; al guardar, la ruta propuesta. */
  inicio: string;
  filtros: FiltroArchivos[];
}

/**
 * Callers depend on two separate outcomes of `elegir`: null means the user cancelled and ends the
 * request, while a rejection means the dialog could not be shown and makes `dialogos.ts` fall back
 * to choosing inside the window.
 */
interface Cuadros {
  /** Null si el usuario cancela. */
  elegir(pedido: PedidoArchivo): Promise<string | null>;
  mostrarError(titulo: string, texto: string): Promise<void>;
}

/** Salida del programa sin el salto final; null si terminó con error, que aquí es «cancelar». */
function ejecutar(programa: string, argumentos: string[], entrada = ""): Promise<string | null> {
  return new Promise((resolver, rechazar) => {
    // Sin `windowsHide`, que en Windows puede esconder también el cuadro.
    const proceso = execFile(programa, argumentos, (error, salida) => {
      // A string code such as ENOENT means the program could not be started, so the promise
      // rejects. A numeric code is the program's own exit status, so exit 1 resolves to null.
      if (error && typeof error.code === "string") rechazar(error);
      else resolver(error ? null : salida.replace(/\r?\n$/, ""));
    });
    // Closing stdin is what lets `ReadToEnd` in the PowerShell script return; left open, that
    // script would wait forever.
    proceso.stdin?.end(entrada);
  });
}

/**
 * A cancelled Windows dialog exits with 0 and prints nothing, so an empty string has to count as
 * null too.
 */
const elegido = (salida: string | null): string | null => salida || null;

/**
 * Both cases are listed because file names are case-sensitive on Linux: `vantrel` gives `*.vantrel
 * *.VANTREL`, while `*` stays a single `*`.
 */
const patrones = (filtro: FiltroArchivos): string =>
  filtro.extensiones
    .flatMap(extension => (extension === "*" ? ["*"] : [`*.${extension}`, `*.${extension.toUpperCase()}`]))
    .join(" ");

const zenity: Cuadros = {
  async elegir({ clase, titulo, inicio, filtros }) {
    const modo = { abrir: [], guardar: ["--save", "--confirm-overwrite"], carpeta: ["--directory"] }[clase];
    return elegido(
      await ejecutar("zenity", [
        "--file-selection",
        `--title=${titulo}`,
        // Sin la barra final elegiría la carpeta en su madre en vez de entrar en ella.
        `--filename=${clase === "guardar" ? inicio : `${inicio}/`}`,
        ...filtros.map(filtro => `--file-filter=${filtro.nombre} | ${patrones(filtro)}`),
        ...modo,
      ]),
    );
  },
  async mostrarError(titulo, texto) {
    // Without `--no-markup`, an `&` or `<` in the text would be parsed as Pango markup instead of
    // being shown.
    await ejecutar("zenity", ["--error", "--no-markup", `--title=${titulo}`, `--text=${texto}`]);
  },
};

const kdialog: Cuadros = {
  async elegir({ clase, titulo, inicio, filtros }) {
    const modo = {
      abrir: "--getopenfilename",
      guardar: "--getsavefilename",
      carpeta: "--getexistingdirectory",
    };
    // One filter per line, as in `Obras (*.vantrel *.VANTREL)`. With no filters this is an empty
    // string, and the argument is then left out altogether.
    const filtro = filtros.map(f => `${f.nombre} (${patrones(f)})`).join("\n");
    const argumentos = ["--title", titulo, modo[clase], inicio];
    return elegido(await ejecutar("kdialog", filtro ? [...argumentos, filtro] : argumentos));
  },
  async mostrarError(titulo, texto) {
    await ejecutar("kdialog", ["--title", titulo, "--error", texto]);
  },
};

/**
 * Reads its request as JSON from stdin and writes the chosen path as raw UTF-8 bytes. Cancelling
 * exits with 0 and no output, whereas `Stop` turns any failure into a non-zero exit, which is how
 * `powershell` tells them apart. The topmost form serves as owner so the dialog opens above other
 * windows.
 */
const GUION_WINDOWS = `
$ErrorActionPreference = 'Stop'
$p = [Console]::In.ReadToEnd() | ConvertFrom-Json
Add-Type -AssemblyName System.Windows.Forms
$encima = New-Object System.Windows.Forms.Form -Property @{ TopMost = $true }
if ($p.clase -eq 'error') {
  [void][System.Windows.Forms.MessageBox]::Show($encima, $p.texto, $p.titulo, 'OK', 'Error')
  exit 0
}
if ($p.clase -eq 'carpeta') {
  $c = New-Object System.Windows.Forms.FolderBrowserDialog
  $c.Description = $p.titulo
  $c.SelectedPath = $p.carpeta
} else {
  if ($p.clase -eq 'guardar') { $c = New-Object System.Windows.Forms.SaveFileDialog }
  else { $c = New-Object System.Windows.Forms.OpenFileDialog }
  $c.Title = $p.titulo
  $c.InitialDirectory = $p.carpeta
  $c.FileName = $p.nombre
  $c.Filter = $p.filtro
}
if ($c.ShowDialog($encima) -ne 'OK') { exit 0 }
if ($p.clase -eq 'carpeta') { $ruta = $c.SelectedPath } else { $ruta = $c.FileName }
$bytes = [System.Text.Encoding]::UTF8.GetBytes($ruta)
[Console]::OpenStandardOutput().Write($bytes, 0, $bytes.Length)
`;

async function powershell(datos: object): Promise<string> {
  // Solo ASCII: la consola decide con qué codificación lee. Por lo mismo, la ruta vuelve en bytes.
  const entrada = JSON.stringify(datos).replace(
    /[^ -~]/g,
    letra => `\\u${letra.charCodeAt(0).toString(16).padStart(4, "0")}`,
  );
  // `-EncodedCommand` accepts only base64 over UTF-16LE text; it also spares the script any
  // command-line quoting.
  const guion = Buffer.from(GUION_WINDOWS, "utf16le").toString("base64");
  const salida = await ejecutar("powershell.exe", ["-NoProfile", "-STA", "-EncodedCommand", guion], entrada);
  // Cancelling never reaches this point as null, so a null here is a real failure and must reject
  // rather than pass for a cancellation.
  if (salida === null) throw new Error("PowerShell no pudo mostrar el cuadro.");
  return salida;
}

const windows: Cuadros = {
  async elegir({ clase, titulo, inicio, filtros }) {
    // When saving, `inicio` is a full path and is split: `C:\Obras\Puente.vantrel` gives the
    // folder `C:\Obras` and the name `Puente.vantrel`. Otherwise it is already the folder.
    const guardar = clase === "guardar";
    return elegido(
      await powershell({
        clase,
        titulo,
        carpeta: guardar ? dirname(inicio) : inicio,
        nombre: guardar ? basename(inicio) : "",
        filtro: filtros.map(f => `${f.nombre}|${f.extensiones.map(e => `*.${e}`).join(";")}`).join("|"),
      }),
    );
  },
  async mostrarError(titulo, texto) {
    await powershell({ clase: "error", titulo, texto });
  },
};

/**
 * Whatever `run` returns is printed by osascript and becomes the result. Cancelling raises an
 * error in the script, so osascript exits non-zero and `ejecutar` yields null.
 */
const GUION_MAC = `
function run([texto]) {
  const p = JSON.parse(texto);
  const programa = Application.currentApplication();
  programa.includeStandardAdditions = true;
  programa.activate();
  if (p.clase === "error") return programa.displayAlert(p.titulo, { message: p.texto, as: "critical" }) && "";
  const comun = { withPrompt: p.titulo, defaultLocation: Path(p.carpeta) };
  if (p.clase === "carpeta") return programa.chooseFolder(comun).toString();
  if (p.clase === "guardar") return programa.chooseFileName({ ...comun, defaultName: p.nombre }).toString();
  return programa.chooseFile(p.tipos.length > 0 ? { ...comun, ofType: p.tipos } : comun).toString();
}`;

/**
 * The request goes in as an argument to `run`, not spliced into the script, so quotes in a title
 * cannot break its syntax.
 */
const osascript = (datos: object) =>
  ejecutar("osascript", ["-l", "JavaScript", "-e", GUION_MAC, JSON.stringify(datos)]);

const mac: Cuadros = {
  async elegir({ clase, titulo, inicio, filtros }) {
    const guardar = clase === "guardar";
    // `ofType` takes one flat list, so filter names are dropped, and a `*` in any filter empties
    // the list, which lifts the restriction for all of them.
    const tipos = filtros.flatMap(f => f.extensiones);
    return elegido(
      await osascript({
        clase,
        titulo,
        carpeta: guardar ? dirname(inicio) : inicio,
        nombre: guardar ? basename(inicio) : "",
        tipos: tipos.includes("*") ? [] : tipos,
      }),
    );
  },
  async mostrarError(titulo, texto) {
    await osascript({ clase: "error", titulo, texto });
  },
};

/**
 * `accessSync` throws when the file is missing or not executable, so each failure just moves on to
 * the next folder.
 */
function estaEnPath(programa: string): boolean {
  return (process.env.PATH ?? "").split(delimiter).some(carpeta => {
    try {
      accessSync(join(carpeta, programa), constants.X_OK);
      return true;
    } catch {
      return false;
    }
  });
}

/** Los cuadros de este sistema, o null en un Linux sin ninguno. */
export function cuadrosDelSistema(): Cuadros | null {
  if (process.platform === "win32") return windows;
  if (process.platform === "darwin") return mac;
  // zenity wins when both are installed. PATH is searched again on each call, so nothing is
  // remembered between dialogs.
  if (estaEnPath("zenity")) return zenity;
  return estaEnPath("kdialog") ? kdialog : null;
}

/** Para cuando no hay ninguna ventana donde decirlo. */
export async function cuadroError(titulo: string, texto: string): Promise<void> {
  console.error(`${titulo}: ${texto}`);
  // Callers discard this promise with `void`, so a dialog that fails must not reject; the console
  // line above has already recorded the message.
  await cuadrosDelSistema()
    ?.mostrarError(titulo, texto)
    .catch(() => {});
}
