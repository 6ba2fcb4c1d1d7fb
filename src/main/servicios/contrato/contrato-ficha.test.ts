/*
 * Checks which contract conditions stop a period from being closed and which only produce a
 * warning. Each case starts from one project in good order, changes a few fields or adds rows, and
 * passes it with an invented engine result to the functions of contrato-ficha. Blocks are compared
 * by the sheet they point to, and warnings by their text. Most expectations cover the full list
 * returned, so an unexpected extra message also makes the test fail.
 */
import type { FilaCalendario } from "@marevia/engine/tipos";
import { describe, expect, it } from "vitest";
import { escribir, obraVacia } from "../presupuesto-de-prueba";
import { resultadoDePrueba } from "../resultado-de-prueba";
import { bloqueoCierreContrato, bloqueosContrato, controlesContrato } from "./contrato-ficha";

type Campos = Readonly<Record<string, string | number | null>>;
type Tablas = Readonly<Record<string, readonly Campos[]>>;
/**
 * A fixed date, so that expiry dates and deadlines in the cases do not depend on the day the tests
 * run.
 */
const HOY = "2026-05-10";
/**
 * The baseline project. Together with the guarantee built by carta it yields no warnings, so any
 * message in a case comes from what that case changed.
 */
const PROYECTO: Campos = {
  ...{ id: "proyecto", regimen: "Ley 32069", inicio: "2026-02-02", plazo: 90, fecha_conv: "2026-01-10" },
  ...{ pen_modo: "En la liquidación", modif_val: "Conjunta", oferta_ut: 0.05, control_tipo: "Supervisor" },
};

/**
 * Fields given in proyecto replace those of the baseline, and the rows in tablas are added on top
 * of a contract that already has one item.
 */
function obra(proyecto: Campos = {}, tablas: Tablas = {}) {
  const s = obraVacia();
  escribir(s, "proyecto", { ...PROYECTO, ...proyecto });
  escribir(s, "contrato", { cod: "A" });
  for (const [tabla, filas] of Object.entries(tablas)) escribir(s, tabla, ...filas);
  return s;
}
/**
 * These amounts anchor the limits used below: the total of 1,180,000 for the offer and guarantee,
 * the sub of 1,000,000 for the materials advance, and the cd of 800,000 for the completed work.
 */
const resultado = (periodo: Partial<FilaCalendario> = {}, config: object = {}) =>
  resultadoDePrueba({
    presupuesto: { original: { sub: 1_000_000, tot: 1_180_000 }, vigente: { cd: 800_000, tot: 1_180_000 } },
    calendario: [{ per: 1, ...periodo }],
    cierre: { periodo: 1 },
    config,
  });
/**
 * Returns only the sheet names, so a case can say where the user is sent without repeating the
 * message.
 */
const bloqueos = (proyecto: Campos, tablas?: Tablas, periodo?: Partial<FilaCalendario>) =>
  bloqueosContrato(obra(proyecto, tablas), resultado(periodo), 1).map(({ hoja }) => hoja);
const textos = (proyecto: Campos, tablas?: Tablas, r = resultado()) =>
  controlesContrato(obra(proyecto, tablas), r, HOY).map(({ comprobacion }) => comprobacion);

describe("lo que no deja cerrar", () => {
  // The offer is 0.02 above the contract total, just enough to block. The case with 0.01 below
  // shows that a one-cent difference is tolerated.
  const OFERTA = { oferta_ggf: 1, oferta_monto: 1_180_000.02 };

  it("la oferta solo detiene el primer cierre", () => {
    const cierres = [{ per: 1, estado: "Cerrado" }];
    expect(bloqueos(OFERTA)).toEqual(["Garantías y oferta"]);
    expect(bloqueos({ ...OFERTA, oferta_monto: 1_180_000.01 })).toEqual([]);
    expect(bloqueos(OFERTA, { cierres })).toEqual([]);
    // Follows the same problem in the list of checks: it is still reported after the first
    // closing, but bloquea changes from "Sí" to "No".
    const control = (tablas?: Tablas) =>
      controlesContrato(obra(OFERTA, tablas), resultado(), HOY).find(({ hoja }) => hoja === "Contrato");
    expect(control()).toMatchObject({
      bloquea: "Sí",
      comprobacion: expect.stringContaining("la primera valorización no se cierra"),
    });
    expect(control({ cierres })).toMatchObject({ bloquea: "No" });
  });

  // The limit is inclusive: 200,000, which is 20 % of the 1,000,000 in the fixture, passes, and
  // one cent more blocks. The last two rows exceed it as well, but that delivery system and that
  // regime are not held to it.
  it.each([
    [{ ad_mat: 200_000 }, 0],
    [{ ad_mat: 200_000.01 }, 1],
    [{ ad_mat: 200_000.01, entrega: "Diseño y construcción" }, 0],
    [{ ad_mat: 200_000.01, regimen: "Privado" }, 0],
  ] as [Campos, number][])("el adelanto para materiales: %o", (proyecto, n) =>
    expect(bloqueos(proyecto)).toHaveLength(n),
  );

  // From 1 to 11 March there are 10 days. With no restart date there is nothing to compare yet;
  // once it is recorded, the project must carry dias_susp of 10 or the closing is blocked.
  it("los días de suspensión aplicados deben ser los registrados con su reinicio", () => {
    const suspension = (f_reinicio: string | null) => ({
      suspensiones: [{ f_ini: "2026-03-01", f_reinicio }],
    });
    expect(bloqueos({}, suspension(null))).toEqual([]);
    expect(bloqueos({}, suspension("2026-03-11"))).toEqual(["Ampliaciones de plazo"]);
    expect(bloqueos({ dias_susp: 10 }, suspension("2026-03-11"))).toEqual([]);
  });

  it("una obra completa sin su fecha de culminación, solo si le cuesta mora", () => {
    // Just inside every limit: cdea is 0.004 short of the 800,000 contract, within the 0.005
    // margin, and a penalty of 0.01 is above the 0.004 threshold.
    const completa = { cdea: 799_999.996, diasPen: 3, penm: 0.01, fin: "2026-05-31" };
    // Returns a pair: the blocking text, or null, and whether the list of checks contains an item
    // marked "Sin fecha".
    const caso = (periodo: Partial<FilaCalendario>, proyecto: Campos = {}) => {
      const r = resultado({ ...completa, ...periodo }, { fin: "2026-05-02", ultimoAvance: "2026-05-05" });
      const s = obra(proyecto);
      return [
        bloqueoCierreContrato(s, r, 1),
        controlesContrato(s, r, HOY).some(({ resultado }) => resultado === "Sin fecha"),
      ];
    };
    // The count runs to the last approved progress, 5 May, and not to the period's end on 31 May,
    // because ultimoAvance takes precedence over fin.
    expect(caso({})).toEqual([
      expect.stringContaining("cuenta 3 días de atraso, hasta el 05/05/2026 (su último avance aprobado)"),
      true,
    ]);
    // A penalty of 0.004 no longer blocks, but the missing date is still reported.
    expect(caso({ penm: 0.004 })).toEqual([null, true]);
    // A closed period counts no days or penalty, so it ends in the same notice even though the row
    // still carries both figures.
    expect(caso({ estado: "Cerrado" })).toEqual([null, true]);
    expect(caso({}, { fecha_culminacion: "2026-05-02" })).toEqual([null, false]);
  });
});

describe("lo que se advierte", () => {
  // Its 118,000 is 10 % of the 1,180,000 contract total, enough to raise no warning. Each case
  // overrides only the field it is about.
  const carta = (otros: Campos) => ({
    garantias: [
      {
        tipo: "Fiel cumplimiento",
        forma: "Carta fianza",
        numero: "G-1",
        monto: 118_000,
        vence: "2027-01-01",
        ...otros,
      },
    ],
  });

  it("una obra en orden no dice nada", () => expect(textos({}, carta({}))).toEqual([]));

  // Each row expects exactly one message, so a project that triggers a second warning fails even
  // if the expected text is there.
  it.each([
    [
      "una garantía que no alcanza",
      {},
      carta({ monto: 1 }),
      "Garantía Fiel cumplimiento G-1: monto menor que el exigido",
    ],
    ["la falta de garantía", {}, {}, "No hay registrada una garantía de fiel cumplimiento"],
    [
      "una retención distinta del 10 %",
      { ret: 0.05, ret_modo: "Garantía prorrateada (Ley 32069)", mype: "Sí", version_calculo: "2" },
      {},
      "Proyecto tiene 5.00 %",
    ],
    [
      "una modalidad que no se calcula",
      { modalidad: "Costo reembolsable" },
      carta({}),
      "Marevia no la calcula todavía",
    ],
  ] as [string, Campos, Tablas, string][])("%s", (_, proyecto, tablas, esperado) =>
    expect(textos(proyecto, tablas)).toEqual([expect.stringContaining(esperado)]),
  );

  // An empty list means complete silence. The 2019 row has a high amount and an inspector and
  // still says nothing, while in 2024 an amount of 4,300,000 does raise the warning. An amount in
  // dollars gets a request to convert it instead of a comparison.
  it.each([
    [{ fecha_conv: "2019-05-01", control_tipo: "Inspector", cuantia: 9e6 }, []],
    [
      { fecha_conv: "2027-05-01", control_tipo: "Según contrato internacional" },
      ["fuera de la tabla verificada"],
    ],
    [
      { fecha_conv: "2024-05-01", control_tipo: "Inspector", cuantia: 4_300_000 },
      ["La cuantía de S/ 4,300,000.00 alcanza"],
    ],
    [{ control_tipo: "Inspector", moneda: "USD", cuantia: 9e6 }, ["en moneda nacional antes de comparar"]],
  ] as [Campos, string[]][])("el umbral del supervisor: %o", (proyecto, esperados) =>
    expect(textos({ oferta_ggf: null, ...proyecto }, carta({}))).toEqual(
      esperados.map(t => expect.stringContaining(t)),
    ),
  );
});
