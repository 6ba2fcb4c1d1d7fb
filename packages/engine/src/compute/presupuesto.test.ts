/*
 * Runs a small budget through compute and checks the figures and observation texts that come out.
 * The shared tables at the top form one worked budget: unit price analyses give each partida its
 * price, metrados give its quantity, and the project rates turn the direct cost into the total.
 * Each test swaps in the tables or project fields it needs and reads back the calculated rows, so
 * a changed number up here shifts the expected amounts further down.
 */
import { describe, expect, it } from "vitest";
import type { EntradaParcial, FilaEntrada } from "../tipos";
import { compute } from ".";

type Campos = Record<string, string | number | null>;
/**
 * Ids and order follow the position in the array, so they are unique within one table but not
 * across tables. The row is spread last and may override either.
 */
const tabla = (filas: Campos[]): FilaEntrada[] => filas.map((f, i) => ({ id: `f${i}`, ord: i + 1, ...f }));

const recursos = tabla([
  { cod: "MO1", desc: "Operario", tipo: "Mano de obra", und: "hh", precio: 23.8 },
  { cod: "MO2", desc: "Peón", tipo: "Mano de obra", und: "hh", precio: 16.97 },
  { cod: "CEM", desc: "Cemento", tipo: "Material", und: "bol", precio: 28.37 },
  { cod: "HER", desc: "Herramientas", tipo: "Equipo", und: "%MO", precio: null },
  { cod: "MEZ", desc: "Mezcladora", tipo: "Equipo", und: "hm", precio: 12.5 },
  { cod: "SUB", desc: "Encofrado", tipo: "Subcontrato", und: "m2", precio: 150.35 },
]);
/**
 * C-1 carries its quantity directly in metd; E-1 has none and takes it from the metrados sheet.
 * The title has no figures of its own and shows the sum of its partidas.
 */
const partidas = tabla([
  { item: "01", tipo: "Título", cod: null, desc: "Estructuras" },
  { item: "01.01", tipo: "Partida", cod: "C-1", desc: "Concreto", und: "m3", rend: 18, metd: 125.45 },
  { item: "01.02", tipo: "Partida", cod: "E-1", desc: "Encofrado", und: "m2" },
]);
/**
 * One line per calculation method matters here: crew lines divide by the yield, CEM adds 5 %
 * waste, and HER has no price because it is paid as 3 % of the labour in C-1.
 */
const apu = tabla([
  { par: "C-1", rec: "MO1", met: "Cuadrilla", cuad: 2 },
  { par: "C-1", rec: "MO2", met: "Cuadrilla", cuad: 7 },
  { par: "C-1", rec: "CEM", met: "Cantidad", cant: 9.73, desp: 0.05 },
  { par: "C-1", rec: "HER", met: "% MO", pct: 0.03 },
  { par: "C-1", rec: "MEZ", met: "Cuadrilla", cuad: 1 },
  { par: "E-1", rec: "SUB", met: "Cantidad", cant: 1 },
]);
/**
 * Gives E-1 its 6.64 m2: 2 × 3.5 × 1.2 × 0.85 = 7.14 for the wall, less 0.5 for the opening marked
 * "Resta".
 */
const metrados = tabla([
  { par: "E-1", elem: "Muro", metodo: "Volumen", veces: 2, largo: 3.5, ancho: 1.2, alto: 0.85 },
  { par: "E-1", elem: "Vano", metodo: "Directo", cdir: 0.5, oper: "Resta" },
]);
const proyecto = (campos: Campos) => ({ id: "proyecto", ord: 0, gg: 0.1, ut: 0.05, igv: 0.18, ...campos });
/**
 * A table in cambios replaces the shared one whole, it is not merged row by row. The date is fixed
 * so results don't depend on the day of the run.
 */
const calcular = (campos: Campos, cambios: EntradaParcial = {}) =>
  compute(
    { proyecto: proyecto(campos), recursos, partidas, apu, metrados, ...cambios },
    { hoy: "2026-01-15" },
  );

describe("presupuesto", () => {
  it("al céntimo, con los parciales exactos o redondeados línea por línea", () => {
    const exacto = calcular({ version_calculo: "2" });
    // The unit price is rounded before it meets the quantity: line partials add to 371.5673, which
    // becomes 371.57, and 371.57 × 125.45 = 46613.46. Multiplying the unrounded price would give
    // 46613.12.
    expect(exacto.partidas.map(p => [p.pu, p.parc])).toEqual([
      [null, 47611.78],
      [371.57, 46613.46],
      [150.35, 998.32],
    ]);
    expect(exacto.presupuesto.estimado).toEqual({
      cd: 47611.78,
      gg: 4761.18,
      ut: 2380.59,
      sub: 54753.55,
      igv: 9855.64,
      tot: 64609.19,
    });

    const s10 = calcular({ version_calculo: "2", apu_redondeo: "Tipo S10" });
    // With a jornada of 8 hours, MO1 is 2 × 8 / 18 = 0.8889 and CEM is 9.73 × 1.05 = 10.2165. The
    // percentage line keeps its 0.03 as is.
    expect(s10.apu.map(l => l.aporte)).toEqual([0.8889, 3.1111, 10.2165, 0.03, 0.4444, 1]);
    // HER takes 3 % of labour already rounded: 21.16 + 52.80 = 73.96, giving 2.22. The rounded
    // partials add to 371.58, one céntimo above the exact mode, and the quantity of 125.45 widens
    // that to 1.25 in the direct cost.
    expect(s10.apu.map(l => l.parcial)).toEqual([21.16, 52.8, 289.84, 2.22, 5.56, 150.35]);
    expect(s10.partidas.map(p => [p.pu, p.parc])).toEqual([
      [null, 47613.03],
      [371.58, 46614.71],
      [150.35, 998.32],
    ]);
    expect(s10.presupuesto.estimado.tot).toBe(64610.88);
  });
});

describe("observaciones", () => {
  // The row under test goes last so at(-1) finds it; the shared rows stay in place to supply the
  // duplicates and the parent title.
  const conPartida = (campos: Campos) => {
    const filas = [...partidas, { id: "x", ord: 9, item: "01.03", tipo: "Partida", desc: "Otra", ...campos }];
    return calcular({}, { partidas: filas }).partidas.at(-1)!.est;
  };
  const conLinea = (campos: Campos) => {
    const filas = [...apu, { id: "x", ord: 9, par: "C-1", ...campos }];
    return calcular({}, { apu: filas }).apu.at(-1)!.est;
  };
  const conRecurso = (campos: Campos) => {
    const base = { cod: "N1", desc: "Nuevo", tipo: "Material", und: "kg", precio: 1 };
    const filas = [...recursos, { id: "x", ord: 9, ...base, ...campos }];
    return calcular({}, { recursos: filas }).recursos.at(-1)!.est;
  };

  it("de las partidas", () => {
    // Valid as far as code and unit go, so the cases built on it reach the later checks. On its
    // own it lacks both metrado and APU, and the metrado is what gets reported.
    const lista = { cod: "N-1", und: "m" };
    const casos: [Campos, string][] = [
      [{ desc: null }, "Revisar: ítem o descripción"],
      [{ item: 1.3 }, "Revisar: ítem y código deben ser texto (escríbalos con apóstrofo)"],
      [{ item: "01.02" }, "Revisar: ítem duplicado o equivalente (01 y 1)"],
      [{ item: "02.01" }, "Revisar: falta el título 02"],
      [{ item: "02", tipo: "Título", cod: "T" }, "Revisar: título con datos de partida"],
      [{}, "Revisar: código o unidad"],
      [{ cod: "c-1", und: "m" }, "Revisar: código duplicado o equivalente (01 y 1)"],
      [{ ...lista, jor: 25 }, "Revisar: jornada"],
      [lista, "Revisar: falta metrado"],
      [{ ...lista, metd: -1 }, "Revisar: metrado negativo"],
      [{ ...lista, metd: 1 }, "Revisar: falta APU"],
    ];
    // The case travels on both sides of the comparison so that a failure shows which input broke.
    for (const [campos, est] of casos) expect([campos, conPartida(campos)]).toEqual([campos, est]);
  });

  it("de las líneas de análisis", () => {
    // SUB serves as the valid resource because C-1 doesn't use it yet, while CEM is already there
    // and triggers the repetition. SUB is measured in m2, which rules it out for crew and % MO
    // lines. A line with just id and order counts as blank and gets an empty status.
    const casos: [Campos, string][] = [
      [{ par: null, rec: "SUB" }, "Revisar: partida"],
      [{ rec: "ZZ" }, "Revisar: recurso"],
      [{ rec: "CEM", met: "Cantidad", cant: 1 }, "Revisar: recurso repetido en la partida"],
      [{ rec: "SUB", met: "Cantidad", cant: 1, desp: 1 }, "Revisar: cantidad o desperdicio"],
      [
        { rec: "SUB", met: "Cuadrilla", cuad: 1 },
        "Revisar: cuadrilla, unidad hh/hm o rendimiento de la partida",
      ],
      [{ rec: "SUB", met: "% MO", pct: 0.1 }, "Revisar: porcentaje o recurso con unidad %MO"],
      [{ rec: "SUB", met: "Otro" }, "Revisar: método"],
      [{ par: null }, ""],
    ];
    for (const [campos, est] of casos) expect([campos, conLinea(campos)]).toEqual([campos, est]);
  });

  it("de los recursos: 01 y 1 son el mismo código", () => {
    // These two rows carry nothing but a code, yet the duplicate is what gets reported, on both of
    // them.
    const filas = [...recursos.slice(1), ...tabla([{ cod: "01" }, { cod: "1" }])];
    const est = calcular({}, { recursos: filas }).recursos.map(r => r.est);
    expect(est.slice(-2)).toEqual(Array(2).fill("Revisar: código duplicado o equivalente (01 y 1)"));
    expect(conRecurso({ cod: 5 })).toBe("Revisar: el código debe ser texto (escríbalo con apóstrofo)");
    expect(conRecurso({ iu: "21" })).toBe("Revisar: IU no catalogado");
    expect(conRecurso({ und: "%MO", precio: null })).toBe("OK");
  });

  it("un recurso observado anula su partida y los totales que la incluyen, y nada más", () => {
    const malo = recursos.map(r => (r.cod === "CEM" ? { ...r, precio: -1 } : r));
    const r = calcular({}, { recursos: malo });
    // The title stays "OK" although its amount is an error: the observation belongs to C-1, and
    // the error travels up through the sums. E-1 keeps its amount because it doesn't use cement.
    expect(r.partidas.map(p => [p.parc, p.est])).toEqual([
      ["#N/A", "OK"],
      ["#N/A", "Revisar: falta precio: Cemento"],
      [998.32, "OK"],
    ]);
    expect(r.presupuesto.estimado.tot).toBe("#N/A");
    expect(r.presupuesto.detalle[1]!.parc).toBe("Revisar");
  });

  it("una partida con planilla y metrado directo no elige entre los dos", () => {
    const ambos = partidas.map(p => (p.cod === "E-1" ? { ...p, metd: 3 } : p));
    expect(calcular({}, { partidas: ambos }).partidas[2]).toMatchObject({
      met: "#N/A",
      est: "Revisar: use metrado directo o planilla, no ambos",
    });
  });
});

it("el equipo rinde con su propio rendimiento y la mano de obra con el de la partida", () => {
  // Only the hm line changes: 1 × 8 / 40 = 0.2 instead of 0.4444. The hh lines still divide by 18.
  const filas = partidas.map(p => (p.cod === "C-1" ? { ...p, rend_eq: 40 } : p));
  const r = calcular({ apu_redondeo: "Tipo S10" }, { partidas: filas });
  expect(r.apu.slice(0, 5).map(l => l.aporte)).toEqual([0.8889, 3.1111, 10.2165, 0.03, 0.2]);
});

it("un título suma solo las partidas de su subpresupuesto", () => {
  // Both subpresupuestos repeat items 01 and 01.01, so the item alone can't tell them apart. "s1 "
  // must still match "S1", since they are compared trimmed and in upper case.
  const filas = tabla([
    { item: "01", tipo: "Título", desc: "A", subp: "S1" },
    { item: "01.01", tipo: "Partida", cod: "A1", desc: "a", und: "u", metd: 2, subp: "s1 " },
    { item: "01", tipo: "Título", desc: "B", subp: "S2" },
    { item: "01.01", tipo: "Partida", cod: "B1", desc: "b", und: "u", metd: 3, subp: "S2" },
  ]);
  const lineas = tabla(["A1", "B1"].map(par => ({ par, rec: "SUB", met: "Cantidad", cant: 1 })));
  const r = calcular({}, { partidas: filas, apu: lineas, metrados: [] });
  expect(r.partidas.map(p => p.parc)).toEqual([300.7, 300.7, 451.05, 451.05]);
  expect(r.presupuesto.capitulos.map(c => [c.subp, c.est])).toEqual([
    ["S1", 300.7],
    ["S2", 451.05],
  ]);
});

describe("fórmula propuesta", () => {
  // Insumos: MO 600, material 300 y equipo 100; con 25 % de indirectos el índice 39 lleva 250 de 1250.
  const insumos = tabla([
    { cod: "A", desc: "a", tipo: "Mano de obra", und: "hh", precio: 600, iu: "47" },
    { cod: "B", desc: "b", tipo: "Material", und: "kg", precio: 300, iu: "21" },
    { cod: "C", desc: "c", tipo: "Equipo", und: "hm", precio: 100, iu: "49" },
  ]);
  const una = tabla([{ item: "01", tipo: "Partida", cod: "P", desc: "p", und: "u", metd: 1 }]);
  const lineas = tabla(["A", "B", "C"].map(rec => ({ par: "P", rec, met: "Cantidad", cant: 1 })));
  // Object.entries lists integer-like keys in ascending order, so the rows arrive as 21, 39, 47,
  // 49 however the literal is written. The order of the result therefore comes from the monomial
  // numbers.
  const proponer = (indices: string[], monomios: Record<string, number> = { 47: 1, 21: 2, 49: 3, 39: 4 }) =>
    calcular(
      { gg: 0.15, ut: 0.1 },
      {
        recursos: insumos,
        partidas: una,
        apu: lineas,
        metrados: [],
        iu: tabla(indices.map(cod => ({ cod, desc: `IU ${cod}` }))),
        polinomica: tabla(Object.entries(monomios).map(([iu, mono]) => ({ iu, mono }))),
      },
    ).polinomica;

  it("reparte las incidencias en monomios que suman 1", () => {
    const p = proponer(["21", "39", "47", "49"]);
    // Shares are taken over 1250: 600 gives 0.48, 300 gives 0.24, 100 gives 0.08 and the 250 of
    // indirect costs gives 0.2. An unused monomial comes back with an empty index and 0.
    expect(p.monomios.slice(0, 5).map(m => [m.iu, m.coef])).toEqual([
      ["47", 0.48],
      ["21", 0.24],
      ["49", 0.08],
      ["39", 0.2],
      ["", 0],
    ]);
    expect([p.suma, p.estado]).toEqual([1, "OK"]);
  });

  it("agrupa por monomio y observa el que no llega a 0.05", () => {
    const agrupada = proponer(["21", "39", "47", "49"], { 47: 1, 21: 1, 49: 2, 39: 2 });
    // Shares add up within a monomial: 0.48 + 0.24 and 0.08 + 0.2. In both groups the index shown
    // is the one with the larger share, not the lowest code.
    expect(agrupada.monomios.slice(0, 2).map(m => [m.iu, m.coef])).toEqual([
      ["47", 0.72],
      ["39", 0.28],
    ]);
    // Index 49 has no monomial here, so its 0.08 is left out of the formula.
    expect(proponer(["21", "39", "47", "49"], { 47: 1, 21: 2, 39: 3 }).estado).toBe(
      "Revisar: asigne todos los índices",
    );
  });

  it("no da por buena una fórmula a la que le falta o le sobra costo", () => {
    // Without 39 the indirect costs have no index to go to; with 47 listed twice the labour could
    // be counted double.
    for (const indices of [
      ["21", "47", "49"],
      ["21", "39", "47", "47", "49"],
    ])
      expect([indices, proponer(indices).estado]).toEqual([indices, "Revisar: asigne todos los índices"]);
  });

  it("usa todos los índices, también los que pasan de 120", () => {
    // The filler goes first, pushing the four indices that carry cost to places 131 to 134.
    const relleno = Array.from({ length: 130 }, (_, i) => `X${i}`);
    expect(proponer([...relleno, "21", "39", "47", "49"]).estado).toBe("OK");
  });
});
