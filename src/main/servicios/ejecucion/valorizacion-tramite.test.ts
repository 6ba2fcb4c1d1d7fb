/*
 * Checks the paperwork of monthly valuations: deadlines, status messages, amounts paid, findings
 * for overdue payments and the checklist of documents. Most cases go through obra, which stores
 * the project, closed periods and paperwork in a session and pairs it with a hand-made calendar
 * result. The current date is passed as text, so the outcomes do not depend on the day the tests
 * run. The payment and consecutive-period cases call their functions directly, without a session.
 */
import { describe, expect, it } from "vitest";
import { escribir, obraVacia } from "../presupuesto-de-prueba";
import { resultadoDePrueba } from "../resultado-de-prueba";
import { checklistPeriodo } from "./expediente-documentos";
import {
  consecutivas,
  controlesValorizacion,
  estadoValorizaciones,
  filasTramite,
  operarValorizacion,
  pagoDelPeriodo,
} from "./valorizacion-tramite";

type Campos = Parameters<typeof escribir>[2];

/** Los períodos 1 a 3 terminan en marzo, abril y mayo de 2026; los cerrados pagan 1,000.00. */
function obra(proyecto: Campos, tramites: Campos[] = [], cerrados: number[] = [1]) {
  const sesion = obraVacia();
  // The spread comes last so that a case can replace the regime or the start date.
  escribir(sesion, "proyecto", { id: "proyecto", regimen: "Ley 32069", inicio: "2026-03-01", ...proyecto });
  escribir(sesion, "cierres", ...cerrados.map(per => ({ per, estado: "Cerrado" })));
  escribir(sesion, "val_estado", ...tramites);
  // The net amounts are fixed here instead of being calculated from progress, so 1,000.00 is the
  // expected payment whatever the session holds.
  const r = resultadoDePrueba({
    calendario: ["2026-03-31", "2026-04-30", "2026-05-31"].map((fin, i) => ({
      ...{ per: i + 1, mes: `Mes ${i + 1}`, fin, neto: 1000 },
    })),
  });
  const estado = (hoy: string) => estadoValorizaciones(sesion, r, hoy);
  return { sesion, r, estado };
}

describe("los plazos", () => {
  // Limits that fall on a non-working day move forward. Presented on 2 May, the report is due five
  // days later, on the 7th, and payment moves from Sunday 31 May to 1 June. Two working days after
  // 30 April skip the 1 May holiday and the weekend, giving 5 May. An empty text means that no
  // limit applies or that the date it starts from is not known yet.
  it.each([
    // El 3 de abril es Viernes Santo, y sigue un fin de semana.
    ["Ley 32069", {}, {}, { limPresentacion: "2026-04-06", limInforme: "", limPago: "" }],
    ["Ley 32069", { dias_no_habiles: "2026-04-06" }, {}, { limPresentacion: "2026-04-07" }],
    ["Ley 32069", {}, { f_presenta: "2026-05-02" }, { limInforme: "2026-05-07", limPago: "2026-06-01" }],
    ["Ley 32069", {}, { f_subsana: "2026-04-30" }, { limRevision: "2026-05-05" }],
    ["Ley 30225", {}, {}, { limPresentacion: "", limInforme: "2026-04-06", limPago: "2026-04-30" }],
    ["Privado", {}, { f_presenta: "2026-05-02" }, { limPresentacion: "", limInforme: "", limPago: "" }],
  ])("%s %j %j", (regimen, proyecto, tramite, plazos) => {
    const { estado } = obra({ regimen, ...proyecto }, [{ per: 1, ...tramite }]);
    expect(estado("2026-04-01")[0]).toMatchObject(plazos);
  });
});

// The limit day itself is still on time: 6 April gives OK and the 7th does not. While the
// valuation is observed, the undisputed part is 1,000 - 200 = 800; once it is Conforme the full
// 1,000 is due again, even though observado still says 200.
it.each([
  ["Ley 32069", "2026-04-06", {}, "OK"],
  [
    "Ley 32069",
    "2026-04-07",
    {},
    "Revisar: no se registró la presentación (vencía el 06/04/2026, RLGCP 210.2)",
  ],
  [
    ...(["Ley 32069", "2026-04-08", { f_presenta: "2026-04-08" }] as const),
    "Aviso: presentada el 08/04/2026, después de los tres primeros días del mes siguiente (06/04/2026)",
  ],
  [
    ...(["Ley 30225", "2026-04-07", {}] as const),
    "Aviso: venció el plazo del informe del supervisor (06/04/2026, RLCE 194.7)",
  ],
  [
    "Privado",
    "2027-01-01",
    { estado: "Observada" },
    "Falta: monto observado (el no cuestionado se paga, según el contrato)",
  ],
  [
    ...(["Ley 32069", "2026-04-14"] as const),
    { f_presenta: "2026-04-06", f_informe: "2026-04-07", f_subsana: "2026-04-09", estado: "Subsanada" },
    "Revisar: venció la revisión de la subsanación (13/04/2026, dos días hábiles)",
  ],
  [
    ...(["Ley 32069", "2026-05-04"] as const),
    { f_presenta: "2026-04-06", f_informe: "2026-04-07", observado: 200, estado: "Observada" },
    "Revisar: venció el pago (30/04/2026); pagado 300.00 de 800.00 no cuestionado",
  ],
  [
    ...(["Ley 32069", "2026-05-04"] as const),
    {
      ...{ f_presenta: "2026-04-06", f_informe: "2026-04-07", observado: 200 },
      ...{ f_subsana: "2026-04-09", estado: "Conforme" },
    },
    "Revisar: venció el pago (30/04/2026); pagado 300.00 de 1,000.00 no cuestionado",
  ],
])("%s, el %s con %j: %s", (regimen, hoy, tramite, est) => {
  const { sesion, estado } = obra({ regimen }, [{ per: 1, ...tramite }]);
  // This receipt of 300 exists in every case, but it shows up only in the messages about an
  // overdue payment.
  escribir(sesion, "cobros", { per: 1, concepto: "Valorización", estado: "Confirmado", importe: 300 });
  expect(estado(hoy)[0]!.est).toBe(est);
});

it("no pide presentar la valorización de un mes en que no se hizo nada", () => {
  const { sesion } = obra({}, [], [1, 2]);
  // What decides is the value of the work, v, and not the net: both months have a net of 0, but
  // the second was worth 500. The date is past both presentation limits, so an absent presentation
  // would be reported for either.
  const r = resultadoDePrueba({
    calendario: [
      { per: 1, mes: "Mes 1", fin: "2026-03-31", v: 0, neto: 0 },
      // Todo se fue en la amortización: se presenta igual.
      { per: 2, mes: "Mes 2", fin: "2026-04-30", v: 500, neto: 0 },
    ],
  });
  expect(estadoValorizaciones(sesion, r, "2026-06-30").map(({ est }) => est)).toEqual([
    "OK",
    expect.stringContaining("no se registró la presentación"),
  ]);
});

describe("lo pagado", () => {
  // The cast lets a receipt carry just the three fields that matter to the payment.
  const cobro = (importe: number, concepto = "Valorización", estado = "Confirmado") =>
    ({ importe, concepto, estado }) as never;

  it("con abono, se mide sobre el neto", () => {
    // The gap between neto and abono is the detraction, 800 of 10,000. A transfer of 9,200
    // therefore settles the whole 10,000, and half of it, 4,600, stands for 5,000.
    const pago = (importe: number) => pagoDelPeriodo({ neto: 10000, abono: 9200 }, [cobro(importe)]);
    expect(pago(9200)).toMatchObject({ esperado: 9200, diferencia: 0, pagado: 10000 });
    expect(pago(4600)).toMatchObject({ diferencia: 4600, pagado: 5000 });
    // Las penalidades dejaron solo la detracción.
    expect(pagoDelPeriodo({ neto: 82, abono: 0 }, [])).toMatchObject({ diferencia: 0, pagado: 82 });
  });

  // Both noted receipts add up exactly: 116,970.51 + 4,874 and 116,896.51 + 4,948 each give
  // 121,844.51. Without the note, the detraction is worked out from the transfer and rounded to
  // whole soles, which reaches the same figure. A detraction on its own counts just for its
  // amount.
  it.each([
    ["con su detracción anotada", [cobro(116970.51), cobro(4874, "Detracción")], 121844.51],
    ["sin anotarla, en soles enteros", [cobro(116970.51)], 121844.51],
    ["con la de toda la factura", [cobro(116896.51), cobro(4948, "Detracción")], 121844.51],
    ["solo la detracción", [cobro(4948, "Detracción")], 4948],
  ])("de una valorización observada se paga lo no cuestionado, %s", (_, cobros, pagado) => {
    expect(pagoDelPeriodo({ neto: 123697.56, abono: 118749.56 }, cobros)).toMatchObject({ pagado });
  });

  it("sin él, la detracción es parte del pago", () => {
    // The draft detraction of 60 is ignored: 900 + 40 = 940 is paid, and the 60 still pending of
    // 1,000 is the difference.
    const cobros = [cobro(900), cobro(40, "Detracción"), cobro(60, "Detracción", "Borrador")];
    expect(pagoDelPeriodo({ neto: 1000 }, cobros)).toEqual({
      ...{ esperado: 1000, cobrado: 900, detraccion: 40, diferencia: 60, pagado: 940 },
    });
  });
});

describe("las valorizaciones sin pagar", () => {
  // The run must be unbroken but may start anywhere: in 1, 3, 4, 5 the last three qualify, while 2
  // and 4 are not a pair.
  it.each([
    [[2, 3], 2, true],
    [[2, 4], 2, false],
    [[5], 2, false],
    [[1, 3, 4, 5], 3, true],
    [[5], 1, true],
  ])("%j: %d seguidas, %s", (periodos, n, hay) => expect(consecutivas(periodos, n)).toBe(hay));

  it("dos seguidas dejan suspender el plazo con la Ley 32069; con la Ley 30225 hacen falta tres", () => {
    // The presentations are dated 2 April and 2 May, so payment is due on 30 April and 1 June. By
    // 1 July both are overdue.
    const tramites = [1, 2].map(per => ({
      per,
      f_presenta: `2026-0${per + 3}-02`,
      f_informe: "2026-05-05",
      estado: "Conforme",
    }));
    const hallazgos = (regimen: string) => {
      const { sesion, r } = obra({ regimen }, tramites, [1, 2]);
      return controlesValorizacion(sesion, r, "2026-07-01").map(({ comprobacion, hoja }) => [
        comprobacion,
        hoja,
      ]);
    };
    // Each overdue valuation has its own finding, and the pair adds a third one that points to
    // Cobros instead of Valorización.
    expect(hallazgos("Ley 32069")).toEqual([
      [
        "Valorización 1 (Mes 1): venció el pago (30/04/2026); pagado 0.00 de 1,000.00 no cuestionado",
        "Valorización",
      ],
      [
        "Valorización 2 (Mes 2): venció el pago (01/06/2026); pagado 0.00 de 1,000.00 no cuestionado",
        "Valorización",
      ],
      [
        expect.stringMatching(/^Dos valorizaciones consecutivas vencidas sin pagar \(1, 2\).*RLGCP 202\.3/),
        "Cobros",
      ],
    ]);
    expect(hallazgos("Ley 30225")).toHaveLength(2);
  });

  it("dicen que un mes abierto consta como presentado", () => {
    // Period 1 is closed and period 3 has no presentation date, so neither is reported; only
    // period 2 is both open and presented.
    const tramites = [1, 2].map(per => ({ per, f_presenta: "2026-04-02" }));
    const { sesion, r } = obra({ regimen: "Privado" }, [...tramites, { per: 3 }], [1]);
    expect(controlesValorizacion(sesion, r, "2026-04-03").map(({ comprobacion }) => comprobacion)).toEqual([
      expect.stringContaining("Valorización 2 (Mes 2): consta como presentada y su período está abierto"),
    ]);
  });
});

describe("los documentos del expediente", () => {
  it("la obra principal lleva el acta de entrega solo en el primer período", () => {
    const { sesion } = obra({});
    // Without a type, the checklist is that of the main works.
    expect([1, 2].map(per => checklistPeriodo(sesion, per).docs.length)).toEqual([13, 12]);
  });

  it("lo que está en la obra se marca solo", () => {
    const { sesion } = obra({});
    const antes = checklistPeriodo(sesion, 2, "AD").faltan;
    expect(antes).toEqual([
      "Informe del supervisor",
      "Plano o croquis del avance",
      "Controles de calidad del período",
    ]);
    // The report is matched by its period number, but the test has only a date: 20 April falls in
    // period 2 because the works start on 1 March. The plan stays on the list, as neither record
    // stands for it.
    escribir(sesion, "sup_informe", { per: 2, f_informe: "2026-05-05" });
    escribir(sesion, "ensayos", { fecha: "2026-04-20" });
    expect(checklistPeriodo(sesion, 2, "AD").faltan).toEqual(["Plano o croquis del avance"]);
  });

  it("la marca se guarda por tipo, y por documento en los mayores gastos", () => {
    // The stored checklist is not valid JSON on purpose. Marking must still work, and it starts
    // from an empty set of marks.
    const { sesion } = obra({}, [{ per: 2, checklist: "{dañado" }]);
    const marcar = (tipo: string, clave: string, doc: string) =>
      operarValorizacion(sesion, { op: "marcar", per: 2, tipo, clave, valor: true, doc });
    marcar("AD", "Plano o croquis del avance", "ADIC-01");
    marcar("MGG", "Informe del supervisor", "mgg-01");
    const [tramite] = sesion.db.listado("val_estado");
    // The AD key leaves out the document, so a mark made for ADIC-01 also counts for OTRO. The MGG
    // key includes it in capitals, so the mark for mgg-01 does not reach MGG-02.
    expect(JSON.parse(tramite!.checklist!)).toEqual({
      "AD:Plano o croquis del avance": true,
      "MGG@MGG-01:Informe del supervisor": true,
    });
    expect(checklistPeriodo(sesion, 2, "AD", "OTRO").faltan).not.toContain("Plano o croquis del avance");
    expect(checklistPeriodo(sesion, 2, "MGG", "MGG-02").faltan).toEqual(["Informe del supervisor"]);
    expect(() => marcar("XX", "", "")).toThrow("Tipo de valorización desconocido: XX.");
  });

  it("los comprobantes de los mayores gastos solo son obligatorios con la paralización total", () => {
    const { sesion } = obra({});
    escribir(sesion, "mgg", { cod: "MGG-01", origen: "Paralización total" });
    // MGG-01 is found although it is asked for in lower case, and its total stoppage adds the
    // vouchers to the missing documents: 2 against 1 for MGG-02, which has no record.
    expect(["mgg-01", "MGG-02"].map(doc => checklistPeriodo(sesion, 1, "MGG", doc).faltan.length)).toEqual([
      2, 1,
    ]);
  });
});

it("agrega el trámite de los períodos cerrados que no lo tienen", () => {
  // Period 2 has its paperwork beforehand in every call; what changes is which periods are closed.
  // With no arguments an empty list is passed, so the default of obra does not apply.
  const agregar = (...cerrados: number[]) => {
    const { sesion, r } = obra({}, [{ per: 2 }], cerrados);
    const { mensaje } = operarValorizacion(sesion, { op: "filas" }) as { mensaje: string };
    return [
      mensaje,
      filasTramite(sesion, r, "2026-04-01").map(({ per, estado, neto }) => [per, estado, neto]),
    ];
  };
  // Only period 1 lacked its paperwork. It is added after the existing row and as Borrador, while
  // period 2 keeps its blank status.
  expect(agregar(1, 2)).toEqual([
    "Se agregó el trámite de 1 período.",
    [
      [2, null, 1000],
      [1, "Borrador", 1000],
    ],
  ]);
  expect(agregar(2)[0]).toBe("Todos los períodos cerrados ya tienen su trámite.");
  expect(agregar()[0]).toMatch(/^Todavía no hay períodos cerrados/);
});
