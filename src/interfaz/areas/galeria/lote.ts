// Las fotos que se están cargando. Siguen aunque el usuario pase a otra pantalla.
import { mensajeDe } from "@marevia/shared/base/errores";
import { MAX_ELEGIDAS, MAX_FOTO_ORIGINAL } from "@marevia/shared/programa/galeria";
import { mostrarAviso } from "../../nucleo/avisos";
import { leerEstado } from "../../nucleo/estado";
import { textoConteo } from "../../nucleo/formato";
import { invocar } from "../../nucleo/puente";
import { crearSenal } from "../../nucleo/senal";

/**
 * Uploads the chosen photos one at a time and keeps the batch in a module-level signal, so it
 * survives the screens that show it. `cargarFotos` prepares a batch and hands it to `seguirLote`,
 * which can also resume one that was stopped or had errors. Each result is written back by
 * position, and stopping is a flag that the upload reads between steps. When the loop ends,
 * notices report the duplicates and, outside the gallery screen, the outcome.
 */
export interface Subida {
  archivo: File;
  estado: "pendiente" | "cargando" | "lista" | "duplicada" | "error";
  mensaje: string;
}

interface Lote {
  /** La obra que las recibe. */
  obra: string | null | undefined;
  /**
   * Order and length stay fixed while the batch is uploading, because results are written by
   * index.
   */
  subidas: readonly Subida[];
  original: boolean;
  /**
   * Works as the lock: while it is on, neither a new batch nor a second loop can start.
   */
  subiendo: boolean;
  detener: boolean;
}

const VACIO: Lote = { obra: null, subidas: [], original: false, subiendo: false, detener: false };
const lote = crearSenal<Lote>(VACIO);
/**
 * Merges into the value read at that moment, so a stop requested during an upload is not
 * overwritten by the next progress change.
 */
const cambiar = (cambio: Partial<Lote>) => lote.fijar({ ...lote.leer(), ...cambio });

/** El de otra obra no se muestra en esta. */
export const useLote = (obra: string | null | undefined): Lote =>
  lote.useValor(l => (l.obra === obra ? l : VACIO));

/**
 * Only raises the flag. A photo already being sent runs to its end.
 */
export const detenerLote = (): void => cambiar({ detener: true });
/** Sus resultados ya se leyeron. */
export const cerrarLote = (): void => lote.fijar(VACIO);
/**
 * A duplicate counts as done, so a retry skips it; an error does not, so a retry sends it again.
 */
export const estaHecha = ({ estado }: Subida): boolean => estado === "lista" || estado === "duplicada";

export async function cargarFotos(archivos: readonly File[], original: boolean): Promise<void> {
  if (archivos.length === 0 || lote.leer().subiendo) return;
  if (archivos.length > MAX_ELEGIDAS) {
    mostrarAviso("aviso", `Seleccione hasta ${MAX_ELEGIDAS} fotos por lote.`);
    return;
  }
  const subidas = archivos.map(archivo => ({ archivo, estado: "pendiente" as const, mensaje: "" }));
  // Fixes the receiving obra now; the loop compares it later with the one that is open.
  cambiar({ obra: leerEstado().obra.obraId, subidas, original });
  await seguirLote();
}

/** Envía las que faltan, de una en una. */
export async function seguirLote(): Promise<void> {
  if (lote.leer().subiendo) return;
  // Lowering the flag matters when resuming: left on from the previous stop, it would end the loop
  // before its first photo.
  cambiar({ subiendo: true, detener: false });
  for (const [i, { archivo }] of lote.leer().subidas.entries()) {
    // Read again on every turn, since the array being looped over is the one from the start and
    // its states are out of date.
    const { subidas, detener, obra } = lote.leer();
    // Opening another obra ends the loop too; the remaining photos stay as they were.
    if (detener || leerEstado().obra.obraId !== obra) break;
    // With five photos, two saved, one failed and two pending, a retry sends three.
    if (estaHecha(subidas[i]!)) continue;
    marcar(i, { estado: "cargando", mensaje: "Guardando…" });
    marcar(i, await subir(archivo));
  }
  cambiar({ subiendo: false });
  avisarRepetidas();
  avisarFuera();
}

const marcar = (i: number, cambio: Partial<Subida>): void => {
  const { subidas } = lote.leer();
  cambiar({ subidas: subidas.with(i, { ...subidas[i]!, ...cambio }) });
};

/**
 * Failures come back as a result and are not thrown, so the loop goes on to the next photo and
 * `subiendo` is always lowered at the end.
 */
async function subir(archivo: File): Promise<Omit<Subida, "archivo">> {
  // Checked before reading, so an oversized file is never loaded into memory.
  if (archivo.size > MAX_FOTO_ORIGINAL) return { estado: "error", mensaje: "Supera 30 MB." };
  try {
    const bytes = new Uint8Array(await archivo.arrayBuffer());
    // Reading the file takes time and a stop may arrive meanwhile; the photo then goes back to
    // pending without being sent.
    const { obra, original, detener } = lote.leer();
    if (detener) return { estado: "pendiente", mensaje: "" };
    const { duplicada } = await invocar("galeria:agregar", { nombre: archivo.name, bytes, original, obra });
    return duplicada
      ? { estado: "duplicada", mensaje: "Ya existe en la galería" }
      : { estado: "lista", mensaje: "Guardada en la obra" };
  } catch (error) {
    return { estado: "error", mensaje: mensajeDe(error) };
  }
}

/** Una foto que ya estaba no aparece dos veces: si nadie lo dice, parece que no llegó. */
function avisarRepetidas(): void {
  const repetidas = lote.leer().subidas.filter(({ estado }) => estado === "duplicada");
  if (repetidas.length === 0) return;
  const cuantas = textoConteo(repetidas.length, "foto ya estaba", "fotos ya estaban");
  mostrarAviso("info", `${cuantas} en la galería.`, repetidas.map(({ archivo }) => archivo.name).join(", "));
}

/** Quien se fue a otra pantalla también se entera de que terminó. */
function avisarFuera(): void {
  const { subidas, obra } = lote.leer();
  const { pantalla, obra: abierta } = leerEstado();
  // Silent in the gallery, where the results are in view, and when another obra is open, since the
  // count would not refer to it.
  if (pantalla === "galeria" || abierta.obraId !== obra) return;
  const hechas = subidas.filter(estaHecha).length;
  const faltan = subidas.length - hechas;
  const guardadas = `La galería guardó ${textoConteo(hechas, "foto", "fotos")}.`;
  if (faltan === 0) mostrarAviso("ok", guardadas);
  else mostrarAviso("aviso", `${guardadas} Faltan ${faltan}: vea el motivo en Galería de fotos.`);
}
