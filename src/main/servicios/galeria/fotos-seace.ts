// Las fotos de la valorización que se eligieron para el SEACE.
import type { ObraSesion } from "../../db/sesion";
import { ErrorGaleria } from "./almacen";
import { bytesUso, elegidasSeace, fotosEnOtroEquipo } from "./vinculos";

/**
 * Measured on the bytes bytesUso returns; a photo of exactly this size still passes.
 */
const MAX_BYTES = 10 * 1024 * 1024;

export function fotosSeace(sesion: ObraSesion, per: number): { nombre: string; bytes: Uint8Array }[] {
  const elegidas = elegidasSeace(sesion, per);
  if (elegidas.length === 0)
    throw new ErrorGaleria(
      fotosEnOtroEquipo(sesion, { documento: "valorizacion", per, registro: "" }) ||
        "Elija en la Galería las fotos de la valorización que van al SEACE (hasta 2).",
    );
  // All or nothing: one missing or oversized photo stops the whole export. The numbers in the
  // names start at 1 and follow the order given by elegidasSeace.
  return elegidas.map(({ id }, i) => {
    const bytes = bytesUso(sesion, id);
    if (!bytes) throw new ErrorGaleria("Una foto elegida para el SEACE ya no está en la galería.");
    if (bytes.length > MAX_BYTES) throw new ErrorGaleria("Una foto supera los 10 MB que acepta el SEACE.");
    return { nombre: `Valorización ${per} - foto ${i + 1}.jpg`, bytes };
  });
}
