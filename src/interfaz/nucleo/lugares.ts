// El lugar que nombra un texto del sistema: «registre en Proyecto…», «falta el índice → Reajuste».

import { TABLES } from "@marevia/shared/catalogo";
import { PANTALLA_DE_HOJA } from "../../common/hojas";
import { leerEstado, navegarA, type ParametrosPantalla } from "./estado";

export interface Lugar {
  nombre: string;
  pantalla: string;
  params: ParametrosPantalla;
}

/** Los más largos primero: «Gastos generales» no es «Gastos». */
const NOMBRES = Object.keys(PANTALLA_DE_HOJA)
  .sort((a, b) => b.length - a.length)
  .join("|")
  .replace(/[()]/g, "\\$&");
const buscar = (forma: string) => new RegExp(forma.replace("#", `(${NOMBRES})(?![\\p{L}\\d])`), "u");

/** Con «A → B», se corrige en la pantalla A; si A no es una pantalla, en B. */
const FORMAS = [
  "(?<![\\p{L}])# →",
  "→ «?#",
  "(?:\\b[Ee]n|[Dd]esde|[Aa]bra|\\(|pantalla) (?:la pantalla )?«?#",
].map(buscar);

const palabras = (texto: string): string[] =>
  texto
    .toLocaleLowerCase("es")
    .match(/\p{L}{4,}/gu)
    ?.map(palabra => palabra.replace(/e?s$/, "")) ?? [];

/** Cada campo de Proyecto con las palabras de su rótulo, sin lo que aclara entre paréntesis. */
const CAMPOS = TABLES.proyecto.fields
  .map(({ key, label }) => ({ campo: key, rotulo: palabras(label.replace(/\(.*?\)/g, "")) }))
  .filter(({ rotulo }) => rotulo.length > 0)
  .sort((a, b) => b.rotulo.length - a.rotulo.length);

function enProyecto(texto: string): ParametrosPantalla {
  const dichas = new Set(palabras(texto.replace(/Proyecto → «?\p{L}+/gu, "")));
  const campo = CAMPOS.find(({ rotulo }) => rotulo.every(palabra => dichas.has(palabra)))?.campo;
  const seccion = /Proyecto → «?(\p{L}+)/u.exec(texto)?.[1];
  return { ...(seccion && { seccion }), ...(campo && { campo }) };
}

export function lugarEn(texto: string): Lugar | null {
  for (const forma of FORMAS) {
    const nombre = forma.exec(texto)?.[1];
    if (!nombre) continue;
    const pantalla = PANTALLA_DE_HOJA[nombre as keyof typeof PANTALLA_DE_HOJA];
    return { nombre, pantalla, params: pantalla === "proyecto" ? enProyecto(texto) : {} };
  }
  return null;
}

const NOMBRADOS = new RegExp(`(?<=(?<!\\p{L})(?:[Ee]n|[Dd]esde|→) )(${NOMBRES})(?![\\p{L}\\d])`, "u");

/** La frase partida en texto y pantallas nombradas. */
export const trozosConLugar = (texto: string): (string | Lugar)[] =>
  texto.split(NOMBRADOS).map((trozo, i) => {
    const pantalla = PANTALLA_DE_HOJA[trozo as keyof typeof PANTALLA_DE_HOJA];
    return i % 2 === 1 ? { nombre: trozo, pantalla, params: {} } : trozo;
  });

export const irA = ({ pantalla, params }: Lugar): void => navegarA(pantalla, params);

/** Adónde lleva un mensaje; a ninguna parte si ya se está ahí. */
export function lugarPorAbrir(texto: string): Lugar | null {
  const lugar = lugarEn(texto);
  return lugar && (lugar.pantalla !== leerEstado().pantalla || "campo" in lugar.params) ? lugar : null;
}
