// Lo que toca a los tramos, sumado por tasas: casi todo el contrato comparte las mismas.
import type { Recibir } from "./reparto";
import type { SegmentoParte } from "./segmentos";

type Tasas = Pick<SegmentoParte, "tipo" | "tg" | "tu" | "propiaGg" | "formula">;

/** El costo directo de los tramos que comparten documento, tasas y fórmula. */
export type ParteSumada = Tasas & { cd: number };

export interface GruposDeTasas {
  grupos: readonly Tasas[];
  /** El grupo de cada tramo. */
  de: ReadonlyMap<SegmentoParte, number>;
}

export function agruparPorTasas(segmentos: readonly (readonly SegmentoParte[])[]): GruposDeTasas {
  const grupos: Tasas[] = [];
  const de = new Map<SegmentoParte, number>();
  for (const suyos of segmentos) {
    for (const s of suyos) {
      const { tipo, tg, tu, propiaGg, formula } = s;
      const i = grupos.findIndex(
        g =>
          g.tipo === tipo && g.tg === tg && g.tu === tu && g.propiaGg === propiaGg && g.formula === formula,
      );
      de.set(s, i >= 0 ? i : grupos.push({ tipo, tg, tu, propiaGg, formula }) - 1);
    }
  }
  return { grupos, de };
}

export function sumarPorTasas(
  { grupos, de }: GruposDeTasas,
  repartir: (recibir: Recibir) => void,
): ParteSumada[] {
  const montos = grupos.map(() => 0);
  repartir((s, { cd }) => {
    if (cd !== 0) montos[de.get(s)!]! += cd;
  });
  return grupos.map((g, i) => ({ ...g, cd: montos[i]! })).filter(p => p.cd !== 0);
}
