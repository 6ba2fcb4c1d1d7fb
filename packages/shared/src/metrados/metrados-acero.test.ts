/*
 * Covers the reading of handwritten bar diameters, the hook lengths computed from bar size, and
 * the steel table each project may override. The table cases follow both directions:
 * `normalizarTablaAcero` checks and reduces what is entered, and `tablaAcero` merges what was
 * stored over the standard weights.
 */
import { describe, expect, it } from "vitest";
import {
  diamDePeso,
  etiquetaDiam,
  GANCHOS_E060,
  ganchoCorte,
  normalizarDiam,
  normalizarTablaAcero,
  tablaAcero,
} from "./metrados-acero";

describe("diámetros", () => {
  // A # number counts eighths of an inch, so #4 is 1/2. Well-formed sizes missing from the table,
  // such as 10 mm or 1½, give null.
  it.each([
    ['Ø 1/2"', "1/2"],
    ["3/8 pulg.", "3/8"],
    ["½", "1/2"],
    ["1-1/8", "1 1/8"],
    ['1 1/8"', "1 1/8"],
    ["ø6 mm", "6mm"],
    ["12,0 mm", "12mm"],
    ["#4", "1/2"],
    ["# 11", "1 3/8"],
    ["Otro", "otro"],
    ["10 mm", null],
    ["1½", null],
    ["", null],
    [null, null],
  ])("%s se lee %s", (escrito, diam) => {
    expect(normalizarDiam(escrito)).toBe(diam);
  });

  it("uno fuera de la tabla se nombra por su peso", () => {
    expect([etiquetaDiam("1/2"), etiquetaDiam("otro", 2.500039), etiquetaDiam(null)]).toEqual([
      '1/2"',
      "otro (2.5 kg/m)",
      "",
    ]);
    expect([diamDePeso(0.994), diamDePeso(2.5), diamDePeso("0.994")]).toEqual(["1/2", null, null]);
  });
});

it("los ganchos son los de la norma E.060, al milímetro superior", () => {
  // For 12.7 mm at 90°, the arc is π · 88.9 / 4 = 69.82 and the straight end 12 · 12.7 = 152.4;
  // 222.22 rounds up to 223 mm. The order is 90°, 180°, stirrup.
  const media = [0.223, 0.205, 0.177];
  expect(Object.values(GANCHOS_E060.get("1/2")!)).toEqual(media);
  expect(Object.values(GANCHOS_E060.get("3/4")!)).toEqual([0.334, 0.286, 0.31]);
  // Bars over 25.4 mm have no stirrup hook.
  expect(Object.values(GANCHOS_E060.get("1 3/8")!)).toEqual([0.683, 0.65, null]);
  expect(ganchoCorte("6mm", 90)).toBeNull();
});

describe("tabla de acero de la obra", () => {
  it("guarda solo lo que difiere de la estándar", () => {
    // The 5/8 weight equals the standard one, so its entry ends up empty and is dropped.
    const dada = { "5/8": { kgm: 1.552 }, "1/2": { kgm: "1,01", gancho: "0,25", empalme: "" } };
    const { ok, ...resto } = normalizarTablaAcero(dada);
    expect([ok, resto]).toEqual([true, { json: '{"1/2":{"kgm":1.01,"gancho":0.25}}' }]);
    expect(normalizarTablaAcero({ "5/8": { kgm: 1.552 } })).toEqual({ ok: true, json: null });
  });

  // The key is checked before its values, so an unknown diameter fails even when empty. Text such
  // as "x" becomes NaN, which fails the range test.
  it.each([
    [{ "10mm": {} }, "Diámetro desconocido en la tabla de acero: 10mm"],
    [{ "1/2": { kgm: 0 } }, 'Ø 1/2": el kg/m debe ser mayor que 0.'],
    [
      { "1/2": { ganchoEstribo: 100.5 } },
      'Ø 1/2": la longitud de gancho de estribo debe estar entre 0 y 100 m.',
    ],
    [{ "1/2": { empalme: "x" } }, 'Ø 1/2": la longitud de empalme debe estar entre 0 y 100 m.'],
    ["[1]", "La tabla de acero no es válida."],
    ["{", "La tabla de acero no es válida."],
  ])("rechaza %j", (dada, error) => {
    expect(normalizarTablaAcero(dada)).toEqual({ ok: false, error });
  });

  it("una guardada que no se entiende vale como vacía", () => {
    expect(tablaAcero("{mal").get("1/2")).toMatchObject({ kgm: 0.994, gancho: null, propio: false });
    // Stored lengths must already be numbers: the text "0.2" reads as null here, though it is
    // accepted on entry.
    expect(tablaAcero('{"1/2":{"kgm":1.01,"gancho":"0.2"}}').get("1/2")).toMatchObject({
      kgm: 1.01,
      gancho: null,
      propio: true,
    });
  });
});
