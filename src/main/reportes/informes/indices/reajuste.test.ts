import type { FormulaAdicionalPublica } from "@marevia/engine/tipos";
import { expect, it } from "vitest";
import { resultadoDePrueba } from "../../../servicios/resultado-de-prueba";
import { filasDe, titulosDe } from "../../html-de-prueba";
import { type DatosInei, type OpcionesReajuste, reajuste } from "./reajuste";

type Monomio = Parameters<typeof reajuste>[2][number];
type Indice = Parameters<typeof reajuste>[3][number];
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
const termino = (num: number) => ({ num, elem: `E${num}`, iad: 0.5, iam: null, p: [0.505, "#N/A", null] });
const hoja = {
  terminos: [termino(1), termino(2), { ...termino(3), elem: "" }],
  k: { iad: 1.01, iam: null, p: [1.01, "#N/A", null] },
};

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
const filaDe = (html: string, rotulo: string) => filasDe(html).findLast(([primera]) => primera === rotulo);

it.each<[string, Partial<Ka>, string[]]>([
  ["sin adelanto directo", { directo: false }, ["No aplica", ""]],
  ["con el literal 7 E", { literal: true }, ["No se usa", ""]],
  ["con los materiales en otro monomio", { monoMat: 1 }, ["0.500", "No se usa"]],
])("%s, cada Ka dice por qué no hay número", (_, opciones, ka) => {
  expect(filaDe(imprimir({ ka: opciones }), "2 E2")).toEqual(["2 E2", ...ka, "0.505", "Falta índice", ""]);
});

it("la fórmula de un adicional empieza en su período", () => {
  const formula = { formula: "AD-1", estado: "OK", sumaCoef: 0.5, k: { p: ["#N/A", 1.02, 1.03] } };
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
  expect(
    filasDe(html)
      .slice(1, 3)
      .map(([mes]) => mes),
  ).toEqual(["2025-01", "2025-02"]);
  expect(filaDe(html, "K")).toEqual(["K", "1.0100", "No aplica", "1.0100", "Falta índice", ""]);
});
