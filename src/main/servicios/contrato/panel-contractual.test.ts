/*
 * Checks the contract indicators and the controls of a suspended or intervened work against
 * temporary works opened from small table fixtures. The indicators go through the real
 * calculation, whose result a test may partly replace; the controls receive an empty result
 * because they do not read it. Guarantees and the joint account are replaced by spies where exact
 * dates or amounts matter. The current day is passed in as a fixed date, so the outcome does not
 * depend on when the tests run.
 */
import { rmSync } from "node:fs";
import { compute } from "@marevia/engine/compute";
import type { ResultadoMotor } from "@marevia/engine/tipos";
import { afterAll, afterEach, beforeAll, describe, expect, it, vi } from "vitest";
import { contextoDePrueba } from "../../../../pruebas/sesion-de-prueba";
import type { ContextoSesion } from "../../db/apertura";
import { abrirObra, type Tablas } from "../../puente/obra-de-prueba";
import * as cuenta from "../cierre/cuenta-mancomunada";
import { armarInput } from "../entrada";
import * as garantias from "./garantias-vigentes";
import { controlesEstadoObra, kpisContractuales } from "./panel-contractual";

const HOY = "2024-04-05";
let ctx: ContextoSesion & { raiz: string };
beforeAll(async () => void (ctx = await contextoDePrueba()));
afterAll(() => rmSync(ctx.raiz, { recursive: true }));
// Without this, the guarantees faked in the first test would also reach the following ones.
afterEach(() => void vi.restoreAllMocks());

/**
 * The replacement is shallow: a returned `liquidacion` takes the place of the whole calculated
 * one, so callers must spread what they want to keep.
 */
function kpis(tablas?: Tablas, cambiar: (r: ResultadoMotor) => object = () => ({})) {
  const sesion = abrirObra(ctx, tablas);
  const r = compute(armarInput(sesion), { hoy: HOY });
  return kpisContractuales(sesion, { ...r, ...cambiar(r) }, HOY);
}

describe("indicadores del contrato", () => {
  it("el próximo vencimiento cuenta desde hoy", () => {
    const garantia = (numero: string, vence: string, estado = "Vigente") => ({
      id: numero,
      ord: 1,
      numero,
      vence,
      estado,
    });
    // Out of date order on purpose of the check: G-1 expired the day before, G-2 comes later, and
    // G-4 falls due today but was returned. G-3, due today, must win because the day itself still
    // counts.
    vi.spyOn(garantias, "garantiasVigentes").mockReturnValue([
      garantia("G-1", "2024-04-04"),
      garantia("G-2", "2024-06-30"),
      garantia("G-3", "2024-04-05"),
      garantia("G-4", "2024-04-05", "Devuelta"),
    ] as never);
    expect(kpis().proximo).toEqual({ fecha: HOY, que: "Vence la garantía G-3" });
  });

  // Each row completes one more step, so the next deadline moves on. In the third, consent
  // silences the pronouncement although that has no date of its own; in the last nothing remains
  // due.
  it.each([
    [{}, "Presentación de la liquidación"],
    [{ f_presenta: "2024-04-02" }, "Pronunciamiento sobre la liquidación"],
    [{ f_presenta: "2024-04-02", f_consentida: "2024-04-04" }, "Pago del saldo de la liquidación"],
    [{ f_presenta: "2024-04-02", f_consentida: "2024-04-04", f_pago: "2024-04-05" }, undefined],
  ])("lo que la liquidación ya cumplió no vence: con %o", (tramite, que) => {
    // The registered reception removes the reception deadlines, leaving just those of the
    // liquidation.
    const tablas: Tablas = {
      proyecto: [{ regimen: "Ley 32069" }],
      recepcion: [{ f_recepcion: "2024-04-01" }],
      liquidacion_tramite: [tramite],
    };
    expect(kpis(tablas).proximo?.que).toBe(que);
  });

  it("en la versión de cálculo 1 dice por qué faltan", () => {
    expect(kpis({ proyecto: [{ version_calculo: "1" }] })).toMatchObject({
      penalidad: null,
      adelantosPendientes: null,
      abono: null,
      nulos: {
        penalidad: "No aplica en la versión de cálculo 1",
        adelantos: "No aplica en la versión de cálculo 1",
        abono: "No aplica en la versión de cálculo 1",
      },
    });
  });

  // In the first row 1800 + 1800 = 3600 exceeds 2000, yet there is no alert because each penalty
  // is measured against its own cap. In the second, reaching the cap exactly is enough.
  it.each([
    ["9 % de mora y 9 % de otras no llegan a ninguno de sus topes", 1800, 1800, false],
    ["la mora llega al suyo", 2000, 0, true],
  ])("Ley 30225: %s", (_, mora, otras, alertaTope) => {
    const conPenalidades = ({ liquidacion }: ResultadoMotor) => ({
      liquidacion: {
        ...liquidacion,
        valores: { ...liquidacion.valores, penalidadesAplicadas: mora + otras },
        penalidades: {
          ...liquidacion.penalidades!,
          regla: "Ley 30225",
          tope: 2000,
          topeOtras: 2000,
          mora,
          otras,
        },
      },
    });
    expect(kpis(undefined, conPenalidades)).toMatchObject({ tope: 2000, alertaTope });
  });
});

describe("obra suspendida o intervenida", () => {
  const controles = (tablas: Tablas) =>
    controlesEstadoObra(abrirObra(ctx, tablas), {} as never, "2024-05-02").map(
      ({ comprobacion: texto, estado, hoja: ir }) => [texto, estado, ir],
    );
  // Without a restart date the suspension remains open.
  const enCurso: Tablas = { suspensiones: [{ cod: "SU-01", f_ini: "2024-03-10" }] };

  // Today is 2 May 2024 here. In the third case SU-02 starts the next day, so SU-01 and its past
  // restart explain the state; in the fourth the restart is still ahead and the suspension counts
  // as current.
  it.each<[string, Tablas, string, string]>([
    ["Suspendida", {}, "Obra suspendida: registre la suspensión en Ampliaciones de plazo", "Revisar"],
    [
      "Suspendida",
      { suspensiones: [{ cod: "SU-01", f_ini: "2024-03-10", f_reinicio: "2024-04-02" }] },
      "El plazo se reinició el 02/04/2024 y el estado de la obra en Proyecto sigue en «Suspendida»",
      "Revisar",
    ],
    [
      "Suspendida",
      {
        suspensiones: [
          { cod: "SU-01", f_ini: "2024-03-10", f_reinicio: "2024-04-02" },
          { cod: "SU-02", f_ini: "2024-05-03", f_reinicio: "2024-06-03" },
        ],
      },
      "El plazo se reinició el 02/04/2024",
      "Revisar",
    ],
    [
      "Suspendida",
      { suspensiones: [{ cod: "SU-01", f_ini: "2024-03-10", f_reinicio: "2024-06-03" }] },
      "Obra suspendida desde el 10/03/2024 (SU-01)",
      "Informativo",
    ],
    ["Suspendida", enCurso, "Obra suspendida desde el 10/03/2024 (SU-01): al reiniciar,", "Informativo"],
    [
      "En ejecución",
      enCurso,
      "Suspensión del plazo SU-01 en curso desde el 10/03/2024: el estado",
      "Informativo",
    ],
  ])("%s, con %o", (estado_obra, tablas, texto, estado) => {
    const hallados = controles({ ...tablas, proyecto: [{ estado_obra }] });
    // Comparing the whole list also proves that no second control appears.
    expect(hallados).toEqual([[expect.stringContaining(texto), estado, expect.any(String)]]);
  });

  it("una suspensión acordada para más adelante todavía no cambia el estado de la obra", () => {
    const suspensiones = [{ cod: "SU-02", f_ini: "2024-05-03", f_reinicio: "2024-06-03" }];
    expect(controles({ suspensiones, proyecto: [{ estado_obra: "En ejecución" }] })).toEqual([]);
  });

  it("concilia la cuenta mancomunada con lo cobrado", () => {
    // The balance of -0.004 stays within the half-cent margin: it prints as 0.00 and adds no
    // warning of excess expenses. The difference of -100 does add its own line.
    vi.spyOn(cuenta, "cuentaMancomunada").mockReturnValue({
      filas: [{}],
      ingresos: 900,
      egresos: 900.004,
      saldo: -0.004,
      diferencia: -100,
      desde: "2024-03-15",
      valorizacionesCobradas: 1000,
    } as never);
    const proyecto = [{ estado_obra: "Intervenida", regimen: "Ley 30225" }];
    expect(controles({ proyecto }).map(([texto]) => texto)).toEqual([
      expect.stringMatching(
        /^Cuenta mancomunada.*: ingresos 900\.00 − egresos 900\.00 = saldo 0\.00 \(RLCE 204\)$/,
      ),
      "Cuenta mancomunada: los ingresos (900.00) no coinciden con las valorizaciones cobradas desde la intervención (15/03/2024) (1,000.00): diferencia -100.00",
    ]);
  });
});
