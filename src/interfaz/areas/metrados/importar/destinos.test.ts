/*
 * Checks how imported partidas are matched to the partidas of the obra: what is decided for them,
 * which options are offered and how much reaches a destination. The small builders at the top fill
 * a partida with values that raise no complaint, so a test overrides just the field it is about.
 * Decisions are passed as plain objects keyed by clave, and an empty object means nobody has
 * chosen yet. The last tests cover the control text of a partida and the naming of spreadsheet
 * columns.
 */
import type { DestinoImportado, PartidaImportada } from "@marevia/shared/metrados/metrados-importar";
import { expect, it } from "vitest";
import type { NodoMetrados } from "../datos";
import {
  controlPartida,
  decisionActual,
  letraColumna,
  llegadasDe,
  opcionesDestino,
  opcionesPorUnidad,
  resumenImportacion,
} from "./destinos";

const destino = (tipo: "existe" | "posible"): DestinoImportado => ({
  tipo,
  cod: "P1",
  item: "01",
  desc: "Muro",
});
/**
 * The default totals differ by 0.01, which stays under the tolerance of controlPartida, so an
 * untouched partida reads "Cuadra".
 */
const partida = (resto: Partial<PartidaImportada> = {}) =>
  ({
    clave: "p1",
    und: "m²",
    destino: { tipo: "nueva" },
    filas: [{ cuadra: true, error: null }],
    totalExcel: 10.26,
    totalCalc: 10.25,
    ...resto,
  }) as PartidaImportada;

it("una partida parecida espera a que se elija su destino", () => {
  const varias = [
    { ...partida({ destino: destino("posible") }), n: 3 },
    { ...partida({ clave: "p2", destino: destino("existe") }), n: 2 },
    { ...partida({ clave: "p3" }), n: 0 },
  ];
  expect(varias.map(p => decisionActual(p, {}))).toEqual(["", "usar:P1", "nueva"]);
  // p3 has no rows and drops out; the undecided p1 still counts, giving 3 + 2 = 5 rows.
  expect(resumenImportacion(varias, {})).toEqual({ partidas: 2, filas: 5, sinDecidir: 1 });
  expect(resumenImportacion(varias, { p1: "omitir" })).toEqual({ partidas: 1, filas: 2, sinDecidir: 0 });
});

it("ofrece las partidas de su unidad y de su subpresupuesto", () => {
  const nodo = (cod: string, und: string, subp: string) =>
    ({ tipo: "Partida", cod, und, subp, item: "01", desc: cod }) as NodoMetrados;
  // "m2" and "M2." must fall under one unit. P3 is left out by its unit and P4 by its
  // subpresupuesto.
  const porUnidad = opcionesPorUnidad(
    [nodo("P1", "m2", "001"), nodo("P2", "M2.", "001"), nodo("P3", "m", "001"), nodo("P4", "m2", "002")],
    "001",
  );
  const valores = opcionesDestino(partida({ destino: destino("posible") }), porUnidad, true).map(([v]) => v);
  // P1 is already among the proposed options, so the list of its unit adds just P2 at the end.
  expect(valores).toEqual(["", "usar:P1", "nueva", "omitir", "usar:P2"]);
});

it("las que se llaman igual se distinguen por su título", () => {
  const nodo = (tipo: string, item: string, desc: string) =>
    ({ tipo, item, desc, cod: item, und: "m2" }) as NodoMetrados;
  const arbol = [
    nodo("Título", "01", "Zapatas"),
    nodo("Partida", "01.01", "Encofrado"),
    nodo("Título", "02", "Vigas"),
    nodo("Partida", "02.01", "Encofrado"),
    nodo("Partida", "02.02", "Tarrajeo"),
  ];
  expect(
    opcionesPorUnidad(arbol, "")
      .get("m2")!
      .map(([, rotulo]) => rotulo),
  ).toEqual(["01.01 Zapatas › Encofrado", "02.01 Vigas › Encofrado", "02.02 Tarrajeo"]);
});

it("dice qué tiene cada partida de destino y cuánto le llega", () => {
  const nodo = (cod: string, met: number, resto: object) =>
    ({ tipo: "Partida", cod, met, nfilas: 0, metd: null, ...resto }) as unknown as NodoMetrados;
  const arbol = [nodo("P1", 40, { nfilas: 2 }), nodo("P2", 5, { metd: 5 }), nodo("P3", 0, {})];
  const importada = (clave: string, total: number | null) => ({
    ...{ ...partida({ clave, destino: destino("existe") }), n: 1, total },
  });
  const varias = [importada("a", 10), importada("b", 2.5), importada("c", null), importada("d", 7)];
  // a and b keep their proposed P1 and add up to 12.5. c has no total, so P2 gets null. P3 has no
  // metrado yet, so d leaves no entry.
  expect([...llegadasDe(varias, { c: "usar:P2", d: "usar:P3" }, arbol)]).toEqual([
    ["usar:P1", { hoy: 40, llega: 12.5 }],
    ["usar:P2", { hoy: 5, llega: null }],
  ]);
});

it.each([
  [{}, "Cuadra"],
  [{ totalExcel: 10.3 }, "Total no cuadra"],
  [{ filas: [] }, "Sin filas"],
  [{ filas: [{ cuadra: false }, { error: "sin parcial" }] }, "2 filas por revisar"],
  [{ aviso: "Se mide distinto.", destino: destino("existe") }, "Se mide distinto."],
] as [Partial<PartidaImportada>, string][])("control de %j", (resto, texto) => {
  expect(controlPartida(partida(resto), {}).texto).toBe(texto);
});

it("el aviso de una partida se va al elegir otra", () => {
  const avisada = partida({ aviso: "Se mide distinto.", destino: destino("existe") });
  expect(controlPartida(avisada, { p1: "nueva" }).texto).toBe("Cuadra");
});

it("nombra las columnas como la hoja de cálculo", () => {
  // 701 is the last two-letter name and 702 the first with three, the points where a wrong carry
  // would show.
  expect([0, 25, 26, 701, 702].map(letraColumna)).toEqual(["A", "Z", "AA", "ZZ", "AAA"]);
});
