// Catálogos de precios que se leen de una obra o de un libro.
import { pendiente } from "../../../common/pendiente";
import type { ContextoSesion } from "../../db/sesion";
import type { LotePartidas } from "../biblioteca/biblioteca";

export interface CatalogoLeido extends Pick<LotePartidas, "partidas" | "apu" | "recursos"> {
  ruta: string;
  archivo: string;
  formato: string;
  nombreOrigen: string;
  conteo: { partidas: number; lineasApu: number; recursos: number };
}

export const leerArchivoCatalogoBiblioteca: (
  app: { ctxSesion(): ContextoSesion },
  ruta: string,
) => Promise<CatalogoLeido> = pendiente("leerArchivoCatalogoBiblioteca");
