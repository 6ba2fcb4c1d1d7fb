/*
 * The tests follow the same warehouse movements through the ledger, its spreadsheet and the
 * balance of materials. `almacenConMovimientos` turns a short list of steps into a full management
 * document, and `recalcularHoja` writes the sheet and has its formulas worked out again to compare
 * them with the stored values. The first tests look at quantities, values and rounding. The later
 * ones change codes and units in the project's resources to check which material each resource is
 * matched with, and the last covers an empty warehouse.
 */
import { GestionDePrueba, LUNES } from "@marevia/shared/gestion/gestion-de-prueba";
import { type DocumentoGestion, fijar, type TipoMovimiento } from "@marevia/shared/gestion/modelo";
import { expect, it } from "vitest";
import { llenarObra } from "../../../puente/obra-de-prueba";
import { balanceMateriales } from "../../../servicios/gestion/balance-materiales";
import { materialesPorCrear, recursosDeMateriales } from "../../../servicios/gestion/materiales";
import { calcular, escribir, obraVacia } from "../../../servicios/presupuesto-de-prueba";
import { filasDe } from "../../html-de-prueba";
import { Libro } from "../../xlsx/documento";
import { bytesDelLibro } from "../../xlsx/escritura";
import { hojaKardex } from "../../xlsx/gestion/kardex";
import { abrirLibro, recalcular } from "../../xlsx/recalculo-de-prueba";
import { kardex, pdfBalanceMateriales, pdfKardex } from "./almacen";

/**
 * The third element is the value of the whole movement in cents, not a unit price.
 */
type Paso = readonly [tipo: TipoMovimiento, cantidad: number, centimos: number, fecha: string];

/** Dos compras a distinto precio, una salida, un traslado y una compra que se revierte. */
const VARIOS: readonly Paso[] = [
  ["Recepción", 7, 2333, LUNES],
  ["Recepción", 5, 2050, LUNES],
  ["Salida", 5, 1826, "2026-03-03"],
  ["Traslado", 2, 731, "2026-03-03"],
  ["Recepción", 1, 1000, "2026-03-04"],
  ["Reversión", -1, 1000, "2026-03-04"],
];

/**
 * Identifiers follow the position in the list, and a reversal points to the step just before it.
 * In `pasos`, then, a "Reversión" has to come right after the movement it undoes.
 */
function almacenConMovimientos(pasos = VARIOS): DocumentoGestion {
  const { obra, almacen, material, actividad } = GestionDePrueba.conBase();
  const tarea = actividad("A");
  const destino = obra.guardar("almacenes", { codigo: "PAT", nombre: "Patio" });
  const movimientos = pasos.map(([tipo, cantidad, valor, fecha], i) => ({
    ...{ id: `m${i}`, tipo, material, almacen, cantidad, valor, fecha, documento: `Guía ${i}` },
    ...{ compra: "", reserva: "", actividad: tipo === "Salida" ? tarea : "" },
    destino: tipo === "Traslado" ? destino : "",
    referencia: tipo === "Reversión" ? `m${i - 1}` : "",
  }));
  return fijar({ ...obra.g, movimientos });
}

/**
 * A full round trip: the workbook is written to bytes, opened again and recalculated, so a wrong
 * formula shows up even if the value stored beside it is right.
 */
async function recalcularHoja(g: DocumentoGestion) {
  const libro = new Libro();
  hojaKardex(libro, g, "Obra", null);
  return recalcular(await abrirLibro(await bytesDelLibro(libro)));
}

it("el kárdex lleva saldo y valor por almacén, y su hoja los recalcula", async () => {
  const g = almacenConMovimientos();
  const lineas = kardex(g).map(({ tipo, almacen, entrada, salida, saldo, valor, movimiento }) =>
    [tipo, almacen.slice(0, 3), entrada, salida, saldo, valor, movimiento].join(" "),
  );
  // The value carries over from line to line: 23.33 + 20.50 = 43.83, less 18.26 is 25.57, less
  // 7.31 is 18.26. Issues leave at the average cost: 5 × 43.83 / 12 = 18.26. The transfer gives
  // two lines, one per warehouse, and the last two lines cancel each other out.
  expect(lineas).toEqual([
    "Recepción ALM 7 0 7 23.33 23.33",
    "Recepción ALM 5 0 12 43.83 20.5",
    "Salida ALM 0 5 7 25.57 -18.26",
    "Traslado ALM 0 2 5 18.26 -7.31",
    "Traslado PAT 2 0 2 7.31 7.31",
    "Recepción ALM 1 0 6 28.26 10",
    "Reversión ALM 0 1 5 18.26 -10",
  ]);
  expect(await recalcularHoja(g)).toMatchObject({ distintas: [], formulas: 21 });
});

it("un almacén que queda vacío no deja restos de redondeo", async () => {
  // Chosen so that early rounding would show. At four decimals, three receipts of 0.3333 make
  // 0.9999 while the issue of 0.999999 becomes 1.0000, leaving −0.0001. At six decimals the
  // balance ends at exactly zero.
  const tercio = ["Recepción", 0.333333, 100, LUNES] as const;
  const g = almacenConMovimientos([tercio, tercio, tercio, ["Salida", 0.999999, 300, LUNES]]);
  expect(kardex(g).at(-1)).toMatchObject({ saldo: 0, promedio: 0, valor: 0 });
  expect(await recalcularHoja(g)).toMatchObject({ distintas: [] });
});

it("el balance no cuenta lo revertido ni lo que pasó a otro almacén", () => {
  const s = obraVacia();
  // A function and not a value, so that the resource written later in the test is taken into
  // account when it is called again.
  const linea = () => balanceMateriales(s, calcular(s), almacenConMovimientos())[0];
  // Received is 7 + 5 = 12, without the receipt that was reversed. The balance of 7 joins the 5
  // left in the main warehouse with the 2 in the yard, and its value is 18.26 + 7.31 = 25.57.
  expect(linea()).toMatchObject({
    ...{ recurso: false, contrato: null, programado: null, desviacion: null },
    ...{ recibido: 12, consumido: 5, saldo: 7, valor: 25.57 },
  });
  expect(filasDe(pdfBalanceMateriales(s, calcular(s), almacenConMovimientos()))[1]?.[1]).toBe(
    "Cemento (no está en Recursos)",
  );
  // Written in lower case on purpose: the code still has to match the material.
  escribir(s, "recursos", { cod: "cem", desc: "Cemento", tipo: "Material", und: "bol" });
  expect(linea()?.recurso).toBe(true);
});

it("el balance cuenta lo que hay en el almacén, también lo que llegó después del mes que se mira", () => {
  const s = obraVacia();
  llenarObra(s, { proyecto: [{ corte: 1 }] });
  const pasos: Paso[] = [
    ["Recepción", 7, 2333, "2024-03-31"],
    ["Salida", 5, 1666, "2024-04-02"],
  ];
  // Both steps count although they carry different months: 7 − 5 = 2 units, worth 2333 − 1666 =
  // 667 cents.
  expect(balanceMateriales(s, calcular(s), almacenConMovimientos(pasos))).toMatchObject([
    { recibido: 7, consumido: 5, saldo: 2, valor: 6.67 },
  ]);
});

it("un insumo que cambia de código sigue siendo el mismo material", () => {
  const s = obraVacia();
  const g = almacenConMovimientos();
  // Same description and unit under a new code, which is enough to recognise the material and
  // propose nothing new.
  escribir(s, "recursos", { cod: "CEM-01", desc: "Cemento", tipo: "Material", und: "bol" });
  expect(balanceMateriales(s, calcular(s), g)[0]?.recurso).toBe(true);
  expect(materialesPorCrear(s, g)).toEqual([]);
  // Con otra unidad es otro.
  escribir(s, "recursos", { cod: "CEM-02", desc: "Cemento", tipo: "Material", und: "kg" });
  // Kilograms against bags cannot share a balance, so this resource is proposed as a separate
  // material.
  expect(materialesPorCrear(s, g)).toMatchObject([{ codigo: "CEM-02" }]);
});

it("si el código de un insumo pasa a otro, cada material se compara con el suyo", () => {
  const s = obraVacia();
  const g = almacenConMovimientos();
  const material = { tipo: "Material", precio: 50 };
  llenarObra(s, {
    recursos: [
      { ...material, cod: "MT1", desc: "Cemento", und: "bol" },
      { ...material, cod: "CEM", desc: "Arena", und: "m3" },
    ],
  });
  // The code CEM now belongs to Arena. Matching by code alone would charge this line to Cemento.
  escribir(s, "apu", { par: "A", rec: "CEM", met: "Cantidad", cant: 0.5 });
  expect(balanceMateriales(s, calcular(s), g)).toMatchObject([{ nombre: "Cemento", contrato: 233.32 }]);
  // The first entry keeps the identifier of the existing material and just brings its new code;
  // the second has none to keep and is a new material.
  expect(materialesPorCrear(s, g)).toMatchObject([
    { id: g.materiales[0]!.id, codigo: "MT1" },
    { codigo: "CEM", nombre: "Arena" },
  ]);
});

it("dos insumos que intercambian sus códigos siguen siendo cada uno su material", () => {
  const { obra } = GestionDePrueba.conBase();
  obra.guardar("materiales", { codigo: "ARE", nombre: "Arena", unidad: "m3", minimo: 0 });
  const s = obraVacia();
  const [cemento, arena] = [
    { cod: "CEM", desc: "Cemento", tipo: "Material", und: "bol" },
    { cod: "ARE", desc: "Arena", tipo: "Material", und: "m3" },
  ];
  const recursos = () => [...recursosDeMateriales(s, obra.g).values()];
  const [uno, otro] = escribir(s, "recursos", cemento, arena);
  expect(recursos()).toEqual(["CEM", "ARE"]);
  // Resources are addressed by `id` here, since the codes are the very thing being exchanged.
  escribir(s, "recursos", { id: uno!, cod: "ARE" }, { id: otro!, cod: "CEM" });
  // The order follows the materials, so the same two positions now show each other's codes.
  expect(recursos()).toEqual(["ARE", "CEM"]);
  expect(materialesPorCrear(s, obra.g)).toEqual([]);
});

it("un almacén vacío lo dice", () => {
  const { g } = new GestionDePrueba();
  const s = obraVacia();
  // Row 0 holds the headings, so the message is looked for in row 1.
  expect(filasDe(pdfKardex(g))[1]).toEqual(["Sin movimientos."]);
  expect(filasDe(pdfBalanceMateriales(s, calcular(s), g))[1]).toEqual([
    "No hay materiales en el almacén. Use «Crear catálogo desde Insumos».",
  ]);
});
