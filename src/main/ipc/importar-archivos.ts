// Archivos que llenan la biblioteca y los factores de reajuste. Lo que se muestra antes de importar es
// lo que se importa después.
import { statSync } from "node:fs";
import { basename } from "node:path";
import { ErrorUsuario } from "@marevia/shared/base/errores";
import type { Invocacion } from "../escritorio/contrato";
import type { AppVantrel } from "../programa/app";
import { conObra, exigirMismaObra } from "../programa/guardas";
import type { Datos } from "../programa/registro";
import type { VentanaObra } from "../programa/ventana";
import { sinPisarLaBiblioteca } from "../servicios/importar/biblioteca-s10";
import { type CatalogoLeido, leerArchivoCatalogoBiblioteca } from "../servicios/importar/importar";
import { aplicarFactoresInei, leerFactoresInei } from "../servicios/indices/importar-inei";
import { leerCsvIu } from "../servicios/indices/iu-csv";
import { leerLimitado } from "../servicios/leer-limitado";
import { type Eleccion, elegirArchivo, recordarCarpeta } from "./archivos";

/** El último archivo que cada ventana vio antes de confirmar: la página solo puede volver a nombrar ese, por su ficha. */
type Vistos = WeakMap<VentanaObra, string>;

/**
 * Resolves what the page names. The ficha of the last file this window saw gives back its path,
 * any other known ficha is refused, and the rest is left to rutaDelRenderer. On null the callers
 * open the file dialog.
 */
function archivoVisto(app: AppVantrel, ventana: VentanaObra, vistos: Vistos, { ruta }: Datos): string | null {
  const visto = vistos.get(ventana);
  if (visto !== undefined && ruta === app.ficha(visto)) return visto;
  // If a window previews A and then B, the ficha of A no longer matches and lands here: confirming
  // it would import something other than what was shown last.
  if (app.fichas.has(String(ruta))) throw new ErrorUsuario("Vuelva a elegir el archivo.", "ruta");
  return app.rutaDelRenderer(ruta);
}

// ——— Catálogos para la biblioteca ———

const VIDA_MS = 15 * 60_000;
/**
 * Keyed weakly by window, so an entry does not keep a closed window alive. Catalogues and factors
 * have separate maps, and a file seen in one flow does not count as seen in the other.
 */
const catalogosVistos: Vistos = new WeakMap();
/**
 * Spares a second reading between the preview and the confirmation. The key is the path, and
 * mtimeMs tells whether the reading still matches the file.
 */
const cacheBibImport = new Map<string, { ts: number; mtimeMs: number; leido: CatalogoLeido }>();

async function leerCatalogo(app: AppVantrel, ruta: string): Promise<CatalogoLeido> {
  const ahora = Date.now();
  // Taken before the reading. If the file changes while it is being read, the entry keeps the
  // older time and the next call reads again.
  const { mtimeMs } = statSync(ruta);
  // Runs before the lookup, so an expired entry is never returned, not even for the same path:
  // after 16 minutes the file is read again. Deleting from a Map while iterating over it is
  // allowed.
  for (const [otra, { ts }] of cacheBibImport) if (ahora - ts > VIDA_MS) cacheBibImport.delete(otra);
  const previo = cacheBibImport.get(ruta);
  if (previo?.mtimeMs === mtimeMs) return previo.leido;
  const leido = await leerArchivoCatalogoBiblioteca(app, ruta);
  cacheBibImport.set(ruta, { ts: ahora, mtimeMs, leido });
  return leido;
}

/**
 * Called twice for one import. Without confirmado it answers with the preview and a ficha; the
 * second call brings back that ficha with confirmado true and writes to the library.
 */
export async function importarCatalogo(app: AppVantrel, ventana: VentanaObra, datos: Datos) {
  let ruta = archivoVisto(app, ventana, catalogosVistos, datos);
  if (!ruta) {
    ruta = await elegirArchivo(app, ventana, {
      titulo: "Importar catálogo personalizado a Biblioteca (S10 Excel u Obra)",
      filtro: ["Catálogo Excel S10 u Obra Marevia", "xlsx", "xlsm", "xls", "vantrel"],
    });
    // Cancelling the dialog is not an error: the page receives null.
    if (!ruta) return null;
    recordarCarpeta(app, ruta);
  }
  const leido = await leerCatalogo(app, ruta);
  const { archivo, formato, nombreOrigen, conteo, partidas, apu, recursos } = leido;
  // Only a literal true confirms; any other value gives another preview.
  if (datos.confirmado !== true) {
    catalogosVistos.set(ventana, ruta);
    return { previa: true, ruta: app.ficha(ruta), archivo, formato, nombreOrigen, conteo };
  }
  const { biblioteca } = app.servicios;
  const catalogo = { partidas, apu, recursos };
  // An S10 catalogue first goes through sinPisarLaBiblioteca, while the other formats are handed
  // over with their codes as they come.
  const guardado = await biblioteca.guardarLoteEnTramos({
    ...(leido.deS10 ? sinPisarLaBiblioteca(biblioteca, catalogo) : catalogo),
    categoria: datos.categoria ? String(datos.categoria) : undefined,
    etiquetas: datos.etiquetas ? String(datos.etiquetas) : undefined,
    origen: archivo,
  });
  // Dropped only once the library has saved. If saving throws, the reading stays and a retry can
  // use it until it expires.
  cacheBibImport.delete(ruta);
  app.log("info", `Catálogo importado en Biblioteca desde ${archivo}`, guardado);
  return { previa: false, archivo, formato, ...guardado };
}

// ——— Índices y factores ———

const IU: Eleccion = { titulo: "Importar índices IU (CSV)", filtro: ["CSV", "csv", "txt"] };

/** Treinta años de todos los índices en todas las áreas pesan la mitad. */
const MAX_IU_MB = 8;

export async function importarValoresIu(
  app: AppVantrel,
  ventana: VentanaObra,
  { ruta: pedida, fuente }: Datos,
) {
  // There is no preview in this flow: the file is read and loaded in one call, and the dialog
  // opens only if the page gave no usable path.
  const ruta = app.rutaDelRenderer(pedida) ?? (await elegirArchivo(app, ventana, IU));
  if (!ruta) return null;
  const origen = fuente ? String(fuente) : `Archivo ${basename(ruta)}`;
  const archivo = await leerLimitado(ruta, MAX_IU_MB, "divida la tabla en archivos más cortos.");
  const valores = leerCsvIu(archivo.toString(), origen);
  // The source goes with the rows, taken from the page or else from the file name. A file with no
  // valid row is rejected before the library is touched.
  if (valores.length === 0) {
    throw new ErrorUsuario("El archivo no tiene filas válidas (área;código;aaaamm;valor;tipo).");
  }
  const { biblioteca } = app.servicios;
  const cargadas = await biblioteca.cargarValoresIu(valores);
  return { leidas: valores.length, cargadas, ultimoMes: biblioteca.ultimoMesIu() };
}

const factoresVistos: Vistos = new WeakMap();
const INEI: Eleccion = {
  titulo: "Factores de reajuste del INEI",
  filtro: ["Resolución del INEI o tabla de factores", "pdf", "csv", "txt", "tsv", "xlsx", "xlsm"],
};

/**
 * Both calls, preview and confirmation, go through here. The returned ficha is what the page sends
 * back to confirm, and factoresVistos turns it into the path again.
 */
export async function importarFactoresInei(app: AppVantrel, remitente: Invocacion, datos: Datos) {
  const obra = conObra(app, remitente, "factores_inei");
  const { v, s } = obra;
  const ruta = archivoVisto(app, v, factoresVistos, datos) ?? (await elegirArchivo(app, v, INEI));
  if (!ruta) return null;
  const leidos = await leerFactoresInei({ ruta }, s.db.obtener("proyecto", "proyecto"));
  // The dialog and the reading are awaited, and meanwhile the window may have moved on to another
  // obra. Without this check the factors would go into a session that is no longer the one in
  // view.
  exigirMismaObra(obra);
  factoresVistos.set(v, ruta);
  const resultado = aplicarFactoresInei(s, leidos.factores, {
    confirmado: datos.confirmado === true,
    etiqueta: `Factores del INEI desde ${basename(ruta)}`,
  });
  return { ...resultado, ruta: app.ficha(ruta), detalle: leidos.detalle, origen: leidos.origen };
}
