// Qué día es hoy para la gestión de obra, y desde qué fecha se miran las próximas semanas.
import type { Gestion } from "../gestion";

type ConVista = Pick<Gestion, "vista">;

/** Una obra de demostración se lee siempre al mismo día. */
export const hoyDe = ({ vista: { demo, hoy } }: ConVista): string => demo?.fecha ?? hoy;

/** Desde cuándo se mira el trabajo por venir: hoy, o el inicio de una obra que aún no empieza. */
export function fechaBase({ vista: { demo, hoy, inicioObra } }: ConVista): string {
  return demo?.fecha ?? (inicioObra > hoy ? inicioObra : hoy);
}
