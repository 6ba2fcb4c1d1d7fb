/*
 * Checks the calculations behind the stirrup and steel table dialogs without opening them. Text
 * goes through the parsers and counters directly, and the cases compare numbers, exact messages or
 * null.
 */
import { expect, it } from "vitest";
import { conGanchos } from "./DialogoTablaAcero";
import { contarEstribos, leerDist, leerDistribucionEstribos } from "./estribos";

// First row: each end takes 0.05 + 8 × 0.10 = 0.85 m, leaving 1.30 m; ⌈1.30 ÷ 0.25⌉ − 1 = 5, plus
// 18 gives 23. The second writes the same distribution loosely, and its empty detail matches any
// text.
it.each([
  [3, "1@0.05, 8@0.10, rto@0.25", 23, "2 extremos × 9 = 18; centro 1.30 m @ 0.25 → 5; total 23"],
  [3, "1@.05; 8@,10 c/ext. resto. @ 0.25", 23, ""],
  [2, "1@0.05, 8@0.10", 18, "el centro (0.30 m) queda sin estribos"],
])("luz %s con %s: %s estribos", (luz, distribucion, n, detalle) => {
  const cuenta = contarEstribos(luz, distribucion);
  expect(cuenta).toMatchObject({ ok: true, n, detalle: expect.stringContaining(detalle) });
});

it.each([
  [1, "1@0.05, 8@0.10", "La distribución de los extremos (2 × 0.85 m) no entra en la luz de 1.00 m."],
  [Number.NaN, "1@0.05", "Escriba la luz libre en metros (mayor que 0)."],
  [1001, "1@0.05", "Escriba la luz libre en metros (mayor que 0)."],
  [3, "", "Escriba la distribución como 1@0.05, 8@0.10, rto@0.25."],
])("luz %s con «%s» no se cuenta", (luz, distribucion, error) => {
  expect(contarEstribos(luz, distribucion)).toEqual({ ok: false, error });
});

// One reason each: two rest terms, a count of 0, a count above the limit, zero spacing and
// trailing words.
it.each(["r@0.2, rto@0.3", "0@0.1", "1001@0.1", "3@0", "3@0.1 varios"])("no se entiende «%s»", escrita => {
  expect(leerDistribucionEstribos(escrita)).toBeNull();
});

it("una barra guarda su luz y su distribución", () => {
  expect(leerDist("3.00 | 1@0.05, rto@0.25")).toEqual({ luz: "3.00", distribucion: "1@0.05, rto@0.25" });
  expect(leerDist(null)).toEqual({ luz: "", distribucion: "1@0.05, 8@0.10, rto@0.25" });
});

// The three rows share one object, so conGanchos must build new rows instead of altering them.
it("los ganchos de la norma no borran lo que ella no trata", () => {
  const propia = { kgm: "1", gancho: "9", ganchoEstribo: "9", empalme: "9" };
  const tabla = { "6mm": propia, "1/2": propia, "1 1/8": propia };
  const cargada = conGanchos(tabla, ({ gancho, ganchoEstribo }) => ({ gancho, ganchoEstribo }));
  expect(cargada["6mm"]).toEqual(propia);
  expect(cargada["1/2"]).toEqual({ ...propia, gancho: "0.223", ganchoEstribo: "0.177" });
  expect(cargada["1 1/8"]!.ganchoEstribo).toBe("9");
});
