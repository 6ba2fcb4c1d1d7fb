/*
 * Checks the two operations that carry a budget into the contract: approving it and copying its
 * polynomial formula. Both start from the same small budget, and each test changes only what its
 * case needs. Results are applied with aplicar where the final tables matter, and the returned
 * operation is inspected directly for refusals, messages and deletions.
 */
import { describe, expect, it } from "vitest";
import { aplicar, type Campos, proyecto, tabla } from "../compute/obra-de-prueba";
import type { EntradaParcial, ResultadoOperacion } from "../tipos";
import { approveBudgetAsContract } from "./contrato";
import { copyPolinomicaToReajuste } from "./polinomica";

/**
 * Each call starts its own id counter, so tests do not affect one another; reusing the same args
 * goes on with the numbering.
 */
const operador = () => {
  let n = 0;
  return { fecha: "2026-01-15T09:30:00-05:00", usuario: "Ana", newId: () => `nuevo${++n}` };
};

/** Acero 400 y cemento 600: con 10 % de GG y 5 % de utilidad, el IPC lleva 150 de 1150. */
const PRESUPUESTO: EntradaParcial = {
  proyecto: proyecto({ gg: 0.1, ut: 0.05, igv: 0.18, base_io: "1992" }),
  iu: tabla([
    { cod: "03", desc: "Acero" },
    { cod: "21", desc: "Cemento" },
    { cod: "39", desc: "IPC" },
  ]),
  recursos: tabla([
    { cod: "R1", desc: "Acero", tipo: "Material", und: "kg", precio: 4, iu: "03" },
    { cod: "R2", desc: "Cemento", tipo: "Material", und: "bol", precio: 30, iu: "21" },
  ]),
  partidas: tabla([
    { item: "01", tipo: "Título", desc: "Estructuras" },
    { item: "01.01", tipo: "Partida", cod: "P1", desc: "Acero", und: "kg", metd: 100 },
    { item: "01.02", tipo: "Partida", cod: "P2", desc: "Cemento", und: "bol", metd: 20, subp: null },
  ]),
  apu: tabla([
    { par: "P1", rec: "R1", met: "Cantidad", cant: 1 },
    { par: "P2", rec: "R2", met: "Cantidad", cant: 1 },
  ]),
  polinomica: tabla([
    { iu: "03", mono: 1 },
    { iu: "21", mono: 2 },
    { iu: "39", mono: 3 },
  ]),
};

/**
 * Joins outcome and message so that one assertion covers both.
 */
const texto = (r: ResultadoOperacion) => [r.ok, r.mensaje];

describe("aprobar el presupuesto como contrato", () => {
  it("copia las partidas como valores y solo una vez", () => {
    // The spaces around the document are deliberate: the stored text is expected without them.
    const args = { ...operador(), doc: " Contrato 015 ", fechaDoc: "2025-12-20" };
    const operacion = approveBudgetAsContract(PRESUPUESTO, args);
    const contrato = aplicar(PRESUPUESTO, operacion).contrato!;
    // The title row is left out. Price 4 comes from a quantity of 1 at a resource price of 4, and
    // 30 likewise.
    expect(contrato.map(f => [f.item, f.cod, f.cbase, f.pu, f.doc, f.fecha, f.estado])).toEqual([
      ["01.01", "P1", 100, 4, "Contrato 015", "2025-12-20", "Aprobado"],
      ["01.02", "P2", 20, 30, "Contrato 015", "2025-12-20", "Aprobado"],
    ]);
    expect(operacion).toMatchObject({
      upserts: { registro: [{ detalle: "2 partidas · Contrato 015 · Aprobado" }] },
    });
    // Repeats the approval on the work that already has the copied rows, which must now block it.
    expect(approveBudgetAsContract(aplicar(PRESUPUESTO, operacion), args)).toMatchObject({
      ok: false,
      detalle: "Contrato con datos",
    });
  });

  it("se niega sin documento o con partidas observadas", () => {
    // The budget has no observed partidas, so the check that refuses here is the missing document.
    expect(approveBudgetAsContract(PRESUPUESTO, operador())).toMatchObject({
      ok: false,
      detalle: "Cancelado",
    });
    // A document is given this time, so the refusal can only come from the partida.
    const partidas = tabla([{ item: "01", tipo: "Partida", cod: "P1", und: "kg", metd: 1 }]);
    const observado = approveBudgetAsContract({ ...PRESUPUESTO, partidas }, { ...operador(), doc: "C" });
    expect(observado).toMatchObject({ ok: false, detalle: "Partidas con observaciones" });
  });
});

describe("copiar la fórmula a Reajuste", () => {
  // Builds an already filled monomial whose coefficient, 0.3, differs from the proposed ones, so a
  // kept value and a replaced one can be told apart.
  const monomio = (num: number, iu: string, campos: Campos = {}) => ({
    num,
    elem: "x",
    iu,
    coef: 0.3,
    io: 200,
    iad: 210,
    iu_dic25: 150,
    formula: null,
    ...campos,
  });

  it("llena los monomios de una obra sin fórmula", () => {
    const obra = aplicar(PRESUPUESTO, copyPolinomicaToReajuste(PRESUPUESTO, operador()));
    // 400/1150 gives 0.348 and 150/1150 gives 0.13; cement takes 0.522, and the three add up to 1.
    // Cement is compared with a tolerance because of floating point.
    expect(obra.reajusteMonomios!.map(f => [f.num, f.elem, f.iu, f.coef])).toEqual([
      [1, "Acero", "03", 0.348],
      [2, "Cemento", "21", expect.closeTo(0.522, 12)],
      [3, "IPC", "39", 0.13],
    ]);
  });

  it("al cambiar el IU de un monomio borra sus índices, salvo los de períodos cerrados", () => {
    // The id holds monomial and period, so i23 is monomial 2 in period 3.
    const indices = [1, 2].flatMap(num =>
      [1, 2, 3, 4].map(per => ({ num, per, valor: 100, id: `i${num}${per}` })),
    );
    // Three cases at once: monomial 1 keeps its IU, monomial 2 goes from 47 to 21, and monomial 8
    // is not in the proposal and has neither base values nor index rows.
    const obra: EntradaParcial = {
      ...PRESUPUESTO,
      reajusteMonomios: tabla([
        monomio(1, "03"),
        monomio(2, "47"),
        monomio(8, "48", { io: null, iad: null }),
      ]),
      reajusteIndices: tabla(indices),
      cierres: tabla([1, 2].map(per => ({ per, estado: "Cerrado" }))),
    };
    const args = operador();
    // Without reemplazar the existing coefficients are enough to refuse.
    expect(copyPolinomicaToReajuste(obra, args)).toMatchObject({ ok: false, detalle: "Reajuste con datos" });

    const operacion = copyPolinomicaToReajuste(obra, { ...args, reemplazar: true });
    // Periods 1 and 2 are closed, so i21 and i22 stay and only the open ones go. Monomial 1 loses
    // none, as its IU is the same.
    expect(operacion).toMatchObject({ deletes: { reajuste_indice: ["i23", "i24"] } });
    // Monomial 8 changes too but had no data to lose, so the notice names only 2.
    expect(texto(operacion)[1]).toContain("de los monomios 2 porque cambió su IU");
    const filas = aplicar(obra, operacion).reajusteMonomios!;
    const monomios = new Map(filas.map(f => [f.num, [f.iu, f.coef, f.io, f.iad, f.iu_dic25]]));
    // The coefficient goes from 0.3 to 0.348 while the base and advance indices survive.
    expect(monomios.get(1)).toEqual(["03", 0.348, 200, 210, 150]);
    expect(monomios.get(2)).toEqual(["21", expect.closeTo(0.522, 12), null, null, null]);
    // The row remains with its fields emptied; it is not deleted.
    expect(monomios.get(8)).toEqual([null, null, null, null, null]);
  });

  it("se niega con una propuesta observada, también cuando el IPC comparte monomio", () => {
    // Only the monomial of the IPC varies: null leaves it unassigned and 2 puts it together with
    // cement.
    const polinomica = (mono39: number | null) =>
      copyPolinomicaToReajuste(
        {
          ...PRESUPUESTO,
          polinomica: tabla([
            { iu: "03", mono: 1 },
            { iu: "21", mono: 2 },
            { iu: "39", mono: mono39 },
          ]),
        },
        operador(),
      );
    expect(texto(polinomica(null))).toEqual([
      false,
      "La propuesta de fórmula polinómica tiene observaciones: Revisar: asigne todos los índices",
    ]);
    expect(texto(polinomica(2))).toEqual([
      false,
      "Monomio 2: el monomio de gastos generales y utilidad usa como índice solo el IPC (IU 39) (D.S. 011-79-VC, arts. 2 y 5 d)",
    ]);
  });
});
