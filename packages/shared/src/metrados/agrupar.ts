// Filas de título y de grupo, con sus sumas, intercaladas en listas de partidas y de recursos.
import { texto } from "../base/leer";
import { r2 } from "../base/round";

type Fila = object;
const campoDe = (fila: Fila, campo: string): unknown => (fila as Record<string, unknown>)[campo];

const colador = new Intl.Collator("es");
type Segmento = { texto: string; numero: number };
const segmentos = (item: string): Segmento[] =>
  item.split(".").map(t => ({ texto: t, numero: t.trim() === "" ? Number.NaN : Number(t) }));

function compararSegmentos(a: readonly Segmento[], b: readonly Segmento[]): number {
  const comunes = Math.min(a.length, b.length);
  for (let i = 0; i < comunes; i++) {
    const x = a[i]!;
    const y = b[i]!;
    // NaN cuando alguno de los dos no es un número.
    const diferencia = x.numero - y.numero;
    if (diferencia === 0 || x.texto === y.texto) continue;
    const orden = Number.isNaN(diferencia) ? colador.compare(x.texto, y.texto) : diferencia;
    if (orden !== 0) return orden;
  }
  return Math.sign(a.length - b.length);
}

/** Orden de dos números de ítem: 1.9 va antes que 1.10, y 1 antes que 1.1. */
export const compararItem = (a: unknown, b: unknown): number =>
  compararSegmentos(segmentos(String(a ?? "")), segmentos(String(b ?? "")));

/** El código del subpresupuesto como un solo segmento del ítem. */
const claveSubpresupuesto = (cod: string): string => `s:${encodeURIComponent(cod).replaceAll(".", "%2E")}`;

/** Clave con que una partida se cuelga de sus títulos, dentro de su subpresupuesto. */
export function itemAgrupar(item: unknown, subp?: unknown): string {
  const [i, s] = [texto(item), texto(subp)];
  return i && s ? `${claveSubpresupuesto(s)}.${i}` : i;
}

export interface Titulo {
  item: string;
  desc: string;
  /** El número de ítem como se imprime. */
  ver?: string;
}

/** Los títulos del presupuesto; con subpresupuestos, cada uno es además un título que los contiene. */
export function titulosDe(partidas: readonly Fila[], subpresupuestos: readonly Fila[] = []): Titulo[] {
  const titulos = partidas
    .filter(p => campoDe(p, "tipo") === "Título" && texto(campoDe(p, "item")))
    .map(p => ({
      item: itemAgrupar(campoDe(p, "item"), campoDe(p, "subp")),
      desc: String(campoDe(p, "desc") ?? ""),
      ver: texto(campoDe(p, "item")),
    }));
  if (!partidas.some(p => texto(campoDe(p, "subp")))) return titulos;
  const deSubpresupuesto = subpresupuestos.flatMap(s => {
    const cod = texto(campoDe(s, "cod"));
    const desc = `Subpresupuesto ${cod} · ${String(campoDe(s, "desc") ?? "")}`;
    return cod ? [{ item: claveSubpresupuesto(cod), desc, ver: cod }] : [];
  });
  return [...deSubpresupuesto, ...titulos];
}

/** La suma de un campo tal como se muestra. Un texto ("Revisar") pasa al total en lugar de una suma incompleta. */
export function sumar(filas: readonly Fila[], campo: string, alCentimo = true): number | string | null {
  let suma: number | null = null;
  for (const fila of filas) {
    const valor = campoDe(fila, campo);
    if (typeof valor === "number" && Number.isFinite(valor))
      suma = (suma ?? 0) + (alCentimo ? r2(valor) : valor);
    else if (typeof valor === "string" && valor.trim()) return valor;
  }
  if (suma === null) return null;
  return alCentimo ? r2(suma) : Number(suma.toPrecision(12));
}

interface FilaSintetica {
  id: string;
  _tipo: "titulo" | "grupo";
  _nivel: number;
  _bloq: true;
  /** Tipo de recurso de un grupo. */
  _grupo?: string;
  [campo: string]: unknown;
}
type FilaAgrupada<F> = (F & { _nivel: number }) | FilaSintetica;

export const esSintetica = (fila: unknown): boolean => {
  const { _bloq, _tipo } = (fila ?? {}) as { _bloq?: unknown; _tipo?: unknown };
  return _tipo === "doc" || (_bloq === true && (_tipo === "titulo" || _tipo === "grupo"));
};

/** Si el id es el de un título que encabeza un subpresupuesto y no un capítulo. */
export const esDeSubpresupuesto = (id: string): boolean => /^t:s:[^.]*$/.test(id);

interface Opciones {
  campoDesc?: string;
  sumas?: readonly string[];
}
interface OpcionesTitulos<F> extends Opciones {
  item?: (fila: F) => string;
  campoItem?: string;
  extra?: (debajo: readonly F[], titulo: Titulo) => object;
}
interface OpcionesGrupos<F> extends Opciones {
  tipo?: (fila: F) => unknown;
  extra?: (debajo: readonly F[]) => object;
}

const sumasDe = (filas: readonly Fila[], campos: readonly string[] = []) =>
  Object.fromEntries(campos.map(c => [c, sumar(filas, c)]));

/** "01.2" y "1.02" son el mismo ítem. */
const claveItem = (item: string): string[] =>
  item
    .trim()
    .split(".")
    .map(s => s.trim().replace(/^0+(?=\d+$)/, ""));

interface Arbol {
  items: readonly string[];
  /** Los títulos que tiene encima cada ítem, del más alto al más cercano. */
  cadenas: readonly (readonly Titulo[])[];
  /** Las posiciones de los ítems, en el orden del presupuesto. */
  orden: readonly number[];
}
const arboles = new WeakMap<readonly Titulo[], Arbol>();

/** Dónde va cada ítem. Corregir una cantidad no lo cambia, y hallarlo entre miles se nota al escribir. */
function arbolDe(items: readonly string[], titulos: readonly Titulo[]): Arbol {
  const previo = arboles.get(titulos);
  if (previo?.items.length === items.length && items.every((item, i) => item === previo.items[i]))
    return previo;
  const porClave = new Map<string, Titulo>();
  for (const titulo of titulos) {
    const clave = claveItem(titulo.item).join(".");
    if (!porClave.has(clave)) porClave.set(clave, titulo);
  }
  const cadenas = items.map(item => {
    const partes = claveItem(item);
    return partes.slice(1).flatMap((_, n) => porClave.get(partes.slice(0, n + 1).join(".")) ?? []);
  });
  const partidos = items.map(item => (item.trim() ? segmentos(item) : null));
  const orden = [...items.keys()].sort((i, j) => {
    const [a, b] = [partidos[i]!, partidos[j]!];
    return a && b ? compararSegmentos(a, b) : Number(!a) - Number(!b);
  });
  const arbol = { items, cadenas, orden };
  arboles.set(titulos, arbol);
  return arbol;
}

const itemDeFila = (fila: Fila): string => itemAgrupar(campoDe(fila, "item"), campoDe(fila, "subp"));

/** En el orden del presupuesto; lo que no tiene ítem, al final. */
export const enOrden = <F extends Fila>(filas: readonly F[]): F[] =>
  arbolDe(filas.map(itemDeFila), []).orden.map(i => filas[i]!);

export function conTitulos<F extends Fila>(
  filas: readonly F[],
  titulos: readonly Titulo[],
  opciones: OpcionesTitulos<F> = {},
): FilaAgrupada<F>[] {
  const { campoItem = "item", campoDesc = "desc", sumas, extra } = opciones;
  const itemDe = opciones.item ?? itemDeFila;
  const { cadenas, orden } = arbolDe(filas.map(itemDe), titulos);
  const debajo = new Map<Titulo, F[]>();
  filas.forEach((fila, i) => {
    for (const titulo of cadenas[i]!) {
      const suyas = debajo.get(titulo);
      if (suyas) suyas.push(fila);
      else debajo.set(titulo, [fila]);
    }
  });

  const salida: FilaAgrupada<F>[] = [];
  const puestos = new Set<Titulo>();
  for (const i of orden) {
    const fila = filas[i]!;
    const cadena = cadenas[i]!;
    cadena.forEach((titulo, nivel) => {
      if (puestos.has(titulo)) return;
      puestos.add(titulo);
      const suyas = debajo.get(titulo)!;
      salida.push({
        ...sumasDe(suyas, sumas),
        ...extra?.(suyas, titulo),
        id: `t:${titulo.item}`,
        _tipo: "titulo",
        _nivel: nivel + 1,
        _bloq: true,
        [campoItem]: titulo.ver ?? titulo.item,
        [campoDesc]: titulo.desc,
      });
    });
    salida.push({ ...fila, _nivel: cadena.length + 1 });
  }
  return salida;
}

const GRUPOS_TIPO_RECURSO: readonly (readonly [tipo: string, rotulo: string])[] = [
  ["Mano de obra", "Mano de obra"],
  ["Material", "Materiales"],
  ["Equipo", "Equipos y herramientas"],
  ["Subcontrato", "Subcontratos"],
];
const SIN_TIPO = "Sin tipo (revise el recurso)";
export const ROTULO_SIN_CAPITULO =
  "Fuera de los capítulos de primer nivel (adicionales con presupuesto propio y partidas sin capítulo)";

export function porTipoRecurso<F extends Fila>(
  filas: readonly F[],
  opciones: OpcionesGrupos<F> = {},
): FilaAgrupada<F>[] {
  const { campoDesc = "desc", sumas, extra, tipo = f => campoDe(f, "tipo") } = opciones;
  const conocidos = new Set(GRUPOS_TIPO_RECURSO.map(([t]) => t));
  return [...GRUPOS_TIPO_RECURSO, ["", SIN_TIPO] as const].flatMap(([grupo, rotulo]): FilaAgrupada<F>[] => {
    const suyas = filas.filter(f => {
      const t = String(tipo(f) ?? "");
      return grupo ? t === grupo : !conocidos.has(t);
    });
    if (suyas.length === 0) return [];
    return [
      {
        ...sumasDe(suyas, sumas),
        ...extra?.(suyas),
        id: `g:${grupo || "sin"}`,
        _tipo: "grupo",
        _nivel: 1,
        _bloq: true,
        [campoDesc]: rotulo,
        _grupo: grupo,
      },
      ...suyas.map(fila => ({ ...fila, _nivel: 2 })),
    ];
  });
}
