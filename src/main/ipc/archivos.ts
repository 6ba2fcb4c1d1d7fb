// Los archivos que el usuario elige o abre desde una petición.
import { dirname, extname } from "node:path";
import { ErrorUsuario } from "@marevia/shared/base/errores";
import { EXT } from "../db/archivo/carpetas-respaldo";
import type { FiltroArchivos } from "../escritorio/contrato";
import type { AppVantrel } from "../programa/app";
import type { VentanaObra } from "../programa/ventana";

/** Solo estos se abren con el programa del sistema; los demás, que pueden traer macros, se muestran en su carpeta. */
const ABRIBLES: ReadonlySet<string> = new Set([
  ".pdf",
  ".png",
  ".jpg",
  ".jpeg",
  ".webp",
  ".gif",
  ".xlsx",
  ".docx",
  ".dwg",
  ".dxf",
  ".txt",
  ".csv",
  ".zip",
  EXT,
]);

export const seAbre = (ruta: string): boolean => ABRIBLES.has(extname(ruta).toLowerCase());

/** Con el programa que el sistema le asigna, o señalado en su carpeta. */
export async function abrirFuera(
  { escritorio, ent }: AppVantrel,
  ruta: string,
  abrir: boolean,
): Promise<void> {
  const { sistema } = escritorio;
  try {
    await (abrir ? sistema.abrirArchivo(ruta) : sistema.mostrarEnCarpeta(ruta));
  } catch (error) {
    ent.log("warn", `Abrir ${ruta}`, error);
    throw new ErrorUsuario(`El sistema no pudo abrir el archivo. Búsquelo en ${ruta}`, "ruta");
  }
}

export interface Eleccion {
  titulo: string;
  filtro?: readonly [nombre: string, ...extensiones: string[]];
}

const filtrosDe = ({ filtro }: Eleccion): FiltroArchivos[] | undefined => {
  if (!filtro) return undefined;
  const [nombre, ...extensiones] = filtro;
  return [{ nombre, extensiones }];
};

/** Null si el usuario cancela. */
export const elegirArchivo = (
  { ent, escritorio }: AppVantrel,
  { win }: VentanaObra,
  eleccion: Eleccion,
): Promise<string | null> =>
  escritorio.dialogos.abrirArchivo(win, {
    titulo: eleccion.titulo,
    carpeta: ent.cfg.ultimaCarpeta || ent.carpetaObras,
    filtros: filtrosDe(eleccion),
  });

/** El siguiente cuadro empieza donde quedó este; que no se pueda anotar no impide seguir. */
export function recordarCarpeta({ ent }: AppVantrel, ruta: string): void {
  ent
    .setConfig({ ultimaCarpeta: dirname(ruta) })
    .catch(error => ent.log("warn", "No se anotó la última carpeta", error));
}
