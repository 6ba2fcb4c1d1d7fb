/*
 * Pins down which rows the engine reads from the planillas and which message each bad row gets.
 * Most tests run `adaptarMetrados` once on a small table and measure what comes out with
 * `metradoClasico`, where null means the row has no usable quantity. The last test drives one
 * `AdaptadorMetrados` through 400 pseudo-random edits and compares it with a fresh adaptation each
 * time, which guards what it keeps between calls.
 */
import type { FilaObra } from "@marevia/shared/base/tipos";
import { metradoClasico } from "@marevia/shared/metrados/metrados-planilla";
import { describe, expect, it } from "vitest";
import { AdaptadorMetrados, adaptarMetrados } from "./metrados-motor";
import { partidas, planillas } from "./planillas-de-prueba";

const fila = (id: string, campos: object = {}) => ({ id, tipo: "Fila", ...campos });
const cantidades = (filas: readonly FilaObra[]) => filas.map(f => [f.id, metradoClasico(f)]);

describe("lo que lee el motor", () => {
  it("una obra con filas de la planilla anterior pasa tal cual", () => {
    const filas = planillas({ A: [{ id: "1", metodo: "Longitud", largo: 3 }] });
    // `toBe` asks for the same array and not just equal rows: an unchanged list is what spares the
    // engine from measuring again.
    expect(adaptarMetrados(filas, partidas({ A: "m" }), null).filas).toBe(filas);
  });

  // Row 1 gives 3 × 2 × 1.5 = 9, row 2 gives 3 × 0.5 × 2 = 3, and row 3, which has a `metodo`,
  // still takes the 3 of its group. Row 4 has only text, so it is left out without an error.
  it("el grupo y el factor multiplican las veces; el grupo y una nota no se leen", () => {
    const filas = planillas({
      A: [
        { id: "g", tipo: "Grupo", veces: 3 },
        fila("1", { grupo: "g", veces: 2, largo: 1.5 }),
        fila("2", { grupo: "g", factor: 0.5, largo: 2 }),
        { id: "3", metodo: "Longitud", grupo: "g", largo: 1 },
        fila("4", { elem: "Ver lámina E-01" }),
      ],
    });
    const { filas: leidas, errores } = adaptarMetrados(filas, partidas({ A: "m" }), null);
    expect(cantidades(leidas)).toEqual([
      ["1", 9],
      ["2", 3],
      ["3", 3],
    ]);
    expect(errores.size).toBe(0);
  });

  // A number is the quantity expected and a text is the error expected, so one column covers both
  // outcomes. For example, a direct 4 in `und` with 2 veces gives 8.
  it.each([
    ["m2", { ancho: 2, alto: 3 }, 6],
    ["m2", { largo: 1, ancho: 2, alto: 3 }, "m2 usa dos medidas, no tres"],
    ["m2", { largo: 1 }, "falta una medida (m2 usa dos: largo × ancho o largo × alto)"],
    ["m3", { largo: 1, ancho: 2 }, "m3 usa largo, ancho y alto"],
    ["m", { largo: 1, cdir: 2 }, "escriba medidas o una cantidad directa, no ambas"],
    ["m", { largo: "uno" }, "medida no válida"],
    ["m", { veces: 2 }, "faltan las medidas o la cantidad directa"],
    ["und", { veces: 2 }, "falta la cantidad"],
    ["und", { cdir: 4, veces: 2 }, 8],
    ["m", { cdir: 4, veces: -1 }, "N° de veces no válido"],
    ["m", { largo: 1, grupo: "g" }, "el grupo tiene un N° de veces no válido"],
    [
      "und",
      { largo: 1, alto: 2 },
      "la planilla de esta partida (por cantidad) no usa largo ni alto: ¿cambió la unidad o la planilla? " +
        "Borre esa medida o elija la planilla que corresponde",
    ],
  ])("en %s, %j da %s", (und, campos, esperado) => {
    // The group with the bad `veces` joins only the case that names it. It is not read by the
    // engine, so `leidas` starts with row 1 either way.
    const grupo = { id: "g", tipo: "Grupo", veces: "x" };
    const filas = planillas({ A: "grupo" in campos ? [grupo, fila("1", campos)] : [fila("1", campos)] });
    const { filas: leidas, errores } = adaptarMetrados(filas, partidas({ A: und }), null);
    const [leida] = leidas;
    expect(errores.get("1") ?? metradoClasico(leida!)).toBe(esperado);
    // Lo que está mal llega al motor sin cantidad, para que la partida quede por revisar.
    expect(metradoClasico(leida!) === null).toBe(typeof esperado === "string");
  });
});

describe("acero", () => {
  const barras = planillas({
    A: [
      { id: "1", tipo: "Barra", diam: '1/2"', veces: 3, np: 2, largo: 5.9, ng: 2 },
      { id: "2", tipo: "Barra", diam: "1/2", largo: 2, oper: "Resta" },
    ],
  });
  const proyecto = { met_acero: '{"1/2":{"gancho":0.223}}' };

  // Bar 1 measures 3 × 2 × (5.9 + 2 × 0.223) = 38.076 and bar 2 takes away 2, which leaves 36.076,
  // rounded to 36.08. The two spellings of the diameter fall into one total. In tonnes, 35.86 kg
  // ends up as 0.04 with two decimals.
  it.each([
    ["kg", 35.86],
    ["t", 0.04],
  ])("las barras de un diámetro se pesan juntas, en %s", (und, peso) => {
    const { filas, sinteticas } = adaptarMetrados(barras, partidas({ A: und }), proyecto);
    expect(filas).toMatchObject([{ id: "acero~A~1/2", elem: 'Acero 1/2"', largo: 36.08 }]);
    expect(cantidades(filas)).toEqual([["acero~A~1/2", peso]]);
    expect(sinteticas.get("acero~A~1/2")).toMatchObject({ longitud: 36.08, filas: ["1", "2"], ok: true });
  });

  // Only bar 1 has hooks, so only it is reported when the table gives no hook length. Bar 2 alone
  // would total -2. In both cases the synthetic row still comes out, with a null quantity.
  it("sin la longitud de sus ganchos, o si se descuenta más de lo que hay, la partida queda por revisar", () => {
    const sinTabla = adaptarMetrados(barras, partidas({ A: "kg" }), null);
    expect([...sinTabla.errores]).toEqual([
      ["1", 'falta la longitud de gancho de Ø 1/2" en la tabla de acero'],
    ]);
    const [, descuento] = barras;
    const negativa = adaptarMetrados([descuento!], partidas({ A: "kg" }), null);
    expect([...negativa.errores]).toEqual([["2", 'los descuentos de Ø 1/2" superan a sus barras']]);
    for (const { filas } of [sinTabla, negativa]) expect(metradoClasico(filas[0]!)).toBeNull();
  });
});

describe("vínculos", () => {
  const a = (vinc: string, campos = {}) => ({ id: `a-${vinc}`, tipo: "Vínculo", vinc, ...campos });

  // C is worth 8, B copies it and A takes half, 4, though A comes first. D has no rows: its 5
  // comes from `metd`.
  it("copian el metrado de la otra partida, aunque esté después y la suya también sea un vínculo", () => {
    const filas = planillas({ A: [a("B", { factor: 0.5 })], B: [a("C")], C: [fila("c", { cdir: 8 })] });
    const todas = partidas({ A: "m2", B: "m2", C: "m2", D: { und: "m2", metd: 5 } });
    expect(cantidades(adaptarMetrados(filas, todas, null).filas)).toEqual([
      ["a-B", 4],
      ["a-C", 8],
      ["c", 8],
    ]);
    const directo = planillas({ A: [a("D")] });
    expect(cantidades(adaptarMetrados(directo, todas, null).filas)).toEqual([["a-D", 5]]);
  });

  // A is visited first and goes down to B before it is done, so B finds A in progress and gets the
  // circular message, while A only sees that B has no total. Which of the two gets which message
  // depends on where the visit starts.
  it("dicen por qué no se pueden usar", () => {
    const filas = planillas({
      A: [a("B")],
      B: [a("A")],
      C: [a("C"), a("X"), a("", { id: "sin" }), { id: "mal", tipo: "Vínculo", vinc: "E" }],
      E: [fila("e", { largo: 1 })],
    });
    const { errores } = adaptarMetrados(filas, partidas({ A: "m", B: "m", C: "m", E: "m2" }), null);
    expect(Object.fromEntries(errores)).toMatchObject({
      "a-B": "la partida vinculada B tiene filas por revisar o no tiene metrado",
      "a-A": "vínculo circular con A",
      "a-C": "una partida no puede vincularse a sí misma",
      "a-X": "la partida vinculada X no existe",
      sin: "elija la partida vinculada",
      mal: "la partida vinculada E tiene filas por revisar o no tiene metrado",
    });
  });

  // The visit from P0 has to reach P20000 before it can compute anything; one recursive call per
  // link could exhaust the call stack at this depth.
  it("una cadena de miles no desborda la pila", () => {
    const n = 20_000;
    const cadena = Array.from({ length: n }, (_, i) => [`P${i}`, [a(`P${i + 1}`)]] as const);
    const filas = planillas(Object.fromEntries([...cadena, [`P${n}`, [fila("f", { cdir: 3 })]]]));
    const todas = partidas(Object.fromEntries(Array.from({ length: n + 1 }, (_, i) => [`P${i}`, "m"])));
    expect(metradoClasico(adaptarMetrados(filas, todas, null).filas[0]!)).toBe(3);
  });
});

/** Números que parecen azar y son los mismos en cada corrida. */
function sorteo(semilla: number) {
  let estado = semilla;
  return <T>(opciones: readonly T[]): T => {
    // The product stays below 2^53, so the remainder is exact. A seed of 0 would keep the state at
    // 0 and return the first option each time. With seed 11 the first state is 530981, which picks
    // index 1 out of five options.
    estado = (estado * 48_271) % 2_147_483_647;
    return opciones[estado % opciones.length]!;
  };
}

it("lo que recuerda entre ediciones nunca cambia un resultado, y lo que no cambió conserva sus filas", () => {
  const elegir = sorteo(11);
  const codigos = ["A", "B", "C", "D", "E"];
  // Rows are frozen because the adapter detects changes by identity: an edit has to bring a new
  // object. Repeated options weight the draw, and `f1` or `f2` may name a row that is gone, is not
  // a group or belongs to another partida.
  const nueva = (id: string): FilaObra =>
    Object.freeze({
      id,
      ord: 1,
      par: elegir(codigos),
      tipo: elegir([null, "Fila", "Fila", "Grupo", "Barra", "Vínculo"]),
      metodo: elegir([null, "Longitud"]),
      grupo: elegir([null, null, "f1", "f2"]),
      veces: elegir([null, 2, "x"]),
      largo: elegir([null, 1.25, 3]),
      cdir: elegir([null, null, 4]),
      vinc: elegir(codigos),
      diam: elegir(["1/2", "3/8", "otro"]),
      factor: elegir([null, null, 1.5]),
    });
  let filas = Array.from({ length: 30 }, (_, i) => nueva(`f${i}`));
  let proyecto = { met_acero: "" };
  const adaptador = new AdaptadorMetrados();
  for (let n = 0; n < 400; n++) {
    // C may change unit between rounds, which must redo its planilla even when its rows are the
    // same.
    const todas = partidas({ A: "m", B: "m", C: elegir(["m", "kg"]), D: { und: "m", metd: 2 }, E: "kg" });
    const i = elegir([...filas.keys()]);
    const paso = elegir(["editar", "editar", "borrar", "insertar", "tabla"]);
    if (paso === "editar") filas = filas.with(i, nueva(filas[i]!.id));
    if (paso === "borrar" && filas.length > 5) filas = filas.toSpliced(i, 1);
    if (paso === "insertar") filas = filas.toSpliced(i, 0, nueva(`n${n}`));
    if (paso === "tabla") proyecto = { met_acero: elegir(["", '{"1/2":{"kgm":1.1}}']) };
    const con = adaptador.adaptar(filas, todas, proyecto);
    const sin = adaptarMetrados(filas, todas, proyecto);
    expect(con.filas).toEqual(sin.filas);
    expect([con.errores, con.derivados, con.sinteticas]).toEqual([
      sin.errores,
      sin.derivados,
      sin.sinteticas,
    ]);
    // A copied array with the same rows must give back the very same output list, although
    // partidas with links are looked at again on each call.
    expect(adaptador.adaptar([...filas], todas, proyecto).filas).toBe(con.filas);
  }
});
