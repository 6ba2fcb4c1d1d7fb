/*
 * Tests revision on small projects built by obraValorizada, where contract and progress are
 * calculated but the calendar rows are written by hand. revisar lays the fields of a case over a
 * consistent project with one item, runs valorizacion and cierresControl on it and passes the
 * results to revision. ver and rotulo then find a check by its id and return its outcome or its
 * label. Because the calendar is not calculated, its amounts have to agree with the progress rows
 * unless a case breaks them on purpose.
 */
import { describe, expect, it } from "vitest";
import type { CalcRevision, EntradaParcial, FilaCal, FormulaAdicional } from "../../tipos";
import { NAE } from "../../util/xl";
import { type Campos, proyecto, tabla } from "../obra-de-prueba";
import { valorizacion } from "../valorizacion";
import { cierresControl } from "./cierres";
import { avance, OBRA, obraValorizada, partida } from "./obra-de-prueba";
import { type DatosRevision, revision } from "./revision";

/**
 * 50 units at 100 make a contract of 5,000 in direct cost, the figure that the estimates in
 * revisar and the end-of-project case rely on.
 */
const CONTRATO = tabla([partida("A", 50, 100)]);
const PROGRAMA = tabla([{ par: "A", ini: 1, dur: 12, pct: 1 }]);
const AVANCES = [avance("2024-01-10", "A", 10)];
/**
 * Matches AVANCES: 10 units at 100 are 1,000, and with 10 % and 5 % on top and then 18 % tax,
 * 1,000 × 1.15 × 1.18 = 1,357.
 */
const ENERO: Partial<FilaCal> = { estado: "Abierto", cde: 1000, cdea: 1000, neto: 1357, val: "OK" };

interface Caso {
  obra?: Campos;
  entrada?: EntradaParcial;
  filas?: Partial<FilaCal>[];
  corte?: number;
  datos?: Partial<DatosRevision>;
}
/**
 * campos changes single project fields over OBRA, entrada replaces whole tables, and datos
 * overrides what revision receives directly. A proyecto inside entrada would discard campos.
 */
function revisar({ obra: campos = {}, entrada, filas = [ENERO], corte = 1, datos }: Caso): CalcRevision {
  const { ctx, obra } = obraValorizada(
    {
      proyecto: proyecto({ ...OBRA, ...campos }),
      contrato: CONTRATO,
      programa: PROGRAMA,
      avances: tabla(AVANCES),
      ...entrada,
    },
    filas,
    corte,
  );
  // The input cost of 5,000.004 differs from the estimate of 5,000 by less than a cent, so the
  // consistent case also shows that such a gap is tolerated.
  return revision(ctx, {
    ...obra,
    recursos: [],
    partidas: [],
    apu: [],
    metrados: [],
    hoja: valorizacion(ctx, obra),
    control: cierresControl(ctx, obra.cierres, obra.detalle, obra.avances, obra.calcAvances),
    costoInsumos: 5000.004,
    cdEstimado: 5000,
    costoSinIu: 0,
    ...datos,
  });
}
/** [valor, estado, bloquea] de una comprobación; nada si no aparece. */
function ver(r: CalcRevision, id: string): unknown[] {
  // defs, B and E run in parallel, so the position of the definition also finds its value and its
  // state.
  const i = r.defs.findIndex(d => d.id === id);
  return i < 0 ? [] : [r.B[i], r.E[i], r.defs[i]?.bloq];
}
const rotulo = (r: CalcRevision, id: string) => r.defs.find(d => d.id === id)?.lbl;

describe("revisión", () => {
  it("una obra consistente no tiene bloqueos", () => {
    const r = revisar({});
    // Comparing the list with an empty one, instead of its length, makes a failure print the
    // checks that went wrong.
    expect(r.defs.filter((_, i) => r.E[i] === "Revisar")).toEqual([]);
    expect(r).toMatchObject({ C5: 0, H9: "Sin bloqueos: el período puede cerrarse" });
    // Some checks, such as enlaceBaseIu, are listed only when they apply; the count notices one
    // that appears or disappears in an ordinary project.
    expect(r.defs).toHaveLength(28);
  });

  it("cuenta las comprobaciones que bloquean", () => {
    // The negative unit price makes item B the single faulty row, hence the value 1.
    const conError = tabla([partida("A", 50, 100), partida("B", 1, -1)]);
    const uno = revisar({ entrada: { contrato: conError } });
    expect(ver(uno, "contrato")).toEqual([1, "Revisar", "Sí"]);
    expect(uno.H9).toBe("1 comprobación bloquea el cierre");
    // A modification with nothing but its number fails a second check. C5 counts blocking checks,
    // and H9 must switch to the plural.
    const dos = revisar({ entrada: { contrato: conError, modificaciones: tabla([{ num: "1" }]) } });
    expect([dos.C5, dos.H9]).toEqual([2, "2 comprobaciones bloquean el cierre"]);
  });

  it("un avance observado bloquea el cierre de su período y no los anteriores", () => {
    // Each of these rows lacks its document and has a quantity that is not a number, yet it counts
    // once: the checks count rows, not defects.
    const observado = (fecha: string, estado: string) =>
      avance(fecha, "A", 1, { doc: null, estado, cant: "x" });
    const avances = tabla([
      ...AVANCES,
      observado("2024-02-10", "Aprobado"),
      observado("2024-01-12", "Borrador"),
    ]);
    // With the cut in January, the approved February row is only reported as later work, and the
    // January draft warns without blocking.
    const r = revisar({ entrada: { avances } });
    expect(ver(r, "avancesAprob")).toEqual([0, "OK", "Sí"]);
    expect(ver(r, "avancesBorr")).toEqual([1, "Revisar", "No"]);
    expect(ver(r, "avancesPosteriores")).toEqual([1, "Revisar", "No"]);
    // Moving the cut to February turns that same approved row into a blocking one.
    expect(ver(revisar({ entrada: { avances }, corte: 2, filas: [ENERO, ENERO] }), "avancesAprob")[0]).toBe(
      1,
    );
  });

  // The value is the valuation minus the calendar, rounded to cents: 1,000 − 1,000.004 gives 0,
  // while 1,000 − 1,000.006 gives -0.01.
  it.each([
    [1000.004, 0, "OK"],
    [1000.006, -0.01, "Revisar"],
  ])("la valorización debe coincidir con el calendario al céntimo: %d", (cde, valor, estado) => {
    expect(ver(revisar({ filas: [{ ...ENERO, cde }] }), "valVsCal")).toEqual([valor, estado, "Sí"]);
  });

  it("sin un corte válido no calcula lo que depende de él", () => {
    // The project has 12 periods, so 99 is out of range.
    const r = revisar({ corte: 99 });
    expect(ver(r, "valVsCal")).toEqual(["No calculado", "Revisar", "Sí"]);
    expect(ver(r, "indicesCorte")).toEqual(["No calculado", "Revisar", "Sí"]);
    // This check still gives a number, so an invalid cut does not spread to every result.
    expect(ver(r, "netoNegativo")[0]).toBe(0);
  });

  it("pide los índices del corte solo si el período se reajusta", () => {
    const indices = (campos: Campos, fila: Partial<FilaCal>) =>
      ver(revisar({ obra: campos, filas: [{ ...ENERO, ...fila }] }), "indicesCorte")[0];
    const reaj = { reaj: "Sí", reaj_base: "Valorización", ded_ad: "No" };
    // The January work of 1,000 needs indices and none are loaded.
    expect(indices(reaj, {})).toBe(1);
    // A cost in error cannot prove that there is nothing to adjust, so the indices are still
    // requested.
    expect(indices(reaj, { cde: NAE })).toBe(1);
    expect(indices(reaj, { cde: 0 })).toBe(0);
    // Zero cost alone would waive the indices, but a dr in error keeps the request.
    expect(indices(reaj, { cde: 0, dr: NAE })).toBe(1);
    // OBRA has reaj set to "No", so nothing is requested.
    expect(indices({}, {})).toBe(0);
  });

  it("los cierres deben ir en secuencia y tener su fila", () => {
    const cierres = tabla([1, 3].map(per => ({ per, estado: "Cerrado" })));
    // Closing 3 without closing 2 is one break in the sequence. Of the detail rows, those of
    // periods 40 and 2 have no closing, which makes two.
    const r = revisar({ entrada: { cierres, cierreDetalle: tabla([{ per: 1 }, { per: 40 }, { per: 2 }]) } });
    expect(ver(r, "secuencia")[0]).toBe(1);
    expect(ver(r, "detalleSinFila")[0]).toBe(2);
  });

  it("un cierre que no se puede comparar con sus avances bloquea", () => {
    // The closed quantity is a word, so no difference can be calculated; the check must block
    // instead of passing as equal.
    const r = revisar({
      entrada: {
        cierres: tabla([{ per: 1, estado: "Cerrado" }]),
        cierreDetalle: tabla([{ per: 1, cod: "A", cper: "diez", pu: 100 }]),
      },
    });
    expect(ver(r, "avancesCerrados")).toEqual([1, "Revisar", "Sí"]);
  });

  it("al final de la obra muestra lo que falta amortizar", () => {
    // The 50 amortized in period 2 lies after the cut and must not count: the pending balance is
    // 720, not 670.
    const filas = [{ ...ENERO, adir: 300 }, { adir: 50 }];
    const saldo = (fila: Partial<FilaCal>) =>
      ver(
        revisar({ obra: { ad_dir: 1000, ad_mat: 20 }, filas: [{ ...filas[0], ...fila }, filas[1]!] }),
        "saldoAdelantos",
      );
    // With only 1,000 of the 5,000 executed, an unamortized balance is normal and nothing is
    // reported. At 4,999.996, less than a cent short, the project counts as finished.
    expect(saldo({})[0]).toBe(0);
    // 1,000 − 300 y 20 sin amortizar, con los 5,000 del contrato ya ejecutados.
    expect(saldo({ cdea: 4999.996 })).toEqual([720, "Revisar", "No"]);
  });

  it("una regularización final del monto sugerido salda las marcas del calendario", () => {
    // In period 1 the amount to match is rsugp, 50.5, and not the 70 of rsug. Period 2 has no
    // suggestion that could be calculated.
    const filas: Partial<FilaCal>[] = [
      { ...ENERO, estado: "Cerrado", rsug: 70, rsugp: 50.5, rsugf: 1 },
      { estado: "Cerrado", rsug: "", rsugf: 0 },
    ];
    const cierres = tabla([1, 2].map(per => ({ per, estado: "Cerrado", tipoidx: "Provisional" })));
    const pendientes = (reg_final: number, version_calculo = "2") =>
      ver(revisar({ obra: { reg_final, version_calculo }, entrada: { cierres }, filas }), "provisionales")[0];
    // Registering 50.5 clears period 1 and leaves only period 2 pending; 0 or 50 match nothing, so
    // both remain. Version 1 gives the same result for 50.5.
    expect([pendientes(0), pendientes(50.5), pendientes(50), pendientes(50.5, "1")]).toEqual([2, 1, 2, 1]);
  });

  it("un mes cerrado sin avance no tiene índices que regularizar", () => {
    const con = (montos: Campos) => {
      const cierres = tabla([{ per: 1, estado: "Cerrado", tipoidx: "Provisional", ...montos }]);
      const filas: Partial<FilaCal>[] = [{ ...ENERO, estado: "Cerrado", rsug: "" }];
      return ver(
        revisar({ obra: { version_calculo: "2" }, entrada: { cierres }, filas }),
        "provisionales",
      )[0];
    };
    // Zero work needs no regularization, but an amortization of 50 in that month does, even with v
    // at 0.
    expect([con({ v: 0 }), con({ v: 100 }), con({ v: 0, adir: 50 })]).toEqual([0, 1, 1]);
  });
});

describe("explicación del calendario", () => {
  const ERROR = "Revisar: hay datos con error (ver Revisión)";

  it("explica los tres primeros períodos y no repite el bloqueo del corte", () => {
    // Four rows with problems: the first three are explained one by one and the fourth is only
    // counted, as "y 1 período más".
    const filas: Partial<FilaCal>[] = [
      { estado: "Abierto", cde: NAE, cdea: NAE, neto: NAE, val: ERROR },
      { val: "Revisar: la amortización excede el adelanto" },
      { val: "Revisar: cierre alterado" },
      { neto: NAE, val: ERROR },
    ];
    // The missing document is what explains the error of period 1, so the label can point to the
    // progress sheet instead of just naming the column.
    const avances = tabla([avance("2024-01-10", "A", 1, { doc: null })]);
    const r = revisar({ filas, entrada: { avances } });
    expect(rotulo(r, "calendario")).toBe(
      "Calendario: amortizaciones y valores con error. Período 1: el avance aprobado del período con observaciones: V-1 (A): falta documento de sustento → Avances (con error: neto) · Período 2: la amortización excede el adelanto → Calendario · Período 3: el cierre fue alterado → Cierres · y 1 período más",
    );
    // The calendar check already reports this error, so the comparison that depends on it becomes
    // informative and does not block a second time.
    expect(ver(r, "valVsCal")).toEqual(["No evaluado", "Informativo", "No"]);
  });

  it("la entrada de un libro de la edición anterior queda como en su hoja", () => {
    // Here the project row is written out directly, without base_io and with a null regimen,
    // instead of going through the proyecto helper.
    const { base_io: _, ...obra } = OBRA;
    const { ctx, obra: datos } = obraValorizada(
      {
        proyecto: { id: "proyecto", ord: 0, ...obra, regimen: null },
        contrato: CONTRATO,
        programa: PROGRAMA,
      },
      [{ ...ENERO, cde: NAE, val: ERROR }],
    );
    const r = revision(ctx, {
      ...datos,
      ...{ recursos: [], partidas: [], apu: [], metrados: [], control: [] },
      ...{ costoInsumos: 0, cdEstimado: 0, costoSinIu: 0 },
      hoja: valorizacion(ctx, datos),
    });
    expect(r.defs).toHaveLength(28);
    // The label stays bare, with no explanation by period, and the comparison below keeps the
    // error value and blocks, unlike in the previous test.
    expect(rotulo(r, "calendario")).toBe("Calendario: amortizaciones y valores con error");
    expect(ver(r, "valVsCal")).toEqual([NAE, "Revisar", "Sí"]);
  });
});

describe("comprobaciones que dependen de la situación de la obra", () => {
  const REAJUSTE: Campos = { reaj: "Sí", reaj_base: "Valorización", ded_ad: "Sí" };
  // f goes last, so a case can replace any amount of ENERO, and even the closed state.
  const cerrada = (f: Partial<FilaCal>): Partial<FilaCal> => ({ ...ENERO, estado: "Cerrado", ...f });
  // Builds only the few fields these cases need, hence the double cast. NAE in kIad stands for a
  // formula without its Ka, and base is the amount it covers.
  const formula = (key: string, kIad: number | typeof NAE, base: number): FormulaAdicional =>
    ({ key, rj: { rows: [], kP: [], kIad, kIaav: NAE }, base: () => base }) as unknown as FormulaAdicional;

  // Each case gives the check id, the project, the expected value, state and blocking flag, and a
  // fragment of the label. Worked figures: 1,234.50 − 34.25 = 1,200.25, with the 0.004 of period 2
  // left out of the two listed; 10,000 × 0.0412345 = 412.345, shown as 412.35. Among the formulas,
  // F4 has its Ka and F5 has a zero base, so only F2 and F3 count, listed in order although F3 is
  // given first.
  it.each<[string, Caso, unknown[], string]>([
    ["regimen", { obra: { regimen: null } }, [1, "Revisar", "Sí"], "régimen de contratación sin registrar"],
    ["regimen", { obra: { regimen: null, version_calculo: "1" } }, [1, "Revisar", "No"], "régimen"],
    [
      "version1Liquidacion",
      { obra: { version_calculo: "1" }, entrada: { cierres: tabla([{ per: 1, estado: "Cerrado" }]) } },
      [1, "Revisar", "No"],
      "la versión de cálculo 1 no calcula penalidades",
    ],
    [
      "reembolsable",
      { obra: { ...REAJUSTE, modalidad: "Costo reembolsable" } },
      [1, "Revisar", "Sí"],
      "costo reembolsable con reajuste",
    ],
    [
      "ineiMesEjecutado",
      {
        obra: { ...REAJUSTE, reaj_tipo: "Factores INEI de edificación" },
        filas: [cerrada({ rsug: 1234.5 }), cerrada({ rsug: 0.004 }), cerrada({ rsug: -34.25 })],
      },
      [1200.25, "Informativo", "No"],
      "diferencia de 2 períodos cerrados con el K del mes ejecutado (P1 1,234.50, P3 -34.25)",
    ],
    // (300 + 100) × 18 %
    [
      "adelantoSinIgv",
      { obra: { ad_con_igv: "No" }, filas: [{ ...ENERO, adir: 300, amat: 100 }] },
      [72, "Revisar", "No"],
      "sin IGV",
    ],
    [
      "dedSinKa",
      {
        obra: REAJUSTE,
        filas: [{ ...ENERO, adir: 10 }],
        datos: {
          formulasAd: [
            formula("F3", NAE, 5),
            formula("F2", NAE, 5),
            formula("F4", 1.1, 5),
            formula("F5", NAE, 0),
            formula("AD-01", NAE, 5),
          ],
        },
      },
      [2, "Revisar", "No"],
      "de la fórmula F2, F3 sin su Ka",
    ],
    // Nadie puede registrarlo: el adelanto no financia un adicional.
    [
      "dedSinKa",
      {
        obra: REAJUSTE,
        filas: [{ ...ENERO, adir: 10 }],
        datos: { formulasAd: [formula("AD-01", NAE, 5)] },
      },
      [1, "Informativo", "No"],
      "la parte de AD-01 usa el K/Ka de la fórmula del contrato",
    ],
    [
      "reajPendienteSinAmortizar",
      {
        obra: { ...REAJUSTE, ad_dir: 10_000, mono_mat: 1 },
        filas: [cerrada({ adir: 0, ddir: 0, fdd: 0.0412345 })],
      },
      [1, "Revisar", "No"],
      "(adelanto directo, 10,000.00 pendiente: 412.35 con el factor de la valorización N° 1 (4.1235 %))",
    ],
    [
      "atrasoPorCierre",
      { obra: { plazo: 31 }, entrada: { cierres: tabla([{ per: 2, estado: "Cerrado" }]) } },
      [1, "Revisar", "No"],
      "el período 2 (cerrado) es posterior al término vigente",
    ],
  ])("%s: %j", (id, caso, esperado, texto) => {
    // In the last case a term of 31 days from January 1 ends on January 31, so the closing of
    // period 2 falls after it.
    const r = revisar(caso);
    expect(ver(r, id)).toEqual(esperado);
    // Only a fragment is compared, so the rest of the wording can change without breaking the
    // case.
    expect(rotulo(r, id)).toContain(texto);
  });

  it("pide enlazar los índices de 1992 cuando la obra llega a 2026", () => {
    const monomio = { num: 2, elem: "MO", iu: "47", coef: 1, io: 100 };
    // The term is 366 days, so the start date decides the last month: a start on 2024-12-01 ends
    // on 2025-12-01, and one on 2025-02-01 ends on 2026-02-01.
    const enlace = (inicio: string, m: Campos, version_calculo = "2") =>
      revisar({
        obra: { ...REAJUSTE, inicio, version_calculo },
        entrada: { reajusteMonomios: tabla([{ ...monomio, ...m }]) },
      });
    // Termina en diciembre de 2025, que la versión 2 reajusta con el índice del mes de pago.
    const r = enlace("2024-12-01", { formula: "AD-1" });
    // Under version 2, December 2025 already needs the link, because the index it uses is that of
    // the payment month.
    expect(ver(r, "enlaceBaseIu")).toEqual([1, "Revisar", "Sí"]);
    expect(r.defs.find(d => d.id === "enlaceBaseIu")?.crit).toContain(
      "del monomio 2 de la fórmula del adicional AD-1.",
    );
    // Version 1 does not ask for the link when the work ends in December 2025; the next line shows
    // that it does once the work reaches February 2026.
    expect(ver(enlace("2024-12-01", {}, "1"), "enlaceBaseIu")).toEqual([]);
    expect(ver(enlace("2025-02-01", {}, "1"), "enlaceBaseIu")).toEqual([1, "Revisar", "Sí"]);
    // Under version 1 a monomial that belongs to an additional's formula is left out of the check.
    expect(ver(enlace("2025-02-01", { formula: "AD-1" }, "1"), "enlaceBaseIu")).toEqual([]);
    // Ending on 2025-11-01, the project stays clear of 2026 even with the payment month of version
    // 2.
    expect(ver(enlace("2024-11-01", {}), "enlaceBaseIu")).toEqual([]);
    expect(ver(enlace("2024-12-01", { iu_dic25: 600 }), "enlaceBaseIu")).toEqual([]);
    // The link given covers the first index only; adding a second one, iu2, without its own link
    // brings the check back.
    expect(ver(enlace("2024-12-01", { iu_dic25: 600, iu2: "48" }), "enlaceBaseIu")[0]).toBe(1);
  });
});
