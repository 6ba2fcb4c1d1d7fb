/*
 * Checks the cost indicators, the matching of collections against each valuation, and the cash
 * flow of a work. The inputs come from two sides: obra writes the session's project, costs and
 * collections, while resultadoDePrueba stands for the engine's calendar and settings. The
 * functions under test join both, so ids and period numbers have to agree between them. The
 * expected figures are small enough to be worked out by hand.
 */
import { describe, expect, it } from "vitest";
import { escribir, obraVacia } from "../presupuesto-de-prueba";
import { resultadoDePrueba } from "../resultado-de-prueba";
import { conciliacionCobros, controlesCostosCobros, indicadoresCosto } from "./costos";
import { calcularFlujoCajaObra, periodoPorFecha } from "./flujo-caja";

/**
 * Later than the due date of 2026-04-30 used below, so what is unpaid by then counts as overdue.
 */
const HOY = "2026-06-15";
type Campos = Parameters<typeof escribir>[2];

/**
 * Closes period 1 in every work it makes. A closed period is listed in the matching even with no
 * collections, which the cases without payments depend on.
 */
function obra({
  proyecto = {},
  costos = [],
  cobros = [],
}: {
  proyecto?: Campos;
  costos?: Campos[];
  cobros?: Campos[];
}) {
  const sesion = obraVacia();
  escribir(sesion, "proyecto", { id: "proyecto", inicio: "2026-03-01", plazo: 90, igv: 0.18, ...proyecto });
  escribir(sesion, "costos", ...costos);
  escribir(sesion, "cobros", ...cobros);
  sesion.aplicarOperacion("Cerrar", { cierres: [{ per: 1, estado: "Cerrado" }] }, {});
  return sesion;
}

it("compara el costo directo hasta el corte con lo valorizado", () => {
  // The id joins type and amount, as in Material130, so that a row of the session can be found in
  // the engine's result.
  const costo = (tipo: string, importe: number) => ({ id: `${tipo}${importe}`, tipo, importe });
  const costos = [
    { ...costo("Equipo", 20), per: 1, est: "OK" },
    { ...costo("Material", 130), per: 1, est: "OK" },
    { ...costo("Material", -50), per: 1, est: "OK" },
    { ...costo("Material", 7), per: 1, est: "Revisar: importe, tipo o documento" },
    { ...costo("Gasto general", 10), per: 1, est: "OK" },
    { ...costo("Material", 999), per: 2, est: "OK" },
  ];
  // The period and the state are taken out here because they are read from the engine's result,
  // not from the session.
  const sesion = obra({ costos: costos.map(({ per, est, ...fila }) => fila) });
  const r = resultadoDePrueba({
    costos,
    config: { corte: 1, horizonte: 36 },
    calendario: [
      { per: 1, cde: 95, v: 130, reaj: 5, ddir: 2 },
      { per: 2, cde: 500, v: 500 },
    ],
  });
  // Direct cost is 20 + 130 - 50 = 100, and 95 / 100 gives 0.95. The overhead of 10 enters the
  // total alone, the row of 7 is incomplete and the 999 lies past the cut-off. The valuation is
  // 130 + 5 - 2 = 133, which leaves 23 over the 110 spent.
  expect(indicadoresCosto(sesion, r)).toMatchObject({
    ...{ corte: 1, cdValorizado: 95, costoDirecto: 100, costoTotal: 110, cpiDirecto: 0.95 },
    ...{ valorizado: 133, resultado: 23 },
  });
  expect(controlesCostosCobros(sesion, r, HOY).map(({ comprobacion }) => comprobacion)).toContainEqual(
    expect.stringContaining("CPI directo al período 1: 0.950"),
  );
});

describe("cada valorización frente a sus cobros", () => {
  // Confirmed and without a due date unless propio says otherwise.
  const abono = (importe: number, propio: Campos = {}): Campos => ({
    ...{ per: 1, fecha: "2026-05-10", concepto: "Valorización", importe, estado: "Confirmado" },
    ...propio,
  });
  const VENCE = { vence: "2026-04-30" };
  // A draft gives neither money nor a due date, so the second case is not overdue. Paid on 10 May
  // against 30 April makes ten days late. In the last case the interest is not counted as payment
  // of the valuation, yet its due date does count.
  it.each<[string, Campos[]]>([
    ["Por cobrar", []],
    ["Por cobrar", [abono(100, { estado: "Borrador", ...VENCE })]],
    ["Pagado", [abono(100)]],
    ["Pagado con 10 días de atraso", [abono(100, VENCE)]],
    ["Pago parcial", [abono(40)]],
    ["Cobrado de más", [abono(101)]],
    ["Vencido", [abono(5, { concepto: "Intereses legales", ...VENCE })]],
  ])("%s", (estado, cobros) => {
    const r = resultadoDePrueba({ calendario: [{ per: 1, neto: 120, abono: 100 }] });
    expect(conciliacionCobros(obra({ cobros }), r, HOY)).toMatchObject([{ per: 1, esperado: 100, estado }]);
  });
});

it("un mes que solo corrige a otro no se cobra ni se observa", () => {
  const r = resultadoDePrueba({ calendario: [{ per: 1, neto: -717.18, abono: -717.18 }] });
  const sesion = obra({});
  // No payment is expected for a negative month, so it must not appear as collected in excess,
  // although its difference is below zero.
  expect(conciliacionCobros(sesion, r, HOY)).toMatchObject([{ esperado: -717.18, estado: "Por descontar" }]);
  expect(controlesCostosCobros(sesion, r, HOY)).toEqual([]);
});

describe("el flujo de caja", () => {
  // The budget adds up to 1200 over a direct cost of 1000, which is the factor 1.2 in the figures
  // below.
  const r = resultadoDePrueba({
    config: { corte: 1, np: 2, horizonte: 36 },
    presupuesto: { vigente: { cd: 1000, gg: 100, ut: 100 } },
    calendario: [
      { per: 1, mes: "mar", ini: "2026-03-01", fin: "2026-03-31", cdp: 400, cr: 300 },
      { per: 2, mes: "abr", ini: "2026-04-01", fin: "2026-04-30", cdp: 600, cr: 0 },
    ],
  });

  it("prevé por programa, descuenta los adelantos y compara hasta el corte", () => {
    const sesion = obra({
      proyecto: { ad_dir: 240, fecha_ad_dir: "2026-02-15", ad_con_igv: "Sí" },
      cobros: [
        { fecha: "2026-03-20", importe: 500, concepto: "Adelanto directo" },
        { fecha: "2026-03-21", importe: 900, estado: "Borrador" },
      ],
    });
    const { periodos, ...totales } = calcularFlujoCajaObra(sesion, r);
    // Adelanto 283.20 y valorización 400 × 1.2 × 0.8 × 1.18
    expect(periodos[0]).toMatchObject({ ingPrevisto: 736.32, egrPrevisto: 440, ingReal: 500, netoReal: 200 });
    // The second period brings in 600 × 1.2 × 0.8 × 1.18 = 679.68 and spends 660; its 19.68 on top
    // of 296.32 makes 316. Past the cut-off there is no real running total.
    expect(periodos[1]).toMatchObject({
      alCorte: false,
      egrPrevisto: 660,
      acumPrevisto: 316,
      acumReal: null,
    });
    // The real net of 200 less the planned 296.32 gives -96.32.
    expect(totales).toMatchObject({ saldoAcumPrevistoAlCorte: 296.32, variacionAcumAlCorte: -96.32 });
  });

  it("el adelanto entra con su IGV, salvo que se entregara sin él", () => {
    const entra = (ad_con_igv: string | null) =>
      calcularFlujoCajaObra(obra({ proyecto: { ad_dir: 240, ad_con_igv } }), r).periodos[0]!.ingPrevisto;
    // Without its tax the advance is 240 instead of 283.20, and 240 + 453.12 = 693.12. An empty
    // answer counts as Sí.
    expect([entra("Sí"), entra(null), entra("No")]).toEqual([736.32, 736.32, 693.12]);
  });

  it("una obra gravada lleva su IGV aunque guarde el motivo de cuando no lo tenía", () => {
    const proyecto = { igv: 0.18, igv_motivo: "No gravado" };
    // With no advance there is nothing to amortise: 400 × 1.2 × 1.18 = 566.40.
    expect(calcularFlujoCajaObra(obra({ proyecto }), r).periodos[0]!.ingPrevisto).toBe(566.4);
  });

  it("una obra sin plazo no tiene períodos, aunque ya recibiera su adelanto", () => {
    const sinPlazo = resultadoDePrueba({ config: { np: null, horizonte: 36 }, calendario: [{ per: 1 }] });
    const sesion = obra({
      proyecto: { ad_dir: 240 },
      cobros: [{ importe: 240, concepto: "Adelanto directo" }],
    });
    expect(calcularFlujoCajaObra(sesion, sinPlazo)).toMatchObject({ periodos: [], totalIngRealAlCorte: 0 });
  });

  // An advance of 900 over 1200 would take 75 %; held at 60 % it leaves 600 × 1.2 × 0.4 × 1.18 =
  // 339.84. The second period is read because the advance itself comes in during the first.
  it("la amortización no pasa del 60 %", () =>
    expect(
      calcularFlujoCajaObra(obra({ proyecto: { ad_dir: 900, ad_con_igv: "Sí" } }), r).periodos[1]!
        .ingPrevisto,
    ).toBe(339.84));

  // Dates outside the calendar go to the nearest end, and an empty one has no period.
  it.each([
    ["2026-01-01", 1],
    ["2026-04-30", 2],
    ["2027-01-01", 2],
    ["", null],
  ])("una fecha %s cuenta en el período %s", (fecha, per) =>
    expect(periodoPorFecha(r.calendario, 2, fecha)).toBe(per),
  );
});
