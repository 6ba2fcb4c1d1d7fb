// Tasas de la oferta del contratista y límites que admite una oferta.
import type { Opcion } from "@marevia/shared/catalogo";
import type { Celda, TasasOferta } from "../tipos";

const OFERTA_FIJA = "Fija (100 %)" satisfies Opcion<"proyecto", "oferta_metodo">;

const esNumero = (v: unknown): v is number => typeof v === "number";

/** Tasas sobre el costo directo ofertado; null si la oferta no las define. */
export function ofertaDelContrato(
  proyecto: { readonly [campo: string]: unknown },
  filas: readonly { readonly mbase: Celda }[],
): TasasOferta | null {
  const { oferta_ggf: fijos, oferta_ggv: variables, oferta_ut: ut } = proyecto;
  if (!esNumero(ut) || !(esNumero(fijos) || esNumero(variables))) return null;
  const cd = filas.reduce((s, f) => s + (esNumero(f.mbase) ? f.mbase : 0), 0);
  if (cd <= 0) return null;
  return { gg: ((esNumero(fijos) ? fijos : 0) + (esNumero(variables) ? variables : 0)) / cd, ut, cd };
}

/** El mínimo sube al céntimo y el máximo baja, para que los dos queden dentro del rango (en %). */
export function limitesOferta(
  cuantia: number,
  metodo: unknown,
  rango: readonly [number, number] = [95, 110],
): { min: number; max: number } {
  const centimos = Math.round(cuantia * 100);
  if (metodo === OFERTA_FIJA) return { min: centimos / 100, max: centimos / 100 };
  return {
    min: Math.ceil((rango[0] * centimos) / 100) / 100,
    max: Math.floor((rango[1] * centimos) / 100) / 100,
  };
}
