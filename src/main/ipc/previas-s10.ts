// Los libros de S10 que el usuario está revisando: lo que confirme es lo que vio.
import { randomUUID } from "node:crypto";
import { readFile } from "node:fs/promises";
import { ErrorUsuario } from "@marevia/shared/base/errores";
import { sha256 } from "../db/archivo/archivos";
import type { VentanaObra } from "../programa/ventana";
import { esEsquema } from "../servicios/importar/s10-codigos";
import { type LecturaS10, leerLibroS10 } from "../servicios/importar/s10-hojas";

interface PreviaGuardada {
  pagina: number;
  ts: number;
  ruta: string;
  datos: LecturaS10;
  /** Del archivo, si hay que volver a leerlo cuando el usuario diga cómo son sus códigos. */
  huella?: string;
}

const VIDA_MS = 30 * 60_000;
const cacheS10 = new Map<string, PreviaGuardada>();

const huellaS10 = async (ruta: string): Promise<string> => sha256(await readFile(ruta));

function limpiarCacheS10(): void {
  for (const [token, { ts }] of cacheS10) if (Date.now() - ts > VIDA_MS) cacheS10.delete(token);
}

export async function guardarPrevia(
  { wc }: VentanaObra,
  ruta: string,
): Promise<{ token: string; datos: LecturaS10 }> {
  const datos = await leerLibroS10(ruta);
  const huella = datos.previa.esquemaAmbiguo ? await huellaS10(ruta) : undefined;
  limpiarCacheS10();
  const token = randomUUID();
  cacheS10.set(token, { pagina: wc.id, ts: Date.now(), ruta, datos, huella });
  return { token, datos };
}

const MSG_EXPIRO = "La vista previa expiró. Vuelva a elegir el archivo Excel de S10.";

/** Una vista previa se importa una sola vez, aunque lleguen dos pedidos; si no se pudo, sigue valiendo. */
export async function usarPrevia<T>(token: unknown, importar: () => Promise<T>): Promise<T> {
  const guardada = cacheS10.get(String(token));
  if (!guardada) throw new ErrorUsuario(MSG_EXPIRO);
  cacheS10.delete(String(token));
  try {
    return await importar();
  } catch (error) {
    cacheS10.set(String(token), guardada);
    throw error;
  }
}

/** La lectura que vio esa ventana, con el esquema de códigos que eligió. */
export async function previaConfirmada(
  { wc }: VentanaObra,
  { token, esquema }: { token?: unknown; esquema?: unknown },
): Promise<LecturaS10> {
  const guardada = cacheS10.get(String(token));
  if (guardada?.pagina !== wc.id) {
    throw new ErrorUsuario(MSG_EXPIRO);
  }
  await confirmarEsquema(guardada, esquema);
  return guardada.datos;
}

async function confirmarEsquema(guardada: PreviaGuardada, esquema: unknown): Promise<void> {
  const { ruta, huella } = guardada;
  if (!huella) return;
  if (!esEsquema(esquema)) {
    throw new ErrorUsuario("Confirme el esquema de códigos de insumos del libro S10.");
  }
  const exigirMismoArchivo = async () => {
    if ((await huellaS10(ruta).catch(() => null)) === huella) return;
    throw new ErrorUsuario("El archivo cambió. Vuelva a abrir la vista previa.");
  };
  await exigirMismoArchivo();
  const datos = await leerLibroS10(ruta, null, esquema);
  await exigirMismoArchivo();
  guardada.datos = datos;
}
