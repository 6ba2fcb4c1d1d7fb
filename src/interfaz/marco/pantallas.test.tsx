/*
 * Checks the three errors of unirPantallas, with one stub component standing in for each screen,
 * and that the real registry has as many entries as there are fichas.
 */
import { expect, it } from "vitest";
import { FICHAS_PANTALLA } from "./fichas";
import { PANTALLAS, unirPantallas } from "./pantallas";

const Pantalla = () => null;
const COMPONENTES = Object.fromEntries(FICHAS_PANTALLA.map(({ id }) => [id, Pantalla]));

it("ninguna pantalla falta, sobra ni está dos veces", () => {
  const { panel, ...otras } = COMPONENTES;
  expect(() => unirPantallas(FICHAS_PANTALLA, [{ COMPONENTES: otras }])).toThrow("panel");
  // partida is refused as unknown before the missing screens are looked for.
  expect(() => unirPantallas(FICHAS_PANTALLA, [{ COMPONENTES: { partida: Pantalla } }])).toThrow("partida");
  expect(() =>
    unirPantallas(FICHAS_PANTALLA, [{ COMPONENTES }, { COMPONENTES: { panel: Pantalla } }]),
  ).toThrow("dos veces");
  expect(PANTALLAS).toHaveLength(FICHAS_PANTALLA.length);
});
