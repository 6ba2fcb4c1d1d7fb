// El lugar que nombra un texto del sistema: «registre en Proyecto…», «falta el índice → Reajuste».

import { TABLES } from "@marevia/shared/catalogo";
import { PANTALLA_DE_HOJA } from "@marevia/shared/programa/hojas";
import { type AccionAviso, leerEstado, navegarA, type ParametrosPantalla } from "./estado";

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
const NOMBRE = `(${NOMBRES})(?![\\p{L}\\d])`;
const buscar = (forma: string, opciones = "u") => new RegExp(forma.replaceAll("#", NOMBRE), opciones);

/** Con «A → B», se corrige en la pantalla A; si A no es una pantalla, en B. */
const FORMAS = [
  "(?<![\\p{L}])# →",
  "→ «?#",
  "(?:\\b[Ee]n|[Dd]esde|[Aa]bra|\\(|pantalla) (?:la pantalla )?«?#",
];
const POR_ORDEN = FORMAS.map(forma => buscar(forma));
const TODAS = buscar(FORMAS.join("|").replace("# →", "# →(?: «?#)?"), "gu");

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
  const cambios = /use «Cambios contractuales…» en Proyecto/i.test(texto);
  return { ...(seccion && { seccion }), ...(campo && { campo }), ...(cambios && { cambios }) };
}

/** En estas se ve una fórmula a la vez: eligen la que nombra el texto. */
const CON_FORMULAS = new Set(["reajuste", "polinomica"]);

/** Lo que queda lejos del comienzo de su pantalla: qué nombra el texto y cómo empieza el título de su bloque. */
const EN_BLOQUE: Readonly<Record<string, readonly [dicho: RegExp, bloque: string]>> = {
  reajuste: [/tipo de índice/i, "Índices por período"],
  recepcion: [/planos post construcción/i, "Planos post construcción"],
};

/** Qué fórmula o qué presupuesto nombra. De «una causa → Reajuste; otra → Reajuste», la primera. */
export function loQueNombra(pantalla: string, nombre: string, texto: string): ParametrosPantalla {
  const [dicho, bloque] = EN_BLOQUE[pantalla] ?? [];
  if (dicho?.test(texto)) return { bloque };
  if (CON_FORMULAS.has(pantalla)) return { dicho: texto.split(`→ ${nombre}`)[0] };
  const subp = pantalla === "partidas" && /subpresupuesto (\d{3})(?!\d)/.exec(texto)?.[1];
  if (subp) return { subp };
  const presupuesto = pantalla === "gastos" && /«Presupuesto» → «(\d+)/.exec(texto)?.[1];
  return presupuesto ? { presupuesto } : {};
}

function lugarLlamado(nombre: string, texto: string): Lugar {
  const pantalla = PANTALLA_DE_HOJA[nombre as keyof typeof PANTALLA_DE_HOJA];
  const params = pantalla === "proyecto" ? enProyecto(texto) : loQueNombra(pantalla, nombre, texto);
  return { nombre, pantalla, params };
}

export function lugarEn(texto: string): Lugar | null {
  const nombre = POR_ORDEN.map(forma => forma.exec(texto)?.[1]).find(Boolean);
  return nombre ? lugarLlamado(nombre, texto) : null;
}

/** Cada pantalla que nombra, una vez; primero la principal. */
export function lugaresEn(texto: string): Lugar[] {
  const todos = [...texto.matchAll(TODAS)].map(([, ...nombres]) =>
    lugarLlamado(nombres.find(Boolean)!, texto),
  );
  const lugares = [lugarEn(texto) ?? [], todos].flat();
  return lugares.filter(({ pantalla }, i) => lugares.findIndex(otro => otro.pantalla === pantalla) === i);
}

const NOMBRADOS = new RegExp(`(?<=(?<!\\p{L})(?:[Ee]n|[Dd]esde|→) )(${NOMBRES})(?![\\p{L}\\d])`, "u");

/** La frase partida en texto y pantallas nombradas. */
export const trozosConLugar = (texto: string): (string | Lugar)[] =>
  texto.split(NOMBRADOS).map((trozo, i) => (i % 2 === 1 ? lugarLlamado(trozo, texto) : trozo));

export const irA = ({ pantalla, params }: Lugar): void => navegarA(pantalla, params);

/** Adónde lleva un mensaje: un botón por cada lugar que nombra, menos el que ya se ve. */
export const accionesPara = (texto: string): AccionAviso[] =>
  lugaresEn(texto)
    .filter(({ pantalla, params }) => {
      return pantalla !== leerEstado().pantalla || "campo" in params || "cambios" in params;
    })
    .map(lugar => ({
      rotulo: "cambios" in lugar.params ? "Cambios contractuales…" : `Ir a ${lugar.nombre}`,
      hacer: () => irA(lugar),
    }));
