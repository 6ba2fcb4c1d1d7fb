// A qué títulos se suma cada partida: los que tiene por encima en su numeración.
import { agruparPor } from "@marevia/shared/base/agrupar-por";
import type { CalcPartidaBase, FilaPartida } from "../../tipos";
import { porValor } from "../../util/memoria";
import { crit, empty, esEspecial } from "../../util/xl";
import { claveSubp, itemText } from "./comun";

/** Por cada fila, las posiciones de sus títulos. Con subpresupuestos, solo los del suyo. */
export function titulosDe(
  filas: readonly FilaPartida[],
  base: readonly CalcPartidaBase[],
  conSubp: boolean,
): (readonly number[])[] {
  const subpDe = (f: FilaPartida) => (conSubp ? `${claveSubp(f.subp)}|` : "");
  const titulos = filas.flatMap((f, i) =>
    base[i]!.clase === "titulo" && !empty(f.item) ? [{ i, subp: subpDe(f), item: itemText(f.item) }] : [],
  );
  const porItem = agruparPor(
    titulos.filter(t => !esEspecial(t.item)),
    t => t.subp + t.item.toLowerCase(),
  );
  // Un título con comodines reúne lo que su criterio cumpla; son raros.
  const especiales = titulos
    .filter(t => esEspecial(t.item))
    .map(t => ({ ...t, cumple: crit(`${t.item}.*`) }));

  /** Las partidas de un mismo padre se suman a los mismos: el suyo y los que este tiene por encima. */
  const deSubp = porValor((subp: string) =>
    porValor((padre: string): readonly number[] => {
      const numeros = padre.toLowerCase().split(".");
      return numeros.flatMap((_, n) =>
        (porItem.get(subp + numeros.slice(0, n + 1).join(".")) ?? []).map(t => t.i),
      );
    }),
  );

  return filas.map((f, i) => {
    const { clase, padre } = base[i]!;
    if (clase !== "partida" || typeof f.item !== "string") return [];
    const subp = subpDe(f);
    const suyos = deSubp(subp)(padre);
    const otros = especiales.filter(t => t.subp === subp && t.cumple(f.item));
    return otros.length === 0 ? suyos : [...otros.map(t => t.i), ...suyos];
  });
}
