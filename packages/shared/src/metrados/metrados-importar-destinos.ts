// A qué partida o título de la obra corresponde cada uno de los importados.
import { agruparPor } from "../base/agrupar-por";
import { clave, texto } from "../base/leer";
import type { ClasificacionPlanilla, DestinoImportado } from "./metrados-importar";
import { esPartida, type FilaPartida, unidadNormal } from "./metrados-planilla";

/**
 * Lowest `semejanza` accepted for a suggestion, limit included; titles ask for more than partidas.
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
 * One-character words are left out of the score but stay in the normalized form, so "muro b" and
 * "muro c" are not equal yet score 1.
 */
const palabras = (forma: string): ReadonlySet<string> =>
  new Set(forma.split(" ").filter(({ length }) => length > 1));

/** De 0 a 1: la parte de sus palabras que comparten. */
function semejanza(a: ReadonlySet<string>, b: ReadonlySet<string>): number {
  // Without this, two empty sets would divide 0 by 0 and give NaN.
  if (a.size === 0 || b.size === 0) return 0;
  let comunes = 0;
  for (const palabra of a) if (b.has(palabra)) comunes++;
  // Shared words over distinct words in both: "encofrado zapatas" against "encofrado zapatas
  // corridas" gives 2 / (2 + 3 - 2) = 0.67.
  return comunes / (a.size + b.size - comunes);
}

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
    // The strict comparison keeps the earliest row on a tie.
    if (puntaje >= minimo && puntaje > (mejor?.puntaje ?? 0)) mejor = { fila, puntaje };
  }
  return mejor;
}

// ——— Títulos ———

/** Las descripciones de los títulos que contienen a cada partida, de la más cercana a la más externa. */
export function titulosDe(filas: readonly FilaPartida[]): (partida: FilaPartida) => readonly string[] {
  // The subpresupuesto is part of the key because item numbers can repeat from one to another.
  const lugar = (subp: unknown, item: string) => `${clave(subp)}|${item}`;
  const porItem = new Map(
    filas
      .filter(({ tipo }) => tipo === "Título")
      .map(({ subp, item, desc }) => [lugar(subp, texto(item)), texto(desc)]),
  );
  return ({ subp, item }) => {
    const niveles = texto(item).split(".");
    // For 01.02.03 it looks up 01.02 and then 01. A level with no title row is skipped and leaves
    // no gap in the list.
    return niveles.slice(1).flatMap((_, i) => {
      const padre = niveles.slice(0, -1 - i).join(".");
      return porItem.get(lugar(subp, padre)) ?? [];
    });
  };
}

/** Cuántos títulos seguidos comparten, desde el más cercano. */
function enComun(unos: readonly string[], otros: readonly string[]): number {
  // Counting stops at the first difference, so if the nearest titles differ the result is 0 even
  // when the outer ones match. An empty first list also gives 0.
  const distinto = unos.findIndex((titulo, i) => titulo !== otros[i]);
  return distinto < 0 ? unos.length : distinto;
}

// ——— Partidas ———

interface PorUbicar {
  readonly desc: unknown;
  readonly und: unknown;
  /** Como los da `titulosDe`. */
  readonly titulos: readonly string[];
}

function destinoA(
  tipo: "existe" | "posible",
  { cod, item, desc }: FilaPartida,
  puntaje?: number,
): DestinoImportado {
  const datos = { cod: texto(cod), item: texto(item), desc: texto(desc) };
  return { tipo, ...datos, ...(puntaje !== undefined && { puntaje: Math.round(puntaje * 100) / 100 }) };
}

/**
 * A qué partida de la obra va cada una. Los presupuestos repiten nombres —el encofrado de las zapatas, de las
 * columnas, de las vigas—: entre iguales vale la del mismo título y, si quedan varias, decide el usuario.
 */
export function ubicarPartidas(
  importadas: readonly PorUbicar[],
  filas: readonly FilaPartida[],
): DestinoImportado[] {
  const conCodigo = filas.filter(fila => esPartida(fila) && texto(fila.cod) !== "").map(candidata);
  const porUnidad = agruparPor(conCodigo, ({ fila }) => unidadNormal(fila.und));
  // Grouping loses the original position, so each entry carries its index `i` to write its result
  // back in the right place.
  const buscadas = importadas.map(({ desc, und, titulos }, i) => ({
    ...{ i, forma: normalizarDesc(desc), unidad: unidadNormal(und) },
    titulos: titulos.map(normalizarDesc),
  }));
  const destinos: (DestinoImportado | undefined)[] = importadas.map(() => undefined);
  // Holds only partidas assigned as "existe". A "posible" one is not reserved, so the same partida
  // may be suggested for several imported ones.
  const usadas = new Set<Candidata>();
  const usar = (i: number, igual: Candidata) => {
    usadas.add(igual);
    destinos[i] = destinoA("existe", igual.fila);
  };

  const iguales = agruparPor(conCodigo, ({ fila, forma }) => `${unidadNormal(fila.und)}|${forma}`);
  const titulosEnObra = titulosDe(filas);
  for (const [cual, mismas] of agruparPor(buscadas, ({ unidad, forma }) => `${unidad}|${forma}`)) {
    const suyas = iguales.get(cual) ?? [];
    if (suyas.length === 0) continue;
    // With one on each side there is nothing to tell apart, so the titles are not consulted.
    if (mismas.length === 1 && suyas.length === 1) {
      usar(mismas[0]!.i, suyas[0]!);
      continue;
    }
    const lugares = suyas.map(({ fila }) => titulosEnObra(fila).map(normalizarDesc));
    const conLugar = mismas.map(buscada => {
      const puntajes = lugares.map(titulos => enComun(buscada.titulos, titulos));
      const mayor = Math.max(...puntajes);
      // Keeps the project partidas that share the most nearby titles. A best score of 0 means the
      // titles say nothing, so the list is left empty instead of holding them all.
      return { ...buscada, entre: mayor === 0 ? [] : suyas.filter((_, k) => puntajes[k] === mayor) };
    });
    // Dos veces la misma bajo los mismos títulos, aquí y allá: van en su orden.
    for (const grupo of agruparPor(conLugar, ({ entre }) =>
      entre.map(({ fila }) => fila.id).join(),
    ).values()) {
      const { entre } = grupo[0]!;
      // Pairs by position only when both sides have the same count: two imported under "Zapatas"
      // and two there in the project go first to first, second to second. An empty `entre` never
      // matches, since a group has at least one member.
      if (entre.length === grupo.length) for (const [k, { i }] of grupo.entries()) usar(i, entre[k]!);
    }
    const faltan = conLugar.filter(({ i }) => destinos[i] === undefined);
    const unSoloLugar = new Set(faltan.map(({ titulos }) => titulos.join("|"))).size === 1;
    // Several imported copies under identical titles compete for one project partida: the first
    // takes it and the rest stay open. If their titles differ, none is preferred and all get it as
    // "posible". `unSoloLugar` also guarantees that `faltan` is not empty before `shift`.
    if (suyas.length === 1 && unSoloLugar && !usadas.has(suyas[0]!)) usar(faltan.shift()!.i, suyas[0]!);
    const libres = suyas.filter(igual => !usadas.has(igual));
    for (const [k, { i, entre }] of faltan.entries()) {
      // Prefers a free partida under the best matching titles, then the free one in the same
      // position, then the first free one. The score is 1 because unit and description already
      // agree; only the place is in doubt.
      const posible = entre.find(igual => !usadas.has(igual)) ?? libres[k] ?? libres[0];
      if (posible) destinos[i] = destinoA("posible", posible.fila, 1);
    }
  }

  // Runs after every exact match is settled, so a partida that has an equal is not offered to one
  // that merely resembles it. Candidates must share the unit; with none similar enough, the result
  // is "nueva".
  return buscadas.map(({ i, forma, unidad }) => {
    const hecho = destinos[i];
    if (hecho) return hecho;
    const libres = (porUnidad.get(unidad) ?? []).filter(otra => !usadas.has(otra));
    const parecida = masParecida(forma, libres, PARECIDA);
    return parecida ? destinoA("posible", parecida.fila, parecida.puntaje) : { tipo: "nueva" };
  });
}

// ——— Una planilla ———

/** Sus títulos y partidas encuentran los suyos entre las filas de la obra. */
export function emparejar({ titulos, partidas }: ClasificacionPlanilla, filas: readonly FilaPartida[]): void {
  const porClave = new Map(titulos.map(titulo => [titulo.clave, titulo]));
  // Lists descriptions from the nearest title outward, the order `enComun` needs to compare them
  // with those of `titulosDe`. It ends at a parent that is not found, so the parent links must not
  // form a loop.
  const cadena = (desde: string | null): string[] => {
    const titulo = porClave.get(desde ?? "");
    return titulo ? [titulo.desc, ...cadena(titulo.padre)] : [];
  };
  const porUbicar = partidas.map(({ desc, und, titulo }) => ({ desc, und, titulos: cadena(titulo) }));
  // Results come back in the order of the input, so the index leads to the right partida, which is
  // modified in place.
  for (const [i, destino] of ubicarPartidas(porUbicar, filas).entries()) partidas[i]!.destino = destino;

  const deTitulo = filas.filter(({ tipo }) => tipo === "Título").map(candidata);
  const titulosEnObra = titulosDe(filas);
  for (const titulo of titulos) {
    const forma = normalizarDesc(titulo.desc);
    const encima = cadena(titulo.padre).map(normalizarDesc);
    // Among titles with the same normalized description, the one sharing the most titles above it
    // wins; on a tie, the first in project order, because the sort is stable.
    const [igual] = deTitulo
      .filter(candidata => candidata.forma === forma)
      .map(({ fila }) => ({ fila, comunes: enComun(encima, titulosEnObra(fila).map(normalizarDesc)) }))
      .sort((a, b) => b.comunes - a.comunes);
    // Similarity is tried only when no title is equal. Nothing is reserved here, so two imported
    // titles can lead to the same project title.
    const fila = (igual ?? masParecida(forma, deTitulo, TITULO_PARECIDO))?.fila;
    titulo.destino = fila ? { id: fila.id, item: texto(fila.item), desc: texto(fila.desc) } : null;
  }
}
