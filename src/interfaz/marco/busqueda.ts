// Búsqueda de pantallas por su nombre o por lo que hacen.

import { normaliza } from "@marevia/shared/texto/valores";
import { PESTANAS_BUSCABLES, type PestanaBuscable } from "../areas/gestion/titulos";
import type { EstadoApp } from "../nucleo/estado";
import {
  disponibleInternacional,
  FICHAS_PANTALLA,
  type FichaPantalla,
  GRUPOS_NAV,
  tituloPantalla,
} from "./fichas";

type Contexto = Pick<EstadoApp, "obra" | "modoInternacional" | "internacionalObraCompleta">;

const siempre = ({ id, grupo }: FichaPantalla): boolean => id === "inicio" || grupo === "sistema";

/** El modo internacional deja de ofrecer algunas. */
export function seOfrece(
  ficha: FichaPantalla,
  { modoInternacional, internacionalObraCompleta }: Omit<Contexto, "obra">,
): boolean {
  const { id, padre = id, soloPeru } = ficha;
  if (siempre(ficha) || !modoInternacional) return true;
  return !soloPeru && disponibleInternacional(padre, internacionalObraCompleta);
}

const alcanzable = (ficha: FichaPantalla, contexto: Contexto): boolean =>
  siempre(ficha) || ((contexto.obra.abierta || ficha.sinObra === true) && seOfrece(ficha, contexto));

/** La raíz de una palabra: «orden» halla «Órdenes». */
const raiz = (palabra: string): string => (palabra.length > 4 ? palabra.replace(/(?:es|s)$/, "") : palabra);
/** Todo es de la obra: decirlo no busca nada más. */
const VACIAS: ReadonlySet<string> = new Set("de del la el los las y en por para a al no obra".split(" "));

function palabrasDe(consulta: string): string[] {
  const escritas = normaliza(consulta).split(/\s+/).filter(Boolean);
  const utiles = escritas.filter(palabra => !VACIAS.has(palabra));
  return utiles.length > 0 ? utiles : escritas;
}

/** Si un texto dice una palabra, en singular o en plural. */
function diceEn(texto: string): (palabra: string) => boolean {
  const dichas = normaliza(texto).split(/[^\p{L}\d]+/u);
  return palabra => dichas.some(dicha => dicha.startsWith(raiz(palabra)));
}

/** Primero lo que se llama así, después lo que más se le parece y al final lo que solo lo menciona en su ayuda. */
export function porSuNombre<T extends { titulo: string }>(consulta: string, halladas: readonly T[]): T[] {
  const buscado = normaliza(consulta);
  const escritas = palabrasDe(consulta);
  const parecido = ({ titulo }: T) =>
    normaliza(titulo).startsWith(buscado) ? Infinity : escritas.filter(diceEn(titulo)).length;
  const puestas = halladas.map(hallada => ({ hallada, parecido: parecido(hallada) }));
  return puestas
    .sort((a, b) => (a.parecido === b.parecido ? 0 : b.parecido - a.parecido))
    .map(({ hallada }) => hallada);
}

const bloquesDe = ({ bloques = {} }: FichaPantalla): string[] =>
  Object.entries(bloques).map(b => b.join(" "));

/** Cuántas de las palabras escritas hay que hallar: si nada las tiene todas, sirve lo que diga alguna. */
export type Cuantas = "every" | "some";

/** En el orden del registro. */
export function buscarPantallas(
  consulta: string,
  contexto: Contexto,
  cuantas: Cuantas = "every",
): FichaPantalla[] {
  const buscado = normaliza(consulta);
  const escritas = palabrasDe(consulta);
  return FICHAS_PANTALLA.filter(ficha => {
    const { id, titulo, ayuda = "", palabras = "" } = ficha;
    const texto = `${tituloPantalla(id, titulo, contexto.modoInternacional)} ${ayuda} ${palabras} ${bloquesDe(ficha).join(" ")} ${id}`;
    const habla =
      normaliza(texto).includes(buscado) || (escritas.length > 0 && escritas[cuantas](diceEn(texto)));
    return habla && alcanzable(ficha, contexto);
  });
}

/** Las pestañas que hablan de lo escrito, en cualquier orden de palabras. */
export function buscarPestanas(
  consulta: string,
  contexto: Contexto,
  cuantas: Cuantas = "every",
): PestanaBuscable[] {
  const escritas = palabrasDe(consulta);
  if (escritas.length === 0) return [];
  return PESTANAS_BUSCABLES.filter(({ pantalla, titulo, seccion, palabras }) => {
    const ficha = FICHAS_PANTALLA.find(({ id }) => id === pantalla);
    // La que se llama como su pantalla ya está entre las pantallas.
    if (!ficha || ficha.titulo === titulo || !alcanzable(ficha, contexto)) return false;
    const propias = `${titulo} ${palabras}`;
    return escritas[cuantas](diceEn(`${propias} ${seccion}`)) && escritas.some(diceEn(propias));
  });
}

const esSuPestana =
  ({ id, titulo }: FichaPantalla) =>
  (pestana: PestanaBuscable): boolean =>
    pestana.pantalla === id && pestana.titulo === titulo;

/** En qué parte de la pantalla se abre: la pestaña que se llama como ella, o el bloque que se buscaba. */
export function parametrosDe(ficha: FichaPantalla, consulta: string): { pestana?: string; bloque?: string } {
  const propia = PESTANAS_BUSCABLES.find(esSuPestana(ficha));
  if (propia) return { pestana: propia.pestana };
  const escritas = palabrasDe(consulta);
  const habla = (texto: string) => escritas.length > 0 && escritas.every(diceEn(texto));
  const bloque = Object.entries(ficha.bloques ?? {}).find(dicho => habla(dicho.join(" ")));
  return bloque && !habla(ficha.titulo) ? { bloque: bloque[0] } : {};
}

// Dos pantallas se titulan "Liquidación".
const LEYENDAS: Readonly<Record<string, string>> = {
  liquidacion: "Saldo económico",
  liq_contrato: "Expediente",
};

export const leyendaPantalla = ({ id, grupo }: FichaPantalla): string =>
  LEYENDAS[id] ?? GRUPOS_NAV.find(g => g.id === grupo)!.titulo;
