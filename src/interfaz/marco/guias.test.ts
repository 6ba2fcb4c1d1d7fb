/*
 * Checks the help guides against the program itself: the guide keys must match the screen ids one
 * to one, and what a guide quotes between «» must appear as a text in the raw source of the
 * interface or the catalogue.
 */
import { AYUDAS_FLUJO } from "@marevia/shared/programa/ayuda/index";
import { expect, it } from "vitest";
import { PANTALLAS } from "./pantallas";

it("cada pantalla tiene su guía", () => {
  expect(Object.keys(AYUDAS_FLUJO).sort()).toEqual(PANTALLAS.map(({ id }) => id).sort());
});

const CODIGO = import.meta.glob<string>(
  ["../**/*.{ts,tsx}", "../../../packages/shared/src/catalogo/*.ts", "!../**/*.test.*"],
  { query: "?raw", import: "default", eager: true },
);

/** Los textos enteros de la página y del catálogo, en una línea, como los dibuja el navegador. */
const rotulos = new Set(
  Object.values(CODIGO).flatMap(codigo =>
    [...codigo.replace(/\s+/g, " ").matchAll(/[>"}«]([^<>"{}«»]+)(?=[<"{»])/g)].map(([, texto]) =>
      texto!.trim(),
    ),
  ),
);

it("lo que una guía pone entre comillas está escrito así en el programa", () => {
  // Serialising the whole guide reaches quotes at any depth; «Guardar» passes only if rotulos
  // holds exactly that text.
  const inventados = Object.entries(AYUDAS_FLUJO).flatMap(([pantalla, guia]) =>
    [...JSON.stringify(guia).matchAll(/«([^»]+)»/g)]
      .filter(([, rotulo]) => !rotulos.has(rotulo!))
      .map(([citado]) => `${pantalla}: ${citado}`),
  );
  expect(inventados).toEqual([]);
});
