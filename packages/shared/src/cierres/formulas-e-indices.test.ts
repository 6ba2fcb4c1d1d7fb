/*
 * Checks what may still change in price adjustment data once periods are closed, using a small
 * in-memory project. Two tests look directly at the derived sets: formulas in use and periods with
 * fixed indices. The case tables go through comprobar, which tries one change, compares the
 * rejection message and, where a rejection is expected, tries again with permissions. Row ids in
 * the cases are positions in the obra arrays, so inserting a row in the middle changes which row
 * later cases touch. Variants are spread copies, so obra keeps its values between tests.
 */
import { describe, expect, it, test } from "vitest";
import type { FilaObra } from "../base/tipos";
import { permisosDelRegistro } from "./anotaciones";
import { formulasUsadas } from "./formulas";
import { periodosConIndicesFijos } from "./indices";
import { type Caso, comprobar, lectorDePrueba, type Obra, rechazo } from "./obra-de-prueba";

// El período 1 cerró con índices definitivos; el 2, con provisionales.
const obra: Obra = {
  proyecto: [{ inicio: "2024-01-10", reaj_tipo: "Fórmula polinómica" }],
  cierres: [
    { per: 1, estado: "Cerrado", tipoidx: "Definitivo", ver_calc: "2" },
    { per: 2, estado: "Cerrado", tipoidx: "Provisional", ver_calc: "2" },
  ],
  cierre_detalle: [
    { per: 1, cod: "A", subp: "02", cacum: 5 },
    { per: 1, cod: "B", subp: "03", cacum: 0 },
    { per: 2, cod: "C", subp: "", cacum: 1 },
  ],
  contrato: [
    { cod: "A", subp: "02", origen: "Base" },
    { cod: "B", subp: "03", origen: "Base" },
    { cod: "C", origen: "Adicional", doc: "ad-01" },
  ],
  subpresupuestos: [
    { cod: "02", formula: "F2" },
    { cod: "03", formula: "F3" },
  ],
  reajuste_monomio: [
    { num: 1, elem: "Mano de obra", iu: "47", coef: 0.5, io: 100, iad: 101 },
    { num: 1, elem: "Acero", iu: "03", coef: 1, io: 100, formula: "F3" },
    { num: 2, elem: "Cemento", iu: "21", coef: 0.5, io: 100, iu_dic25: 120 },
    { num: 5 },
  ],
  reajuste_indice: [
    { num: 1, per: 1, valor: 110 },
    { num: 1, per: 2, valor: 111 },
    { num: 1, per: 3, valor: 112 },
    { num: 4, per: 1, valor: 103 },
  ],
  reajuste_tipo: [{ per: 2, tipo: "Provisional" }],
  iu: [{ cod: "47", desc: "Mano de obra" }, { cod: "03" }],
};

test("las fórmulas usadas salen de lo que valorizó cada cierre", () => {
  // A has cacum 5 in closed period 1 and brings in F2 through subpresupuesto 02. B has cacum 0 and
  // is skipped, so F3 stays out. C belongs to an additional whose doc "ad-01" is normalised to
  // "AD-01". The empty name stands for the contract formula and is in the set from the start.
  expect([...formulasUsadas(lectorDePrueba(obra))].sort()).toEqual(["", "AD-01", "F2"]);
});

test("los índices quedan fijos al cerrar con definitivos o al marcarlos después", () => {
  // Both closings carry ver_calc "2", so their closing type is read from tipoidx, not from
  // reajuste_tipo. Period 1 is therefore fixed in both runs, and period 2 joins once the table
  // says "Definitivo".
  const fijos = (tipo: string) => [
    ...periodosConIndicesFijos(lectorDePrueba({ ...obra, reajuste_tipo: [{ per: 2, tipo }] })),
  ];
  expect([fijos("Provisional"), fijos("Definitivo")]).toEqual([[1], [1, 2]]);
});

describe("fórmula", () => {
  // Monomio rows 1 and 3 have no formula name, so they belong to the contract formula, which is in
  // use; row 2 belongs to F3, which valued nothing. Filling iam passes because it was blank, while
  // iad already held 101. The same split decides the iu cases: code 47 is used by row 1, code 03
  // only by the F3 row.
  it.each<Caso>([
    ["un coeficiente", "reajuste_monomio", "1", { coef: 0.6 }, "la fórmula polinómica (elementos", "formula"],
    ["completar el índice de un adelanto", "reajuste_monomio", "1", { iam: 102 }, null],
    [
      "cambiarlo después",
      "reajuste_monomio",
      "1",
      { iad: 102 },
      "la fórmula polinómica (elementos",
      "formula",
    ],
    [
      "el enlace de base registrado",
      "reajuste_monomio",
      "3",
      { iu_dic25: 121 },
      "del monomio 2 lleva su Io",
      "indices",
    ],
    ["quitar un monomio", "reajuste_monomio", "3", null, "la fórmula polinómica (elementos", "formula"],
    ["una fórmula sin valorizar", "reajuste_monomio", "2", { coef: 0.9 }, null],
    ["un IU de la fórmula", "iu", "1", { cod: "48" }, "la fórmula polinómica (elementos", "formula"],
    ["su descripción", "iu", "1", { desc: "M.O." }, null],
    ["un IU de otra fórmula", "iu", "2", { base: "1992" }, null],
  ])("%s", (...caso) => comprobar(obra, caso));
});

describe("índices", () => {
  const FIJO = "está cerrado con índices definitivos (o sin tipo)";
  // Row 1 is in period 1 (definitive), row 2 in period 2 (provisional), row 3 in open period 3.
  // Row 4 has num 4, which no monomio carries, so it can be emptied or deleted although period 1
  // is closed. Num 5 does have a monomio row, but one without elem or iu, and that does not count
  // as a monomio.
  it.each<Caso>([
    ["uno definitivo", "reajuste_indice", "1", { valor: 1 }, `El período 1 ${FIJO}`, "indices"],
    ["completarle el segundo índice", "reajuste_indice", "1", { valor2: 1 }, null],
    ["uno provisional recibe su valor definitivo", "reajuste_indice", "2", { valor: 115 }, null],
    ["pero no se vacía", "reajuste_indice", "2", { valor: null }, `El período 2 ${FIJO}`, "indices"],
    ["ni se borra", "reajuste_indice", "2", null, `El período 2 ${FIJO}`, "indices"],
    [
      "uno abierto no entra en un período cerrado",
      "reajuste_indice",
      "3",
      { per: 2 },
      `El período 2 ${FIJO}`,
      "indices",
    ],
    ["uno repetido", "reajuste_indice", null, { num: 1, per: 2, valor: 9 }, "ya tiene ese índice", "indices"],
    ["uno que faltaba", "reajuste_indice", null, { num: 2, per: 1, valor: 9 }, null],
    [
      "uno sin monomio",
      "reajuste_indice",
      null,
      { num: 5, per: 4, valor: 9 },
      "La fórmula del contrato no tiene el monomio 5",
    ],
    [
      "uno sin monomio, de una fórmula sin valorizar",
      "reajuste_indice",
      null,
      { num: 2, per: 4, valor: 9, formula: "F3" },
      "La fórmula F3 no tiene el monomio 2",
    ],
    ["la celda vacía que se pega en su lugar", "reajuste_indice", null, { num: 5, per: 4 }, null],
    ["quitar uno que no es de ningún monomio", "reajuste_indice", "4", null, null],
    ["borrarlo", "reajuste_indice", "4", { valor: null }, null],
    ["marcar definitivo el provisional", "reajuste_tipo", "1", { tipo: "Definitivo" }, null],
    ["quitarle el tipo", "reajuste_tipo", "1", null, `El período 2 ${FIJO}`, "indices"],
    ["registrar el tipo que faltaba", "reajuste_tipo", null, { per: 1, tipo: "Definitivo" }, null],
    [
      "volver provisional lo definitivo",
      "reajuste_tipo",
      null,
      { per: 1, tipo: "Provisional" },
      FIJO,
      "indices",
    ],
  ])("%s", (...caso) => comprobar(obra, caso));
});

it.each([
  ["cerró con provisionales", "2", [], null],
  ["cerró con definitivos", "1", [], "El período 1 está cerrado"],
  ["ya se regularizó", "2", [{ per: 3, estado: "Cerrado", rreg: 10 }], "El período 2 está cerrado"],
])("la nota de que el tipo volvió a «Provisional», si el período %s", (_, per, despues, mensaje) => {
  // Marking the period "Definitivo" makes its indices fixed, so without a note the correction to
  // 115 is refused in all three cases.
  const marcada = {
    ...obra,
    cierres: [...obra.cierres!, ...despues],
    reajuste_tipo: [{ per: Number(per), tipo: "Definitivo" }],
  };
  const nota = { tabla: "reajuste_tipo", per: Number(per), despues: "Provisional" };
  // per doubles as the row id: index row "1" belongs to period 1 and row "2" to period 2.
  // Reordering reajuste_indice in obra would break that match.
  const corregir = (notas: object[]) =>
    rechazo(marcada, "reajuste_indice", per, { valor: 115 }, permisosDelRegistro(notas as FilaObra[]));
  expect(corregir([])).toContain("está cerrado");
  // The note reopens period 2 only while no later closing has a non-zero rreg; the third case adds
  // period 3 with rreg 10 and stays refused. Period 1 closed on definitive indices, so the note
  // does not help there.
  if (mensaje) expect(corregir([nota])).toContain(mensaje);
  else expect(corregir([nota])).toBeNull();
});

describe("factores del INEI, con febrero de 2024 como último mes cerrado", () => {
  // The project starts in January 2024 and has two closed periods, so the limit is month 202402.
  // Row 1 falls on it, row 2 is one month later, and row 3 has no readable month.
  const conFactores: Obra = {
    ...obra,
    proyecto: [{ inicio: "2024-01-10", reaj_tipo: "Factores INEI de edificación" }],
    factores_inei: [{ mes: "2024-02", factor: 1.01 }, { mes: "2024-03", factor: 1.02 }, { mes: "¿?" }],
  };
  it.each<Caso>([
    [
      "uno que ya entró",
      "factores_inei",
      "1",
      { factor: 1.1 },
      "El factor del INEI de 02/2024 ya entra",
      "indices",
    ],
    ["su resolución", "factores_inei", "1", { rj: "R.J. 045" }, null],
    ["el del mes siguiente", "factores_inei", "2", { factor: 1.1 }, null],
    [
      "pasarlo a un mes registrado",
      "factores_inei",
      "2",
      { mes: "02/2024" },
      "ya está registrado",
      "indices",
    ],
    ["uno sin mes legible aún no es de ninguno", "factores_inei", "3", null, null],
    ["un mes anterior que faltaba", "factores_inei", null, { mes: "2024-01", factor: 1 }, null],
  ])("%s", (...caso) => comprobar(conFactores, caso));
});
