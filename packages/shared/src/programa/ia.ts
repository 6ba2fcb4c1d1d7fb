// Lo que la página y el proceso principal dicen del asistente.
import type { CuotaIa, SeccionInformeIa } from "../nube/ia";

export type { CuotaIa } from "../nube/ia";

/** Un campo que cambia, o una fila nueva con todos los suyos. Se acepta o no entero. */
export interface RenglonPropuesto {
  /** Nombre de la tabla, como lo lee el usuario. */
  tabla: string;
  fila: string;
  nueva: boolean;
  campos: readonly { campo: string; antes: unknown; despues: unknown }[];
  motivo: string;
}

export interface PropuestaIa {
  id: string;
  renglones: readonly RenglonPropuesto[];
}

export interface RespuestaChat {
  texto: string;
  propuesta: PropuestaIa | null;
  cuota: CuotaIa | null;
}

export interface InformeIa {
  id: string;
  titulo: string;
  per: number | null;
  /** ISO. */
  fecha: string;
  usuario: string;
  secciones: readonly SeccionInformeIa[];
  /** Lo que el asistente escribió y no está en los datos. */
  observaciones: readonly string[];
  verificadas: number;
}

/** Clave y título, en el orden en que se ofrecen. */
export const TIPOS_INFORME_IA: readonly (readonly [string, string])[] = [
  ["mensual", "Informe mensual de valorización"],
  ["avance", "Informe de avance"],
  ["ampliacion_plazo", "Sustento de ampliación de plazo"],
  ["adicional", "Sustento de adicional de obra"],
  ["resumen_gerencial", "Resumen gerencial de obras"],
  ["revision_integral", "Revisión integral del expediente"],
  ["revision_presupuesto", "Revisión del presupuesto"],
];
