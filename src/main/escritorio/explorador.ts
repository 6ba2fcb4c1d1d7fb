// Elegir un archivo o una carpeta dentro de la ventana, si el sistema no da su cuadro, y confirmar un reemplazo.
import { existsSync } from "node:fs";
import { mkdir, readdir, stat } from "node:fs/promises";
import { basename, dirname, extname, join } from "node:path";
import { fechaHoraPe } from "@marevia/shared/texto/hora-local";
import type { FiltroArchivos } from "./contrato";
import type { PedidoArchivo } from "./cuadros-sistema";
import type { PaginaNavegador } from "./pagina";

interface Entrada {
  nombre: string;
  esCarpeta: boolean;
}

/**
 * A folder that can't be read yields just "..", so the user can still go back out instead of
 * getting an error.
 */
async function listar(carpeta: string, filtros: FiltroArchivos[], soloCarpetas: boolean): Promise<Entrada[]> {
  const admitidas = new Set(filtros.flatMap(filtro => filtro.extensiones.map(e => `.${e.toLowerCase()}`)));
  // No extensions at all, or a "*" among them, admits files of any type.
  const todas = admitidas.size === 0 || admitidas.has(".*");
  const entradas = (await readdir(carpeta, { withFileTypes: true }).catch(() => []))
    .filter(entrada => !entrada.name.startsWith("."))
    .map(entrada => ({ nombre: entrada.name, esCarpeta: entrada.isDirectory() }))
    .filter(
      ({ nombre, esCarpeta }) =>
        esCarpeta || (!soloCarpetas && (todas || admitidas.has(extname(nombre).toLowerCase()))),
    );
  // Folders come first: for file a and folder b the difference is 1 - 0 = 1, which puts b ahead;
  // equal kinds fall through to the name.
  const orden = (a: Entrada, b: Entrada) =>
    Number(b.esCarpeta) - Number(a.esCarpeta) || a.nombre.localeCompare(b.nombre, "es");
  return [{ nombre: "..", esCarpeta: true }, ...entradas.sort(orden)];
}

/** Cuándo se guardó cada archivo. */
const fechas = (carpeta: string, entradas: readonly Entrada[]): Promise<string[]> =>
  Promise.all(
    entradas.map(async ({ nombre, esCarpeta }) => {
      // A failed stat becomes an empty note rather than a missing one, because notes are matched
      // to entries by position.
      const datos = esCarpeta ? null : await stat(join(carpeta, nombre)).catch(() => null);
      return datos ? fechaHoraPe(datos.mtime) : "";
    }),
  );

/** Un nombre escrito sin extensión recibe la de su tipo de archivo, como en los cuadros de Windows. */
export function conExtension(ruta: string, filtros: FiltroArchivos[]): string {
  const admitidas = filtros.flatMap(filtro => filtro.extensiones.map(e => `.${e}`));
  // Compares the whole ending, not what follows the last dot, so "I.E. N° 5" still counts as
  // having no extension.
  const completo = admitidas.some(e => e === ".*" || ruta.toLowerCase().endsWith(e));
  return completo ? ruta : ruta + (admitidas[0] ?? "");
}

/**
 * Opening needs no accept button, since pressing a file returns at once; Cancelar is therefore
 * button 0 there and button 1 in the other two modes.
 */
const ACEPTAR = { abrir: [], guardar: ["Guardar"], carpeta: ["Elegir esta carpeta"] };

/** Elige un archivo o una carpeta dentro de la ventana, donde el sistema no ofrece un cuadro. */
export async function explorar(pagina: PaginaNavegador, pedido: PedidoArchivo): Promise<string | null> {
  const { clase, titulo, inicio, filtros } = pedido;
  let carpeta = clase === "guardar" ? dirname(inicio) : inicio;
  let nombre = clase === "guardar" ? basename(inicio) : clase === "carpeta" ? "" : undefined;
  const botones = [...ACEPTAR[clase], "Cancelar"];
  const alCerrar = botones.length - 1;
  // Asks again, with a fresh listing, after entering a folder, picking a file name while saving,
  // leaving the name empty or declining a replacement.
  for (;;) {
    const entradas = await listar(carpeta, filtros, clase === "carpeta");
    const respuesta = await pagina.preguntar({
      titulo,
      mensaje: titulo,
      detalle: clase === "carpeta" ? `${carpeta}\nPara crear una carpeta aquí, escriba su nombre.` : carpeta,
      botones,
      porDefecto: 0,
      alCerrar,
      lista: entradas.map(({ nombre, esCarpeta }) => (esCarpeta ? `${nombre}/` : nombre)),
      notas: await fechas(carpeta, entradas),
      nombre,
    });
    // The pressed entry must be examined before the button: when opening, a press can arrive with
    // button 0, which is also Cancelar.
    const elegida = entradas[respuesta.elemento ?? -1];
    if (elegida?.esCarpeta) carpeta = join(carpeta, elegida.nombre);
    else if (elegida && clase === "abrir") return join(carpeta, elegida.nombre);
    else if (elegida) nombre = elegida.nombre;
    else if (respuesta.boton === alCerrar) return null;
    else {
      // Keeps just the last part of what was typed, so "../Canal.vantrel" becomes "Canal.vantrel"
      // in the current folder.
      nombre = basename((respuesta.nombre ?? "").trim());
      const ruta = join(carpeta, nombre);
      if (clase === "carpeta") {
        // With an empty name the path is the current folder itself, and the recursive option makes
        // creating an existing folder harmless.
        await mkdir(ruta, { recursive: true });
        return ruta;
      }
      const completa = conExtension(ruta, filtros);
      // Existence is checked on the completed path, since that is the file that would be
      // overwritten, not on the name as typed.
      if (nombre && (!existsSync(completa) || (await confirmarReemplazo(pagina, titulo, completa)))) {
        return completa;
      }
    }
  }
}

export async function confirmarReemplazo(
  pagina: PaginaNavegador,
  titulo: string,
  ruta: string,
): Promise<boolean> {
  const { boton } = await pagina.preguntar({
    titulo,
    mensaje: `Ya existe «${basename(ruta)}»`,
    detalle: "Si lo reemplaza, se pierde su contenido.",
    botones: ["Reemplazar", "Cancelar"],
    porDefecto: 1,
    alCerrar: 1,
  });
  return boton === 0;
}
