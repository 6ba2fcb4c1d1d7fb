// A qué partida o título de la obra corresponde cada uno de los importados.
import { agruparPor } from "@marevia/shared/agrupar-por";
import { texto } from "@marevia/shared/leer";
import type { ClasificacionPlanilla, DestinoImportado } from "./metrados-importar";
import { esPartida, type FilaPartida, unidadNormal } from "./metrados-planilla";

/**
 * Least share of common words for proposing an item; titles ask for more, and have no unit to
 * narrow the search.
 */
const PARECIDA = 0.5;
const TITULO_PARECIDO = 0.6;
const SIN_PESO = new Set("de del la el los las y con en para a x e por al".split(" "));

/** La descripción como se compara: sin tildes, signos ni palabras que no dicen nada. */
export const normalizarDesc = (desc: unknown): string =>
  texto(desc)
    .toLowerCase()
    .normalize("NFD")
    .replace(/[\u0300-\u036f]/g, "")
    .replaceAll("f'c", "fc")
    .split(/[^a-z0-9.]+/)
    .filter(palabra => palabra !== "" && !SIN_PESO.has(palabra))
    .join(" ");

/**
 * One-letter words do not count here but stay in the normalized form: "columna b" and "columna c"
 * score 1, yet are not the same text, so they end as possible and not as existing.
 */
const palabras = (forma: string): ReadonlySet<string> =>
  new Set(forma.split(" ").filter(({ length }) => length > 1));

/** De 0 a 1: la parte de sus palabras que comparten. */
function semejanza(a: ReadonlySet<string>, b: ReadonlySet<string>): number {
  // Without this, two empty sets would divide 0 by 0.
  if (a.size === 0 || b.size === 0) return 0;
  let comunes = 0;
  for (const palabra of a) if (b.has(palabra)) comunes++;
  // Shared words over distinct words: three against two with two in common is 2 / (3 + 2 − 2) =
  // 0.67.
  return comunes / (a.size + b.size - comunes);
}

/**
 * Keeps the normalized text and its words, so they are worked out once per row and not at each
 * comparison.
 */
interface Candidata {
  readonly fila: FilaPartida;
  readonly forma: string;
  readonly palabras: ReadonlySet<string>;
}
const candidata = (fila: FilaPartida): Candidata => {
  const forma = normalizarDesc(fila.desc);
  return { fila, forma, palabras: palabras(forma) };
};

function masParecida(desc: string, entre: readonly Candidata[], minimo: number) {
  const buscadas = palabras(desc);
  let mejor: { fila: FilaPartida; puntaje: number } | null = null;
  for (const { fila, palabras } of entre) {
    const puntaje = semejanza(buscadas, palabras);
    // On a tie the first row stays, so the order of the project decides.
    if (puntaje >= minimo && puntaje > (mejor?.puntaje ?? 0)) mejor = { fila, puntaje };
  }
  return mejor;
}

type Buscada = { readonly desc: unknown; readonly und: unknown };
const datosDe = ({ cod, item, desc }: FilaPartida) => ({
  cod: texto(cod),
  item: texto(item),
  desc: texto(desc),
});

/**
 * Busca entre las partidas de la obra: la misma, una parecida de la misma unidad o ninguna. `repetir` deja que
 * varias encuentren la misma.
 */
export function buscadorDePartidas(filas: readonly FilaPartida[], repetir: boolean) {
  // Titles and items without a code are left out: they can never be a destination.
  const conCodigo = filas.filter(fila => esPartida(fila) && texto(fila.cod) !== "");
  // Grouped by normalized unit, so the same description in m2 and in m3 never matches.
  const porUnidad = agruparPor(conCodigo.map(candidata), ({ fila }) => unidadNormal(fila.und));
  return ({ desc, und }: Buscada): DestinoImportado => {
    const forma = normalizarDesc(desc);
    const unidad = unidadNormal(und);
    const suyas = porUnidad.get(unidad) ?? [];
    const igual = suyas.find(candidata => candidata.forma === forma);
    if (igual) {
      // Takes the matched row out of its group, so a second identical import finds the next twin
      // or none. A row that was just similar stays and can be proposed again.
      if (!repetir)
        porUnidad.set(
          unidad,
          suyas.filter(candidata => candidata !== igual),
        );
      return { tipo: "existe", ...datosDe(igual.fila) };
    }
    const posible = masParecida(forma, suyas, PARECIDA);
    if (!posible) return { tipo: "nueva" };
    // Rounded for the result after the threshold was applied: 0.496 is rejected, not raised to
    // 0.5.
    const puntaje = Math.round(posible.puntaje * 100) / 100;
    return { tipo: "posible", ...datosDe(posible.fila), puntaje };
  };
}

/**
 * Writes `destino` into the objects it receives and returns nothing. Items go in order through one
 * finder, as each exact match uses up its row.
 */
export function emparejar({ titulos, partidas }: ClasificacionPlanilla, filas: readonly FilaPartida[]): void {
  const buscar = buscadorDePartidas(filas, false);
  for (const partida of partidas) partida.destino = buscar(partida);
  const deTitulo = filas.filter(({ tipo }) => tipo === "Título").map(candidata);
  for (const titulo of titulos) {
    const forma = normalizarDesc(titulo.desc);
    const igual = deTitulo.find(candidata => candidata.forma === forma);
    // The exact text comes first, then the closest from 0.6 up. Titles are not used up, so several
    // imported ones can share a destination.
    const fila = (igual ?? masParecida(forma, deTitulo, TITULO_PARECIDO))?.fila;
    titulo.destino = fila ? { id: fila.id, item: texto(fila.item), desc: texto(fila.desc) } : null;
  }
}
