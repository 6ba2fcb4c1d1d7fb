/*
 * Closes small sample works and checks the liquidation table built from them: its balance, its
 * rows, its notices and how it squares with the engine. One session is opened before the tests and
 * shared by them; liquidar sets up a work in it, closes the requested months and builds the table
 * at once. Tests that change data afterwards write through the session, call r() again and build a
 * second table to compare with the first. Expected amounts are literals to the cent or the balance
 * of an equivalent run.
 */
import { rmSync } from "node:fs";
import { importeVisible } from "@marevia/shared/base/centimos";
import { afterAll, beforeAll, describe, expect, it } from "vitest";
import { contextoDePrueba } from "../../../../pruebas/sesion-de-prueba";
import type { ContextoSesion } from "../../db/apertura";
import { cerrarObra, HOY } from "../../puente/obra-cerrada-de-prueba";
import type { Tablas } from "../../puente/obra-de-prueba";
import { armar } from "../../reportes/armar-de-prueba";
import { filasDe } from "../../reportes/html-de-prueba";
import { proponerRegularizaciones } from "../indices/regularizaciones-operar";
import { sumar } from "./liquidacion-contexto";
import { cuadroF01 } from "./liquidacion-f01";
import { controlesF01 } from "./liquidacion-f01-controles";
import { f01Subpresupuestos } from "./liquidacion-subp";

/**
 * Assigned in beforeAll, so liquidar can run inside a test body but not while the cases are being
 * declared.
 */
let ctx: ContextoSesion & { raiz: string };
beforeAll(async () => void (ctx = await contextoDePrueba()));
afterAll(() => rmSync(ctx.raiz, { recursive: true }));

/** A es del subpresupuesto 001; B, de ninguno. */
const CONTRATO = [
  { item: "01.A", cod: "A", desc: "Partida A", subp: "001", cbase: 100, pu: 50 },
  { item: "01.B", cod: "B", desc: "Partida B", cbase: 200, pu: 33.33 },
].map(
  fila =>
    ({ ...fila, und: "m3", origen: "Base", doc: "C", fecha: "2024-02-10", estado: "Aprobado" }) as const,
);
/**
 * The contract above has a direct cost of 100 × 50.00 + 200 × 33.33 = 11,666.00. Since B is
 * outside this single group, splitting the table must also produce a group for what belongs to
 * none.
 */
const SUBPRESUPUESTOS = [{ cod: "001", desc: "Estructuras" }];

/**
 * The tables of a case are spread last, so a case can replace the contract or the subpresupuestos
 * as well as add its own. The f01 returned is a snapshot taken right after closing; a test that
 * writes later must build another one with a fresh r(). fila gives undefined when the table has no
 * row with that key.
 */
const liquidar = (tablas: Tablas, meses?: number) => {
  const obra = cerrarObra(ctx, { contrato: CONTRATO, subpresupuestos: SUBPRESUPUESTOS, ...tablas }, meses);
  const f01 = cuadroF01(obra.sesion, obra.r(), HOY);
  return { ...obra, f01, fila: (clave: string) => f01.filas.find(f => f.clave === clave) };
};

/**
 * Against the contract, A rises by 4.5 and B falls by 20, so one list covers both directions. The
 * lower-case «a» is deliberate input: the amounts expected further down need it to match item A.
 */
const FINALES = [
  { par: "a", cant_final: 104.5 },
  { par: "B", cant_final: 180 },
];
/**
 * The period is also part of ref, so two payments of the same concept, one with a period and one
 * without, get different references.
 */
const cobro = (concepto: string, importe: number, per: number | null = null) => ({
  concepto,
  importe,
  per,
  fecha: "2024-06-20",
  doc: "F-1",
  ref: `${concepto}-${per}`,
  estado: "Confirmado",
});
/**
 * The second «Valorización» has no period, and the last payment goes to the balance of the
 * liquidation itself, so both kinds of payment without a month take part in the sum of what was
 * paid.
 */
const COBROS = [
  cobro("Valorización", 3000, 1),
  cobro("Valorización", 4000),
  cobro("Mayores gastos generales", 118),
  cobro("Devolución de retención", 50),
  cobro("Liquidación", 200),
];

/**
 * The two coefficients add up to 1, so the adjustment covers the whole amount.
 */
const MONOMIOS = [
  { num: 1, elem: "Mano de obra", iu: "47", coef: 0.6, io: 200, iad: 204 },
  { num: 2, elem: "IPC", iu: "39", coef: 0.4, io: 100, iad: 101 },
];
const ADELANTO = { ad_dir: 2000, fecha_ad_dir: "2024-03-05", amort: "Proporcional", ded_ad: "Sí" } as const;
const RETENER = "Tope acumulado desde el primer atraso (D.S. 011-79-VC 7.B)";
const PLANOS = [{ tipo: "Plano post construcción" }] as const;

/**
 * Title, tables to add and months to close; without the third, cerrarObra decides how many. A case
 * added here has to meet all the equalities of the test below, so it needs no expected amounts of
 * its own.
 */
const CASOS: [string, Tablas, number?][] = [
  ["tres meses cerrados", {}],
  ["con un mes abierto", { metrado_final: [FINALES[0]!] }, 2],
  ["metrados finales, uno mayor y otro menor", { metrado_final: FINALES }],
  ["a suma alzada", { proyecto: [{ sistema: "Suma alzada" }], metrado_final: FINALES }],
  [
    "adelantos por amortizar y penalidades",
    {
      proyecto: [
        {
          ...{ ...ADELANTO, regimen: "Ley 32069", pen_modo: "En cada valorización" },
          ...{ dias_atraso: 4, dias_mora_rec: 1, sup_costo_diario: 100 },
        },
      ],
      reajuste_monomio: MONOMIOS,
      penalidades: [{ tipo: "Otra", supuesto: "Residente", per: 2, formula: "Monto", valor: 50, cant: 1 }],
    },
    2,
  ],
  ["adelantos sin IGV", { proyecto: [{ ...ADELANTO, ad_con_igv: "No" }], reajuste_monomio: MONOMIOS }, 1],
  [
    "penalidades antes del IGV",
    {
      proyecto: [
        { pen_igv: "Antes del IGV", pen_priv_tipo: "S/ por día", pen_priv_valor: 10, dias_atraso: 5 },
      ],
    },
  ],
  [
    "reajuste en la liquidación",
    {
      proyecto: [{ regimen: "Ley 32069", reaj_momento: "En la liquidación" }],
      metrado_final: FINALES,
      entregables: PLANOS,
    },
  ],
  ["cobros de todo tipo", { cobros: COBROS as never }],
  [
    "mayores costos directos de un mes cerrado y de uno abierto, con su cobro",
    {
      ampliaciones: [{ cod: "AP-01", estado: "Aprobada", dias_apr: 5 }],
      mcd: [1, 3].map(per => ({ cod: `MCD-${per}`, per, estado: "Aprobado", ampliacion: "AP-01" })),
      mcd_comprobantes: [1, 3].map(per => ({ mcd: `MCD-${per}`, doc: "F", fecha: "2024-03-10", monto: 100 })),
      cobros: [cobro("Mayores costos directos", 90, 1) as never],
    },
    2,
  ],
  [
    "resuelta por causa de la entidad",
    {
      proyecto: [{ regimen: "Ley 32069", estado_obra: "Resuelta" }],
      liquidacion_tramite: [{ resol_imputable: "Entidad" }],
      constatacion: [{ fecha: "2024-05-10" }],
      inventario_obra: [{ cod: "a", cant: 60, pu: 50 }],
    },
    2,
  ],
];

// The equalities hold whatever the case contains: no unexplained difference from the engine,
// payments spread over the rows without loss, and subpresupuestos that add up to the work.
describe.each(CASOS)("%s", (_, tablas, meses) => {
  it("concilia con el motor, lo pagado suma lo cobrado y los subpresupuestos suman la obra", () => {
    const { sesion, r, f01 } = liquidar(tablas, meses);
    expect(f01).toMatchObject({ aplica: true, diferenciaMotor: 0 });
    // Rows with a tipo are subtotals, totals or notes and would count the same payment twice. The
    // IGV row is the exception: it is marked as a subtotal, but it receives a payment share that
    // no other row holds. The row of payments on account has no tipo, so it is counted too.
    const conceptos = f01.filas.filter(({ tipo, clave }) => !tipo || clave === "igv");
    expect(sumar(conceptos.map(({ pagado }) => pagado))).toBe(f01.cobrado);

    // The group with an empty code holds item B. It comes last, and the comparison by position
    // below relies on both groups being there.
    const grupos = f01Subpresupuestos(sesion, r(), HOY, f01);
    expect(grupos.map(({ subp }) => subp)).toEqual(["001", ""]);
    // Notes are dropped because the groups are matched by index: row i of the work must be row i
    // of each group. Inserting a row in one table and not in the other shifts everything after it.
    const deTodos = f01.filas
      .filter(({ tipo }) => tipo !== "info")
      .map((fila, i) => {
        const suyas = grupos.map(({ filas }) => filas[i]!);
        const suma = (columna: "calculado" | "valorizado" | "pagado") =>
          sumar(suyas.map(parte => parte[columna]));
        const { concepto, calculado, valorizado, pagado } = fila;
        return [
          [concepto, calculado, valorizado, pagado],
          [suyas[0]!.concepto, suma("calculado"), suma("valorizado"), suma("pagado")],
        ];
      });
    // Comparing whole lists, concept included, makes a failure show which row does not add up, and
    // it catches rows that are out of step even if their amounts agree.
    expect(deTodos.map(([, partes]) => partes)).toEqual(deTodos.map(([obra]) => obra));
    expect(sumar(grupos.map(({ saldo }) => saldo))).toBe(f01.saldo);
  });
});

// The month is closed with a provisional index; the new value and its definitive mark are both
// written after the close, so the difference can reach the contractor through the liquidation
// alone.
it("los índices definitivos que llegan después del cierre se regularizan en la liquidación", () => {
  const { sesion, r, f01 } = liquidar({ reajuste_tipo: [{ per: 1, tipo: "Provisional" }] }, 1);
  const indice = sesion.db.listado("reajuste_indice").find(({ num, per }) => num === 1 && per === 1)!;
  const tipo = sesion.db.listado("reajuste_tipo")[0]!;
  sesion.guardarFilas("reajuste_indice", [{ id: indice.id, valor: 220 }]);
  sesion.guardarFilas("reajuste_tipo", [{ id: tipo.id, tipo: "Definitivo" }]);
  // r() is called again so that the engine result includes the two writes above; the f01 taken at
  // the close stays as the starting point. The change is 3,002.64 × 0.03 = 90.08, and with 18 %
  // IGV 106.29.
  const despues = cuadroF01(sesion, r(), HOY);
  // K pasa de 1.038 a 1.068: 3,002.64 × 0.03, con su IGV.
  expect(importeVisible(despues.saldo - f01.saldo)).toBe(106.29);
  expect(despues.diferenciaMotor).toBe(0);
});

// Two routes to the same facts: in one the index of month 2 is 260 from the start, in the other it
// is 240 and provisional at the close and becomes 260 later. The balance has to be the same.
it("la retención por atraso y el adelanto por amortizar siguen al índice definitivo", () => {
  const ATRASADA: Tablas = {
    proyecto: [
      { ...ADELANTO, regimen: "Ley 32069", amort: "Manual", reaj_atraso: RETENER, bloq_planos: "No" },
    ],
    reajuste_monomio: MONOMIOS,
    calendario_manual: [{ per: 1, adirm: 500 }],
    programa: [
      { par: "A", ini: 1, dur: 1 },
      { par: "B", ini: 1, dur: 1 },
    ],
  };
  // Todo se programó para el primer mes, con los índices bajos.
  const indices = (segundo: number) =>
    [205, segundo].flatMap((valor, i) => [
      { num: 1, per: i + 1, valor },
      { num: 2, per: i + 1, valor: 102 },
    ]);
  const definitivo = liquidar({ ...ATRASADA, reajuste_indice: indices(260) }, 2);
  // Fixes the amount withheld, so that the equality of balances below cannot pass merely because
  // no withholding took place.
  expect(definitivo.r().liquidacion.valores.reajusteRetenido).toBe(673.29);

  const provisional = { ...ATRASADA, reajuste_tipo: [{ per: 2, tipo: "Provisional" } as const] };
  const { sesion, r } = liquidar({ ...provisional, reajuste_indice: indices(240) }, 2);
  const { id } = sesion.db.listado("reajuste_indice").find(({ num, per }) => num === 1 && per === 2)!;
  sesion.guardarFilas("reajuste_indice", [{ id, valor: 260 }]);
  sesion.guardarFilas("reajuste_tipo", [
    { id: sesion.db.listado("reajuste_tipo")[0]!.id, tipo: "Definitivo" },
  ]);
  const despues = cuadroF01(sesion, r(), HOY);
  expect(despues.saldo).toBe(definitivo.f01.saldo);
  expect(despues.diferenciaMotor).toBe(0);
});

// When the engine gives a reason in place of its balance, that text has to travel through the
// reconciliation, the controls and the printed document without being turned into a number.
it("sin el saldo del cálculo no hay con qué conciliar: se revisa, no se inventa una diferencia", async () => {
  const { sesion, puente, r } = liquidar({ proyecto: [{ regimen: "Ley 32069", dias_atraso: 5 }] }, 2);
  // La mora se calcula sobre el contrato vigente, que sin sus gastos generales no tiene monto.
  sesion.db.escribir("proyecto", { id: "proyecto", gg: null });
  const { conciliacion, diferenciaMotor } = cuadroF01(sesion, r(), HOY);
  expect([conciliacion[0]!.importe, diferenciaMotor]).toEqual(["Revisar", "Revisar"]);
  // A text difference must not set off the control for tables that do not square, which is meant
  // for numeric differences.
  expect(JSON.stringify(controlesF01(sesion, r(), HOY))).not.toContain("no concilia");
  const papel = filasDe((await armar(puente, "liquidacion_contrato")).cuerpo);
  expect(papel).toContainEqual(["Saldo neto por cobrar del cálculo (Liquidación)", "Revisar"]);
  expect(papel).toContainEqual(["Saldo del F-01 (diferencia Revisar)", expect.any(String)]);
});

// The table is compared whole, not just its balance, so closing again must rebuild the rows, notes
// and reconciliation too.
it("reabrir el último mes y volver a cerrarlo da el mismo cuadro", () => {
  const { sesion, puente, r, f01 } = liquidar({ metrado_final: FINALES });
  puente.reabrirUltimo({ usuario: "Ana", fecha: HOY, motivo: "Metrado" });
  // Proves that reopening really changed the result; otherwise the final equality would hold even
  // if neither operation did anything.
  expect(cuadroF01(sesion, r(), HOY).saldo).not.toBe(f01.saldo);
  puente.cerrarPeriodo({ usuario: "Ana", fecha: HOY });
  expect(cuadroF01(sesion, r(), HOY)).toEqual(f01);
});

describe("lo que dice cada concepto", () => {
  it("el metrado final paga su utilidad y su reajuste, y devuelve gastos generales si baja", () => {
    const { fila } = liquidar({ metrado_final: FINALES });
    // 4.5 × 50.00 − 20 × 33.33, con 5 % de utilidad y el último K.
    expect(fila("valorizacion")).toMatchObject({ saldo: -463.68, igv: { dif: -83.46, partes: [-463.68] } });
    // The last K adds 0.076: −463.68 × 0.076 = −35.24.
    expect(fila("reajuste")!.saldo).toBe(-35.24);
    // The net direct cost is 225.00 − 666.60 = −441.60, and 10 % of it is −44.16. Here the
    // percentage falls on the direct cost without utility.
    expect(fila("saldoGG")!.calculado).toBe(-44.16);
  });

  it("los adelantos sin IGV se descuentan después del impuesto", () => {
    const { fila } = liquidar(
      { proyecto: [{ ...ADELANTO, ad_con_igv: "No" }], reajuste_monomio: MONOMIOS },
      1,
    );
    expect(fila("amortizacion")).toMatchObject({ saldo: 0, igv: { dif: 0 } });
    // The first month is worth 3,002.64 of a contract of 13,415.90 (11,666.00 plus 10 % and 5 %),
    // so 2,000 × 3,002.64 / 13,415.90 = 447.62 has been amortised and 1,552.38 remains. It is
    // negative because it is taken from the contractor.
    expect(fila("amortPendiente")).toMatchObject({ calculado: -1552.38, seccion: "post" });
  });

  it("un concepto registrado reemplaza al calculado", () => {
    const proyecto = [{ regimen: "Ley 32069", sup_costo_diario: 100, dias_atraso: 4 } as const];
    const registrado = { concepto: "Mayor costo de supervisión por atraso (R 210.5)", monto: 90 } as const;
    const calculado = liquidar({ proyecto }, 1);
    // 4 days at 100 a day, against the contractor. Checking it first shows that the calculated row
    // exists before the registered concept takes its place.
    expect(calculado.fila("supervision")!.calculado).toBe(-400);
    const { fila } = liquidar(
      { proyecto, liq_conceptos: [{ ...registrado, a_favor: "Entidad", igv: "No" }] },
      1,
    );
    // The calculated row has to disappear: if both stayed, the contractor would be charged 400 and
    // 90 for the same thing.
    expect(fila("supervision")).toBeUndefined();
    expect(fila("otro")).toMatchObject({
      concepto: "Mayor costo de supervisión por atraso (RLGCP 210.5)",
      calculado: -90,
      seccion: "post",
    });
  });
});

describe("con un mes abierto que tiene avances", () => {
  const aviso = (tablas: Tablas) => {
    const { sesion, r } = liquidar(tablas, 2);
    // Two months are closed and the cut-off is moved to 3 afterwards, which leaves a third month
    // open with progress in it.
    sesion.guardarFilas("proyecto", [{ id: "proyecto", corte: 3 }]);
    return cuadroF01(sesion, r(), HOY).avisoAbiertos;
  };
  it.each<[string, Tablas, string]>([
    ["el cuadro no lo incluye", {}, "solo cuenta las valorizaciones cerradas y no incluye ese período"],
    ["con metrados finales ya lo cuenta", { metrado_final: [FINALES[0]!] }, "ya cuenta ese metrado"],
    [
      "a suma alzada, no",
      { metrado_final: [FINALES[0]!], proyecto: [{ sistema: "Suma alzada" }] },
      "solo cuenta",
    ],
  ])("%s", (_, tablas, texto) => expect(aviso(tablas)).toContain(`este cuadro ${texto}`));
});

// The three months are closed as provisional and no later valuation is due within the term, so the
// difference has to be settled here and the proposal answers with a message.
it("terminada la obra, el reajuste definitivo se paga en la liquidación y no espera otra valorización", () => {
  const tipos = [1, 2, 3].map(per => ({ per, tipo: "Provisional" }) as const);
  const { sesion, r } = liquidar({ proyecto: [{ plazo: 122 }], reajuste_tipo: tipos });
  const indice = sesion.db.listado("reajuste_indice").find(({ per, num }) => per === 3 && num === 1)!;
  sesion.guardarFilas("reajuste_indice", [{ id: indice.id, valor: 230 }]);
  sesion.guardarFilas(
    "reajuste_tipo",
    sesion.db.listado("reajuste_tipo").map(({ id }) => ({ id, tipo: "Definitivo" })),
  );
  expect(proponerRegularizaciones(sesion, r(), HOY)).toMatchObject({
    mensaje: expect.stringContaining("se registra en la liquidación"),
  });
  const cuadro = () => cuadroF01(sesion, r(), HOY);
  const { saldo, avisoAbiertos } = cuadro();
  expect(avisoAbiertos).toBeUndefined();
  sesion.guardarFilas("regularizaciones", [{ origen: 3, cobro: 4, monto: 100 }]);
  // Assigning 100 to valuation 4 takes it out of this balance together with its IGV, 100 × 1.18 =
  // 118, so it is not paid twice; the notice then says where it is pending.
  expect(cuadro().saldo).toBeCloseTo(saldo - 118, 2);
  expect(cuadro().avisoAbiertos).toContain("por 100.00 se cobra en la valorización 4, que sigue abierta");
});

it.each<[string, object, string | undefined]>([
  ["falta la culminación", {}, "cuenta 41 días de atraso porque falta la «Fecha de culminación de la obra»"],
  ["la culminación está registrada", { fecha_culminacion: "2024-04-30" }, undefined],
  ["los días los escribió el usuario", { dias_atraso: 5 }, undefined],
])("avisa de la mora cuando %s", (_, proyecto, texto) => {
  const atrasada = {
    regimen: "Ley 32069",
    plazo: 45,
    obra_atrasada: "Sí",
    bloq_planos: "No",
    ...proyecto,
  } as const;
  const { f01, fila } = liquidar({ proyecto: [atrasada], programa: [] }, 2);
  // The penalty exists in the three cases, so a missing notice cannot be explained by a work
  // without delay.
  expect(fila("penalidades")!.calculado).toBeLessThan(0);
  // Extracts just the sentence about days, since the notice may join several. Without a notice or
  // a match the result is undefined, which is what the last two cases expect.
  const aviso = f01.avisoAbiertos?.match(/cuenta \d+ días .*?»/)?.[0];
  expect(aviso).toBe(texto);
});

// Both works have zero closed months, yet version 1 gives its own reason because the version is
// checked before the valuations.
it.each([
  ["1", {}, true, "La versión de cálculo 1 no calcula"],
  ["2", {}, false, "Sin valorizaciones cerradas."],
])("versión %s sin cierres", (version_calculo, tablas, migrar, motivo) => {
  const { f01 } = liquidar({ proyecto: [{ version_calculo: version_calculo as "1" }], ...tablas }, 0);
  expect(f01).toMatchObject({ aplica: false, migrar, motivo: expect.stringContaining(motivo), filas: [] });
});
