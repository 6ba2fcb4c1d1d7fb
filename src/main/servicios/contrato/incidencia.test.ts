/*
 * Checks how the incidence of contract modifications is calculated, classified and written. Most
 * cases build a work with a 10,000.00 contract, give each document a row and optionally a record,
 * and pass a hand-made result to incidenciaModificaciones, so the figures do not depend on the
 * calculation engine. One group does run the real calculation, to compare a document's total with
 * what the contract actually changes. The tiers and the percentage format are tested directly on
 * their functions, at the edges of their limits.
 */
import { r2 } from "@marevia/shared/base/round";
import { describe, expect, it } from "vitest";
import type { ObraSesion } from "../../db/sesion";
import { calcular, escribir, obraDeMil, obraVacia } from "../presupuesto-de-prueba";
import { resultadoDePrueba } from "../resultado-de-prueba";
import { incidenciaModificaciones } from "./incidencia";
import { avancesSinAdicional } from "./incidencia-hallazgos";
import { fmtPctIncidencia, pctExactoDe, tramoAprobacion } from "./incidencia-tramos";

/**
 * What is omitted takes a default: an approved Adicional of 500.00 of direct cost, without a
 * record.
 */
interface Documento {
  doc: string;
  tipo?: string;
  monto?: number;
  estado?: string;
  registro?: object;
}

/** Un contrato de 10,000.00 con IGV; cada documento tiene una sola fila, con ese monto de costo directo. */
function obra(proyecto: object, ...documentos: Documento[]) {
  const sesion = obraVacia();
  escribir(sesion, "proyecto", {
    id: "proyecto",
    regimen: "Ley 32069",
    gg: 0.1,
    ut: 0.08,
    igv: 0.18,
    ...proyecto,
  });
  const filas = documentos.map(({ doc, tipo = "Adicional", monto = 500, estado = "Aprobado", registro }) => {
    const [id] = escribir(sesion, "modificaciones", { num: doc, tipo, par: "P-1", cant: 1, doc, estado });
    if (registro) escribir(sesion, "modif_docs", { cod: doc, ...registro });
    // Amounts carry the sign of their effect on the contract, so deductives go in negative. The id
    // ties this figure to the row just written.
    return { id, monto: tipo.startsWith("Deductivo") ? -monto : monto };
  });
  // Only the contract total and the amount of each row are supplied; expenses, utility and IGV are
  // left for the code under test to add.
  const r = resultadoDePrueba({
    presupuesto: { original: { tot: 10000 } },
    modificaciones: { filas },
  });
  return { sesion, incidencia: incidenciaModificaciones(sesion, r) };
}
const evaluar = (...documentos: Documento[]) => obra({}, ...documentos).incidencia;
const hallazgos = (proyecto: object, ...documentos: Documento[]) =>
  obra(proyecto, ...documentos).incidencia.docs.map(({ est }) => est);
/** Costo directo cuyo total con gastos, utilidad e IGV es ese porcentaje del contrato. */
const pct = (p: number): number => (p * 100) / (1.18 * 1.18);
/**
 * Fixes general expenses at zero; without a recorded amount they would be estimated at the
 * project's 10 %.
 */
const SIN_GG = { gg_monto: 0 };

describe("el monto de cada documento", () => {
  it("el adicional lleva gastos generales y el mayor metrado no", () => {
    const { docs } = evaluar({ doc: "AD-01" }, { doc: "MM-01", tipo: "Mayor metrado" });
    const cifras = docs.map(({ gg, ut, igv, total, parcial }) => [gg, ut, igv, total, parcial]);
    // On 500 of cost: 50 of expenses and 40 of utility make 590, plus 106.20 of IGV gives 696.20,
    // or 6.96 % of the contract. Without the expenses it is 540 plus 97.20, that is 637.20.
    expect(cifras).toEqual([
      [50, 40, 106.2, 696.2, 6.96],
      [0, 40, 97.2, 637.2, 6.37],
    ]);
    expect(docs[0]!.est).toEqual([expect.stringMatching(/^Aviso: GG del adicional estimado/)]);
  });

  it("en la obra privada, el mayor metrado lleva los gastos generales si el contrato los pactó", () => {
    const total = (gg_mm_priv: string) =>
      obra({ regimen: "Privado", gg_mm_priv }, { doc: "MM-01", tipo: "Mayor metrado" }).incidencia.sumMM;
    // The same 500 of cost with the 50 of general expenses and without them.
    expect(["Según contrato (CD × % GG)", "Reglas de la Ley 32069"].map(total)).toEqual([696.2, 637.2]);
  });

  it("reúne las filas del mismo documento aunque cambien las mayúsculas", () => {
    // Two rows of 500 add up to 1000 under the spelling of the first one.
    expect(evaluar({ doc: "AD-01" }, { doc: "ad-01" }).docs).toMatchObject([{ doc: "AD-01", cd: 1000 }]);
  });

  it("de dos registros con el mismo código, dice que solo se paga el gasto general de uno", () => {
    // Each entry writes its own row and its own record, which leaves the code registered twice,
    // with different expenses.
    const [una, otra] = [5, 7].map(gg_monto => ({ doc: "AD-01", registro: { gg_monto } }));
    expect(hallazgos({}, una!, otra!)).toEqual([[expect.stringContaining("está 2 veces")]]);
  });

  it("a suma alzada el mayor metrado no suma", () => {
    const { incidencia } = obra({ sistema: "Suma alzada" }, { doc: "MM-01", tipo: "Mayor metrado" });
    expect(incidencia).toMatchObject({ sumaAlzada: true, sumMM: 0, pctExacto: 0 });
  });
});

describe("con las tasas de cada subpresupuesto, el documento vale lo que cambia el contrato", () => {
  // 1000 units at 100.00; the modification below moves 100 of them, which is the 10,000.00 of
  // direct cost in the table.
  const partida = {
    ...{ desc: "Partida", und: "und", pu: 100, cbase: 1000 },
    ...{ origen: "Base", doc: "C", fecha: "2026-01-02", estado: "Aprobado" },
  };
  const PACTADO = { regimen: "Privado", gg_mm_priv: "Según contrato (CD × % GG)" };
  // 10,000.00 de costo directo: en A, con 5 % de gastos y 5 % de utilidad; en B, con 20 % y 8 %; en N, con 30 % y 5 %.
  it.each<[string, string, number, object?]>([
    ["Deductivo", "A", -12_980],
    ["Deductivo", "B", -15_104],
    ["Deductivo vinculante", "B", -15_104],
    ["Mayor metrado", "B", 12_744],
    ["Mayor metrado", "B", 15_104, PACTADO],
    ["Mayor metrado", "N", 12_744],
    ["Adicional", "B", 14_750],
    ["Adicional", "N", 15_930],
  ])("%s de la partida %s: %d", (tipo, par, cambio, proyecto = {}) => {
    // Calculation by subpresupuesto makes each partida use its own rates, so the same cost gives
    // different totals. In A, 10,000 × 1.10 × 1.18 is 12,980; in B, 10,000 × 1.28 × 1.18 is
    // 15,104. A mayor metrado in B leaves out the 20 % of expenses: 10,000 × 1.08 × 1.18 is
    // 12,744.
    const sesion = obraDeMil({ version_calculo: "2", pie_modo: "Pie por subpresupuesto", ...proyecto });
    const { id } = sesion.db.listado("partidas").find(({ cod }) => cod === "C-1")!;
    escribir(sesion, "partidas", { id, subp: "001" });
    escribir(
      sesion,
      "subpresupuestos",
      { cod: "001", gg_pct: 0.05, ut_pct: 0.05 },
      { cod: "002", gg_pct: 0.2, ut_pct: 0.08 },
    );
    escribir(
      sesion,
      "contrato",
      { ...partida, item: "1", cod: "A", subp: "001" },
      { ...partida, item: "2", cod: "B", subp: "002" },
      { ...partida, item: "3", cod: "N", subp: "002", cbase: 0, origen: "Adicional", doc: "D", gg_ad: 0.3 },
    );
    const fila = { num: "D", doc: "D", fecha: "2026-02-02", estado: "Aprobado" };
    escribir(sesion, "modificaciones", { ...fila, tipo, par, cant: 100 });
    const r = calcular(sesion);
    const { original, vigente } = r.presupuesto;
    // Two separate routes must agree: the difference between the current and original totals, and
    // the total of the document. The rounding removes decimal noise from the subtraction.
    expect(r2(Number(vigente.tot) - Number(original.tot))).toBe(cambio);
    // The document's total has no sign, hence the absolute value.
    expect(incidenciaModificaciones(sesion, r).docs[0]!.total).toBe(Math.abs(cambio));
  });
});

describe("la incidencia acumulada", () => {
  const fecha = (res_fecha: string, propio = {}) => ({ registro: { res_fecha, ...SIN_GG, ...propio } });

  it("un documento aprobado suma hasta su fecha; un borrador, como si se aprobara hoy", () => {
    // The documents are entered out of order and come back by date, with the undated one last.
    const { docs, pct: total } = evaluar(
      { doc: "AD-02", monto: 1000, ...fecha("2025-05-01") },
      { doc: "AD-01", monto: 500, ...fecha("2025-04-01") },
      { doc: "AD-00", monto: 100, estado: "Borrador", ...fecha("2025-03-01") },
      { doc: "AD-03", monto: 100, estado: "Borrador", registro: SIN_GG },
    );
    // Sin gastos generales, cada 100.00 son 127.44 con utilidad e IGV.
    expect(docs.map(({ doc, acumulada }) => [doc, acumulada])).toEqual([
      ["AD-00", 20.39],
      ["AD-01", 6.37],
      ["AD-02", 19.12],
      ["AD-03", 20.39],
    ]);
    expect(total).toBe(19.12);
  });

  it("el deductivo vinculado sigue la suerte de su adicional", () => {
    const deductivo = (estado: string) => ({
      ...{ doc: "DV-01", tipo: "Deductivo vinculante", monto: 200, estado },
      registro: { vinculado: "ad-01", res_fecha: "2025-06-01" },
    });
    const adicional = (estado: string) => ({ doc: "AD-01", monto: 500, estado, ...fecha("2025-05-01") });
    const acumulada = (...estados: [string, string]) => {
      const { docs, sumPDV } = evaluar(adicional(estados[0]), deductivo(estados[1]));
      // The additional comes first because its date is earlier, so docs[0] is the one whose
      // accumulated figure is read.
      return [docs[0]!.acumulada, sumPDV];
    };
    // 637.20 del adicional menos 278.48 del deductivo
    expect(acumulada("Aprobado", "Borrador")).toEqual([3.59, 0]);
    // The additional's own figure discounts its deductive in the three combinations: 637.20 less
    // 278.48 is 358.72, or 3.59 %. The contract's sum of deductives, in contrast, requires both to
    // be approved.
    expect(acumulada("Aprobado", "Aprobado")).toEqual([3.59, 278.48]);
    expect(acumulada("Borrador", "Aprobado")).toEqual([3.59, 0]);
  });

  it("las reducciones van aparte", () => {
    const reduccion = (doc: string, estado: string) => ({ doc, tipo: "Deductivo", estado });
    const { pct: total, reducciones } = evaluar(
      reduccion("RD-01", "Aprobado"),
      reduccion("RD-02", "Borrador"),
    );
    // Only the approved one enters the 696.20, and the incidence of additionals stays at 0 because
    // reductions do not offset it.
    expect([total, reducciones]).toEqual([0, { total: 696.2, pct: 6.96, pctExacto: 6.962 }]);
  });

  it("un céntimo sobre el 50 % ya no procede", () => {
    expect(pctExactoDe(5000, 10000)).toBe(50);
    // One tenth over 5000 has to survive as 50.001 and not be rounded to the limit.
    expect(pctExactoDe(5000.1, 10000)).toBe(50.001);
    const { docs } = evaluar({ doc: "AD-01", monto: 3923.48, registro: SIN_GG });
    // 3923.48 × 1.08 × 1.18 gives 5000.08, that is 50.0008 %. The displayed figure rounds to 50,
    // but the level is decided with the exact one and is already 4.
    expect(docs[0]).toMatchObject({ total: 5000.08, acumulada: 50, nivel: 4 });
    expect(docs[0]!.est[0]).toMatch(/\(50\.001 %\) supera el 50 %: No procede/);
  });
});

describe("quién aprueba", () => {
  it.each([
    ["Diseño y construcción", [20, 20.01, 40, 40.01, 50, 50.01], [1, 2, 2, 3, 3, 4]],
    ["Solo construcción", [15, 15.01, 30, 30.01, 50, 50.01], [1, 2, 2, 3, 3, 4]],
  ])("Ley 32069, %s", (entrega, valores, niveles) =>
    expect(valores.map(p => tramoAprobacion(p, "Ley 32069", entrega).nivel)).toEqual(niveles),
  );

  it("Ley 30225: el mayor metrado depende de la convocatoria", () => {
    // 45 % separates the cases: it exceeds the 15 % of the ordinary tiers and of the earlier text,
    // but not the 50 % of the current one.
    const nivel = (...mas: ["Adicional" | "Mayor metrado", boolean]) =>
      tramoAprobacion(45, "Ley 30225", "", ...mas);
    expect(nivel("Adicional", false).nivel).toBe(3);
    expect(nivel("Mayor metrado", false)).toMatchObject({
      nivel: 1,
      tramo: "hasta 50 % (límite conjunto, RLCE 206.7)",
    });
    expect(nivel("Mayor metrado", true).nivel).toBe(3);
    // Past 50 % the mayor metrado's own tiers are exhausted and the general ones answer, with
    // level 4.
    expect(tramoAprobacion(51, "Ley 30225", "", "Mayor metrado").nivel).toBe(4);
  });

  // Outside the two laws the list of tiers is empty, and the neutral value with dashes comes out.
  it("una obra privada no tiene niveles", () =>
    expect(tramoAprobacion(45, "Privado", "")).toEqual({ tramo: "—", aprobador: "—", nivel: 0 }));
});

// Two decimals are enough except when rounding lands on a limit without being it. 50.00012 would
// read 50.00, and with three decimals 50.000, so it goes up to four; 33.333 is near no limit and
// stays at 33.33.
it.each([
  [50.004, "50.004"],
  [49.996, "49.996"],
  [24.996, "24.996"],
  [50.00012, "50.0001"],
  [33.333, "33.33"],
  [50, "50.00"],
])("%d se lee %s", (valor, texto) => expect(fmtPctIncidencia(valor)).toBe(texto));

describe("lo que se observa", () => {
  const contiene = (...textos: string[]) => textos.map(texto => expect.stringContaining(texto));

  it.each([
    [{}, "registre la solicitud y su pronunciamiento"],
    [{ cgr_sol: "2025-05-02" }, "solicitada el 02/05/2025"],
    [{ cgr_res: "No autoriza" }, "no se ejecuta ni se paga (Ley 32069, art. 64.3 b)"],
  ])("la autorización de la Contraloría: %j", (registro, texto) => {
    // 35 % of the contract is 3500 with everything included, about 2513.65 of direct cost. The
    // expenses are recorded at their 10 % so that the notice of an estimated amount does not
    // appear and the authorization is the one finding expected.
    const adicional = {
      doc: "AD-01",
      monto: pct(35),
      registro: { ...SIN_GG, gg_monto: pct(35) * 0.1, ...registro },
    };
    expect(hallazgos({}, adicional)).toEqual([contiene(texto)]);
  });

  it("un deductivo vinculado sin su adicional, o anterior a él", () => {
    const deductivo = (registro: object) => ({ doc: "DV-01", tipo: "Deductivo vinculante", registro });
    expect(hallazgos({}, deductivo({}))).toEqual([contiene("elija el adicional")]);
    // Citing an additional that does not exist gives a different finding from citing none.
    expect(hallazgos({}, deductivo({ vinculado: "AD-9" }))).toEqual([
      contiene("AD-9 no está en Modificaciones"),
    ]);
  });

  it("un mayor metrado en un subpresupuesto a suma alzada", () => {
    const { sesion } = obra(
      { sistema: "Esquema mixto" },
      { doc: "MM-01", tipo: "Mayor metrado", registro: { as_aut: "14" } },
    );
    // The helper creates neither the contract partida nor its subpresupuesto, so both are added
    // here and the incidence is calculated again. The code is entered in lower case and the
    // message shows 00A.
    escribir(sesion, "subpresupuestos", { cod: "00a", sistema: "Suma alzada" });
    escribir(sesion, "contrato", { cod: "P-1", subp: "00a" });
    expect(incidenciaModificaciones(sesion, resultadoDePrueba()).docs[0]!.est).toEqual(
      contiene("la partida P-1 es del subpresupuesto 00A, a suma alzada"),
    );
  });

  it("los avances que ejecutan un adicional antes de su resolución", () => {
    const { sesion } = obra({}, { doc: "AD-01", registro: { ...SIN_GG, res_fecha: "2025-05-10" } });
    escribir(sesion, "contrato", { cod: "P-1", cbase: 100, origen: "Base" });
    // In date order, 40 and 60 use up the 100 of the contract; what comes from 03/05 onwards
    // executes the additional. The rows are entered unordered so that the result does not depend
    // on how they were written.
    avances(sesion, ["2025-05-02", 60], ["2025-05-01", 40], ["2025-05-03", 1], ["2025-05-11", 1]);
    const ejecutan = avancesSinAdicional(sesion, "ad-01").map(({ fecha }) => fecha);
    expect(ejecutan).toEqual(["2025-05-03", "2025-05-11"]);
    // Of the two that execute it, the one of 03/05 precedes the resolution of 10/05 and the one of
    // 11/05 does not, hence a single progress in the finding.
    expect(incidenciaModificaciones(sesion, resultadoDePrueba()).docs[0]!.est).toEqual(
      contiene("1 avance aprobado antes de la resolución del adicional: está prohibida"),
    );
  });
});

/**
 * Being a const, it does not exist until the module reaches this point; the case above can use it
 * because its body runs later, once the module has loaded.
 */
const avances = (sesion: ObraSesion, ...filas: [fecha: string, cant: number][]) =>
  escribir(
    sesion,
    "avances",
    ...filas.map(([fecha, cant]) => ({ fecha, cant, par: "P-1", estado: "Aprobado" })),
  );
