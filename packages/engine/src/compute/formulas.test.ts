/*
 * Checks how the indices of a monomio are chosen and weighted, and which formulas a budget ends up
 * using. The index cases build a proposal by hand, with a single monomio, and pass it through
 * `indicesMonomios` with a small project around it. The last test goes through
 * `formulasDelPresupuesto` from tables of subpresupuestos and partidas. Several cases run under
 * both calculation models, switched by the project fields given to the helper.
 */
import { describe, expect, it } from "vitest";
import type { PropuestaPolinomica } from "../tipos";
import { formulasDelPresupuesto, indicesMonomios, OBS_SOLO_IPC } from "./formulas";
import { type Campos, preparar, proyecto, tabla } from "./obra-de-prueba";

/** Propuesta con un solo monomio; cada índice lleva su incidencia, de mayor a menor. */
function propuesta(incidencias: Record<string, number>): PropuestaPolinomica {
  // Las claves numéricas de un objeto salen ordenadas: el rango se toma de la incidencia.
  const filas = Object.entries(incidencias)
    .sort((a, b) => b[1] - a[1])
    .map(([iu, inc], i) => ({ iu, desc: `IU ${iu}`, costo: 1, inc, mono: 3, rank: i + 1, clave: "" }));
  const sinIu = { iu: "—", desc: "", costo: 0, inc: 0, mono: null, rank: "", clave: "" };
  // A single monomio, number 3, makes `indicesMonomios` return a single element, the one `indice`
  // reads.
  const mono = [{ num: 3, iu: "", desc: "", inc: 0, coefRed: 0, coef: 0, estado: "" }];
  // The rows are handed over from lowest to highest incidence, so the expected order is reached
  // only if the code sorts by `rank`.
  return { filas: filas.reverse(), sinIu, mono, suma: 1, sinMonomio: 0, estado: "OK" };
}

/**
 * By default `base_io` is null, which gives the current model. Passing `{}` keeps the value set by
 * `proyecto` and gives the previous one.
 */
function indice(incidencias: Record<string, number>, ajuste: Campos, obra: Campos = { base_io: null }) {
  const { ctx } = preparar({
    proyecto: { ...proyecto({ version_calculo: "1" }), ...obra },
    polinomicaMono: tabla([{ formula: "F2", mono: 3, ...ajuste }]),
  });
  const { ius, obs } = indicesMonomios(ctx, propuesta(incidencias), "F2")[0]!;
  return { ius: ius.map(x => [x.iu, x.w]), obs };
}

describe("índices de un monomio", () => {
  it("ponderado: porcentajes enteros de los tres mayores, y lo que falta va al primero", () => {
    const modo = { modo: "Promedio ponderado" };
    // The three largest add up to 0.10001 and each rounds to 33 %. The missing 1 % goes to 03, the
    // largest, and 48 is left out as the fourth.
    expect(indice({ "21": 0.0333, "03": 0.0334, "17": 0.03331, "48": 0.01 }, modo).ius).toEqual([
      ["03", 0.34],
      ["17", 0.33],
      ["21", 0.33],
    ]);
    // La entrada de la edición anterior lleva cuatro decimales.
    expect(indice({ "21": 0.1, "03": 0.2 }, modo, {}).ius).toEqual([
      ["03", 0.6667],
      ["21", 0.3333],
    ]);
    expect(indice({ "21": 0.1 }, modo)).toEqual({
      ius: [["21", null]],
      obs: "Aviso: con un solo IU, el promedio ponderado es el mismo índice",
    });
  });

  // Each row holds the title, the incidences, the adjustment of the monomio, the project fields,
  // the expected index and its remark. The IPC rows differ by model: the current one objects
  // whenever it shares the monomio, the previous one only when another index represents it.
  it.each<[string, Record<string, number>, Campos, Campos, string, string]>([
    ["sin elección, el mayor", { "21": 0.1, "03": 0.2 }, {}, { base_io: null }, "03", ""],
    ["el elegido", { "21": 0.1, "03": 0.2 }, { iu_rep: "21" }, { base_io: null }, "21", ""],
    [
      "un elegido de otro monomio",
      { "21": 0.1, "03": 0.2 },
      { iu_rep: "47" },
      { base_io: null },
      "03",
      "Revisar: el IU representativo 47 no está en el monomio 3",
    ],
    ["el IPC con otros índices", { "39": 0.2, "03": 0.1 }, {}, { base_io: null }, "39", OBS_SOLO_IPC],
    ["el IPC solo", { "39": 0.2 }, {}, { base_io: null }, "39", ""],
    ["el IPC representa, en la edición anterior", { "39": 0.2, "03": 0.1 }, {}, {}, "39", ""],
    ["otro representa al IPC, en la edición anterior", { "39": 0.1, "03": 0.2 }, {}, {}, "03", OBS_SOLO_IPC],
  ])("representativo: %s", (_, incidencias, ajuste, obra, iu, obs) => {
    expect(indice(incidencias, ajuste, obra)).toEqual({ ius: [[iu, null]], obs });
  });
});

it("las fórmulas del presupuesto salen de los subpresupuestos con partidas", () => {
  // Returns `multi`, the list and the formula of the first partida. Codes are written as "p0" and
  // looked up as "P0", which also checks that the keys are in upper case.
  const usadas = (subps: string[], codigo = (i: number) => `p${i}`) => {
    const { ctx, filas } = preparar({
      subpresupuestos: tabla([
        { cod: "S1", formula: null },
        { cod: "S2", formula: "F2" },
        { cod: "S3", formula: "F10" },
      ]),
      partidas: tabla(subps.map((subp, i) => ({ tipo: "Partida", cod: codigo(i), subp }))),
    });
    const { multi, lista, deCod } = formulasDelPresupuesto(ctx, filas("partidas"));
    return [multi, lista, deCod.get("P0")];
  };
  // "s2" finds S2 despite its case, and F10 goes after F2 because the order is numeric.
  expect(usadas(["S3", "s2", "S1"])).toEqual([true, ["F1", "F2", "F10"], "F10"]);
  // A single formula still counts as `multi` when it is not F1.
  expect(usadas(["S2"])).toEqual([true, ["F2"], "F2"]);
  // S9 is not in the table, so its partida falls to F1.
  expect(usadas(["S1", "S9"])).toEqual([false, ["F1"], "F1"]);
  // Un código repetido se observa en sus partidas, pero no quita una fórmula al presupuesto.
  expect(usadas(["S2", "S1"], () => "p0")).toEqual([true, ["F1", "F2"], "F1"]);
});
