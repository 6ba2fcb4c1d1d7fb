// Las unidades de medida se escriben de muchas formas; las reglas comparan una sola.
const FORMAS: readonly (readonly [canonica: string, escritas: string])[] = [
  ["m", "m ml mt mts m.l metro metros"],
  ["m2", "m2 m^2 mt2 mts2"],
  ["m3", "m3 m^3 mt3 mts3"],
  ["kg", "kg kgs kilogramo kilogramos"],
  ["t", "t tn ton tm"],
  ["glb", "glb gl global est"],
  ["pto", "pto punto pt ptos puntos"],
  ["und", "und u un unid unidad pza pieza nro n° jgo juego"],
];
const CANONICAS = new Map(
  FORMAS.flatMap(([canonica, escritas]) => escritas.split(" ").map(forma => [forma, canonica] as const)),
);

/** Una unidad que no está en la lista queda como se escribió, en minúsculas. */
export function unidadCanonica(und: unknown): string {
  const limpia = String(und ?? "")
    .trim()
    .toLowerCase()
    .replaceAll("²", "2")
    .replaceAll("³", "3")
    .replace(/\.$/, "");
  return CANONICAS.get(limpia) ?? limpia;
}
