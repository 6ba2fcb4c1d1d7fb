/*
 * Checks how the calculation context derives the term, the number of periods, the cut-off, the
 * delay and the configuration message from the project's data. Each case starts from one complete
 * project, changes a few fields, builds a new Ctx and compares its properties with fixed results,
 * so the cases share no calculated state. Dates are compared as serial numbers. The last test goes
 * through a table of incomplete projects and looks at both the state and the text it gives.
 */
import { describe, expect, it } from "vitest";
import type { EntradaParcial, OpcionesCalculo } from "../tipos";
import { isoToSerial, NAE } from "../util/xl";
import { completa } from "./completa";
import { Ctx, diasDeAtraso, periodosValorizables } from "./ctx";

type Campos = Record<string, string | number | null>;
/**
 * These values alone must give the "OK" configuration, as the first row of the last test requires.
 * If a new mandatory field is added to the calculation it has to be filled in here, or the other
 * rows will stop failing for their own reason.
 */
const COMPLETA: Campos = {
  nombre: "Puente",
  codigo: "P-1",
  moneda: "PEN",
  inicio: "2024-01-15",
  plazo: 30,
  gg: 0.1,
  ut: 0.05,
  igv: 0.18,
  reaj: "No",
  amort: "Proporcional",
  ret: 0,
};
const fila = (campos: Campos) => ({ id: "f", ord: 1, ...campos });
/**
 * The fields of the case are spread last and replace the complete ones; a null therefore removes a
 * value instead of leaving the default.
 */
const contexto = (campos: Campos, tablas: EntradaParcial = {}, opciones: Partial<OpcionesCalculo> = {}) =>
  new Ctx(completa({ proyecto: fila({ ...COMPLETA, ...campos }), ...tablas }), opciones);
const dia = (iso: string) => isoToSerial(iso)!;

describe("plazo", () => {
  it("termina el último día y cuenta los meses que toca; el corte debe caber en el horizonte", () => {
    const ctx = contexto({ corte: 37 });
    // The start day counts: 17 days from 15 to 31 January plus 13 in February make the 30. Two
    // calendar months are touched, and the stored cut-off of 37 exceeds the horizon of 36.
    expect([ctx.pFin, ctx.pNP, ctx.np, ctx.Corte]).toEqual([dia("2024-02-13"), 2, 36, NAE]);
    // The cut-off passed as an option wins over the one stored in the project, which would be out
    // of range.
    expect(contexto({ corte: 37 }, {}, { corte: 3 }).Corte).toBe(3);
  });

  it("una suspensión corre el término solo con los días reconocidos que caen dentro del plazo", () => {
    // From 24 January to the restart on 3 February there are 10 days, since the restart day is
    // worked.
    const dentro = [fila({ f_ini: "2024-01-24", f_reinicio: "2024-02-03" })];
    const despues = [fila({ f_ini: "2024-03-01", f_reinicio: "2024-03-11" })];
    const fin = (dias: number, suspensiones: ReturnType<typeof fila>[]) =>
      contexto({ dias_susp: dias }, { suspensiones }).pFin;
    // Recognizing 15 days still moves the end by 10, the length of the suspension; recognizing 4
    // moves it by 4. A suspension that begins after 13 February does not move it.
    expect([fin(10, dentro), fin(15, dentro), fin(4, dentro), fin(10, despues)]).toEqual([
      dia("2024-02-23"),
      dia("2024-02-23"),
      dia("2024-02-17"),
      dia("2024-02-13"),
    ]);
    // Del 14 de febrero al 31 de marzo hay 47 días, 10 de ellos suspendidos.
    const atrasada = contexto({ obra_atrasada: "Sí" }, { suspensiones: despues });
    expect(diasDeAtraso(atrasada, dia("2024-03-31"))).toBe(37);
  });
});

describe("obra atrasada", () => {
  it("un cierre posterior al plazo la declara y extiende el horizonte", () => {
    // The term of 880 days covers 30 periods, so the closing of period 40 is what sets the delay
    // and takes the horizon to 40, with no "Sí" in the project.
    const ctx = contexto({ plazo: 880 }, { cierres: [fila({ per: 40, estado: "Cerrado" })] });
    expect([ctx.pNP, ctx.atrasoPorCierre, ctx.atraso, ctx.np]).toEqual([30, 40, true, 40]);
  });

  it("sin culminación se valoriza hasta el corte; con ella, hasta su período", () => {
    const abierta = contexto({ obra_atrasada: "Sí", corte: 5 });
    expect([abierta.pNH, abierta.pUlt, periodosValorizables(abierta)]).toEqual([60, null, 5]);
    // Completion on 2 April falls in the fourth month counted from January, and that period
    // prevails over the later cut-off of 9.
    const terminada = contexto({ obra_atrasada: "Sí", fecha_culminacion: "2024-04-02", corte: 9 });
    expect([terminada.pNH, terminada.pUlt, periodosValorizables(terminada)]).toEqual([4, 4, 4]);
  });
});

it("la configuración dice lo primero que falta", () => {
  // Each row holds the changed fields, the expected state and the expected message. State and
  // message are independent: without currency the state fails with an empty message, and version 2
  // without a regime gives a message while the state stays "OK". With code and start both missing,
  // only the code is named.
  const casos: [Campos, string, string][] = [
    [{}, "OK", ""],
    [{ plazo: 2000 }, "Revisar configuración", "Revisar: el plazo excede 60 períodos de valorización"],
    [{ codigo: null, inicio: null }, "Revisar configuración", "Falta: código"],
    [
      { plazo: 10.5 },
      "Revisar configuración",
      "Falta: plazo vigente en días (hasta 60 períodos de valorización)",
    ],
    [
      { plazo: 1e20 },
      "Revisar configuración",
      "Falta: plazo vigente en días (hasta 60 períodos de valorización)",
    ],
    [{ ut: null }, "Revisar configuración", "Falta: tasas GG, utilidad e IGV"],
    [{ reaj: "Sí" }, "Revisar configuración", "Falta: base y deducción del reajuste"],
    [{ ret: 0.1 }, "Revisar configuración", "Falta: retención (0% si no aplica)"],
    [{ moneda: null }, "Revisar configuración", ""],
    [{ version_calculo: "2" }, "OK", "Falta: régimen de contratación (Ley 32069, Ley 30225, Privado u Otro)"],
    [
      { reaj: "Sí", reaj_base: "Costo directo", ded_ad: "Sí", ad_mat: 100 },
      "Revisar configuración",
      "Falta: monomio del adelanto para materiales",
    ],
  ];
  for (const [campos, cfg, cfgMsg] of casos) {
    const ctx = contexto(campos);
    // The fields are repeated on both sides so that a failure shows which row of the table it
    // belongs to.
    expect([campos, ctx.cfg, ctx.cfgMsg]).toEqual([campos, cfg, cfgMsg]);
  }
});
