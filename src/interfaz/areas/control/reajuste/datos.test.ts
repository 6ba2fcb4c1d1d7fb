/*
 * Checks how the stored monomios and indices become grid rows and how edited cells become records
 * again. A contract formula and an additional one are built from the same data, and the edits are
 * resolved against the rows that filasIndice produced, since a row's id is what leads back to its
 * monomio and field.
 */
import { expect, it } from "vitest";
import {
  type DatosReajuste,
  FormulaElegida,
  filasIndice,
  filasMonomio,
  indicesEscritos,
  tiposEscritos,
} from "./datos";

/**
 * Both formulas share monomio 2 and period 1, so only the formula field can keep their records
 * apart.
 */
const DATOS = {
  monomios: [
    { id: "a", num: 2, formula: null, elem: "Acero", iu2: "03" },
    { id: "b", num: 2, formula: "AD-01", elem: "Cemento", iu2: null },
  ],
  indices: [
    { id: "i", num: 2, per: 1, formula: null, valor: 101, valor2: 99 },
    { id: "j", num: 2, per: 1, formula: "AD-01", valor: 50, valor2: null },
  ],
  reajuste: { estado: "OK", monomios: [{ num: 2, est: "OK" }], formulasAd: [] },
} as unknown as DatosReajuste;

const contrato = new FormulaElegida(DATOS, "");
const adicional = new FormulaElegida(DATOS, "AD-01");

it("hay ocho monomios aunque solo uno esté registrado, y cada fórmula tiene los suyos", () => {
  expect(filasMonomio(contrato)).toHaveLength(8);
  expect(filasMonomio(contrato)[1]).toMatchObject({ id: "mon-2", elem: "Acero", est: "OK" });
  expect(filasMonomio(adicional)[1]).toMatchObject({ id: "mon-2", elem: "Cemento", est: "" });
  expect(adicional.estado).toBe("Sin fórmula");
});

it("un monomio con dos índices tiene dos filas, y cada celda se guarda en su lugar", () => {
  const filas = filasIndice(contrato);
  // Eight monomios plus the extra row for the second index of monomio 2.
  expect(filas).toHaveLength(9);
  expect(filas[2]).toMatchObject({ id: "idx2-2", p1: 99 });
  expect(indicesEscritos([{ id: "idx2-2", p1: 98, p3: 97 }], filas, contrato)).toEqual([
    { num: 2, per: 1, valor2: 98 },
    { num: 2, per: 3, valor2: 97 },
  ]);
  // Monomio 1 doesn't exist in this formula and has nothing saved, so its pasted blank must
  // produce no record.
  const pegadas = [
    { id: "idx-1", p1: null },
    { id: "idx-2", p1: 51 },
  ];
  expect(indicesEscritos(pegadas, filasIndice(adicional), adicional)).toEqual([
    { num: 2, per: 1, formula: "AD-01", valor: 51 },
  ]);
});

it("un período con índices definitivos ya no tiene ninguno a cuenta", () => {
  expect(tiposEscritos([{ id: "tipo", p1: "Definitivo", p2: "Provisional" }])).toEqual([
    { per: 1, tipo: "Definitivo", a_cuenta: null },
    { per: 2, tipo: "Provisional" },
  ]);
});
