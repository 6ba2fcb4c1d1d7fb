import type { Gestion } from "../gestion";

/** Desde cuándo se mira el trabajo por venir: hoy, o el inicio de una obra que aún no empieza. */
export function fechaBase({ vista: { demo, hoy, inicioObra } }: Pick<Gestion, "vista">): string {
  return demo?.fecha ?? (inicioObra > hoy ? inicioObra : hoy);
}
