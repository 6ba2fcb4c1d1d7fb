// Cuántos estribos caben en un elemento, por la distribución que escribe el plano.

export interface DistribucionEstribos {
  /** En cada extremo: cuántos y a qué distancia, en metros. */
  items: { n: number; s: number }[];
  /** Separación del centro. */
  resto: number | null;
}

/**
 * Callers tell the two outcomes apart by ok. A rejected entry carries a message for the user
 * rather than an exception, and the counts exist only on success.
 */
export type ResultadoEstribos =
  { ok: true; n: number; porExtremo: number; centro: number; detalle: string } | { ok: false; error: string };

/**
 * The longer phrase comes before its own ending, so «en cada extremo» goes whole and leaves no
 * stray «en» for the final check to reject.
 */
const FRASES = /c\/ext\.?|c\/e\.?|en cada extremo|cada extremo/gi;
/**
 * The left side is a count or r, rto, resto; the right side takes a comma or a point, and «.25» is
 * valid.
 */
const TRAMO = /(\d+|(?:r(?:es)?to|r)\.?)\s*@\s*(\d*[.,]?\d+)/gi;
const MAX_POR_TRAMO = 1000;
const MAX_LUZ = 1000;
const CASI_NADA = 1e-9;

export function leerDistribucionEstribos(escrita: string): DistribucionEstribos | null {
  const texto = escrita.replace(FRASES, " ");
  const leida: DistribucionEstribos = { items: [], resto: null };
  for (const [, cuantos, separacion] of texto.matchAll(TRAMO)) {
    const s = Number(separacion!.replace(",", "."));
    // A zero spacing is refused here because the centre count later divides by resto.
    if (!(s > 0)) return null;
    if (/^r/i.test(cuantos!)) {
      // A second rest makes the whole text invalid instead of replacing the first.
      if (leida.resto !== null) return null;
      leida.resto = s;
      continue;
    }
    const n = Number(cuantos);
    if (n < 1 || n > MAX_POR_TRAMO) return null;
    leida.items.push({ n, s });
  }
  const nada = leida.items.length === 0 && leida.resto === null;
  return nada || /[^\s,;]/.test(texto.replace(TRAMO, "")) ? null : leida;
}

const fallo = (error: string): ResultadoEstribos => ({ ok: false, error });
const m = (metros: number): string => metros.toFixed(2);

export function contarEstribos(luz: number, escrita: string): ResultadoEstribos {
  // Written as a negation so that NaN is rejected too.
  if (!(luz > 0 && luz <= MAX_LUZ)) return fallo("Escriba la luz libre en metros (mayor que 0).");
  const leida = leerDistribucionEstribos(escrita);
  if (!leida) return fallo("Escriba la distribución como 1@0.05, 8@0.10, rto@0.25.");
  const { items, resto } = leida;
  const porExtremo = items.reduce((suma, { n }) => suma + n, 0);
  const extremo = items.reduce((suma, { n, s }) => suma + n * s, 0);
  const libre = luz - 2 * extremo;
  // The small tolerance keeps floating-point residue from rejecting ends that fill the span
  // exactly.
  if (libre < -CASI_NADA) {
    return fallo(`La distribución de los extremos (2 × ${m(extremo)} m) no entra en la luz de ${m(luz)} m.`);
  }
  const centro = Math.max(0, libre);
  const enCentro =
    resto !== null && centro > CASI_NADA ? Math.max(0, Math.ceil(centro / resto - CASI_NADA) - 1) : 0;
  const n = 2 * porExtremo + enCentro;
  const delCentro = resto === null ? "" : `; centro ${m(centro)} m @ ${m(resto)} → ${enCentro}`;
  const sinCubrir =
    resto === null && centro > CASI_NADA
      ? `. Atención: sin «rto@», el centro (${m(centro)} m) queda sin estribos`
      : "";
  const detalle = `2 extremos × ${porExtremo} = ${2 * porExtremo}${delCentro}; total ${n}${sinCubrir}`;
  return { ok: true, n, porExtremo, centro, detalle };
}

const SUGERIDA = "1@0.05, 8@0.10, rto@0.25";

/** La luz y la distribución que guarda una barra. */
export function leerDist(dist: unknown): { luz: string; distribucion: string } {
  const [, luz, distribucion] = /^\s*([\d.,]+)\s*\|\s*(.*)$/s.exec(String(dist ?? "")) ?? [];
  return luz === undefined ? { luz: "", distribucion: SUGERIDA } : { luz, distribucion: distribucion! };
}
