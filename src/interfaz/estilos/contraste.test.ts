/*
 * Reads the theme stylesheet as text, extracts its colour variables for the light and dark themes,
 * and computes contrast ratios for the text and background pairs listed here. Each theme runs
 * through the same pairs, so a colour changed in the stylesheet is checked without touching this
 * test.
 */
import { readFileSync } from "node:fs";
import { expect, it } from "vitest";

const hoja = readFileSync(new URL("./tema.css", import.meta.url), "utf8");

/**
 * Matches only lowercase six-digit hex values written as "--name: #rrggbb;" with one space. A
 * colour in another notation is not collected, and a pair that needs it then throws.
 */
const variables = (bloque: string) =>
  Object.fromEntries([...bloque.matchAll(/--([\w-]+): (#[0-9a-f]{6});/g)].map(m => [m[1]!, m[2]!]));
const [claro = "", oscuro = ""] = hoja.split(':root[data-tema="oscuro"]');
/**
 * Dark values are laid over the light ones, so a variable the dark block does not redefine is
 * tested with its light value.
 */
const TEMAS = { claro: variables(claro), oscuro: { ...variables(claro), ...variables(oscuro) } };

/**
 * WCAG relative luminance, from 0 for #000000 to 1 for #ffffff. Offsets 1, 3 and 5 skip the "#".
 */
function luminancia(color: string): number {
  const [r = 0, g = 0, b = 0] = [1, 3, 5].map(i => {
    const canal = Number.parseInt(color.slice(i, i + 2), 16) / 255;
    return canal <= 0.03928 ? canal / 12.92 : ((canal + 0.055) / 1.055) ** 2.4;
  });
  return 0.2126 * r + 0.7152 * g + 0.0722 * b;
}

/**
 * Sorting puts the lighter colour on top, so argument order does not matter; black on white gives
 * 1.05 / 0.05 = 21.
 */
function contraste(a: string, b: string): number {
  const [clara = 0, oscura = 0] = [luminancia(a), luminancia(b)].sort((x, y) => y - x);
  return (clara + 0.05) / (oscura + 0.05);
}

const FONDOS = ["bg-pagina", "bg-superficie", "bg-elevada", "bg-hundida", "gr-cabecera", "gr-calculada"];
const SOBRE_TODO = ["tx", "tx-2", "tx-3", "primario-tx"];
const PAREJAS = [
  ...SOBRE_TODO.flatMap(texto => FONDOS.map(fondo => [texto, fondo])),
  ...["ok", "rev", "err", "info"].flatMap(estado => [
    [`${estado}-tx`, `${estado}-tenue`],
    [`${estado}-tx`, "bg-superficie"],
    [`${estado}-tx`, "gr-calculada"],
  ]),
  ...["gr-titulo", "gr-titulo-2", "gr-grupo", "primario-tenue"].map(fondo => ["tx", fondo]),
  ["tx-2", "neutra-tenue"],
  ["tx-2", "bg-paso"],
  ["sobre-color", "primario"],
  ["sobre-color", "primario-paso"],
  ["sobre-color", "err"],
  ["sobre-color", "err-paso"],
];

it.each(Object.entries(TEMAS))("en el tema %s todo texto contrasta 4.5 con su fondo", (_, tema) => {
  const flojas = PAREJAS.map(
    ([texto, fondo]) => [texto, fondo, contraste(tema[texto!]!, tema[fondo!]!)] as const,
  )
    .filter(([, , valor]) => !(valor >= 4.5))
    .map(([texto, fondo, valor]) => `${texto} sobre ${fondo}: ${valor.toFixed(2)}`);
  expect(flojas).toEqual([]);
  expect(contraste(tema["borde-campo"]!, tema["bg-superficie"]!)).toBeGreaterThan(3);
});
