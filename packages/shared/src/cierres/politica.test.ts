/*
 * Tests which edits the closed periods accept and the helpers those rules rest on: reading months
 * and dates, counting periods and detecting changed fields. The helper tests call pure functions
 * with literal values. The rest share one sample `obra`, or a copy of it with a few tables
 * replaced, and run a single change against it. A rejection is recognised by a fragment of its
 * message, and acceptance by null or by nothing being thrown.
 */
import { describe, expect, it, test } from "vitest";
import { mesAaaamm, mesDelPeriodo, periodoDeFecha, periodosDelPlazo } from "./calendario";
import { camposCambiados } from "./comparar";
import { type Caso, comprobar, lectorDePrueba, type Obra, rechazo } from "./obra-de-prueba";
import { alimentaElCierre, ErrorReglaCierre, reglasGeneralesCierres } from "./politica";

test("qué tablas pueden cambiar un cierre", () => {
  // "registro" is excluded by name, before the catalogue is asked. "constructor" stands for a name
  // the catalogue does not know, which must count as able to change a closing.
  expect(["cierres", "mgg", "registro", "bitacora", "constructor"].map(alimentaElCierre)).toEqual([
    ...[true, true, false, false, true],
  ]);
});

test("los períodos son meses calendario desde el inicio", () => {
  // Months count, not days: starting on 31 January, the very next day is already period 2. A date
  // in the month before the start gives 0, while 30 February does not exist and gives null; the
  // rules treat those two differently.
  expect(
    ["2024-01-31", "2024-02-01", "2023-12-31", "2024-02-30"].map(f => periodoDeFecha("2024-01-31", f)),
  ).toEqual([...[1, 2, 0, null]]);
  // Thirty days from 15 January run into February, so they touch two calendar months. A term of
  // zero has no last period.
  expect([periodosDelPlazo("2024-01-15", 30), periodosDelPlazo("2024-01-15", 0)]).toEqual([2, null]);
  // Period 3 of a work begun in November crosses the year: 202501, not 202413.
  expect([mesDelPeriodo("2024-11-05", 2), mesDelPeriodo("2024-11-05", 3)]).toEqual([202412, 202501]);
});

it.each([
  [202403, 202403],
  [202413, null],
  ["2024-03", 202403],
  ["202403", 202403],
  ["2024-03-15", 202403],
  [" 3/2024 ", 202403],
  ["2024-13", null],
  ["marzo", null],
])("mes %s → %s", (valor, mes) => expect(mesAaaamm(valor)).toBe(mes));

test("qué campos cambian de verdad", () => {
  const antes = { id: "1", ord: 1, a: 5, b: null, c: "x ", d: 0.1 + 0.2, e: 5 };
  const despues = { id: "1", ord: 1, a: "5", b: " ", c: "x", d: 0.3, e: "5.0", f: "nuevo" };
  // `a` to `d` are equal once the number is read from its text, blanks count as null, spaces are
  // trimmed and floating-point noise is ignored. `e` does count as changed: "5.0" is not written
  // like 5.
  expect(camposCambiados({ antes, despues })).toEqual(["e", "f"]);
  // In a new row a zero is a value and is reported, but a null is not.
  expect(camposCambiados({ antes: null, despues: { id: "1", ord: 2, a: 0, b: null } })).toEqual(["ord", "a"]);
});

describe("tablas atadas a un período", () => {
  // Periods 1 and 2 are closed and 3 is open. The advances of 20 February fall in period 2 because
  // the work starts in January, and the second regularización has no `cobro`, so no period holds
  // it.
  const obra: Obra = {
    proyecto: [{ inicio: "2024-01-10" }],
    cierres: [
      { per: 1, estado: "Cerrado" },
      { per: 2, estado: "Cerrado" },
    ],
    penalidades: [
      { tipo: "Mora", per: 1, monto: 100, momento: "Valorización" },
      { tipo: "Mora", per: 3, monto: 100, momento: "Valorización" },
      { tipo: "Mora", per: 1, monto: 100, momento: "Liquidación" },
    ],
    adelantos: [
      { tipo: "Materiales", fecha: "2024-02-20", monto: 5 },
      { tipo: "Directo", fecha: "2024-02-20", monto: 5 },
    ],
    regularizaciones: [{ cobro: 2, monto: 1 }, { monto: 1 }],
  };
  const DE_LA_1 = "La penalidad es del período 1, que está cerrado:";
  // Each case gives its title, the table, the row id (null for a new row), the fields to change
  // (null to delete it) and the expected start of the message, or null if the change is accepted.
  it.each<Caso>([
    [
      "una penalidad cerrada no cambia de monto",
      "penalidades",
      "1",
      { monto: 1 },
      `${DE_LA_1} entró en su`,
      "penalidades",
    ],
    ["ni pasa a un período abierto", "penalidades", "1", { per: 3 }, `${DE_LA_1} entró en su`, "penalidades"],
    ["sí completa su documento", "penalidades", "1", { doc: "C-1", asiento: "4" }, null],
    ["una abierta pasa a un período cerrado", "penalidades", "2", { per: 1 }, null],
    ["la de la liquidación es libre", "penalidades", "3", null, null],
    [
      "una nueva exige su documento",
      "penalidades",
      null,
      { per: 1, monto: 5 },
      `${DE_LA_1} se registra`,
      "penalidades",
    ],
    ["con él se registra", "penalidades", null, { per: 1, monto: 5, doc: "C-1" }, null],
    [
      "adelanto de materiales",
      "adelantos",
      "1",
      { monto: 6 },
      "El período 2 está cerrado: el adel",
      "adelantos",
    ],
    ["adelanto directo", "adelantos", "2", { monto: 6 }, null],
    [
      "regularización cobrada",
      "regularizaciones",
      "1",
      { monto: 2 },
      "la regularización de ese",
      "regularizaciones",
    ],
    ["su documento", "regularizaciones", "1", { doc: "V-3", fecha: "2024-05-01" }, null],
    ["regularización sin cobrar", "regularizaciones", "2", { monto: 2 }, null],
  ])("%s", (...caso) => comprobar(obra, caso));

  test("un cierre que no guardó lo que usó lo dice con sus importes", () => {
    const conImporte = { ...obra, cierres: [{ per: 1, estado: "Cerrado", peno: 100 }] };
    // Without this row the other penalties of period 1 add up to 0, not the 100 deducted, so the
    // closing must have used it. The one for the liquidación is left out of the sum.
    expect(rechazo(conImporte, "penalidades", "1", null)).toContain("entró en su valorización");
    const tardia = { tipo: "Otra", per: 1, monto: 30, momento: "Valorización", doc: "C-2" };
    const conTardia = { ...conImporte, penalidades: [...obra.penalidades!, tardia] };
    // Leaving out row 4, the rest add up to exactly the 100 deducted, so it was registered later
    // and can change. Leaving out row 1 only 30 remain, so that one stays protected.
    expect(rechazo(conTardia, "penalidades", "4", { monto: 3 })).toBeNull();
    expect(rechazo(conTardia, "penalidades", "1", { monto: 3 })).toContain("entró en su valorización");
  });
  test("sin fecha de inicio, el adelanto cuenta en el último período cerrado", () => {
    const sinInicio = { ...obra, proyecto: [{}] };
    // With no start date the period of the advance is unreadable, and examinar then takes the last
    // closed one, here 2.
    expect(rechazo(sinInicio, "adelantos", "1", null)).toContain("El período 2 está cerrado");
  });
  test("un cierre que no está en estado Cerrado no protege", () => {
    // The general rules look only at periods in state «Cerrado», unlike reglasPeriodos, which
    // counts every closing row.
    expect(
      rechazo({ ...obra, cierres: [{ per: 1, estado: "Reabierto" }] }, "penalidades", "1", null),
    ).toBeNull();
  });
  test("una tabla sin clasificar solo se reordena", () => {
    const fila = { id: "1", ord: 1, a: "x" };
    const juzgar = (despues: typeof fila) =>
      reglasGeneralesCierres(lectorDePrueba(obra), "futura", [
        { tbl: "futura", id: "1", antes: fila, despues },
      ]);
    // Not throwing is the whole check here: a change of `ord` alone is accepted.
    juzgar({ ...fila, ord: 2 });
    expect(() => juzgar({ ...fila, a: "y" })).toThrow(ErrorReglaCierre);
  });
});
