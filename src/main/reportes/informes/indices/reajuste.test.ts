/*
 * Tests the readjustment report at two levels. Small hand-made results check the wording of single
 * cells: missing Ka values, the start of an additional's formula, INEI factors and the rounding
 * line. A complete three-formula work is then calculated by the engine, and its printed figures
 * are used to rebuild K, the readjustments and the deductions, so that what a reader sees is
 * enough to repeat the calculation.
 */
import type { FormulaAdicionalPublica } from "@marevia/engine/tipos";
import { expect, it } from "vitest";
import { proyectoDe } from "../../../servicios/filas";
import { calcular } from "../../../servicios/presupuesto-de-prueba";
import { resultadoDePrueba } from "../../../servicios/resultado-de-prueba";
import type { CtxReporte } from "../../contexto";
import { filasDe, titulosDe } from "../../html-de-prueba";
import { obraDeTresFormulas } from "../../xlsx/obra-de-prueba";
import { cuerpoReajuste, type DatosInei, type OpcionesReajuste, reajuste } from "./reajuste";
import { htmlDeducciones, modeloDeducciones } from "./reajuste-deducciones";

type Monomio = Parameters<typeof reajuste>[2][number];
type Indice = Parameters<typeof reajuste>[3][number];
/**
 * Leaves out the start periods because `imprimir` builds that map from `desde`.
 */
type Ka = Omit<OpcionesReajuste, "desdeFormula">;

const KA: Ka = {
  ...{ directo: true, materiales: true, avance: false, literal: false, monoMat: null },
  regimen: "Ley 30225",
};
const monomio = (num: number, formula = "") =>
  ({ num, elem: `E${num}`, coef: 0.5, io: 100, formula }) as Monomio;
const indice = (num: number, per: number, formula = "") =>
  ({ num, per, valor: 100 + per, formula }) as Indice;
const factor = (mes: string) => ({ mes, factor: 1.001, rj: "RJ" }) as DatosInei["factores"][number];
/**
 * The three periods cover a number, an error and an empty value, which must print as 0.505, "Falta
 * índice" and a blank.
 */
const termino = (num: number) => ({ num, elem: `E${num}`, iad: 0.5, iam: null, p: [0.505, "#N/A", null] });
const hoja = {
  terminos: [termino(1), termino(2), { ...termino(3), elem: "" }],
  k: { iad: 1.01, iam: null, p: [1.01, "#N/A", null] },
};

/**
 * Each field departs from the base case in one respect; a case that omits them all prints the
 * plain report.
 */
interface Caso {
  ka?: Partial<Ka>;
  formula?: Partial<FormulaAdicionalPublica>;
  desde?: number;
  inei?: true;
}
const imprimir = ({ ka, formula, desde, inei }: Caso) =>
  reajuste(
    resultadoDePrueba({ config: { inei }, reajuste: { ...hoja, formulasAd: formula ? [formula] : [] } }),
    3,
    [monomio(1), monomio(2), monomio(1, "AD-1 ")],
    [indice(1, 1), indice(2, 1), indice(1, 2, "AD-1")],
    { ...KA, ...ka, desdeFormula: new Map(desde ? [["AD-1", desde]] : []) },
    {
      factores: [factor("2025-02"), factor("2025-01")],
      ...{ tipo: null, area: null, fechaPpto: null, desde: null },
    },
  );
/**
 * Takes the last match because the same label can appear in more than one table.
 */
const filaDe = (html: string, rotulo: string) => filasDe(html).findLast(([primera]) => primera === rotulo);

// The expected pairs are the Ka cells for the direct and the material advance. With materials on
// monomial 1, element 2 keeps its 0.500 for the direct advance but has no use in the other.
it.each<[string, Partial<Ka>, string[]]>([
  ["sin adelanto directo", { directo: false }, ["No aplica", ""]],
  ["con el literal 7 E", { literal: true }, ["No se usa", ""]],
  ["con los materiales en otro monomio", { monoMat: 1 }, ["0.500", "No se usa"]],
])("%s, cada Ka dice por qué no hay número", (_, opciones, ka) => {
  expect(filaDe(imprimir({ ka: opciones }), "2 E2")).toEqual(["2 E2", ...ka, "0.505", "Falta índice", ""]);
});

it("la fórmula de un adicional empieza en su período", () => {
  // The first K is an error and the second is 1.02, so with no fixed start the formula begins in
  // period 2.
  const formula = {
    formula: "AD-1",
    estado: "OK",
    sumaCoef: 0.5,
    k: { iad: null, iaav: null, p: ["#N/A", 1.02, 1.03] },
  };
  const html = imprimir({ formula });
  expect(titulosDe(html).at(-1)).toBe("Fórmula del adicional AD-1 (RLCE 38.3) · OK");
  expect(filaDe(html, "K del adicional (al milésimo)")!.slice(1)).toEqual(["—", "1.020", "1.030"]);
  expect(html).toContain("períodos anteriores al período 2,");
  // Su documento puede fijarlo más tarde; un K ya calculado se muestra igual.
  expect(imprimir({ formula, desde: 3 })).toContain("anteriores al período 3,");
});

it("con factores del INEI no hay fórmula, y K va al diezmilésimo", () => {
  const html = imprimir({ ka: { materiales: false }, inei: true });
  expect(titulosDe(html).map(titulo => titulo.split(" · ")[0])).toEqual([
    "Factores de reajuste del INEI para edificación",
    "K por período",
  ]);
  // The factors are supplied with February first, so this also proves that they are sorted by
  // month.
  expect(
    filasDe(html)
      .slice(1, 3)
      .map(([mes]) => mes),
  ).toEqual(["2025-01", "2025-02"]);
  // Four decimals under INEI: 1.01 prints as 1.0100.
  expect(filaDe(html, "K")).toEqual(["K", "1.0100", "No aplica", "1.0100", "Falta índice", ""]);
});

// Works from printed text wherever it can, because hidden precision would defeat the purpose. The
// engine's result serves just for the total readjustment and for building the deductions.
it("con sus cifras impresas se rehacen K, el reajuste de cada fórmula y lo que se deduce", () => {
  const sesion = obraDeTresFormulas();
  const r = calcular(sesion);
  const contexto = { sesion, resultado: () => r, np: 2, proyecto: proyectoDe(sesion), opciones: {} };
  const { cuerpo } = cuerpoReajuste(contexto as unknown as CtxReporte);
  const filas = filasDe(cuerpo);
  const cifra = (texto: string | undefined) => Number(texto?.replaceAll(",", ""));

  // El primer mes sigue en la base de la fórmula; el índice del segundo es de enero de 2026.
  const [mano, cemento, general] = filas.slice(1, 4);
  // Skipping two cells leaves the monthly indices, one column per period.
  const indices = filas.slice(6, 9).map(fila => fila.slice(2).map(cifra));
  const milesimo = (x: number) => Math.round(x * 1000) / 1000;
  // Each month reads its base index from its own column, 5 or 7, because the two months use
  // different bases. Labour and cement share a monomial, so their indices are weighted together
  // before dividing; each monomial is rounded to the thousandth before adding, as rounding just
  // the sum could change the last digit.
  const k = [5, 7].map((io, mes) => {
    const media = (uno: number, dos: number) => uno * cifra(mano![3]) + dos * cifra(cemento![3]);
    const arriba = media(indices[0]![mes]!, indices[1]![mes]!);
    const primero = (cifra(mano![4]) * arriba) / media(cifra(mano![io]), cifra(cemento![io]));
    return milesimo(primero) + milesimo((cifra(general![4]) * indices[2]![mes]!) / cifra(general![io]));
  });
  // The second rounding removes floating-point residue left by the addition.
  expect(filaDe(cuerpo, "K")!.slice(-2).map(cifra)).toEqual(k.map(milesimo));

  // Drops everything up to the table's header and also its total row, leaving one row per period
  // and formula.
  const porFormula = filas.slice(filas.findIndex(fila => fila[2] === "Fórmula") + 1, -1);
  expect(porFormula.map(fila => fila[2])).toEqual(["F1", "F2", "F1", "F2", "Adicional AD-01"]);
  // One decimal of tolerance, since the printed valuation, K and readjustment are each already
  // rounded.
  for (const [, , , valorizado, coeficiente, reajustado] of porFormula)
    expect(cifra(valorizado) * (cifra(coeficiente) - 1)).toBeCloseTo(cifra(reajustado), 1);
  const reajustes = r.calendario.slice(0, 2).reduce((suma, { reaj }) => suma + Number(reaj), 0);
  expect(cifra(filas.at(-1)!.at(-1))).toBeCloseTo(reajustes, 2);

  // The first period is closed and keeps its closing figure; the second is open and must be
  // reproduced by the recalculation.
  const deducciones = filasDe(htmlDeducciones(modeloDeducciones(sesion, r, 2), proyectoDe(sesion)));
  expect(deducciones.slice(1, 5).map(fila => [fila[3], fila.at(-1)])).toEqual([
    ["Directo · F1", "Del cierre"],
    ["Directo · F2", "Del cierre"],
    ["Directo · F1", "OK"],
    ["Directo · F2", "OK"],
  ]);
});

// The contract's formula gets 100 − 30.004 − 20.004 = 49.992, printed as 49.99. With 30.00 and
// 20.00 the lines reach 99.99, so a line of 0.01 is needed to arrive at 100.00.
it("lo que el redondeo de cada fórmula deja del mes tiene su línea, y el total es lo valorizado", () => {
  // The readjustment is zero because this case is about the valued amounts alone.
  const propia = (formula: string, base: number) => ({
    ...{ formula, estado: "OK", sumaCoef: 1, k: { iad: null, iaav: null, p: [1.028] } },
    periodos: [{ per: 1, base, k: 1.028, reaj: 0 }],
  });
  const r = resultadoDePrueba({
    calendario: [{ per: 1, mes: "May-26", v: 100, k: 1.025, reaj: 0 }],
    reajuste: { ...hoja, formulasAd: [propia("F2", 30.004), propia("AD-1", 20.004)] },
  });
  const filas = filasDe(reajuste(r, 1, [], [], { ...KA, desdeFormula: new Map() }));
  expect(filas.slice(-5).map(fila => [fila.at(-4), fila.at(-3)])).toEqual([
    ["F1", "49.99"],
    ["F2", "30.00"],
    ["Adicional AD-1", "20.00"],
    ["Diferencia por redondeo", "0.01"],
    ["Total", "100.00"],
  ]);
});
