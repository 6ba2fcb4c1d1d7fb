// Una copia de respaldo vuelve siempre como una obra nueva: nunca reemplaza un archivo.
import { existsSync } from "node:fs";
import { gunzipSync } from "node:zlib";
import { ErrorUsuario } from "@marevia/shared/base/errores";
import { COPIA_DEL, type ContextoSesion, tieneCabecera } from "../db/apertura";
import { codigoDe, escribirNuevo } from "../db/archivo/archivos";
import { lockVigente } from "../db/archivo/lock";
import { ErrorVersion } from "../db/filas/errores";
import { ObraSesion } from "../db/sesion";

/**
 * Limits the size after decompression, 209,715,200 bytes, not the size of the copy received.
 */
const MAX_DESCOMPRIMIDA = 200 * 1024 * 1024;
export const MSG_YA_EXISTE = "Ya existe un archivo con ese nombre. Elija otro para conservar el original.";
const MSG_DANADA =
  "La copia está dañada (la comprobación interna encontró errores) y no se restaura. Elija otra copia de respaldo.";

/**
 * The destination is checked before any decompression. The copy is then opened as a session,
 * verified, marked with its date and exported to the new file, and that session is closed without
 * saving whether or not the steps succeed.
 */
export async function restaurarCopia(
  ctx: ContextoSesion,
  recibida: Uint8Array,
  destino: string,
  /** De cuándo es la copia. */
  fecha = new Date().toISOString(),
): Promise<void> {
  if (existsSync(destino)) {
    throw new ErrorUsuario(MSG_YA_EXISTE);
  }
  if (lockVigente(destino)) {
    throw new ErrorUsuario("El archivo de destino está abierto. Elija otro nombre.");
  }
  // 31 and 139 are the two bytes that open a gzip stream. Anything else, including an empty array,
  // goes as it is to the header check.
  const bytes = recibida[0] === 31 && recibida[1] === 139 ? descomprimir(recibida) : recibida;
  if (!tieneCabecera(bytes)) {
    throw new ErrorUsuario("La copia no contiene una obra de Marevia válida.");
  }
  const sesion = abrirComoNueva(ctx, bytes);
  try {
    verificar(sesion);
    // Must come before `exportar`, or the written file would lack the date of the copy.
    sesion.db.setLocal(COPIA_DEL, fecha);
    escribir(destino, sesion.db.exportar());
  } finally {
    await sesion.cerrar({ guardar: false });
  }
}

function descomprimir(bytes: Uint8Array): Uint8Array {
  try {
    return gunzipSync(bytes, { maxOutputLength: MAX_DESCOMPRIMIDA });
  } catch (error) {
    // Node raises this code when the output would exceed `maxOutputLength`; any other failure is
    // reported as damage.
    const excede = codigoDe(error) === "ERR_BUFFER_TOO_LARGE";
    throw new ErrorUsuario(excede ? "La copia supera los 200 MB y no se puede restaurar." : MSG_DANADA);
  }
}

/** Queda en el formato actual, con identidad nueva y sin vínculo con la nube. */
function abrirComoNueva(ctx: ContextoSesion, bytes: Uint8Array): ObraSesion {
  try {
    // The session gets null rather than the destination, since `escribir` is what creates the
    // file.
    return ObraSesion.nueva({ ...ctx, autoguardadoMs: 0, renovarLockMs: 0 }, null, bytes);
  } catch (error) {
    // A version error keeps its own text, because it does not mean that the copy is damaged.
    throw new ErrorUsuario(error instanceof ErrorVersion ? error.message : MSG_DANADA);
  }
}

function verificar({ db }: ObraSesion): void {
  let estado: unknown;
  try {
    // If the query itself throws, `estado` stays undefined and counts as damage, like any result
    // other than "ok".
    estado = db.sql.valor("PRAGMA quick_check");
  } catch {}
  if (estado !== "ok") throw new ErrorUsuario(MSG_DANADA);
  if (!db.obtener("proyecto", "proyecto")) {
    throw new ErrorUsuario("La copia no contiene los datos de un proyecto.");
  }
}

function escribir(destino: string, bytes: Uint8Array): void {
  try {
    escribirNuevo(destino, bytes);
  } catch (error) {
    // The file may have appeared since the first check. If it still does not exist, the failure
    // has another cause and the original error goes on unchanged.
    if (!existsSync(destino)) throw error;
    throw new ErrorUsuario("Ya existe un archivo con ese nombre. Elija otro.");
  }
}
