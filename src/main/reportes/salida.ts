// Dónde se escribe lo que se exporta.
import { existsSync, mkdirSync } from "node:fs";
import { join } from "node:path";
import { escribirAparte, recortar, sinVedados } from "../db/archivo/archivos";
import type { AppVantrel } from "../programa/app";
import type { VentanaObra } from "../programa/ventana";

// ——— Nombres ———

/** Un sistema de archivos admite 255 bytes; lo demás es para la extensión y un « (12)». */
const MAX_BYTES = 230;

/** Corta en un espacio, si no queda demasiado atrás, y termina en "…". */
function acortar(texto: string, largo: number, bytes: number): string {
  if (texto.length <= largo && Buffer.byteLength(texto) <= bytes) return texto;
  let corto = recortar(texto.slice(0, Math.max(1, largo - 1)), bytes - Buffer.byteLength("…"));
  const espacio = corto.lastIndexOf(" ");
  if (espacio >= 0.4 * corto.length) corto = corto.slice(0, espacio);
  return `${corto.replace(/[\s.,;:(-]+$/, "")}…`;
}

/** Un nombre que admite todo sistema. De "obra - informe" se acorta la obra. */
export function nombreArchivo(texto: string, max = 120): string {
  const limpio = sinVedados(texto).replace(/\s+/g, " ").trim();
  if (limpio === "") return "Marevia";
  const corte = limpio.indexOf(" - ", 1);
  const informe = corte < 0 ? "" : limpio.slice(corte);
  const cabe = informe.length <= max - 16 && Buffer.byteLength(informe) <= MAX_BYTES - 48;
  const final = cabe ? informe : "";
  const obra = limpio.slice(0, limpio.length - final.length);
  return acortar(obra, max - final.length, MAX_BYTES - Buffer.byteLength(final)) + final;
}

/** La ruta, o la primera libre con " (2)", " (3)"… */
function libre(carpeta: string, nombre: string, extension = ""): string {
  let ruta = join(carpeta, nombre + extension);
  for (let n = 2; existsSync(ruta); n++) ruta = join(carpeta, `${nombre} (${n})${extension}`);
  return ruta;
}

// ——— Escribir ———

/** Si no se puede escribir, el archivo que hubiera con ese nombre sigue entero. */
export async function escribirSalida(ruta: string, bytes: Uint8Array): Promise<void> {
  try {
    await escribirAparte(ruta, bytes, { reintentosMs: 2000 });
  } catch (error) {
    // Aquí no hay cambios que proteger: basta lo que dijo el sistema.
    throw (error as Error).cause ?? error;
  }
}

// ——— Destinos ———

function carpetaReportes({ ent }: AppVantrel): string {
  mkdirSync(ent.carpetaReportes, { recursive: true });
  return ent.carpetaReportes;
}

const sinPreguntar = ({ ent }: AppVantrel): boolean => ent.test || ent.cfg.reportesSinPreguntar === true;

const FILTROS: Readonly<Record<string, string>> = {
  pdf: "PDF",
  xlsx: "Excel",
  docx: "Word",
  xml: "MS Project XML",
};

/** Null si el usuario cancela. */
export async function rutaSalida(
  app: AppVantrel,
  ventana: VentanaObra,
  base: string,
  extension: string,
  pedida?: unknown,
): Promise<string | null> {
  const elegida = app.rutaDelRenderer(pedida);
  if (elegida) return elegida;
  const carpeta = carpetaReportes(app);
  const nombre = nombreArchivo(base);
  if (sinPreguntar(app)) return libre(carpeta, nombre, `.${extension}`);
  return app.escritorio.dialogos.guardarArchivo(ventana.win, {
    titulo: "Guardar reporte",
    propuesta: join(carpeta, `${nombre}.${extension}`),
    filtros: [{ nombre: FILTROS[extension] ?? "Imagen original", extensiones: [extension] }],
  });
}

/** La carpeta de una exportación de varios archivos, aún sin crear. Null si el usuario cancela. */
export async function carpetaSalida(
  app: AppVantrel,
  ventana: VentanaObra,
  base: string,
  titulo: string,
  pedida?: unknown,
): Promise<string | null> {
  const elegida = app.rutaDelRenderer(pedida);
  if (elegida) return elegida;
  const carpeta = carpetaReportes(app);
  const nombre = nombreArchivo(base);
  if (sinPreguntar(app)) return libre(carpeta, nombre);
  const dentroDe = await app.escritorio.dialogos.elegirCarpeta(ventana.win, { titulo, carpeta });
  return dentroDe && join(dentroDe, nombre);
}
