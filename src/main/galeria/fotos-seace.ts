// Las fotos de la valorización que se eligieron para el SEACE.
import { pendiente } from "../../common/pendiente";
import type { ObraSesion } from "../db/sesion";

export const fotosSeace: (
  sesion: ObraSesion,
  per: number,
) => readonly { nombre: string; bytes: Uint8Array }[] = pendiente("fotosSeace");
