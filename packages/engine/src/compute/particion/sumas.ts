// Lo que toca a los tramos, sumado por tasas: casi todo el contrato comparte las mismas.
import type { Recibir } from "./reparto";
import type { SegmentoParte } from "./segmentos";

export type Tasas = Pick<SegmentoParte, "tipo" | "tg" | "tu" | "propiaGg" | "formula">;

/** El costo directo de los tramos que comparten documento, tasas y fórmula. */
export type ParteSumada = Tasas & { cd: number };

const mismasTasas = (a: Tasas, b: Tasas): boolean =>
  a.tipo === b.tipo && a.tg === b.tg && a.tu === b.tu && a.propiaGg === b.propiaGg && a.formula === b.formula;

export function gruposDeTasas(segmentos: readonly (readonly SegmentoParte[])[]): readonly Tasas[] {
  const grupos: Tasas[] = [];
  for (const suyos of segmentos) {
    for (const s of suyos) {
      if (grupos.some(g => mismasTasas(g, s))) continue;
      const { tipo, tg, tu, propiaGg, formula } = s;
      grupos.push({ tipo, tg, tu, propiaGg, formula });
    }
  }
  return grupos;
}

export function sumarPorTasas(grupos: readonly Tasas[], repartir: (recibir: Recibir) => void): ParteSumada[] {
  const montos = grupos.map(() => 0);
  repartir((s, { cd }) => {
    if (cd !== 0) montos[grupos.findIndex(g => mismasTasas(g, s))]! += cd;
  });
  return grupos.map((g, i) => ({ ...g, cd: montos[i]! })).filter(p => p.cd !== 0);
}
