/*
 * Checks what the form fills in when a partida is chosen, when a quantity exceeds what the partida
 * has left, and when an activity becomes a milestone. The functions are pure, so each test passes
 * the current values and the clean ones that the form opened with. The difference between the two
 * is what marks a field as typed by hand.
 */
import type { DocumentoGestion } from "@marevia/shared/gestion/modelo";
import { expect, test } from "vitest";
import { avisoAlcance, comoHito, conPartida } from "./actividad-nueva";
import { fueraDeLista } from "./campos";
import type { MetaPartida } from "./metas";

const PARTIDAS = [
  { cod: "02.01", desc: "Zapatas", und: "m3", vigente: 12 },
  { cod: "03.02", desc: "Tarrajeo", und: "m2", vigente: 296 },
] as MetaPartida[];
/**
 * Has an id but no name, which is what makes it count as new.
 */
const NUEVA = { id: "a", nombre: "", cantidad: 1, unidad: "m", partida: "" };
const ZAPATAS = { partida: "02.01", nombre: "Zapatas", cantidad: 12, unidad: "m3" };

/**
 * Activity "b" leaves 296 - 200 = 96 of 03.02. The 5 of "a" do not reduce 02.01, because an
 * activity never competes with itself, so all 12 stay available.
 */
const G = {
  actividades: [
    { id: "b", partida: "03.02", cantidad: 200 },
    { id: "a", partida: "02.01", cantidad: 5 },
  ],
} as unknown as DocumentoGestion;

test.each([
  ["llena una actividad nueva", NUEVA, "02.01", ZAPATAS],
  [
    "reemplaza lo que trajo la anterior, con lo que falta repartir",
    { ...NUEVA, ...ZAPATAS },
    "03.02",
    { partida: "03.02", nombre: "Tarrajeo", cantidad: 96, unidad: "m2" },
  ],
  [
    "respeta lo escrito a mano",
    { ...NUEVA, nombre: "Zapatas del eje 1", cantidad: 4 },
    "02.01",
    { partida: "02.01", unidad: "m3" },
  ],
  [
    "que no existe se dice en su campo, y lo que trajo la anterior se va",
    { ...NUEVA, ...ZAPATAS },
    "99.99",
    { partida: fueraDeLista("99.99"), nombre: "", cantidad: 1, unidad: "m" },
  ],
])("la partida elegida %s", (_, valores, codigo, cambia) => {
  expect(conPartida(G, PARTIDAS, codigo, valores, NUEVA)).toEqual(cambia);
});

// Its clean values already have id and name, so name and quantity are kept.
test("en una actividad que ya estaba solo cambia la unidad", () => {
  const guardada = { ...NUEVA, nombre: "Muro", cantidad: 8 };
  expect(conPartida(G, PARTIDAS, "03.02", guardada, guardada)).toEqual({ partida: "03.02", unidad: "m2" });
});

test.each([
  [{ cantidad: 96 }, ""],
  [{ cantidad: 97 }, /tiene 296 m2 .* dejan 96 a esta/],
  [{ cantidad: 0 }, /dejan 96/],
  [{ partida: "02.01", cantidad: 12 }, ""],
])("con %o se dice si la partida no alcanza", (cambio, aviso) => {
  // An empty string would match any text, so the anchored pattern is what proves that there is no
  // warning.
  expect(avisoAlcance(G, PARTIDAS, { ...NUEVA, partida: "03.02", ...cambio })).toMatch(aviso || /^$/);
});

test("un hito no pide cantidad ni unidad", () => {
  const hito = { duracion: 0, cantidad: "", unidad: "" };
  expect(comoHito(hito, hito)).toEqual({ duracion: 0, cantidad: 1, unidad: "hito" });
  // The unit "m" equals the clean one, so nobody typed it and "hito" may replace it.
  expect(comoHito({ ...NUEVA, duracion: 0 }, NUEVA), "venía en metros").toMatchObject({ unidad: "hito" });
  for (const otra of [
    { ...hito, duracion: 3 },
    { ...hito, resumen: true },
  ])
    expect(comoHito(otra, hito)).toBe(otra);
});
