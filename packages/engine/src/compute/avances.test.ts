/*
 * Checks how progress entries are placed in periods, observed and valued. Each case builds small
 * tables, and `calcular` runs the contract first and then the entries on its result. The cases
 * cover rounding on the accumulated amount, the cap at the current quantity, catching up after a
 * closing and the messages for bad entries. The last one shares a memory between runs and compares
 * it with fresh ones.
 */
import { describe, expect, it } from "vitest";
import type { FilaEntrada } from "../entrada";
import type { EntradaParcial } from "../tipos";
import { Memoria } from "../util/memoria";
import { NAE } from "../util/xl";
import { avances } from "./avances";
import { contrato, modificaciones } from "./contrato";
import { type Campos, preparar, proyecto, tabla } from "./obra-de-prueba";

/**
 * Day 100 is 2024-04-23, so the case dated 2024-04-24 falls one day outside.
 */
const OBRA = { inicio: "2024-01-15", plazo: 100 };
const partida = (cod: string, cbase: number, pu: number): Campos => ({
  item: `01.${cod}`,
  cod,
  desc: "Partida",
  und: "m3",
  cbase,
  pu,
  origen: "Base",
  doc: "Contrato 015",
  fecha: "2024-01-10",
  estado: "Aprobado",
});
const avance = (fecha: string, cant: number, campos: Campos = {}): Campos => ({
  fecha,
  par: "A",
  cant,
  estado: "Aprobado",
  doc: "Planilla",
  ...campos,
});
const mayor = (cant: number, estado: string): Campos => ({
  num: "1",
  tipo: "Mayor metrado",
  par: "A",
  cant,
  doc: "MM-01",
  fecha: "2024-02-20",
  estado,
});

/**
 * `entrada` is spread last, so a case can replace the default project. Without `memoria` each call
 * starts from nothing.
 */
function calcular(entrada: EntradaParcial, memoria = new Memoria()) {
  const { ctx, filas } = preparar({ proyecto: proyecto(OBRA), ...entrada }, undefined, memoria);
  const con = filas("contrato");
  const mods = filas("modificaciones");
  const detalle = ctx.input.cierreDetalle;
  // Goes through the memory so that an unchanged contract stays the same object, which the stages
  // of `avances` compare.
  const calculadas = memoria.etapa("contrato", [con, mods, detalle], () =>
    contrato(ctx, con, mods, modificaciones(ctx, mods, con).filas, detalle),
  );
  // Its size is passed as the number of closed periods, so the fixtures must hold closed ones
  // alone.
  const cierres = new Map(filas("cierres").map(f => [Number(f.per), f]));
  return avances(ctx, filas("avances"), con, calculadas, cierres, detalle, cierres.size);
}

/**
 * `cacum` equals `cper` by default, which is right for a first closing.
 */
const cerrado = (per: number, cper: number, mper: number, cvig: number, cacum = cper) => ({
  cierres: tabla([{ per, estado: "Cerrado" }]),
  cierreDetalle: tabla([{ per, cod: "A", cper, mper, cvig, cacum }]),
});

describe("avances", () => {
  // Rounding each period alone would give 25.90 three times, 77.70, one cent above the 77.69 of
  // the accumulated amount.
  it("el costo directo sale del acumulado, en el primer avance de cada período", () => {
    const filas = calcular({
      contrato: tabla([partida("A", 100, 7.77)]),
      avances: tabla([
        avance("2024-02-10", 1.111),
        avance("2024-01-20", 3.333),
        avance("2024-02-28", 2.222, { par: "a" }),
        avance("2024-03-05", 3.333),
        avance("2024-03-06", 50, { estado: "Borrador", doc: null }),
      ]),
    });
    // 3.333, 6.666 y 9.999 a 7.77 son 25.90, 51.79 y 77.69.
    expect(filas.map(f => [f.per, f.acum, f.val, f.cd])).toEqual([
      [2, 6.666, "OK", 25.89],
      [1, 3.333, "OK", 25.9],
      [2, 6.666, "OK", 0],
      [3, 9.999, "OK", 25.9],
      [3, "", "OK", ""],
    ]);
  });

  it("no valoriza más de lo vigente, aunque un mayor metrado autorizado admita el avance", () => {
    const entrada = {
      contrato: tabla([partida("A", 10, 5)]),
      avances: tabla([avance("2024-01-20", 8), avance("2024-02-10", 4)]),
      ...cerrado(1, 8, 40, 10),
    };
    const excedido = calcular(entrada);
    expect(excedido.map(f => [f.val, f.cd])).toEqual([
      ["OK", 0],
      ["Revisar: excede la cantidad vigente", NAE],
    ]);
    // The entry now passes, but payment stops at the current 10: 10 × 5 − 40 already paid = 10.
    const admitido = calcular({ ...entrada, modificaciones: tabla([mayor(2, "Autorizado")]) });
    expect(admitido.map(f => f.cd)).toEqual([0, 10]);
  });

  it("un mayor metrado aprobado después del cierre se pone al día una sola vez", () => {
    // Se cerró con 10 ejecutados y 8 vigentes: se pagaron 8. Después se aprobaron 3 más.
    const conAvance = (fecha: string) =>
      calcular({
        contrato: tabla([partida("A", 8, 5)]),
        modificaciones: tabla([mayor(3, "Aprobado")]),
        avances: tabla([avance("2024-01-20", 10), avance(fecha, 1)]),
        ...cerrado(1, 10, 40, 8),
      });
    // The first open period, 2, has no entry, so it receives the missing 10 × 5 − 40 = 10. March
    // then pays 11 × 5 − 50 = 5.
    const enOtroPeriodo = conAvance("2024-03-10");
    expect(enOtroPeriodo.alDia).toEqual([{ fila: 1, par: "A", per: 2, monto: 10 }]);
    expect(enOtroPeriodo[1]!.cd).toBe(5);
    // With an entry in period 2 the arrears travel in it: 11 × 5 − 40 = 15, and nothing is listed
    // apart.
    const enElMismo = conAvance("2024-02-10");
    expect(enElMismo.alDia).toEqual([]);
    expect(enElMismo[1]!.cd).toBe(15);
  });

  // Each row gives the expected message, what changes in the entry and what changes in the
  // project.
  it.each<[string, Campos, Campos]>([
    ["Revisar: fecha", { fecha: "20/01/2024" }, {}],
    ["Revisar: configure la fecha de inicio", {}, { inicio: null }],
    [
      "Revisar: fecha fuera del plazo vigente (registre la ampliación en Proyecto)",
      { fecha: "2024-04-24" },
      {},
    ],
    ["Revisar: la partida no está en Contrato", { par: "Z" }, {}],
    ["Revisar: falta documento de sustento", { doc: null }, {}],
    ["Revisar: el acumulado de la partida quedaría negativo", { cant: -1 }, {}],
    ["OK", { fecha: "2024-06-10" }, { obra_atrasada: "Sí" }],
    [
      "Revisar: fecha posterior a la culminación de la obra",
      { fecha: "2024-06-10" },
      { obra_atrasada: "Sí", fecha_culminacion: "2024-06-09" },
    ],
  ])("%s", (val, campos, obra) => {
    const [fila] = calcular({
      proyecto: proyecto({ ...OBRA, ...obra }),
      contrato: tabla([partida("A", 10, 5)]),
      avances: tabla([{ ...avance("2024-02-10", 1), ...campos }]),
    });
    expect([fila!.val, fila!.cval]).toEqual([val, val === "OK" ? 1 : NAE]);
  });

  it("al editar, insertar o borrar un avance da lo mismo que calcular todo de nuevo", () => {
    const contrato = tabla([partida("A", 100, 7.77), partida("B", 100, 3.33)]);
    const base = tabla(
      Array.from({ length: 12 }, (_, i) =>
        avance(`2024-0${1 + (i % 4)}-20`, 1 + i / 7, { par: i % 3 === 0 ? "B" : "A" }),
      ),
    );
    const nuevo = tabla([avance("2024-02-02", 9, { par: "B", id: "nuevo" })]);
    // Order matters: each list is compared with the one before it. Row 5 moves from A to B, then a
    // row is inserted, two are removed, all vanish and the first list returns.
    const cambios: (readonly FilaEntrada[])[] = [
      base,
      base.with(5, Object.freeze({ ...base[5]!, cant: 4, par: "B" })),
      base.toSpliced(3, 0, ...nuevo),
      base.toSpliced(7, 2),
      [],
      base,
    ];
    const memoria = new Memoria();
    for (const filas of cambios) {
      // `with` and `toSpliced` return unfrozen arrays; once frozen, a write to the input throws.
      const avances = Object.freeze(filas);
      // The left side reuses what earlier rounds left in memory; the right side starts clean.
      expect(calcular({ contrato, avances }, memoria)).toEqual(calcular({ contrato, avances }));
    }
  });
});
