// A qué títulos se suma cada partida: los que tiene por encima en su numeración.
import { agruparPor } from "@marevia/shared/agrupar-por";
import type { CalcPartidaBase, FilaPartida } from "../../tipos";
import { crit, empty, esEspecial } from "../../util/xl";
import { claveSubp, itemText } from "./comun";

/** Por cada fila, las posiciones de sus títulos. Con subpresupuestos, solo los del suyo. */
export function titulosDe(
  filas: readonly FilaPartida[],
  base: readonly CalcPartidaBase[],
  conSubp: boolean,
): number[][] {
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

  return filas.map((f, i) => {
    if (base[i]!.clase !== "partida" || typeof f.item !== "string") return [];
    const subp = subpDe(f);
    const item = f.item.toLowerCase();
    const suyos = especiales.filter(t => t.subp === subp && t.cumple(f.item)).map(t => t.i);
    for (let p = item.indexOf("."); p >= 0; p = item.indexOf(".", p + 1))
      suyos.push(...(porItem.get(subp + item.slice(0, p)) ?? []).map(t => t.i));
    return suyos;
  });
}
