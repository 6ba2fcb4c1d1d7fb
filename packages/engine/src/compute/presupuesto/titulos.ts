// A qué títulos se suma cada partida: los que tiene por encima en su numeración.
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
  const porItem = new Map<string, number[]>();
  // Un título con comodines reúne lo que su criterio cumpla; son raros.
  const especiales: { i: number; subp: string; cumple: ReturnType<typeof crit> }[] = [];
  filas.forEach((f, i) => {
    if (base[i]!.clase !== "titulo" || empty(f.item)) return;
    const item = itemText(f.item);
    if (esEspecial(item)) {
      especiales.push({ i, subp: subpDe(f), cumple: crit(`${item}.*`) });
      return;
    }
    const clave = subpDe(f) + item.toLowerCase();
    const iguales = porItem.get(clave);
    if (iguales) iguales.push(i);
    else porItem.set(clave, [i]);
  });

  return filas.map((f, i) => {
    if (base[i]!.clase !== "partida" || typeof f.item !== "string") return [];
    const subp = subpDe(f);
    const item = f.item.toLowerCase();
    const suyos = especiales.filter(t => t.subp === subp && t.cumple(f.item)).map(t => t.i);
    for (let p = item.indexOf("."); p >= 0; p = item.indexOf(".", p + 1))
      suyos.push(...(porItem.get(subp + item.slice(0, p)) ?? []));
    return suyos;
  });
}
