// Los cambios que no se pudieron guardar, fuera de la memoria: si el programa muere antes de lograrlo, la obra los ofrece al abrirse.
import { renameSync } from "node:fs";
import { dirname } from "node:path";
import type { ObraDb } from "../filas/obra-db";
import { borrarArchivo, escribirAparte, leerArchivo, sha256 } from "./archivos";
import { carpetaRespaldo, escribirEnLibre, nombreLibre, ts } from "./carpetas-respaldo";
import { listarRespaldos } from "./respaldos";

const NOMBRE = "sin-guardar";
/** La de otra obra abierta con la misma identidad (una copia hecha a mano) lleva un número. */
const SIN_OFRECER = /^sin-guardar(-\d{1,3})?\.vantrel$/;

const SIN_ESPERAR = { reintentosMs: 0 };

/** La copia de una sesión. Nada de lo suyo falla: lo que el usuario debe atender es el guardado. */
export class CopiaSinGuardar {
  #archivo: string | null = null;
  #version = -1;

  /** Cada copia reemplaza a la anterior, porque lleva la obra entera; no exige reserva de espacio. */
  async escribir(raiz: string, db: ObraDb, nombreObra: string): Promise<void> {
    const { version } = db;
    if (this.#version === version) return;
    try {
      const bytes = db.exportar();
      if (this.#archivo) await escribirAparte(this.#archivo, bytes, SIN_ESPERAR);
      else {
        const dir = carpetaRespaldo(raiz, db.meta().obra_id, nombreObra);
        this.#archivo = await escribirEnLibre(dir, NOMBRE, bytes, SIN_ESPERAR);
      }
      this.#version = version;
    } catch {}
  }

  quitar(): void {
    if (!this.#archivo) return;
    try {
      borrarArchivo(this.#archivo);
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
  const copia = listarRespaldos(raiz, obraId).find(({ nombre }) => SIN_OFRECER.test(nombre));
  if (!copia) return undefined;
  const { archivo, fecha } = copia;
  // El programa pudo morir después de guardar y antes de quitarla.
  if (sha256(leerArchivo(archivo)) === huella) {
    borrarArchivo(archivo);
    return undefined;
  }
  const fijo = nombreLibre(dirname(archivo), `${NOMBRE}-${ts(Date.parse(fecha))}`);
  renameSync(archivo, fijo);
  return { archivo: fijo, fecha };
}
