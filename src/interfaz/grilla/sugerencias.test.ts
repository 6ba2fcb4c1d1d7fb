/*
 * Checks what a typed text does to an option list: which options stay, in what order, and which
 * one Enter-like confirmation would take. Each row passes through ordenarOpciones once, and both
 * its results, the visible indexes and the position of the best one, are turned back into option
 * texts. The fixtures are shared and only read, so rows don't depend on order.
 */
import { expect, it } from "vitest";
import { ordenarOpciones } from "./sugerencias";

const RECURSOS = {
  valores: ["MO-PEO", "MO-OPE", "MT-HOR", "MT-CON", "MT-CO2"],
  nombres: ["Peón · hh", "Operario · hh", "Hormigón · m3", "Concreto premezclado f'c 210 · m3", "Cono · und"],
  cerrada: true,
};
/**
 * The longer name comes first on purpose: «concreto en vigas» must lift 02.09 above 02.03, since
 * only the unit follows it there.
 */
const PARTIDAS = {
  valores: ["02.03", "02.09"],
  nombres: ["Concreto en vigas de cimentación · m3", "Concreto en vigas · m3"],
  cerrada: true,
};
/**
 * Without nombres the list order stays, so E08 is still shown first while E18 is taken.
 */
const ACTIVIDADES = {
  valores: ["E08 · Concreto en vigas de cimentación", "E18 · Concreto en vigas"],
  cerrada: true,
};
/**
 * «3» equals 03 once a zero is prepended; 30 and 39 merely start with it.
 */
const INDICES = {
  valores: ["03", "30", "39"],
  nombres: ["Acero", "Dólar", "Índice general"],
  cerrada: true,
};
const PEDIDOS = {
  valores: ["Cemento Portland · 400 bls · 05/06/2026", "Ladrillo · 2 300 und"],
  cerrada: true,
};
const TIPOS = { valores: ["Material", "Mano de obra"], cerrada: true };
/**
 * 012 and 010 are movement numbers here, and 010 is also a voucher number, so a number must match
 * within the part holding «vale».
 */
const VALES = {
  valores: [
    "MOV-014 · Vale 010 · Cemento 42.5 kg",
    "MOV-012 · Vale 008 · Ladrillo",
    "MOV-010 · Vale 006 · Ladrillo",
  ],
  cerrada: true,
};

/**
 * Two offers share a whole part, «Cemento Portland», so even the full name leaves the choice open.
 */
const OFERTAS = {
  valores: [
    "Cemento Portland · S/ 28.00 · Cementos de la Demo",
    "Cemento Portland · S/ 29.68 · Ferretería",
    "Ladrillo · S/ 1.15 · Ferretería",
  ],
  cerrada: true,
};

// Columns: title, options, typed text, visible options joined by spaces in their expected order,
// and the option taken, undefined when none is.
it.each([
  ["por el nombre, sin tildes ni mayúsculas", RECURSOS, "PEON", "MO-PEO", "MO-PEO"],
  ["por palabras sueltas", RECURSOS, "concreto 210", "MT-CON", "MT-CON"],
  ["el nombre escrito entero se toma", PARTIDAS, "concreto en vigas", "02.09 02.03", "02.09"],
  [
    "también entre los datos de una lista",
    ACTIVIDADES,
    "concreto en vigas",
    "E08 · Concreto en vigas de cimentación E18 · Concreto en vigas",
    "E18 · Concreto en vigas",
  ],
  ["el código escrito entero se toma", RECURSOS, "mt-con", "MT-CON", "MT-CON"],
  ["medio código no toma el que se le parece", RECURSOS, "MT-CO", "MT-CON MT-CO2", undefined],
  ["un índice sin su cero es el suyo", INDICES, "3", "03 30 39", "03"],
  ["medio nombre no elige entre dos recursos", RECURSOS, "con", "MT-CON MT-CO2", undefined],
  ["ni su comienzo entre dos precios", OFERTAS, "cemento", OFERTAS.valores.slice(0, 2).join(" "), undefined],
  [
    "ni el nombre entero, si los dos lo llevan",
    OFERTAS,
    "cemento portland",
    OFERTAS.valores.slice(0, 2).join(" "),
    undefined,
  ],
  ["ni medio código entre dos actividades", ACTIVIDADES, "e", ACTIVIDADES.valores.join(" "), undefined],
  ["una letra toma la única con una palabra que empieza así", TIPOS, "o", "Mano de obra", "Mano de obra"],
  ["una lista corta queda en su orden y basta su comienzo", TIPOS, "man", "Mano de obra", "Mano de obra"],
  ["y de las que llevan la palabra, se toma si es la única", TIPOS, "obra", "Mano de obra", "Mano de obra"],
  [
    "el número de un vale no toma el movimiento de ese número",
    VALES,
    "vale 012",
    VALES.valores[1],
    undefined,
  ],
  [
    "sino el vale, aunque el movimiento también se vea",
    VALES,
    "vale 010",
    `${VALES.valores[0]} ${VALES.valores[2]}`,
    VALES.valores[0],
  ],
  ["una cantidad que sí es la suya", PEDIDOS, "cemento 400", PEDIDOS.valores[0], PEDIDOS.valores[0]],
  ["sin escribir nada se ve todo y no se toma nada", TIPOS, "", "Material Mano de obra", undefined],
])("%s", (_, opciones, texto, visibles, elegida) => {
  const hallado = ordenarOpciones(opciones, texto);
  expect(hallado.visibles.map(i => opciones.valores[i]).join(" ")).toBe(visibles);
  // With nothing taken mejor is -1, and both lookups then give undefined instead of throwing.
  expect(opciones.valores[hallado.visibles[hallado.mejor]!]).toBe(elegida);
});
