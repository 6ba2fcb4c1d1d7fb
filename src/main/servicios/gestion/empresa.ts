// Cómo va la gestión de las obras recientes, leída de sus archivos sin abrirlos en una ventana.
import { statSync } from "node:fs";
import { basename } from "node:path";
import { type ResumenGestion, resumenGestion } from "@marevia/shared/gestion/modelo-lean";
import { hoyGestion } from "@marevia/shared/texto/hora-local";
import { COPIA_DEL, conFechaDeCopia } from "../../db/apertura";
import { EXT } from "../../db/archivo/carpetas-respaldo";
import { exigirSoloDatos } from "../../db/filas/solo-datos";
import type { MotorSql } from "../../db/filas/sqlite";
import { texto } from "../filas";
import { leerDocumento } from "./servicio";
import { contextoDemo } from "./vista";

export type FilaEmpresa = { nombre: string; ruta: string; moneda: string } & ResumenGestion;

const MAX_OBRAS = 50;
/** Lo leído de cada archivo, mientras no cambie: la pantalla lo pide tras cada operación. */
const leidas = new Map<string, { marca: string; fila: FilaEmpresa | null }>();

/** Null si la obra no lleva gestión. */
function leerObra(motor: MotorSql, ruta: string, hoy: string): FilaEmpresa | null {
  const sql = motor.abrirArchivo(ruta);
  try {
    exigirSoloDatos(sql);
    const documento = sql.valor("SELECT documento FROM gestion_estado WHERE id = 1");
    if (documento === undefined) return null;
    const proyecto = sql.fila("SELECT * FROM proyecto WHERE id = 'proyecto' AND deleted = 0");
    return {
      nombre: conFechaDeCopia(
        texto(proyecto?.nombre) || basename(ruta, EXT),
        sql.valor("SELECT valor FROM local WHERE clave = ?", COPIA_DEL),
      ),
      ruta,
      moneda: texto(proyecto?.moneda) || "PEN",
      ...resumenGestion(leerDocumento(documento), contextoDemo(sql)?.fecha ?? hoy),
    };
  } finally {
    sql.cerrar();
  }
}

/** Las obras que no se pueden leer no están. Cede el turno entre una y otra: las ventanas siguen atendiendo. */
export async function gestionEmpresa(motor: MotorSql, recientes: readonly string[]): Promise<FilaEmpresa[]> {
  const hoy = hoyGestion();
  const filas: FilaEmpresa[] = [];
  for (const ruta of [...new Set(recientes)].slice(0, MAX_OBRAS)) {
    const archivo = statSync(ruta, { throwIfNoEntry: false });
    if (!archivo) continue;
    const marca = `${archivo.mtimeMs} ${archivo.size} ${hoy}`;
    let leida = leidas.get(ruta);
    if (leida?.marca !== marca) {
      await new Promise(setImmediate);
      try {
        leida = { marca, fila: leerObra(motor, ruta, hoy) };
      } catch {
        leida = { marca, fila: null };
      }
      leidas.set(ruta, leida);
    }
    if (leida.fila) filas.push(leida.fila);
  }
  return filas;
}
