/*
 * Checks the guarantee rules on small in-memory cases: a project row, a few table rows and a
 * hand-made engine result go in, and amounts, dates and status texts come out. The first group
 * covers guarantees for advances, the second the fiel cumplimiento, and the rest the increases
 * from approved changes and the retention used as guarantee. Nearly all cases build their data
 * through obra and resultado and measure against the same fixed day. One case instead closes a
 * real test month, so it works with files on disk and removes them at the end.
 */
import { rmSync } from "node:fs";
import type { FilaCalendario } from "@marevia/engine/tipos";
import { RET_MODO_GARANTIA } from "@marevia/shared/catalogo";
import { describe, expect, it, vi } from "vitest";
import { contextoDePrueba } from "../../../../pruebas/sesion-de-prueba";
import { concederPermiso } from "../../db/edicion/permisos";
import { cerrarObra } from "../../puente/obra-cerrada-de-prueba";
import { escribir, obraVacia } from "../presupuesto-de-prueba";
import { resultadoDePrueba } from "../resultado-de-prueba";
import { estadoGarantias, fielCumplimientoVigente, montosExigidos, vistaGarantias } from "./garantias";
import { coberturaAdelantos } from "./garantias-adelantos";
import { aumentosGarantia } from "./garantias-aumentos";
import * as incidencia from "./incidencia";
import { estadoRetencion, retencionProcede } from "./retencion-garantia";

type Campos = Readonly<Record<string, string | number | null>>;
/**
 * Expiry dates in the cases are chosen around this day: 2026-05-09 is already expired, 2026-05-10
 * still covers, and 2026-05-11 is one day away.
 */
const HOY = "2026-05-10";
/**
 * Defaults for every project built by obra. A case that names one of these fields replaces it, so
 * changing a value here moves the expected amounts and dates of many cases.
 */
const PROYECTO: Campos = {
  regimen: "Ley 32069",
  igv: 0.18,
  plazo: 180,
  inicio: "2026-01-05",
  version_calculo: "2",
};

/**
 * The project row is written first and the other tables follow in the order given, so a case can
 * test row order by how it lists its rows.
 */
function obra(proyecto: Campos, tablas: Readonly<Record<string, readonly Campos[]>> = {}) {
  const s = obraVacia();
  escribir(s, "proyecto", { id: "proyecto", ...PROYECTO, ...proyecto });
  for (const [tabla, filas] of Object.entries(tablas)) escribir(s, tabla, ...filas);
  return s;
}
/**
 * Without a second argument the current budget equals the original; passing undefined has the same
 * effect and lets a case reach the calendar argument. Calendar rows may be partial, so each case
 * fills in just the columns it relies on.
 */
const resultado = (original = 1_000_000, vigente = original, calendario: Partial<FilaCalendario>[] = []) =>
  resultadoDePrueba({
    presupuesto: { original: { tot: original }, vigente: { tot: vigente } },
    calendario,
    cierre: { periodo: 2 },
  });

describe("la garantía de un adelanto", () => {
  // Period 1 is closed and period 2 is not. The 99,999 in period 2 is bait: if an open month were
  // counted, the expected amounts would change.
  const cerrado = (adir: number) => ({
    tablas: { cierres: [{ per: 1, estado: "Cerrado" }] },
    calendario: [
      { per: 1, adir },
      { per: 2, adir: 99_999 },
    ],
  });
  // Returns the first coverage, the one for the direct advance. Extra tables are spread last, so a
  // case that passes its own cierres replaces the closed month.
  const directa = (
    proyecto: Campos,
    amortizado: number,
    tablas: Readonly<Record<string, readonly Campos[]>> = {},
  ) => {
    const { tablas: cierres, calendario } = cerrado(amortizado);
    const s = obra(proyecto, { ...cierres, ...tablas });
    return coberturaAdelantos(s, resultado(1_000_000, undefined, calendario), HOY)[0]!;
  };

  // The advance of 1,000,000 less the 400,000 amortized in the closed month leaves 600,000. With
  // «No» that is the answer; with the field empty the IGV is added, 600,000 × 1.18 = 708,000.
  it.each([
    [null, 708_000],
    ["No", 600_000],
  ])("con IGV «%s», cubre lo que no amortizaron los meses cerrados", (ad_con_igv, exigido) =>
    expect(directa({ ad_dir: 1_000_000, ad_con_igv }, 400_000).exigido).toBe(exigido),
  );

  const pago = (numero: string, fecha: string, monto: number, garantia: string | null = null) => ({
    ...{ tipo: "Directo", numero, fecha, monto, garantia },
  });
  // The emission date is fixed at 2026-01-02, which the three-month rule below depends on; otros
  // can override any field.
  const carta = (numero: string, monto: number, vence: string, otros: Campos = {}) => ({
    ...{ tipo: "Adelanto directo", forma: "Carta fianza", numero, monto, vence, emision: "2026-01-02" },
    ...otros,
  });

  // The 700,000 amortized uses up the first payment of 600,000 and takes 100,000 from the second,
  // leaving 300,000 × 1.18 = 354,000. The payments are listed in reverse to show that the order of
  // the rows does not decide which is first. G-1 expired the day before, so 100,000 covers and
  // 254,000 is lacking.
  it("lo amortizado se descuenta de la primera entrega, y una garantía vencida ayer ya no cuenta", () => {
    const cobertura = directa({}, 700_000, {
      adelantos: [pago("2", "2026-03-01", 400_000), pago("1", "2026-01-15", 600_000, "G-1")],
      garantias: [carta("G-1", 900_000, "2026-05-09"), carta("G-2", 100_000, "2026-12-31")],
    });
    expect(cobertura.entregas.map(({ numero, exigido }) => [numero, exigido])).toEqual([
      ["1", 0],
      ["2", 354_000],
    ]);
    expect(cobertura).toMatchObject({ cubierto: 100_000, falta: 254_000, vence: "2026-12-31" });
    expect(cobertura.est).toContain(
      "la garantía vigente es de 100,000.00, menos que lo exigido (354,000.00); faltan 254,000.00. Sin garantía en su columna «Garantía (N°)»: adelanto 2 (354,000.00): ",
    );
  });

  // The amount required is 92,962.64 × 1.18 = 109,695.9152. A letter of 109,695.91 is accepted
  // although it is a fraction of a cent short; one cent less is not.
  it.each([
    [109_695.91, "OK"],
    [109_695.9, "Revisar"],
  ])("del 10 %% del contrato con IGV, una garantía de %d: %s", (monto, est) => {
    const cobertura = directa({}, 0, {
      adelantos: [pago("1", "2026-01-15", 92_962.64)],
      garantias: [carta("G-1", monto, "2026-12-31")],
    });
    expect(cobertura.est.split(":")[0]).toBe(est);
  });

  // A guarantee number may itself contain the slash that also separates numbers, so the text is
  // matched against the registered ones. Case is ignored and the registered spelling is returned.
  // «CF-1/2024» must not match CF-12/2024, which is why the last case finds G-1 alone.
  it.each([
    ["CF-12/2024", ["CF-12/2024"]],
    ["cf-12/2024 / G-1", ["CF-12/2024", "G-1"]],
    ["CF-12/2024/G-1", ["CF-12/2024", "G-1"]],
    ["CF-1/2024; G-1", ["G-1"]],
  ])("«%s» en su registro nombra %j", (escrito, garantias) => {
    const { entregas } = directa({}, 0, {
      adelantos: [pago("1", "2026-01-15", 100, escrito)],
      garantias: [carta("CF-12/2024", 60, "2026-12-31"), carta("G-1", 40, "2026-12-31")],
    });
    expect(entregas[0]!.garantias).toEqual(garantias);
  });

  // The newer renewal is listed first, so taking the last row instead of the latest fecha would
  // give 10 and fail. Its 118,000 equals 100,000 × 1.18, hence no difference. The three-month
  // check still uses the stored row: issued on 2026-01-02, it should last until 2026-04-02 but
  // expires on 2026-03-01.
  it("la renovación da el monto y el vencimiento; los tres meses se cuentan con la primera emisión", () => {
    const tablas = {
      garantias: [carta("G-1", 50, "2026-03-01")],
      garantia_renov: [
        { garantia: "g-1", fecha: "2026-02-20", monto: 118_000, vence: "2026-12-31" },
        { garantia: "g-1", fecha: "2026-02-10", monto: 10, vence: "2026-04-30" },
      ],
    };
    const estado = (proyecto: Campos) =>
      estadoGarantias(obra({ ad_dir: 100_000, ...proyecto }, tablas), resultado(), HOY)[0]!;
    expect(estado({})).toMatchObject({ monto: 118_000, vence: "2026-12-31", renovaciones: 2, diferencia: 0 });
    expect(estado({}).renovada).toBe(true);
    expect(estado({}).est).toContain(
      "vence el 01/03/2026, antes de los tres meses desde su emisión (02/01/2026)",
    );
    // Both cases are exempt: a 60-day work that starts on 2026-01-05 ends before its first three
    // months, and a private contract has no such rule.
    for (const corta of [{ plazo: 60 }, { regimen: "Privado" }] as Campos[])
      expect(estado(corta).est).toBe("OK");
  });
});

describe("el fiel cumplimiento", () => {
  // Original and current totals differ on purpose, so the result shows which of the two was taken
  // as the base.
  const exigido = (proyecto: Campos, tablas = {}) =>
    montosExigidos(obra(proyecto, tablas), resultado(1_000_000, 1_200_000))["Fiel cumplimiento"];

  // 10 % of 1,000,000, then 10 % of 1,200,000 once a change is approved, then 5 % of 1,200,000
  // after reception. The partial reception comes last in the table, yet the total one is used.
  // Under Ley 30225 reception brings no reduction.
  it("es el 10 % del original, del vigente con modificaciones y la mitad tras la recepción", () => {
    const recepcion = [{ f_recepcion: "2026-05-01" }, { parcial: "Sí", f_recepcion: "2026-03-01" }];
    expect(exigido({})).toBe(100_000);
    expect(exigido({}, { modificaciones: [{ estado: "Aprobado" }] })).toBe(120_000);
    expect(exigido({}, { recepcion })).toBe(60_000);
    expect(exigido({ regimen: "Ley 30225" }, { recepcion })).toBe(100_000);
  });

  // A returned guarantee without an expiry date is «OK», but it still needs tipo and forma. For a
  // live one the missing date, the past date, the low amount and the near expiry each give their
  // own text.
  it.each([
    [{ tipo: "Fiel cumplimiento", forma: null, estado: "Devuelta" }, "Revisar: tipo y forma"],
    [{ tipo: "Fiel cumplimiento", forma: "Carta fianza", estado: "Devuelta" }, "OK"],
    [{ tipo: "Fiel cumplimiento", forma: "Carta fianza" }, "Revisar: falta el vencimiento"],
    [{ tipo: "Fiel cumplimiento", forma: "Carta fianza", vence: "2026-05-09" }, "Revisar: vencida"],
    [
      { tipo: "Fiel cumplimiento", forma: "Carta fianza", vence: "2026-12-31", monto: 5 },
      "Revisar: monto menor que el exigido (100,000.00)",
    ],
    [
      { tipo: "Fiel cumplimiento", forma: "Carta fianza", vence: "2026-05-11", monto: 100_000 },
      "Aviso: vence en 1 día",
    ],
  ])("%o: «%s»", (garantia, est) =>
    expect(estadoGarantias(obra({}, { garantias: [garantia] }), resultado(), HOY)[0]!.est).toBe(est),
  );

  // An expired letter is no longer in the sum of live ones, which is 0 here. Using that sum would
  // report 100,000 lacking, so the row is compared by its own amount.
  it("a la vencida le falta vigencia, no monto", () => {
    const vencida = { tipo: "Fiel cumplimiento", forma: "Carta fianza", monto: 100_000, vence: "2026-05-09" };
    expect(estadoGarantias(obra({}, { garantias: [vencida] }), resultado(), HOY)[0]!.diferencia).toBe(0);
  });

  it("a la devuelta ya no le falta nada", () => {
    const devuelta = {
      ...{ tipo: "Fiel cumplimiento", forma: "Carta fianza", monto: 90_000, estado: "Devuelta" },
      vence: "2026-03-01",
    };
    expect(estadoGarantias(obra({}, { garantias: [devuelta] }), resultado(), HOY)[0]).toMatchObject({
      ...{ exigido: null, diferencia: null, dias: null },
    });
  });

  // Live letters are judged by their sum, and both rows show the same result: 90,000 + 10,000 is
  // enough, while 90,000 + 5,000 leaves each at -5,000. In the renewal, G-11 must not be taken for
  // G-1 just because it begins the same way.
  it("dos garantías que juntas alcanzan cubren lo exigido y el aumento; la renovación nombra la que no existe", () => {
    const carta = (numero: string, monto: number) => ({
      ...{ tipo: "Fiel cumplimiento", forma: "Carta fianza", numero, monto, vence: "2026-12-31" },
    });
    const estados = (segunda: number) =>
      estadoGarantias(
        obra({}, { garantias: [carta("G-1", 90_000), carta("G-2", segunda)] }),
        resultado(),
        HOY,
      ).map(({ est, diferencia }) => [est, diferencia]);
    expect(estados(10_000)).toEqual([
      ["OK", 0],
      ["OK", 0],
    ]);
    const juntas = "Revisar: las 2 garantías vigentes suman 95,000.00, menos que lo exigido (100,000.00)";
    expect(estados(5000)).toEqual([
      [juntas, -5000],
      [juntas, -5000],
    ]);
    const renovacion = { garantia: "G-11", monto: 5, vence: "2026-12-31" };
    const s = obra({}, { garantias: [carta("G-1", 5)], garantia_renov: [renovacion] });
    expect(vistaGarantias(s, resultado(), HOY).renovaciones[0]!.est).toContain("N° G-11");
  });

  // The new letter may reuse the old number. It does not replace itself, because the search for a
  // replacement looks only at later rows.
  it.each([
    ["con otro número", "G-2"],
    ["con el mismo número", "G-1"],
  ])("una carta nueva %s ocupa el lugar de la que renueva", (_, numero) => {
    const carta = {
      tipo: "Fiel cumplimiento",
      forma: "Carta fianza",
      estado: "Vigente",
      vence: "2026-12-31",
    };
    const nueva = { ...carta, numero, renueva: "g-1" };
    const filas = (monto: number | null) =>
      estadoGarantias(
        obra(
          {},
          {
            garantias: [
              { ...carta, numero: "G-1", monto: 100_000 },
              { ...nueva, monto },
            ],
          },
        ),
        resultado(),
        HOY,
      ).map(({ estado, diferencia }) => [estado, diferencia]);
    // The old 100,000 drops out, so 60,000 against the required 100,000 gives -40,000; adding both
    // letters would hide the gap.
    expect(filas(60_000)).toEqual([
      ["Renovada", null],
      ["Vigente", -40_000],
    ]);
    // Mientras no diga por cuánto, no renueva nada.
    expect(filas(null)[0]).toEqual(["Vigente", 0]);
  });

  // 500 in G-9, which expires today and still counts, plus 100 retained in the closed period less
  // 30 given back, makes 570. The 7 of period 3 is left out, as that period is not closed.
  it("suma las cartas vigentes y lo retenido sin devolver", () => {
    const s = obra(
      { ret: 0.1, ret_modo: "Garantía prorrateada (Ley 32069)" },
      {
        garantias: [
          { tipo: "Fiel cumplimiento", forma: "Carta fianza", numero: "G-9", monto: 500, vence: HOY },
        ],
        cobros: [{ concepto: "Devolución de retención", estado: "Confirmado", importe: 30 }],
        cierres: [{ per: 1, estado: "Cerrado" }],
      },
    );
    const r = resultado(1000, undefined, [
      { per: 1, ret: 100 },
      { per: 3, ret: 7 },
    ]);
    expect(fielCumplimientoVigente(s, r, HOY)).toMatchObject({
      monto: 570,
      texto: "500.00 en G-9 y la retención como garantía, con 70.00 retenidos y no devueltos",
    });
  });
});

it("cada adicional aprobado aumenta la garantía, menos su deductivo", () => {
  const doc = (doc: string, tipo: string, total: number, fecha: string, vinculado = "") => ({
    ...{ doc, tipo, total, fecha, vinculado, estado: "Aprobado" },
  });
  // The list of changes is replaced by a fixed one, so the case does not depend on how it is
  // worked out. AD-02 has no date and yields no increase, and «ad-01» in lower case must still
  // link the deduction to AD-01.
  vi.spyOn(incidencia, "incidenciaModificaciones").mockReturnValue({
    docs: [
      doc("MM-01", "Mayor metrado", 10_000, "2026-05-04"),
      doc("AD-01", "Adicional", 50_000, "2026-04-01"),
      doc("DV-01", "Deductivo vinculado", 20_000, "2026-04-01", "ad-01"),
      doc("AD-02", "Adicional", 5000, ""),
    ],
  } as never);
  // AD-01 adds 50,000 - 20,000 = 30,000, so the guarantee grows by 3,000 to 103,000; MM-01 adds
  // 1,000 more. They come out by date although MM-01 is listed first. Ten working days from
  // 2026-04-01, skipping the two holidays, end on 2026-04-17.
  const aumentos = (proyecto: Campos, vigente = 1_040_000) =>
    aumentosGarantia(
      obra(proyecto, { modificaciones: [{ estado: "Aprobado" }] }),
      resultado(1_000_000, vigente),
      HOY,
    ).map(a => [a.doc, a.garantia, a.exigido, a.limite]);
  // Con el Jueves y el Viernes Santo.
  expect(aumentos({})).toEqual([
    ["AD-01", 3000, 103_000, "2026-04-17"],
    ["MM-01", 1000, 104_000, "2026-05-18"],
  ]);
  // Here the term is eight working days, which ends on 2026-04-15, and the «Mayor metrado» asks
  // for no increase.
  expect(aumentos({ regimen: "Ley 30225" })).toEqual([["AD-01", 3000, 103_000, "2026-04-15"]]);
  expect(aumentos({ sistema: "Suma alzada" })).toHaveLength(1);
  // Una reducción posterior: se pide lo mismo que a la garantía.
  expect(aumentos({}, 1_035_000).map(([, , exigido]) => exigido)).toEqual([103_000, 103_500]);
  // Puts the real function back so that the cases below are not fed the fixed list.
  vi.restoreAllMocks();
});

describe("la retención como garantía", () => {
  const MYPE = { regimen: "Ley 30225", mype: "Sí", plazo: 90, plazo_orig: 90 };

  // Half of 7 valuations is rounded down to 3, and a single valuation still gives one payment
  // instead of none. The MYPE case spreads the retention over all 7.
  it.each([
    [7, {}, 3],
    [1, {}, 1],
    [7, { ...MYPE, fecha_conv: "2024-07-03" }, 7],
  ])("con %d valorizaciones y %o se reparte en %d pagos", (np, proyecto, pagos) => {
    const s = obra({ ret: 0.1, ret_modo: "Garantía prorrateada (Ley 32069)", ...proyecto });
    const r = { ...resultado(), config: { ...resultado().config, np } };
    expect(estadoRetencion(s, r).mitad).toBe(pagos);
  });

  // The term goes from 170 to 300 days after the first month is closed. The instalment must equal
  // the ret of the second calendar row, the open month, so the estimate and the engine cannot
  // drift apart.
  it("la cuota es la que retendrá el mes abierto, también cuando cambia el plazo", async () => {
    const ctx = await contextoDePrueba();
    const proyecto = { regimen: "Ley 32069", plazo: 170, ret: 0.1, ret_modo: RET_MODO_GARANTIA } as const;
    const { sesion, r } = cerrarObra(ctx, { proyecto: [proyecto] }, 1);
    concederPermiso(sesion.db, "parametros", { doc: "Adenda 1", motivo: "Ampliación" });
    sesion.guardarFilas("proyecto", [{ id: "proyecto", plazo: 300, corte: 2 }]);
    expect(estadoRetencion(sesion, r())).toMatchObject({ mitad: 5, cuota: r().calendario[1]!.ret });
    rmSync(ctx.raiz, { recursive: true });
  });

  // The cases sit on the limits: the day before 2024-07-03 gives an observation and that day does
  // not; 5,000,000 passes and one cent more does not. An offer in dollars is converted first:
  // 1,400,000 × 3.7 = 5,180,000 is over the limit.
  it.each([
    [{ ...MYPE, fecha_conv: "2024-07-02", proc_seleccion: "Licitación pública" }, 1],
    [{ ...MYPE, fecha_conv: "2024-07-03", proc_seleccion: "Licitación pública" }, 0],
    [{ regimen: "Ley 32069", plazo: 90, oferta_monto: 5_000_000 }, 0],
    [{ regimen: "Ley 32069", plazo: 90, oferta_monto: 5_000_000.01 }, 1],
    [{ regimen: "Ley 32069", plazo: 90, oferta_monto: 1_400_000, moneda: "USD", tipo_cambio: 3.7 }, 1],
  ])("%o tiene %d observaciones", (proyecto, n) => {
    const r = { ...resultado(), config: { ...resultado().config, np: 4 } };
    expect(retencionProcede(proyecto, r).obs).toHaveLength(n);
  });
});
