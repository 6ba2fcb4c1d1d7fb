// El archivo de la biblioteca: cómo se lee al arrancar y qué se hace con uno dañado.
import { existsSync, renameSync } from "node:fs";
import { basename } from "node:path";
import { codigoDe, leerArchivo, REINTENTABLES } from "../../db/archivo/archivos";
import { ErrorArchivo } from "../../db/filas/errores";
import type { BaseSql, MotorSql } from "../../db/filas/sqlite";
import { prepararEsquema, ultimoSello } from "./biblioteca-esquema";

/** Algo del arranque que va al registro y que el usuario debe saber. */
export interface IncidenciaBiblioteca {
  texto: string;
  detalle: string;
}

interface BaseAbierta {
  base: BaseSql;
  sello: string | null;
  /** No había un archivo que sirviera. */
  nueva: boolean;
  incidencia?: IncidenciaBiblioteca;
}

const ESPERA_MS = 100;
const INTENTOS = 30;

export function abrirArchivo(SQL: MotorSql, ruta: string): BaseAbierta {
  const bytes = existsSync(ruta) ? leerSiSeDeja(ruta) : null;
  if (!bytes?.length) return { ...preparada(SQL.crear()), nueva: true };
  let guardada: BaseSql | undefined;
  try {
    guardada = SQL.abrir(bytes);
    return { ...preparada(guardada), nueva: false };
  } catch (error) {
    guardada?.cerrar();
    if (!estaDanada(error)) throw error;
    const incidencia = apartar(ruta, error as Error);
    return { ...preparada(SQL.crear()), nueva: true, incidencia };
  }
}

/** Buscar el último sello recorre las tablas enteras: un daño en ellas sale aquí y no más tarde. */
function preparada(base: BaseSql): { base: BaseSql; sello: string | null } {
  prepararEsquema(base);
  return { base, sello: ultimoSello(base) };
}

/** Un antivirus o una copia en la nube la toman por un momento: eso no es un archivo dañado. */
function leerSiSeDeja(ruta: string): Uint8Array {
  for (let intento = 1; ; intento++) {
    try {
      return leerArchivo(ruta);
    } catch (error) {
      if (!REINTENTABLES.has(codigoDe(error)) || intento === INTENTOS) {
        throw new ErrorArchivo(
          `No se pudo leer su biblioteca de partidas (${ruta}): ${(error as Error).message}. Cierre el programa que la tiene abierta o revise sus permisos, y vuelva a abrir Marevia.`,
          error,
        );
      }
      Atomics.wait(new Int32Array(new SharedArrayBuffer(4)), 0, 0, ESPERA_MS);
    }
  }
}

const estaDanada = (error: unknown): boolean => /^SQLITE_(CORRUPT|NOTADB)/.test(codigoDe(error));

function apartar(ruta: string, error: Error): IncidenciaBiblioteca {
  const apartada = `${ruta}.danada-${Date.now()}`;
  renameSync(ruta, apartada);
  return {
    texto: `Su biblioteca de partidas estaba dañada y se empezó una nueva. La anterior se conserva como «${basename(apartada)}».`,
    detalle: `${apartada}: ${error.message}`,
  };
}
