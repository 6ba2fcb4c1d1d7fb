// Los cambios que no se pudieron guardar, fuera de la memoria: si el programa muere antes de lograrlo, la obra los ofrece al abrirse.
import { existsSync, renameSync, rmSync, statSync } from "node:fs";
import { dirname, join } from "node:path";
import { escribirAtomico, leerArchivo, sha256 } from "./archivos";
import { carpetaRespaldo, carpetasRespaldos, EXT, nombreLibre, ts } from "./carpetas-respaldo";
import type { ObraDb } from "./obra-db";

const NOMBRE = "sin-guardar";

/** La copia de una sesión. Nada de lo suyo falla: lo que el usuario debe atender es el guardado. */
export class CopiaSinGuardar {
  #archivo: string | null = null;
  #version = -1;

  /** Cada copia reemplaza a la anterior, porque lleva la obra entera; no exige reserva de espacio. */
  escribir(raiz: string, db: ObraDb, nombreObra: string): void {
    const { version } = db;
    if (this.#archivo && this.#version === version) return;
    try {
      const archivo = join(carpetaRespaldo(raiz, db.meta().obra_id, nombreObra), NOMBRE + EXT);
      escribirAtomico(archivo, db.exportar(), { reintentosMs: 0 });
      this.#archivo = archivo;
      this.#version = version;
    } catch {}
  }

  quitar(): void {
    if (!this.#archivo) return;
    try {
      rmSync(this.#archivo, { force: true });
      this.#archivo = null;
    } catch {}
  }
}

export interface CambiosApartados {
  archivo: string;
  fecha: string;
}

/** Los que dejó la sesión anterior, que desde ahora son un respaldo fijo. `huella`: la de la obra guardada. */
export function tomarApartados(raiz: string, obraId: string, huella: string): CambiosApartados | undefined {
  const carpeta = carpetasRespaldos(raiz).find(c => c.obraId === obraId);
  const archivo = carpeta && join(carpeta.dir, NOMBRE + EXT);
  if (!archivo || !existsSync(archivo)) return undefined;
  // El programa pudo morir después de guardar y antes de quitarla.
  if (sha256(leerArchivo(archivo)) === huella) {
    rmSync(archivo);
    return undefined;
  }
  const { mtime } = statSync(archivo);
  const fijo = nombreLibre(dirname(archivo), `${NOMBRE}-${ts(mtime.getTime())}`);
  renameSync(archivo, fijo);
  return { archivo: fijo, fecha: mtime.toISOString() };
}
