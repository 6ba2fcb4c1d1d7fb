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

/** Aquí un punto de luz o de agua se cuenta como una unidad. */
export const unidadNormal = (und: unknown): string => {
  const canonica = unidadCanonica(und);
  return canonica === "pto" ? "und" : canonica;
};

// ——— Lo que se mide en un plano ———

/** En el orden en que se ofrecen. */
export const MEDIDAS_PLANO = [
  "acero",
  "volumen",
  "area",
  "longitud",
  "perimetro",
  "peso",
  "cantidad",
] as const;
export type MedidaPlano = (typeof MEDIDAS_PLANO)[number];
export const esMedidaPlano = (v: unknown): v is MedidaPlano => MEDIDAS_PLANO.includes(v as MedidaPlano);

type Factor = number | null | undefined;
const LINEALES = ["m", "m2", "m3"] as const;
const UNIDAD_MEDIDA: Readonly<Record<MedidaPlano, (f1: Factor, f2: Factor) => string>> = {
  longitud: (f1, f2) => LINEALES[(Number(!!f1) + Number(!!f2)) as 0 | 1 | 2],
  perimetro: (f1, f2) => LINEALES[(Number(!!f1) + Number(!!f2)) as 0 | 1 | 2],
  area: f1 => (f1 ? "m3" : "m2"),
  volumen: () => "m3",
  cantidad: () => "und",
  peso: () => "kg",
  acero: () => "kg",
};

/** La unidad que da una medida con sus factores. */
export const unidadDeMedida = (medida: unknown, f1?: Factor, f2?: Factor): string | undefined =>
  esMedidaPlano(medida) ? UNIDAD_MEDIDA[medida](f1, f2) : undefined;
export const unidadResultado = (asignacion: {
  readonly medida: MedidaPlano;
  readonly f1?: Factor;
  readonly f2?: Factor;
}): string => UNIDAD_MEDIDA[asignacion.medida](asignacion.f1, asignacion.f2);
