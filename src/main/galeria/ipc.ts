// Galería de fotos y su recepción desde el teléfono.
import { pendiente } from "../../common/pendiente";

export const registrarGaleria = pendiente("registrarGaleria", undefined);
