/*
 * Exercises the rules of the guided form without rendering it. Values start as text from
 * valoresIniciales, the visibility and obligation rules decide which fields count, and
 * leerFormulario turns them into a row plus errors by field. The remaining cases cover what
 * surrounds that path: sending just what changed, proposing a method for a resource, detecting
 * duplicates, warning about excess quantity and knowing whether the form was touched.
 */
import { describe, expect, it } from "vitest";
import {
  leerFormulario,
  primerCampoVacio,
  repetidas,
  sinCambios,
  soloLoCambiado,
  valoresIniciales,
} from "./fila-alta";
import {
  campoObligatorio,
  campoVisible,
  elegirRecurso,
  type TablaAlta,
  type ValoresAlta,
} from "./reglas-alta";
import { excesoAvance } from "./SaldoAvance";

describe("campos según lo que se registra", () => {
  // After the title, each case gives the table, the form values, the field, whether it is visible
  // and whether it is required. A hidden field is expected to be not required as well. The unit "
  // %MO " carries spaces on purpose: it must still be recognised, which leaves the price visible
  // but optional.
  it.each<[string, TablaAlta, ValoresAlta, string, boolean, boolean]>([
    ["análisis por cuadrilla: cantidad", "apu", { met: "Cuadrilla" }, "cant", false, false],
    ["análisis por cuadrilla: cuadrilla", "apu", { met: "Cuadrilla" }, "cuad", true, true],
    ["análisis por cantidad: desperdicio", "apu", { met: "Cantidad" }, "desp", true, false],
    ["análisis sin método", "apu", {}, "cant", false, false],
    ["metrado por área: ancho", "metrados", { metodo: "Área" }, "ancho", true, true],
    ["metrado por área: alto", "metrados", { metodo: "Área" }, "alto", false, false],
    ["título: unidad", "partidas", { tipo: "Título" }, "und", false, false],
    ["partida: unidad", "partidas", { tipo: "Partida" }, "und", true, true],
    ["recurso en %MO: precio", "recursos", { und: " %MO " }, "precio", true, false],
    ["recurso: precio", "recursos", {}, "precio", true, true],
    ["contrato aprobado: documento", "contrato", { estado: "Aprobado" }, "doc", true, true],
    ["contrato en borrador: documento", "contrato", { estado: "Borrador" }, "doc", true, false],
    ["mayor metrado: causa", "modificaciones", { tipo: "Mayor metrado" }, "motivo_tipo", true, false],
    ["adicional: causa", "modificaciones", { tipo: "Adicional" }, "motivo_tipo", false, false],
    ["el estado de un avance", "avances", {}, "estado", false, false],
  ])("%s", (_, tabla, valores, campo, visible, obligatorio) => {
    expect(campoVisible(tabla, campo, valores)).toBe(visible);
    expect(campoObligatorio(tabla, campo, valores)).toBe(obligatorio);
  });
});

describe("leerFormulario", () => {
  // The codes each reference field may point to. The contract holds just P1, so an "avances" row
  // for P9 must be rejected.
  const codigos = { partidas: ["P1"], recursos: ["R1"], contrato: ["P1"] };

  it("lo que dejó de aplicar se guarda vacío", () => {
    // The user typed cant and desp and then settled on "Cuadrilla", which hides both. They must
    // come out as null rather than keep 5 and 3, and pct, never typed, is null too.
    const valores = { par: "P1", rec: "R1", met: "Cuadrilla", cant: "5", cuad: "0.5", desp: "3" };
    const { fila, errores } = leerFormulario({ tabla: "apu", valores, codigos }, true);
    expect(errores).toEqual({});
    expect(fila).toEqual({
      par: "P1",
      rec: "R1",
      met: "Cuadrilla",
      cuad: 0.5,
      cant: null,
      pct: null,
      desp: null,
    });
  });

  it("señala lo que falta, lo no válido y la corrección sin sustento", () => {
    // The quantity -2 is not an error in itself: it makes the supporting document required, which
    // is why the error lands on doc and not on cant.
    const valores = { ref: "AV-1", fecha: "", par: "P9", cant: "-2" };
    const { errores } = leerFormulario({ tabla: "avances", valores, codigos }, true);
    expect(errores).toEqual({
      fecha: "Complete «Fecha».",
      par: '"P9" no está en la lista de partidas del contrato.',
      doc: "Indique el documento que sustenta la corrección negativa.",
    });
  });

  it("pide la unidad sin repetir el punto de su rótulo", () => {
    const { errores } = leerFormulario({ tabla: "partidas", valores: { tipo: "Partida" }, codigos }, true);
    expect(errores.und).toBe("Complete «Und».");
  });

  it("un registro vuelve igual: porcentajes, nombres visibles y estado", () => {
    // Two stored values differ from what the form uses. The type is shown as "Deductivo vinculado"
    // and must go back to its stored name, while the state "Aprobado para pago" comes back as
    // "Aprobado".
    const registro = {
      id: "m1",
      num: "1",
      tipo: "Deductivo vinculante",
      par: "P1",
      cant: 2,
      motivo: "Cambio",
      estado: "Aprobado para pago",
    };
    const valores = valoresIniciales("modificaciones", {}, {}, registro);
    expect(valores.tipo).toBe("Deductivo vinculado");
    const { fila } = leerFormulario({ tabla: "modificaciones", valores, codigos, registro }, true);
    expect(fila).toMatchObject({ id: "m1", tipo: "Deductivo vinculante", cant: 2, estado: "Aprobado" });

    // Percentages are stored as fractions and edited as whole percents. In floating point 0.07 *
    // 100 is 7.000000000000001, so the text must be cleaned up to read "7".
    const gasto = valoresIniciales("apu", {}, {}, { id: "a", desp: 0.07 });
    expect(gasto.desp).toBe("7");
  });

  it("de un registro que se corrige solo sale lo corregido: otro pudo aprobarlo mientras tanto", () => {
    const registro = { id: "a", ref: "AV-1", fecha: "2026-03-10", par: "P1", cant: 10.5, estado: "Borrador" };
    const valores = { ...valoresIniciales("avances", {}, {}, registro), resp: "Ana" };
    const { fila } = leerFormulario({ tabla: "avances", valores, codigos, registro }, true);
    // Just the id and the new resp may be sent. Including the unchanged "Borrador" would undo an
    // approval made by someone else while the form was open.
    expect(soloLoCambiado(fila, registro)).toEqual({ id: "a", resp: "Ana" });
  });
});

it("el recurso propone el método de su unidad, salvo que el usuario ya eligiera otro", () => {
  const unidades: Record<string, string> = { OPE: "HH", HER: "%MO", CEM: "bls" };
  // Returns just the resulting method; the unit lookup is passed in as a function, so the test
  // needs no resource table.
  const elegir = (valores: ValoresAlta, rec: string) => elegirRecurso(valores, rec, cod => unidades[cod]).met;
  const nueva = valoresIniciales("apu", {}, { par: "P1" });
  expect(["OPE", "HER", "CEM"].map(rec => elegir(nueva, rec))).toEqual(["Cuadrilla", "% MO", "Cantidad"]);
  // "Cuadrilla" is what OPE itself proposes, so it counts as a proposal and gives way to the one
  // for CEM.
  expect(elegir({ rec: "OPE", met: "Cuadrilla" }, "CEM")).toBe("Cantidad");
  // "Cantidad" is not what OPE proposes, so the user must have chosen it. It stays, although HER
  // would propose "% MO".
  expect(elegir({ rec: "OPE", met: "Cantidad" }, "HER")).toBe("Cantidad");
  // Al volver de crear el recurso, lo que falta es su cuadrilla.
  const creado = { ...nueva, rec: "OPE", met: "Cuadrilla" };
  // The item is preset, so the first gap in a new row is the resource. Once resource and method
  // are filled, the gap moves on to the crew.
  expect([nueva, creado].map(valores => primerCampoVacio("apu", valores, { par: "P1" }))).toEqual([
    "rec",
    "cuad",
  ]);
});

describe("lo que ya es de otro registro", () => {
  // Both partidas share number 01.04 but sit in different subpresupuestos, which is allowed; the
  // cases depend on that.
  const filas = [
    { id: "t1", tipo: "Título", item: "01", desc: "Obras", subp: "A" },
    { id: "p1", tipo: "Partida", item: "01.04", desc: "Zanjas", cod: "MAT-1", subp: "A" },
    { id: "p2", tipo: "Partida", item: "01.04", desc: "Tubos", cod: "MAT-3", subp: "B" },
  ];
  // MAT-2 belongs to no row above, so in the cases built on this the number is the one thing that
  // can clash.
  const partida = { tipo: "Partida", cod: "MAT-2", subp: "A" };
  // The number is the index in filas of the record being edited, and null stands for a new one.
  // Title "1" must match the existing "01" and be offered 02; partida 01.04 is offered 01.05. An
  // empty subpresupuesto still clashes. Row 2 moves from B to A and meets «Zanjas» there, while
  // row 0 keeps its own 01 and gets no error.
  it.each<[string, TablaAlta, ValoresAlta, number | null, object]>([
    ["sin distinguir mayúsculas ni espacios", "recursos", { cod: " mat-1" }, null, { cod: /ya existe/ }],
    ["el propio registro no cuenta", "recursos", { cod: "MAT-1" }, 1, {}],
    ["un título", "partidas", { tipo: "Título", item: "1", subp: "A" }, null, { item: /«Obras».* es 02\./ }],
    ["en otro subpresupuesto", "partidas", { tipo: "Título", item: "01", subp: "B" }, null, {}],
    ["una partida", "partidas", { ...partida, item: "01.04" }, null, { item: /«Zanjas».* es 01\.05\./ }],
    [
      "sin subpresupuesto",
      "partidas",
      { ...partida, item: "01.04", subp: "" },
      null,
      { item: /es 01\.05\./ },
    ],
    [
      "la que pasa a otro subpresupuesto",
      "partidas",
      { ...partida, item: "01.04" },
      2,
      { item: /«Zanjas».* es 01\.05\./ },
    ],
    ["la que ya lo repetía", "partidas", { ...partida, item: "01" }, 0, {}],
  ])("%s", (_, tabla, valores, i, errores) => {
    const registro = i === null ? undefined : filas[i];
    // Comparing lists of entries makes an unexpected extra error fail the case too, while each
    // message is matched by pattern.
    const esperados = Object.entries(errores).map(([campo, error]) => [campo, expect.stringMatching(error)]);
    expect(Object.entries(repetidas({ tabla, valores, registro }, filas))).toEqual(esperados);
  });
});

describe("excesoAvance", () => {
  // With 100 in force and 90 approved, 10 remain; the cases sit on both sides of that limit.
  const contexto = { per: 3, descripcion: "Concreto", unidad: "m3", vigente: 100, aprobado: 90, saldo: 10 };
  const aprobado = { estado: "Aprobado", cant: 4 };
  // Undefined in the last column means no warning: the function returns null and the optional
  // access turns that into undefined.
  it.each([
    ["cabe", "10", null, undefined],
    ["pasa", "10.5", null, 0.5],
    ["un aprobado de 4 llega a 14", 14, aprobado, undefined],
    ["y no a 14.5", 14.5, aprobado, 0.5],
    ["una corrección negativa no avisa", "-3", null, undefined],
    ["un texto tampoco", "abc", null, undefined],
  ])("%s", (_, cantidad, registro, exceso) =>
    expect(excesoAvance(cantidad, contexto, registro)?.exceso).toBe(exceso),
  );
});

it("escribir y borrar deja el formulario como estaba: se cierra sin preguntar", () => {
  const limpio = valoresIniciales("apu");
  // The empty string stands for a field typed in and then cleared, and must count as equal to its
  // initial state.
  expect(sinCambios("apu", { ...limpio, cant: "" }, limpio)).toBe(true);
  expect(sinCambios("apu", { ...limpio, cant: "1" }, limpio)).toBe(false);
});
