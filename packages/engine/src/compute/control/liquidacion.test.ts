/*
 * Checks the balances and the final state of the liquidation on a contract of 10,000 of direct
 * cost. Each case describes its periods as calendar rows; `liquidar` derives the matching closes,
 * builds the obra and adds the contract totals that the calculation takes as data. Most cases
 * start from one closed period that values the whole contract, so a single cobro, penalty or
 * advance explains the change in the balance. The second group reads only the resulting state
 * text.
 */
import { describe, expect, it } from "vitest";
import type { CalcLiquidacion, EntradaParcial, FilaCal } from "../../tipos";
import { NAE } from "../../util/xl";
import { type Campos, proyecto, tabla } from "../obra-de-prueba";
import { type DatosLiquidacion, liquidacion } from "./liquidacion";
import { OBRA, obraValorizada, partida } from "./obra-de-prueba";

const CONTRATO = tabla([partida("A", 100, 100)]);
/**
 * The zeros give the summed columns a number in every closed row; the case's own fields come last
 * and win.
 */
const cerrada = (f: Partial<FilaCal>): Partial<FilaCal> => ({
  estado: "Cerrado",
  ...{ cde: 0, gg: 0, v: 0, reaj: 0, ddir: 0, dmat: 0, adir: 0, amat: 0, rreg: 0 },
  ...{ igv: 0, tot: 0, ret: 0, neto: 0 },
  ...f,
});
/**
 * The defaults describe a cobro that counts, confirmed and with a document; a case spoils one
 * field to have it left out.
 */
const cobro = (concepto: string, importe: number, campos: Campos = {}): Campos => ({
  ref: "C",
  fecha: "2024-03-01",
  per: 1,
  concepto,
  importe,
  doc: "F-1",
  estado: "Confirmado",
  ...campos,
});

interface Caso {
  obra?: Campos;
  filas?: Partial<FilaCal>[];
  cobros?: Campos[];
  entrada?: EntradaParcial;
  datos?: Partial<DatosLiquidacion>;
}
/** Contrato de 10,000 a costo directo; cada fila es un período, y las cerradas tienen su cierre. */
function liquidar({ obra: campos = {}, filas = [], cobros = [], entrada, datos }: Caso): CalcLiquidacion {
  // The period is the position of the row plus one, as in the calendar. An open row gets no close.
  const cierres = filas.flatMap((f, i) =>
    f.estado === "Cerrado" ? [{ per: i + 1, estado: "Cerrado" }] : [],
  );
  const { ctx, obra } = obraValorizada(
    {
      proyecto: proyecto({ ...OBRA, ...campos }),
      contrato: CONTRATO,
      cierres: tabla(cierres),
      cobros: tabla(cobros),
      ...entrada,
    },
    filas,
  );
  return liquidacion(ctx, {
    ...obra,
    cdOriginal: 10_000,
    adicionales: 0,
    deductivos: 0,
    totalVigente: 13_570,
    ggVigente: 1000,
    incentivo: 0,
    ...datos,
  });
}

/**
 * The whole contract in one period: 11,500 + 2,070 of IGV = 13,570, the same as `totalVigente`;
 * less 570 of retention, 13,000 net. The work balance is therefore 0.
 */
const TODO = cerrada({ cde: 10_000, gg: 1000, v: 11_500, igv: 2070, tot: 13_570, ret: 570, neto: 13_000 });
const PENDIENTE =
  "Pendiente: revise saldo de obra, cierres, amortizaciones, cobros y devolución de retenciones.";

describe("saldos de la liquidación", () => {
  it("sin cierres todo queda por valorizar", () => {
    // The open period has 500 executed and 600 net, and neither may enter the balances.
    const { valores, estado } = liquidar({ filas: [{ estado: "Abierto", cde: 500, neto: 600 }] });
    expect(valores).toMatchObject({
      valorizadoCerrado: 0,
      saldoObra: 10_000,
      netoValorizado: 0,
      saldoPorCobrar: 0,
    });
    expect(estado).toBe(PENDIENTE);
  });

  it("solo cuentan los cobros confirmados y sin observaciones", () => {
    // 5,000 + 543 = 5,543 are collected, with the concept accepted in lower case, and 13,000 −
    // 5,543 = 7,457 remain. The returned 70 lowers the retention from 570 to 500 but is not a
    // payment of the valorizaciones.
    const { valores } = liquidar({
      filas: [TODO],
      cobros: [
        cobro("Valorización", 5000),
        cobro("detracción", 543),
        cobro("Valorización", 100, { estado: "Borrador" }),
        cobro("Valorización", 200, { doc: null }),
        cobro("Devolución de retención", 70),
      ],
    });
    expect(valores).toMatchObject({ cobrado: 5543, saldoPorCobrar: 7457, retencionPendiente: 500 });
  });

  it("un cobro de liquidación salda las valorizaciones; el resto pagó otros conceptos", () => {
    // 15,000 came in against 13,000 net. Version 2 assigns 13,000 to the valorizaciones and the
    // other 2,000 to other concepts; version 1 makes no such split, so its balance goes down to
    // −2,000.
    const caso = { filas: [TODO], cobros: [cobro("Valorización", 10_000), cobro("Liquidación", 5000)] };
    expect(liquidar(caso).valores).toMatchObject({
      cobrado: 13_000,
      cobradoOtrosLiquidacion: 2000,
      saldoPorCobrar: 0,
    });
    const v1 = liquidar({ ...caso, obra: { version_calculo: "1" } }).valores;
    expect([v1.cobrado, v1.saldoPorCobrar, v1.penalidadMora]).toEqual([15_000, -2000, undefined]);
  });

  it("descuenta las penalidades que las valorizaciones todavía no descontaron", () => {
    // Of the 1,200 in penalties, the close already took 500, so 700 remain and 13,000 − 700 =
    // 12,300. The cap is 10% of 13,570, that is 1,357, and does not cut the 1,200.
    const caso = (campos: Campos): Caso => ({
      obra: { otras_pen: 1200, ...campos },
      filas: [TODO],
      entrada: { cierres: tabla([{ per: 1, estado: "Cerrado", pen: 500 }]) },
    });
    const l = liquidar(caso({}));
    expect(l.valores.saldoPorCobrar).toBe(12_300);
    expect(l.penalidades).toMatchObject({
      aplicadas: 1200,
      enValorizaciones: 500,
      porDescontar: 700,
      tope: 1357,
    });
    // Sin días de atraso, ambas dicen cuánto costaría uno.
    expect([l.valores.penalidadDiaria, l.penalidades!.diaria]).toEqual([24.72, 24.72]);
    // Antes del IGV: 700 × 1.18 = 826.
    expect(liquidar(caso({ pen_igv: "Antes del IGV" })).valores.saldoPorCobrar).toBe(12_174);
  });

  it("deduce los adelantos pendientes con su IGV, salvo que se entregaran sin él", () => {
    const saldo = (campos: Campos) =>
      liquidar({ obra: { ad_dir: 10_000, ...campos }, filas: [TODO] }).valores;
    // Nothing was amortized, so the full 10,000 is pending: 13,000 − 10,000 × 1.18 = 1,200.
    // Delivered without IGV, it is deducted as it stands and 3,000 remain.
    expect(saldo({})).toMatchObject({ amortPendienteConIgv: 11_800, saldoPorCobrar: 1200 });
    expect(saldo({ ad_con_igv: "No" })).toMatchObject({ amortPendienteConIgv: 10_000, saldoPorCobrar: 3000 });
    // La versión 1 los muestra aparte.
    expect(saldo({ version_calculo: "1" })).toMatchObject({
      saldoPorCobrar: 13_000,
      saldoDespuesAdelantos: 1200,
    });
  });

  it("paga el reajuste que las valorizaciones dejaron para la liquidación", () => {
    // The deferred amount is net of its deductions, 500 − 40 − 10 = 450. With IGV it is 531, which
    // takes the balance from 13,000 to 13,531.
    const filas = [cerrada({ ...TODO, reaj: 500, ddir: 40, dmat: 10, rsug: 0 })];
    const cierres = tabla([{ per: 1, estado: "Cerrado", reaj_dif: "Sí" }]);
    // Un cierre anterior lo difirió, aunque la Ley 30225 ya no lo admita: 450 + 81 de IGV.
    const l = liquidar({
      obra: { regimen: "Ley 30225", reaj_momento: "En la liquidación" },
      filas,
      entrada: { cierres },
    });
    expect(l.valores).toMatchObject({
      reajusteDiferido: 450,
      reajusteSinPagar: -450,
      saldoPorCobrar: 13_531,
    });
    expect(l.reajusteDiferido).toHaveLength(1);
    // The same rows without a deferring close leave the key out altogether, instead of showing a
    // 0.
    expect(liquidar({ filas }).valores).not.toHaveProperty("reajusteDiferido");
  });

  it("un valor con error no alcanza a los que no dependen de él", () => {
    // The error reaches the net, the balance and the state, which needs the balance. The total
    // with IGV and the work balance read other columns and keep their numbers.
    const { valores, estado } = liquidar({ filas: [cerrada({ ...TODO, neto: NAE })] });
    expect(valores).toMatchObject({
      netoValorizado: NAE,
      saldoPorCobrar: NAE,
      totalConIgv: 13_570,
      saldoObra: 0,
    });
    expect(estado).toBe(NAE);
  });
});

describe("estado de la liquidación", () => {
  const SALDADA = [cobro("Valorización", 13_000), cobro("Devolución de retención", 570)];
  // A case's `filas` or `cobros` replace the defaults completely, so a case that adds a cobro has
  // to repeat SALDADA.
  const estado = (caso: Caso) => liquidar({ filas: [TODO], cobros: SALDADA, ...caso }).estado;
  const sugerida = (rsugp: number): Partial<FilaCal> => ({ ...TODO, rsug: rsugp, rsugp, rsugf: 1 });

  it("está conciliada cuando nada queda por saldar", () => {
    const conciliado = expect.stringMatching(/^Conciliado: /);
    expect(estado({})).toEqual(conciliado);
    expect(estado({ obra: { version_calculo: "1" } })).toEqual(conciliado);
    // One open period with 1 executed is enough to hold back the conciliation, although the closed
    // one covers the contract.
    expect(estado({ filas: [TODO, { estado: "Abierto", cde: 1 }] })).toBe(PENDIENTE);
    expect(estado({ cobros: [SALDADA[0]!] })).toBe(PENDIENTE);
  });

  it("nombra la regularización que falta registrar y cita su norma", () => {
    expect(estado({ filas: [sugerida(120.5)] })).toBe(
      "Pendiente: hay una regularización de reajuste sugerida sin registrar (período 1; 120.50). Regístrela en una valorización posterior o en la liquidación antes de dar por conciliada la obra (RLGCP 209.2).",
    );
    // Suggestions are added with their sign, 120.50 − 20 = 100.50, and the text changes to the
    // plural. Under another regime the citation is the contract, not the RLGCP.
    const dos = [sugerida(120.5), cerrada({ rsug: -20, rsugp: -20, rsugf: 1 })];
    expect(estado({ filas: dos, obra: { regimen: "Otro" } })).toMatch(
      /hay 2 regularizaciones de reajuste sugeridas sin registrar \(períodos 1, 2; 100\.50\)\. Regístrelas .* \(según contrato\)\.$/,
    );
  });

  it("una registrada por otro monto no basta; un índice provisional sin resolver tampoco", () => {
    // 100 × 1.18 entran al saldo y se cobran.
    const cobros = [...SALDADA, cobro("Regularización de reajuste", 118)];
    // The balance is settled here, so what keeps it pending is the 100 registered against the
    // 120.50 suggested. With a suggestion of 100 the same cobros conciliate.
    expect(estado({ filas: [sugerida(120.5)], obra: { reg_final: 100 }, cobros })).toBe(
      "Pendiente: la regularización de reajuste registrada en la liquidación (100.00) no coincide con la sugerida sin registrar (período 1; 120.50).",
    );
    expect(estado({ filas: [sugerida(100)], obra: { reg_final: 100 }, cobros })).toMatch(/^Conciliado/);
    const cierres = tabla([{ per: 1, estado: "Cerrado", tipoidx: "Provisional" }]);
    expect(estado({ entrada: { cierres } })).toMatch(
      /^Pendiente: un período cerrado con índices provisionales sigue/,
    );
  });
});
