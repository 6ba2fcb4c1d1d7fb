// El peso y el nombre de una barra por su diámetro, que cada modelo escribe con su propia precisión.
import { DB_MM, DIAMETROS, type Diametro } from "@marevia/shared/metrados/metrados-acero";

const POR_CLAVE = new Map(DIAMETROS.map(d => [d.k, d]));
/** Las barras gruesas tienen dos diámetros nominales en uso. */
const BARRAS: readonly (readonly [mm: number, diametro: Diametro])[] = [
  ["6mm", 6] as const,
  ...DB_MM,
  ["1 1/8", 28.575] as const,
  ["1 1/4", 31.75] as const,
  ["1 3/8", 34.925] as const,
].map(([k, mm]) => [mm, POR_CLAVE.get(k)!]);
const EN_PULGADAS = BARRAS.filter(([, { lbl }]) => lbl.endsWith('"'));

const TOLERANCIA_MM = 0.3;
const DENSIDAD_ACERO = 7850;

function masCercana(barras: typeof BARRAS, mm: number): Diametro | null {
  let [menor, hallada] = [TOLERANCIA_MM, null as Diametro | null];
  for (const [nominal, diametro] of barras) {
    const distancia = Math.abs(nominal - mm);
    if (distancia < menor || (!hallada && distancia === menor)) [menor, hallada] = [distancia, diametro];
  }
  return hallada;
}

export const kgPorMetro = (diametroM: number): number =>
  masCercana(BARRAS, diametroM * 1000)?.kgm ??
  Math.round(((DENSIDAD_ACERO * Math.PI * diametroM ** 2) / 4) * 1000) / 1000;

export const nombreDiametro = (diametroM: number): string =>
  masCercana(EN_PULGADAS, diametroM * 1000)?.lbl ?? `${Math.round(diametroM * 10_000) / 10} mm`;
