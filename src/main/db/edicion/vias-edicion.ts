// Qué no se edita por la vía general, y lo que una edición arrastra.

import { ErrorUsuario } from "@marevia/shared/base/errores";
import { clave, texto } from "@marevia/shared/base/leer";
import {
  type DefTabla,
  isTableName,
  type NombreTabla,
  sustentadaPor,
  TABLES,
} from "@marevia/shared/catalogo";
import { seAprobo } from "@marevia/shared/cierres/versiones-programa";
import { ErrorReglaContrato, ErrorViaSustento } from "../filas/errores";
import type { FilaParcial } from "../filas/filas-db";
import type { ObraDb } from "../filas/obra-db";
import type { FilaLimpia } from "./validar-filas";

/** Las planillas de sustento solo se escriben junto con la cantidad que sustentan. */
export function sinViaGeneral(tabla: string): void {
  if (sustentadaPor(tabla)) throw new ErrorViaSustento();
}

export function conocida(tabla: string): { nombre: NombreTabla; def: DefTabla } {
  if (!isTableName(tabla)) throw new Error(`Tabla desconocida: ${tabla}`);
  return { nombre: tabla, def: TABLES[tabla] };
}

/** El contenido de una versión del programa queda como se guardó y su aprobación tiene su propia vía. */
export function sinContenidoCongelado(
  db: ObraDb,
  tabla: string,
  filas: readonly FilaParcial[],
): readonly FilaParcial[] {
  if (tabla !== "programa_version" || !Array.isArray(filas)) return filas;
  return filas.map(fila => {
    if (!fila) return fila;
    const guardada = typeof fila.id === "string" ? db.obtener("programa_version", fila.id) : null;
    if (guardada && !seAprobo(guardada) && seAprobo(fila))
      throw new ErrorReglaContrato(
        `La versión ${texto(guardada.cod)} del programa no se aprueba en la celda: elíjala y use «Aprobar» en Versiones del programa, que fija lo programado y reemplaza a la vigente.`,
      );
    if (!Object.hasOwn(fila, "snapshot")) return fila;
    const { snapshot, ...resto } = fila;
    if (!guardada || guardada.snapshot !== (snapshot ?? null)) {
      throw new ErrorReglaContrato(
        "El contenido de una versión del programa solo lo escribe «Guardar como versión».",
      );
    }
    return resto;
  });
}

/** Un monto fijado a mano deja de valer cuando su tramo pasa a otra partida o a otro porcentaje. */
export function liberarMontosFijos(db: ObraDb, tabla: string, filas: readonly FilaLimpia[]): void {
  if (tabla !== "programa") return;
  const porcentaje = (valor: unknown) => (typeof valor === "number" ? valor : 1);
  for (const fila of filas) {
    if (!fila.id || "monto_fijo" in fila || !("par" in fila || "pct" in fila)) continue;
    const guardada = db.obtener("programa", fila.id);
    if (typeof guardada?.monto_fijo !== "number") continue;
    const otraPartida = "par" in fila && clave(fila.par) !== clave(guardada.par);
    const otroPct = "pct" in fila && Math.abs(porcentaje(fila.pct) - porcentaje(guardada.pct)) > 1e-9;
    if (otraPartida || otroPct) fila.monto_fijo = null;
  }
}

export function exigirBorrable(tabla: string): void {
  const { def } = conocida(tabla);
  if (def.singleton) throw new ErrorUsuario(`No se pueden borrar filas de ${def.label}.`);
}
