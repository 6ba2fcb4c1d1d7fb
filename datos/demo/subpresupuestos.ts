// Los tres subpresupuestos de la obra, con sus capítulos.
import { ARQUITECTURA } from "./arquitectura";
import { ESTRUCTURAS } from "./estructuras";
import { INSTALACIONES } from "./instalaciones";

/**
 * `as const` keeps each `esp` as a literal instead of plain text. The third one differs from its
 * `desc`; a chapter can carry its own `esp`.
 */
export const SUBPRESUPUESTOS = [
  { cod: "001", desc: "Estructuras", esp: "Estructuras", capitulos: ESTRUCTURAS },
  { cod: "002", desc: "Arquitectura", esp: "Arquitectura", capitulos: ARQUITECTURA },
  { cod: "003", desc: "Instalaciones", esp: "Instalaciones sanitarias", capitulos: INSTALACIONES },
] as const;
