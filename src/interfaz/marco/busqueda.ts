// Búsqueda de pantallas por su nombre o por lo que hacen.

import { AYUDAS_FLUJO } from "@marevia/shared/programa/ayuda/index";
import { normaliza } from "@marevia/shared/texto/valores";
import { PESTANAS_BUSCABLES } from "../areas/gestion/titulos";
import type { EstadoApp } from "../nucleo/estado";
import {
  disponibleInternacional,
  FICHAS_PANTALLA,
  type FichaPantalla,
  GRUPOS_NAV,
  tituloPantalla,
} from "./fichas";

type Contexto = Pick<EstadoApp, "obra" | "pantalla" | "modoInternacional" | "internacionalObraCompleta">;

const siempre = ({ id, grupo }: FichaPantalla): boolean => id === "inicio" || grupo === "sistema";

/** El modo internacional deja de ofrecer algunas. */
export function seOfrece(
  ficha: FichaPantalla,
  { modoInternacional, internacionalObraCompleta }: Omit<Contexto, "obra" | "pantalla">,
): boolean {
  const { id, padre = id, soloPeru } = ficha;
  if (siempre(ficha) || !modoInternacional) return true;
  return !soloPeru && disponibleInternacional(padre, internacionalObraCompleta);
}

const alcanzable = (ficha: FichaPantalla, contexto: Contexto): boolean =>
  siempre(ficha) || ((contexto.obra.abierta || ficha.sinObra === true) && seOfrece(ficha, contexto));

/** Todo es de la obra: decirlo no busca nada más. */
const VACIAS: ReadonlySet<string> = new Set(
  "de del la el los las un una y en por para a al no se que hoy ayer obra".split(" "),
);

const trozos = (texto: string): string[] =>
  normaliza(texto)
    .split(/[^\p{L}\d]+/u)
    .filter(Boolean);

function palabrasDe(consulta: string): string[] {
  const escritas = trozos(consulta);
  const utiles = escritas.filter(palabra => !VACIAS.has(palabra));
  return utiles.length > 0 ? utiles : escritas;
}

const EMPIEZA = 0.6;

/** Cuánto la dice: entera, en singular o en plural, o solo su comienzo. El verbo halla su nombre: «cobrar», «Cobros». */
function cuantoDice(dichas: readonly string[], palabra: string): number {
  const singular = palabra.length > 4 ? palabra.replace(/s$/, "") : palabra;
  const verbo = /^(.{3,})[aei]r$/.exec(palabra)?.[1];
  const entera = dichas.some(
    dicha =>
      [singular, `${singular}s`, `${singular}es`].includes(dicha) ||
      `${dicha}es` === palabra ||
      dicha.replace(/(?:[aeo]s?|[ai]cion(?:es)?|ados?)$/, "") === verbo,
  );
  return entera ? 1 : dichas.some(dicha => dicha.startsWith(singular)) ? EMPIEZA : 0;
}

/** Una pantalla, o una pestaña de la gestión de obra. */
export interface Destino {
  clave: string;
  ficha: FichaPantalla;
  titulo: string;
  leyenda: string;
  /** En qué parte de la pantalla se abre. */
  params: { pestana?: string; bloque?: string };
}

interface Lugar extends Destino {
  /** Las otras palabras con que se pide. */
  otras: string;
  /** Las de los textos que solo lo mencionan. */
  mencion: readonly string[];
}

const GUIAS: ReadonlyMap<string, readonly string[]> = new Map(
  Object.entries(AYUDAS_FLUJO).map(([id, guia]) => [
    id,
    [...new Set(trozos(Object.values(guia).flat(2).join(" ")))],
  ]),
);

/** La pestaña que se llama como la pantalla, o el bloque que se buscaba. */
function parametrosDe({ id, titulo, bloques = {} }: FichaPantalla, escritas: string[]): Destino["params"] {
  const propia = PESTANAS_BUSCABLES.find(p => p.pantalla === id && p.titulo === titulo);
  if (propia) return { pestana: propia.pestana };
  const habla = (texto: string) => escritas.every(palabra => cuantoDice(trozos(texto), palabra) > 0);
  const bloque = Object.entries(bloques).find(dicho => habla(dicho.join(" ")));
  return bloque && !habla(titulo) ? { bloque: bloque[0] } : {};
}

function lugaresDe(contexto: Contexto, escritas: string[]): Lugar[] {
  const fichas = FICHAS_PANTALLA.filter(ficha => alcanzable(ficha, contexto));
  const pantallas = fichas.map(ficha => ({
    clave: ficha.id,
    ficha,
    titulo: tituloPantalla(ficha.id, ficha.titulo, contexto.modoInternacional),
    leyenda: leyendaPantalla(ficha),
    params: parametrosDe(ficha, escritas),
    otras: [ficha.ayuda, ficha.palabras, ...Object.entries(ficha.bloques ?? {}).flat(), ficha.id].join(", "),
    mencion: GUIAS.get(ficha.id)!,
  }));
  const pestanas = PESTANAS_BUSCABLES.flatMap(({ pantalla, pestana, titulo, seccion, palabras }) => {
    const ficha = fichas.find(({ id }) => id === pantalla);
    // La que se llama como su pantalla ya está entre las pantallas.
    if (!ficha || ficha.titulo === titulo) return [];
    const clave = `${pantalla}:${pestana}`;
    const mencion = trozos(seccion);
    return [{ clave, ficha, titulo, leyenda: seccion, params: { pestana }, otras: palabras, mencion }];
  });
  return escritas.length > 0 ? [...pantallas, ...pestanas] : pantallas;
}

/** Lo que vale una palabra en el nombre, en las otras y en los textos que solo mencionan el lugar. */
const PESOS = [3, 2, 1];

/** Lo llama 3, por el comienzo de su nombre; 2, con una frase entera de las suyas; 1, con parte de ellas, o una de las palabras es su nombre. */
function llamado({ titulo, otras }: Lugar, buscado: string, escritas: readonly string[]): number {
  if (normaliza(titulo).startsWith(buscado)) return 3;
  const esLaFrase = (frase: string) => {
    const suyas = palabrasDe(frase);
    return suyas.length === escritas.length && escritas.every(palabra => cuantoDice(suyas, palabra) === 1);
  };
  if (otras.split(", ").some(esLaFrase)) return 2;
  const primera = trozos(titulo).slice(0, 1);
  const loNombra = escritas.some(palabra => cuantoDice(primera, palabra) === 1);
  return loNombra || normaliza(`${titulo} ${otras}`).includes(buscado) ? 1 : 0;
}

/** Primero lo que se llama así; después, lo que más dice lo escrito: una palabra rara vale más que una común. */
export function buscar(consulta: string, contexto: Contexto): Destino[] {
  const buscado = normaliza(consulta);
  const escritas = palabrasDe(consulta);
  const puestos = lugaresDe(contexto, escritas).map(lugar => {
    const textos = [trozos(lugar.titulo), trozos(lugar.otras), lugar.mencion];
    const pesos = escritas.map(palabra =>
      Math.max(...textos.map((texto, i) => PESOS[i]! * cuantoDice(texto, palabra))),
    );
    return { lugar, pesos, llamado: llamado(lugar, buscado, escritas) };
  });
  const rareza = escritas.map((_, i) =>
    Math.log((puestos.length + 1) / puestos.filter(({ pesos }) => pesos[i]).length),
  );
  const conPuntos = puestos.map(({ lugar, pesos, llamado }) => ({
    lugar,
    llamado,
    aqui: Number(buscado !== "" && lugar.ficha.id === contexto.pantalla),
    entero: Number(pesos.every(peso => peso > 1)),
    puntos: pesos.reduce((suma, peso, i) => suma + (peso && peso * rareza[i]!), 0),
  }));
  // Lo que dice la mitad que el mejor solo alarga la lista.
  const bastan = Math.max(...conPuntos.map(({ puntos }) => puntos)) / 2;
  return conPuntos
    .filter(({ llamado, puntos }) => llamado > 0 || puntos > bastan)
    .sort(
      (a, b) =>
        Math.max(1, b.llamado) - Math.max(1, a.llamado) ||
        b.entero - a.entero ||
        b.puntos - a.puntos ||
        b.aqui - a.aqui ||
        b.llamado - a.llamado,
    )
    .map(({ lugar }) => lugar);
}

// Dos pantallas se titulan "Liquidación".
const LEYENDAS: Readonly<Record<string, string>> = {
  liquidacion: "Saldo económico",
  liq_contrato: "Expediente",
};

const leyendaPantalla = ({ id, grupo }: FichaPantalla): string =>
  LEYENDAS[id] ?? GRUPOS_NAV.find(g => g.id === grupo)!.titulo;
