/*
 * Checks the hash, the choice of formulas that a closing uses, and which later edits change its
 * fingerprints. The tests share one small project, and obra rebuilds it with the tables that a
 * case replaces. Fingerprints taken from the untouched project act as the saved closing, and
 * huellaCambiada compares them with the edited one.
 */
import { describe, expect, it } from "vitest";
import { completa } from "./completa";
import { formulasDelCierre, hash, huellaCambiada, huellaFormula, huellaIndices } from "./huellas";
import { type Campos, tabla } from "./obra-de-prueba";

it("la función de huella es cyrb53", () => {
  // Valores publicados para "a" y "revenge".
  expect([hash("a"), hash("revenge")].map(h => Number.parseInt(h, 16))).toEqual([
    7929297801672961, 4051478007546757,
  ]);
  // The number has 53 bits, at most 14 hexadecimal digits; the zero padding keeps the length
  // fixed.
  expect(hash("").length).toBe(14);
});

const OBRA: Campos = { inicio: "2024-01-10", base_io: "1992" };
/**
 * Rows without formula belong to the contract's own formula, whose key is "".
 */
const MONOMIOS: Campos[] = [
  { num: 1, coef: 0.6, iu: "47", io: 100 },
  { num: 2, coef: 0.4, iu: "21", io: 100 },
  { formula: "Ad-1", num: 1, coef: 1, iu: "47", io: 120 },
  { formula: "F2", num: 1, coef: 1, iu: "39", io: 130 },
];
const INDICES: Campos[] = [
  { num: 1, per: 1, valor: 101 },
  { num: 1, per: 2, valor: 102 },
  { formula: "F2", num: 1, per: 2, valor: 131 },
];
/**
 * One item for each route: A stays with the contract formula, B reaches "Ad-1" through its
 * document and C reaches "F2" through its subpresupuesto S2.
 */
const CONTRATO: Campos[] = [
  { cod: "A", origen: "Base", subp: "S1" },
  { cod: "B", origen: "Adicional", doc: "AD-1", subp: "S1" },
  { cod: "C", origen: "Base", subp: "S2" },
];

/**
 * A table given here replaces the default one entirely, while obra is merged over the default
 * fields.
 */
interface Cambios {
  obra?: Campos;
  monomios?: Campos[];
  indices?: Campos[];
  adelantos?: Campos[];
}
const obra = (c: Cambios = {}) =>
  completa({
    proyecto: { id: "proyecto", ord: 0, ...OBRA, ...c.obra },
    reajusteMonomios: tabla(c.monomios ?? MONOMIOS),
    reajusteIndices: tabla(c.indices ?? INDICES),
    contrato: tabla(CONTRATO),
    subpresupuestos: tabla([{ cod: "S1" }, { cod: "S2", formula: "F2" }]),
    adelantos: tabla(c.adelantos ?? []),
  });

describe("fórmulas de un cierre", () => {
  it("las de las partidas con avance; el documento del adicional va antes que su subpresupuesto", () => {
    // A starts with a cacum of 0 and so does not count as progress; the codes passed in get 5. The
    // lower-case "a" must still find item A.
    const con = (...codigos: string[]) => [
      ...formulasDelCierre(obra(), () => [
        { cod: "A", cacum: 0 },
        ...codigos.map(cod => ({ cod, cacum: 5 })),
      ]),
    ];
    expect(con("a")).toEqual([""]);
    expect(con("B")).toEqual(["", "Ad-1"]);
    expect(con("C")).toEqual(["", "F2"]);
  });

  it("el subpresupuesto que guardó el cierre vale más que el de hoy", () => {
    // The contract puts A in S1, but the detail row says "s2", and that one decides despite the
    // different case.
    expect(formulasDelCierre(obra(), () => [{ cod: "A", cacum: 5, subp: "s2" }])).toContain("F2");
  });
});

describe("cambios después de un cierre", () => {
  // Only A has progress, so the closing depends on formula "" alone. That is why editing the "F2"
  // row further down changes nothing.
  const detalle = [{ cod: "A", cacum: 5 }];
  const formulas = formulasDelCierre(obra(), () => detalle);
  const cierre = {
    huella_formula: huellaFormula(obra(), formulas, "h2", { per: 2 }),
    huella_indices: huellaIndices(obra(), 2, formulas),
  };
  // Returns copies, so the shared constants stay intact between cases.
  const cambiar = (i: number, campos: Campos, filas: Campos[]) =>
    filas.map((f, k) => (k === i ? { ...f, ...campos } : f));

  // The two booleans are the expected changes in formula and in indices. The closing is of period
  // 2: an advance dated 28 February falls within it and counts, while one of 1 March comes later,
  // so its date and its iad are left out of the fingerprint.
  it.each<[string, Cambios, boolean, boolean]>([
    ["nada", {}, false, false],
    ["el orden de los monomios", { monomios: [...MONOMIOS].reverse() }, false, false],
    ["un coeficiente", { monomios: cambiar(0, { coef: 0.5 }, MONOMIOS) }, true, false],
    ["una fórmula sin avance", { monomios: cambiar(3, { io: 1 }, MONOMIOS) }, false, false],
    ["el índice del período", { indices: cambiar(1, { valor: 103 }, INDICES) }, false, true],
    ["el índice de otro período", { indices: cambiar(0, { valor: 103 }, INDICES) }, false, false],
    [
      "un adelanto posterior, con sus índices",
      { obra: { fecha_ad_dir: "2024-03-01" }, monomios: cambiar(1, { iad: 110 }, MONOMIOS) },
      false,
      false,
    ],
    ["un adelanto de entonces", { obra: { fecha_ad_dir: "2024-02-28" } }, true, false],
    [
      "un adelanto de materiales",
      { adelantos: [{ tipo: "Materiales", monto: 5, fecha: "2024-02-01" }] },
      true,
      false,
    ],
  ])("%s", (_, cambios, formula, indices) => {
    expect(huellaCambiada(obra(cambios), 2, () => detalle, cierre)).toEqual({ formula, indices });
  });

  it("el Ka de un adelanto posterior solo cuenta si el período lo amortizó", () => {
    // The advance of June is later than period 2, so its iad is blanked and 110 or 111 give the
    // same fingerprint. A non-zero adir brings it back; an adir of 0 is the same as none.
    const con = (iad: number) =>
      obra({ obra: { fecha_ad_dir: "2024-06-01" }, monomios: cambiar(1, { iad }, MONOMIOS) });
    const huella = (iad: number, adir: number) => huellaFormula(con(iad), formulas, "h2", { per: 2, adir });
    expect(huella(110, 0)).toBe(huella(111, 0));
    expect(huella(110, 50)).not.toBe(huella(111, 50));
  });

  it("los primeros cierres se comparan sin adelantos; uno sin reajuste no cambia nunca", () => {
    // An "h1" fingerprint covers only the monomials, without the iad fields or the advance dates,
    // so adding both afterwards leaves it equal.
    const h1 = { huella_formula: huellaFormula(obra(), new Set([""]), "h1") };
    expect(h1.huella_formula).toMatch(/^h1:[0-9a-f]{14}$/);
    const despues = obra({
      obra: { fecha_ad_dir: "2024-01-15" },
      monomios: cambiar(1, { iad: 1 }, MONOMIOS),
    });
    expect(huellaCambiada(despues, 2, () => detalle, h1)).toEqual({ formula: false, indices: false });
    // With no saved fingerprint there is nothing to compare, and both answers are false.
    expect(huellaCambiada(despues, 2, () => detalle, {})).toEqual({ formula: false, indices: false });
  });
});
