// Lo que la pantalla recibe del informe, y cómo guarda cada parte.
import type { ClaveGuardada } from "@marevia/shared/programa/informe-residente";
import { parseFecha } from "@marevia/shared/texto/valores";
import type { Vistas } from "../../../respuestas";
import { mostrarAviso } from "../../nucleo/avisos";
import { invocarConAviso } from "../../nucleo/peticiones";

/**
 * These types are derived from the response itself, so a change in its shape reaches every
 * component that uses them at compile time.
 */
export type DatosInforme = Vistas["informe_residente"];
export type SeccionInforme = DatosInforme["secciones"][number];
export type BloqueCalculado = SeccionInforme["bloques"][number];
export type FotoInforme = DatosInforme["fotos"][number];

export interface PropsParte {
  datos: DatosInforme;
  editable: boolean;
}

export interface PropsSeccion extends PropsParte {
  seccion: SeccionInforme;
}

/**
 * Each field is optional and the object is spread into the request, so a caller names just the
 * parts it wants to change.
 */
interface Cambio {
  incluir?: boolean;
  texto?: string;
  tabla?: readonly (readonly string[])[];
  opciones?: object;
  /** Con qué listas se empezó a escribir. */
  antes?: object;
}

/**
 * Resolves to true only when the reply is exactly true; a null reply therefore counts as not
 * saved, and callers can rely on a plain boolean.
 */
export const guardarSeccion = async (per: number, sec: ClaveGuardada, cambio: Cambio): Promise<boolean> =>
  (await invocarConAviso("ir:guardarSeccion", { per, sec, ...cambio })) === true;

/**
 * Success means that there was a reply. Notices in that reply are shown, but they do not turn the
 * save into a failure.
 */
export async function guardarFoto(id: string, cambios: object): Promise<boolean> {
  const respuesta = await invocarConAviso("ir:fotoActualizar", { id, ...cambios });
  for (const aviso of respuesta?.avisos ?? []) mostrarAviso("aviso", aviso);
  return respuesta !== null;
}

/** Guarda una fecha escrita como dd/mm/aaaa. */
export const conFecha =
  (guardar: (iso: string | null) => Promise<boolean>) =>
  (escrita: string): Promise<boolean> | boolean => {
    // The result has three cases: an ISO date, null for no date, or the word "invalida". The first
    // two go to guardar, so null can clear a stored date.
    const iso = parseFecha(escrita);
    if (iso !== "invalida") return guardar(iso);
    mostrarAviso("error", "Fecha no válida: escriba dd/mm/aaaa.");
    // Returned without calling guardar, so the stored date stays as it was.
    return false;
  };

// ——— En qué está cada sección ———

export const ESTADOS = {
  auto: { clase: "azul", leyenda: "Calculada", texto: "calculada por Marevia" },
  escrito: { clase: "ok", leyenda: "Con texto o fotos", texto: "con texto o fotos" },
  vacio: { clase: "", leyenda: "Por completar", texto: "por completar" },
} as const;

/**
 * Order matters: written content wins over calculated. A "firmas" section with conContenido true
 * gives "escrito", without it "auto"; the photo section with one photo gives "escrito" whatever
 * its flag says.
 */
export function estadoSeccion(
  { clave, tipo, conContenido, bloques }: SeccionInforme,
  { fotos, bitacora }: Pick<DatosInforme, "fotos" | "bitacora">,
): keyof typeof ESTADOS {
  if (conContenido || (clave === "fotos" && fotos.length > 0)) return "escrito";
  const calculada = tipo === "datos" || tipo === "firmas";
  // Two sections count as calculated only when there is data behind them: "ocurrencias" needs an
  // entry in bitacora and "calidad" needs a block of type "tabla". Otherwise they remain "vacio".
  const registrada =
    (clave === "ocurrencias" && bitacora.length > 0) ||
    (clave === "calidad" && bloques.some(bloque => bloque.tipo === "tabla"));
  return calculada || registrada ? "auto" : "vacio";
}

/** El orden después de soltar una foto en el lugar de otra. */
export function mover(ids: readonly string[], id: string, sobre: string): string[] {
  // The photo is removed first, but the position comes from the original list, so it ends exactly
  // where the target was. With 1234, dropping 1 on 3 leaves 234 and inserts at index 2, giving
  // 2314; dropping 4 on 2 inserts at index 1, giving 1423. The input array is not modified.
  const otras = ids.filter(otra => otra !== id);
  otras.splice(ids.indexOf(sobre), 0, id);
  return otras;
}
