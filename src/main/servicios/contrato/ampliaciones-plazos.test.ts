/*
 * Checks deadlines, tacit approval, status messages, the calculated term and suspensions by
 * opening a small work for each case and reading what the calculation functions return. Rows start
 * from a few shared constants and change just the field under test, so an edit to one constant
 * moves the expected dates of many cases. The current date is passed in as text wherever a result
 * depends on it, which keeps the outcome independent of the day of the run. Expected dates follow
 * the Peruvian calendar of 2026, holidays included.
 */
import { rmSync } from "node:fs";
import type { Fila } from "@marevia/shared/catalogo";
import { afterAll, beforeAll, describe, expect, it } from "vitest";
import { contextoDePrueba } from "../../../../pruebas/sesion-de-prueba";
import { abrirObra, type Tablas } from "../../puente/obra-de-prueba";
import { estadoAmpliaciones, estadoSuspensiones, plazoCalculado } from "./ampliaciones-plazos";
import { filaSuspension, suspensionDelTermino } from "./suspension-nota";

/**
 * One context for the whole suite, filled before the first case; helpers that open works read it
 * when called, so they cannot be used while the cases are being declared.
 */
let ctx: Awaited<ReturnType<typeof contextoDePrueba>>;
beforeAll(async () => {
  ctx = await contextoDePrueba();
});
// The works live in a folder on disk; force avoids an error if it is already gone.
afterAll(() => rmSync(ctx.raiz, { recursive: true, force: true }));

/**
 * Opens a work with one project row plus the tables given, so cases do not see each other's rows.
 */
const abrir = (proyecto: Partial<Fila<"proyecto">>, tablas: Tablas = {}) =>
  abrirObra(ctx, { proyecto: [proyecto], ...tablas });

const A = "a) Atraso o paralización no atribuible al contratista";
const FICTA = "Aprobada (ficta)";
/**
 * The cause lasts 12 days counting both ends. There is no estado, and such a row is treated as in
 * process.
 */
const AP = { cod: "AP-01", causal: A, f_ini: "2026-07-06", f_fin: "2026-07-17" } as const;
/**
 * Requested on 5 August, the last day allowed under Ley 32069, for exactly the length of the
 * cause.
 */
const SOLICITADA = { ...AP, f_solicitud: "2026-08-05", dias_sol: 12 };

/**
 * Shortcut for cases with a single extension: it returns the calculated state of the first row,
 * under Ley 32069 unless told otherwise.
 */
function una(ampliacion: object, hoy: string, regimen = "Ley 32069", tablas: Tablas = {}) {
  const sesion = abrir({ regimen }, { ampliaciones: [ampliacion], ...tablas });
  return estadoAmpliaciones(sesion, hoy)[0]!;
}

describe("los plazos de una ampliación", () => {
  it.each<[string, string, object, object]>([
    // El 23, el 28 y el 29 de julio son feriados.
    ["Ley 32069", "diez días hábiles", AP, { limSol: "2026-08-05" }],
    [
      "Ley 32069",
      "con prórroga de tres",
      { ...AP, prorroga: "Sí", prorroga_dias: 3 },
      { limSol: "2026-08-11" },
    ],
    // Diez más: el 6 de agosto es feriado.
    ["Ley 32069", "con prórroga sin días, la mayor", { ...AP, prorroga: "Sí" }, { limSol: "2026-08-20" }],
    // El día 15 cae en domingo.
    [
      "Ley 30225",
      "quince días calendario, al primer hábil",
      { ...AP, f_fin: "2026-07-18" },
      { limSol: "2026-08-03" },
    ],
    ["", "sin régimen, los fija el contrato", AP, { limSol: "", norma: "Según el contrato (obra privada)" }],
    [
      "Ley 32069",
      "la opinión tardía no alarga el plazo de la entidad",
      { ...SOLICITADA, f_opinion: "2026-08-20" },
      { limSup: "2026-08-13", limEnt: "2026-08-27" },
    ],
    ["Ley 32069", "sin solicitud no corre el de la entidad", AP, { limSup: "", limEnt: "" }],
  ])("%s: %s", (regimen, _, fila, esperado) => {
    // Compares the named fields alone, so each row can state one or two limits and ignore the rest
    // of the state.
    expect(una(fila, "2026-07-20", regimen)).toMatchObject(esperado);
  });

  it("el de un adicional corre desde su notificación, salvo en la Ley 30225", () => {
    const adicional = {
      ...AP,
      causal: "b) Prestación adicional",
      f_notif: "2026-08-10",
      vinculado: "AD-01",
    } as const;
    const etapas = (regimen: string) =>
      una(adicional, "2026-08-10", regimen).etapas.map(({ etapa }) => etapa);
    // The cause ended in July, yet the ten working days run from the notice of 10 August: 11 to
    // 14, 17 to 21 and 24.
    expect(una(adicional, "2026-08-10").limSol).toBe("2026-08-24");
    expect(etapas("Ley 32069")).toContain("Notificación de la aprobación del adicional");
    expect(etapas("Ley 30225")).not.toContain("Notificación de la aprobación del adicional");
  });

  it("presentada el último día está en plazo; al día siguiente ya no", () => {
    // Returns the compliance of the request stage together with the overall status, as the two can
    // disagree.
    const solicitud = (f_solicitud: string, estado?: "Denegada") => {
      const { etapas, est } = una(
        { ...AP, f_solicitud, dias_sol: 12, ...(estado && { estado }) },
        "2026-08-10",
      );
      return [etapas.find(({ etapa }) => etapa === "Solicitud del contratista")!.cumple, est];
    };
    // Seen on 10 August, with the supervisor's limit of 13 August still open, so the status falls
    // through to the plain in-process message.
    expect(solicitud("2026-08-05")).toEqual([
      "En plazo",
      "En trámite: la entidad resuelve hasta el 27/08/2026",
    ]);
    // 6 August is a holiday, so the 7th is the next working day. Being late stays recorded in the
    // stage, but a denied request needs no further action and its status is OK.
    expect(solicitud("2026-08-07", "Denegada")).toEqual(["Fuera de plazo", "OK"]);
    expect(solicitud("2026-08-07")).toEqual([
      "Fuera de plazo",
      "Revisar: solicitud extemporánea (vencía el 05/08/2026): se tiene por no presentada (RLGCP 200.1 a)",
    ]);
  });
});

describe("el silencio de la entidad", () => {
  // The supervisor grants 8 days against 12 requested; the different numbers reveal which of the
  // two a result was taken from. The opinion arrives on 13 August, the supervisor's last day.
  const OPINADA = { ...SOLICITADA, f_opinion: "2026-08-13", dias_sup: 8 };
  // The day after the entity's limit of 27 August. On the 27th itself silence has no effect yet,
  // which another row of the table checks.
  const VENCIDO = "2026-08-28";
  // The columns are the row, the current date, the days that add to the term, the tacit approval
  // and a fragment of the status. The fourth and fifth differ on purpose: while in process the
  // tacit approval is already 8 but nothing counts until it is registered.
  it.each<[string, object, string, number, number | null, string]>([
    [
      "en trámite no suma hasta registrarse",
      OPINADA,
      VENCIDO,
      0,
      8,
      "queda aprobada en forma ficta con 8 días",
    ],
    ["registrada, suma lo del supervisor", { ...OPINADA, estado: FICTA }, VENCIDO, 8, 8, "OK"],
    [
      "con otros días, los del supervisor",
      { ...OPINADA, estado: FICTA, dias_apr: 12 },
      VENCIDO,
      8,
      8,
      "al plazo suman 8",
    ],
    ["antes de tiempo no suma", { ...OPINADA, estado: FICTA }, "2026-08-27", 0, null, "antes de que venza"],
    ["sin opinión rige lo solicitado", { ...SOLICITADA, estado: FICTA }, VENCIDO, 12, 12, "OK"],
    [
      "improcedente para el supervisor",
      { ...OPINADA, dias_sup: 0 },
      VENCIDO,
      0,
      0,
      "regístrela como «Denegada»",
    ],
    [
      "solicitada tarde no hay ficta",
      { ...OPINADA, f_solicitud: "2026-08-07", estado: "Aprobada", dias_apr: 5 },
      "2026-12-01",
      5,
      null,
      "se tiene por no presentada",
    ],
  ])("%s", (_, fila, hoy, cuenta, ficta, texto) => {
    const estado = una(fila, hoy);
    // Both numbers are compared in one object so that a failure shows them side by side, and null
    // is told apart from 0.
    expect({ cuenta: estado.cuenta, ficta: estado.ficta }).toEqual({ cuenta, ficta });
    expect(estado.est).toContain(texto);
  });

  it("en una obra privada la ficta suma los días registrados", () => {
    // There is no dias_apr here: the supervisor's 4 days prevail over the 9 requested, even though
    // no request date is given.
    expect(una({ ...AP, estado: FICTA, dias_sup: 4, dias_sol: 9 }, VENCIDO, "Privado").cuenta).toBe(4);
  });
});

describe("lo que se observa de una ampliación", () => {
  // A fully documented approval that gives OK: 5 days do not exceed the 12 requested, and the
  // resolution of 20 August precedes the limit of the 27th. Each case breaks one thing.
  const APROBADA = {
    ...SOLICITADA,
    estado: "Aprobada",
    dias_apr: 5,
    resolucion: "R-1",
    res_fecha: "2026-08-20",
  };
  // Has neither resolution nor date, since a delay in reception is added without one; the status
  // must not ask for it.
  const RECEPCION = {
    ...APROBADA,
    causal: "Demora en la recepción (R 212.11)",
    resolucion: null,
    res_fecha: null,
  };
  // The link is in lower case while the document says AD-01, so these rows also check that the
  // match ignores case.
  const AD = { ...APROBADA, causal: "b) Prestación adicional", vinculado: "ad-01" };
  // These rows fix the order of the messages as well as their wording. The one with 13 days for a
  // delay of 12 clears dias_sol, because otherwise the warning about exceeding the days requested
  // would come first.
  it.each<[object, Tablas, string]>([
    [{ ...APROBADA, cod: " " }, {}, "Falta: N° de la ampliación"],
    [APROBADA, {}, "OK"],
    [{ ...APROBADA, resolucion: null }, {}, "Falta: N° y fecha de la resolución"],
    [{ ...APROBADA, dias_apr: 13 }, {}, "Revisar: los días aprobados superan los solicitados"],
    [
      { ...APROBADA, f_fin: null },
      {},
      "Falta: fin de la causal (o marque «ampliación parcial» si no tiene fecha prevista de fin, RLGCP 200.2)",
    ],
    [
      AD,
      {},
      "Revisar: ad-01 no tiene su fila en «Documentos de modificación» (Modificaciones), con ese N° y la fecha de su resolución o de su autorización: regístrela para vincular la ampliación",
    ],
    [
      AD,
      { modif_docs: [{ cod: "AD-01" }] },
      "Revisar: ad-01 está en «Documentos de modificación» sin la fecha de su resolución o de su autorización: regístrela en Modificaciones",
    ],
    [AD, { modif_docs: [{ cod: "AD-01", as_aut_fecha: "2026-07-10" }] }, "OK"],
    [
      RECEPCION,
      {},
      "Revisar: registre en Recepción las fechas de la recepción que sustentan la demora (RLGCP 212.11)",
    ],
    [{ ...RECEPCION, dias_apr: 12 }, { recepcion: [{ f_recepcion: "2026-07-18" }] }, "OK"],
    [
      { ...RECEPCION, dias_apr: 13, dias_sol: null },
      { recepcion: [{}] },
      "Revisar: los días aprobados (13) superan el lapso de la demora (del 06/07/2026 al 17/07/2026: 12 días; RLGCP 212.11)",
    ],
    [
      { ...APROBADA, sust: "Ampliación sin detalle", resolucion: null },
      {},
      "Revisar: documente la causal, las fechas y la resolución",
    ],
    [
      {
        ...APROBADA,
        estado: "En trámite",
        f_solicitud: null,
        resolucion: null,
        res_fecha: null,
        dias_apr: null,
      },
      {},
      "Vencido el 05/08/2026: no se presentó la solicitud dentro de su plazo",
    ],
    // La marca deja de pedir lo que ya está.
    [{ ...APROBADA, sust: "Ampliación sin detalle" }, {}, "OK"],
  ])("%#", (fila, tablas, texto) => {
    // Exact equality, not a fragment: the status must be that one message and nothing else.
    expect(una(fila, "2026-08-21", "Ley 32069", tablas).est).toBe(texto);
  });

  it("dos causales que comparten un día se nombran una a la otra", () => {
    // Starts on 17 July, the day the first one ends. Sharing a single day is enough to overlap.
    const segunda = { ...APROBADA, cod: "AP-02", f_ini: "2026-07-17", f_fin: "2026-07-18" };
    const sesion = abrir({ regimen: "Ley 32069" }, { ampliaciones: [APROBADA, segunda] as never });
    // The cut at 66 characters keeps the name of the other extension and drops the long
    // explanation.
    expect(estadoAmpliaciones(sesion, "2026-08-21").map(({ est }) => est.slice(0, 66))).toEqual([
      "Revisar: el período de la causal se superpone con AP-02: cada caus",
      "Revisar: el período de la causal se superpone con AP-01: cada caus",
    ]);
  });
});

/**
 * Has both acts, so that the missing-document messages do not come before the one a case looks
 * for.
 */
const SU = {
  cod: "SU-01",
  causal: "Mutuo acuerdo: evento no atribuible a las partes (R 107.1)",
  acta: "A-1",
  acta_reinicio: "A-2",
} as const;
/**
 * The restart date is the first day back at work and is not counted: from 1 to 11 March there are
 * 10 days. Null leaves the suspension in course, and campos goes last so it can override any
 * field.
 */
const suspension = (f_ini: string, f_reinicio: string | null = null, campos: object = {}) => ({
  ...SU,
  f_ini,
  f_reinicio,
  ...campos,
});
/**
 * Counting the first day, 90 days from 2 February end on 2 May 2026; the dates expected below
 * start from there.
 */
const OBRA = { regimen: "Ley 32069", inicio: "2026-02-02", plazo: 90, plazo_orig: 90 };

describe("el plazo calculado", () => {
  // The current date is well after all the suspensions, so those with a restart date are finished.
  const plazo = (proyecto: object, tablas: Tablas = {}) =>
    plazoCalculado(abrir({ ...OBRA, ...proyecto }, tablas), "2026-12-01");

  // The columns are the suspensions, the term and the total days. Total and shift may differ: with
  // 10 days up to the 12th and 6 more from the 14th, the total is 16 but the term stays on 12 May.
  // Overlapping spans of 10 days sharing 5 count 15.
  it.each<[string, Tablas["suspensiones"], string, number]>([
    ["noventa días", [], "2026-05-02", 0],
    [
      "una suspensión que empieza el último día lo corre",
      [suspension("2026-05-02", "2026-05-12")],
      "2026-05-12",
      10,
    ],
    [
      "una posterior no",
      [suspension("2026-05-02", "2026-05-12"), suspension("2026-05-14", "2026-05-20")],
      "2026-05-12",
      16,
    ],
    [
      "los días superpuestos cuentan una vez",
      [suspension("2026-03-01", "2026-03-11"), suspension("2026-03-06", "2026-03-16")],
      "2026-05-17",
      15,
    ],
    ["la que sigue en curso, todavía no", [suspension("2026-03-01")], "2026-05-02", 0],
  ])("%s", (_, suspensiones, termino, dias) => {
    // No suspension days are applied to the project, so any total other than zero must be flagged
    // as a difference.
    expect(plazo({}, { suspensiones })).toMatchObject({ termino, suspension: dias, difiereSusp: dias !== 0 });
  });

  it("suma lo aprobado y resta las reducciones vigentes con resolución", () => {
    const reduccion = { tipo: "Reducción", plazo_dias: 10, res_fecha: "2026-04-01" };
    // Three copies of one reduction: valid, without resolution date and annulled. Just the first
    // may subtract, so the result is 90 + 30 − 10 = 110 and not 90 or 100.
    const modif_docs = [reduccion, { ...reduccion, res_fecha: null }, { ...reduccion, estado: "Anulado" }];
    const ampliaciones = [
      { estado: "Aprobada", dias_apr: 30 },
      { estado: "Denegada", dias_apr: 5 },
    ];
    expect(plazo({}, { modif_docs, ampliaciones } as Tablas)).toMatchObject({
      ampliaciones: 30,
      reducciones: 10,
      calculado: 110,
      difiere: true,
      termino: "2026-05-22",
    });
  });

  it("anulada la reducción que se aplicó, falta devolver sus días", () => {
    const modif_docs = [{ tipo: "Reducción", plazo_dias: 10, res_fecha: "2026-04-01", estado: "Anulado" }];
    // Varies the term in force with the same annulled reduction. At 80 its 10 days are still taken
    // off and must be returned; at 90 there is nothing left to do.
    const obra = (plazo_vigente: number) => plazo({ plazo: plazo_vigente }, { modif_docs } as Tablas);
    expect(obra(80)).toMatchObject({ calculado: 90, difiere: true });
    expect(obra(90).difiere).toBe(false);
  });

  it("sin plazo original solo hay término mientras nada lo cambie", () => {
    expect(plazo({ plazo_orig: null })).toMatchObject({
      calculado: null,
      termino: "2026-05-02",
      difiere: false,
    });
    // A registered extension without approval is enough to leave the term null: with no original
    // figure there is no base to calculate from.
    expect(plazo({ plazo_orig: null }, { ampliaciones: [{ cod: "AP-01" }] })).toMatchObject({
      termino: null,
      difiere: false,
    });
  });
});

describe("las suspensiones", () => {
  // The third column lists the fields that must match and the last a fragment of the status. Days
  // before the start of the term do not count: from 28 January to 7 February only 2 to 6 February
  // remain, 5 days. The one in course counts today, so 1 March to 1 April gives 32.
  it.each<[string, object, object, string]>([
    [
      "sin acta",
      { acta: null },
      { dias: 10, hasta: "2026-03-10" },
      "Falta: acta o acuerdo escrito de la suspensión (RLGCP 107.1 y 107.2)",
    ],
    [
      "reinicio anterior",
      { f_reinicio: "2026-03-01" },
      { dias: null, hasta: "" },
      "Revisar: la fecha de reinicio debe ser posterior",
    ],
    [
      "por la entidad sin autorización",
      { causal: "Mutuo acuerdo: causa imputable a la entidad (R 107.5)" },
      {},
      "Falta: autorización previa",
    ],
    [
      "en curso",
      { f_reinicio: null },
      { enCurso: true, aHoy: 32 },
      "En curso desde el 01/03/2026 (32 días a la fecha)",
    ],
    [
      "antes del plazo",
      { f_ini: "2026-01-28", f_reinicio: "2026-02-07" },
      { dias: 5 },
      "Revisar: la suspensión empieza antes del inicio del plazo de ejecución (02/02/2026)",
    ],
    [
      "después del término",
      { f_ini: "2026-05-04", f_reinicio: "2026-05-09" },
      { dias: 5 },
      "Aviso: empieza después del término vigente (02/05/2026)",
    ],
  ])("%s", (_, campos, esperado, texto) => {
    const sesion = abrir(OBRA, { suspensiones: [suspension("2026-03-01", "2026-03-11", campos)] });
    const [estado] = estadoSuspensiones(sesion, "2026-04-01");
    expect(estado).toMatchObject({ ...esperado, est: expect.stringContaining(texto) });
  });

  it("la que coincide con una ampliación aprobada se advierte", () => {
    // The cause starts on 10 March, the last suspended day, since work resumes on the 11th.
    const ampliaciones = [{ cod: "AP-01", estado: "Aprobada", f_ini: "2026-03-10" }] as const;
    const sesion = abrir(OBRA, { suspensiones: [suspension("2026-03-01", "2026-03-11")], ampliaciones });
    expect(estadoSuspensiones(sesion, "2026-04-01")[0]!.est).toContain(
      "la causal de la ampliación aprobada AP-01",
    );
  });

  it("la nota dice qué días corrieron el término y cuáles no", () => {
    // Given with the later one first and without a code: the note must list them by date and write
    // «sin N°» for the blank.
    const suspensiones = [
      suspension("2026-05-14", "2026-05-20", { cod: null }),
      suspension("2026-03-01", "2026-03-11"),
    ];
    // Takes the suspension days applied to the project, which are what the note explains; the rows
    // just supply the detail.
    const nota = (dias_susp: number | null, filas = suspensiones) =>
      suspensionDelTermino(abrir({ ...OBRA, dias_susp }, { suspensiones: filas }));
    expect(nota(16).nota).toBe(
      "10 días de suspensión del plazo corren el término vigente sin cambiar el plazo en días; 6 días de suspensión posteriores al término no lo corren y no cuentan como atraso (SU-01, del 01/03/2026 al 10/03/2026; sin N°, del 14/05/2026 al 19/05/2026); RLGCP 107 y 202",
    );
    // With nothing applied there is no note, even though the suspensions are registered.
    expect(nota(null)).toEqual({ corre: 0, posteriores: 0, nota: "" });
    // One applied day with no registered suspension still gives a row, without the list in
    // parentheses.
    expect(filaSuspension(abrir({ ...OBRA, dias_susp: 1 }))).toEqual([
      [
        "Suspensión del plazo",
        "1 día de suspensión del plazo corren el término vigente sin cambiar el plazo en días; RLGCP 107 y 202",
      ],
    ]);
  });
});
