// Índices unificados de precios: a qué base y a qué áreas pertenecen.
import { CATALOGO_IU_1992, CATALOGO_IU_2025 } from "./iu-catalogos";

export { CATALOGO_IU_1992, CATALOGO_IU_2025 };

export type BaseIu = "1992" | "2025";

/** Por base, el nombre de cada código. */
export const NOMBRES_IU: Readonly<Record<BaseIu, ReadonlyMap<string, string>>> = {
  "1992": new Map(CATALOGO_IU_1992),
  "2025": new Map(CATALOGO_IU_2025),
};

/** Siempre es el mismo, también con sus leyes sociales. */
export const IU_MANO_DE_OBRA = "47";

/** Códigos de 1992 que la base 2025 publica dentro de otro. */
export const REAGRUPADOS_2025: Readonly<Record<string, string>> = {
  "22": "21",
  "23": "21",
  "45": "44",
  "64": "40",
  "69": "31",
  "70": "31",
  "73": "72",
};

/** El código con que la base 2025 publica uno que ya no tiene el suyo. */
export const reagrupadoEn2025 = (cod: string): string | undefined =>
  !NOMBRES_IU["2025"].has(cod) && Object.hasOwn(REAGRUPADOS_2025, cod) ? REAGRUPADOS_2025[cod] : undefined;

/** Por área, los códigos que no tienen índice publicado. */
export const SIN_INDICE_1992: Readonly<Record<string, readonly string[]>> = { "5": ["05", "38"] };
export const SIN_INDICE_2025: Readonly<Record<string, readonly string[]>> = {
  ...Object.fromEntries(Array.from({ length: 11 }, (_, i) => [String(i + 1), ["92"]])),
  "12": ["05", "38"],
};

/** Códigos de 1992 que dejaron de publicarse y siguen a otro. */
export const IU_ASIMILADOS_1992: Readonly<Record<string, { destino: string; norma: string }>> = {
  "79": { destino: "30", norma: "R.J. N° 048-99-INEI" },
};

/** "aaaamm" */
export const esMesIu = (mes: unknown): mes is string =>
  typeof mes === "string" && /^(19|20)\d\d(0[1-9]|1[0-2])$/.test(mes);

/** Base en que se publican los índices de un mes (aaaamm). */
export function baseIuDeMes(mes: string | number): BaseIu {
  const texto = String(mes);
  if (!esMesIu(texto)) throw new RangeError("Mes inválido: use AAAAMM.");
  return texto <= "202512" ? "1992" : "2025";
}

export const areaIuValida = (base: unknown, area: unknown): boolean =>
  typeof area === "string" && /^([1-9]|1[0-3])$/.test(area) && Number(area) <= (base === "2025" ? 13 : 6);
