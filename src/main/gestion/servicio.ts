// El documento de gestión de obra.
import { pendiente } from "../../common/pendiente";
import type { ObraSesion } from "../db/sesion";

export type DocumentoGestion = Readonly<Record<string, unknown>>;

export const leerGestion: (sesion: ObraSesion) => DocumentoGestion | null = pendiente("leerGestion", null);
