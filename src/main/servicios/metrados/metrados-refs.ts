// La referencia de las filas de metrado nuevas: sigue la numeración que la obra ya usa.
import { texto } from "@marevia/shared/base/leer";

interface Serie {
  prefijo: string;
  mayor: number;
  ancho: number;
  filas: number;
}

/**
 * Continues the prefix used by most rows: with M001, M002 and V-07, two new references are M003
 * and M004. References that don't end in digits after an optional run of letters and hyphen are
 * ignored.
 */
export function referenciasNuevas(filas: readonly { readonly ref?: unknown }[], cuantas: number): string[] {
  const series = new Map<string, Serie>();
  for (const { ref } of filas) {
    const [, prefijo, digitos] = /^(\p{L}*-?)(\d+)$/u.exec(texto(ref)) ?? [];
    if (prefijo === undefined || digitos === undefined) continue;
    const serie = series.get(prefijo) ?? { prefijo, mayor: 0, ancho: 0, filas: 0 };
    serie.mayor = Math.max(serie.mayor, Number(digitos));
    serie.ancho = Math.max(serie.ancho, digitos.length);
    serie.filas++;
    series.set(prefijo, serie);
  }
  const inicial: Serie = { prefijo: "M", mayor: 0, ancho: 3, filas: 0 };
  // The strict comparison keeps the earlier series on a tie; the starting one, with zero rows,
  // survives only when no reference matched.
  const { prefijo, mayor, ancho } = [...series.values()].reduce(
    (a, b) => (b.filas > a.filas ? b : a),
    inicial,
  );
  return Array.from({ length: cuantas }, (_, i) => prefijo + String(mayor + i + 1).padStart(ancho, "0"));
}
