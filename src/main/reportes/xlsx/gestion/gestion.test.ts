/*
 * Writes the whole book of site records from a small test project, reopens it and checks sheets,
 * titles and cells. The other cases call the cell and label functions directly, without a book.
 * Together they fix two rules: values reach the cell with their own type, and ids are replaced
 * with readable names when the field is a reference.
 */
import { GestionDePrueba, LUNES } from "@marevia/shared/gestion/gestion-de-prueba";
import { expect, it } from "vitest";
import { calcular, escribir, obraVacia } from "../../../servicios/presupuesto-de-prueba";
import { abrirLibro } from "../recalculo-de-prueba";
import { libroGestion } from "./gestion";
import { celdaGestion, etiquetaGestion } from "./gestion-celdas";

const APP = { ent: { config: {} } };

it("el libro trae una hoja por lista, y en otra moneda solo cambian los textos del programa", async () => {
  const { obra, almacen, material } = GestionDePrueba.conBase();
  const documento = "Guía 1, flete S/ 500";
  obra.operar("movimiento", {
    ...{ tipo: "Inicial", material, almacen, cantidad: 2, precio: 3.5, fecha: LUNES, documento },
  });
  const s = obraVacia();
  escribir(s, "proyecto", { id: "proyecto", moneda: "USD" });
  const libro = await abrirLibro(await libroGestion(APP, s, obra.g, { r: calcular(s), contractual: s }));
  // Eight sheets are named in `libroGestion` and the rest come from `TABLAS_G`, so adding a table
  // there changes this number.
  expect(libro.worksheets).toHaveLength(25);
  const movimientos = libro.getWorksheet("Movimientos")!;
  // Both rows are read with the same offset, so the position of a title is also that of its value.
  const [, titulos, fila] = [0, 1, 2].map(n => (n ? movimientos.getRow(n).values : [])) as unknown[][];
  const en = (titulo: string) => fila![titulos!.indexOf(titulo)];
  // 2 units at 3.5 make 7: the title changes currency, the amount is not converted.
  expect(en("Valor (US$)")).toBe(7);
  expect(en("Fecha")).toEqual(new Date(`${LUNES}T00:00:00Z`));
  expect(en("Material")).toBe("CEM Cemento");
  // The "S/ 500" typed by a person survives even though the project is in dollars.
  expect(en("Documento")).toBe(documento);
  // The name of the sheet changes currency too; its two rows are the titles and the one movement.
  expect(libro.getWorksheet("Kárdex en dólares")?.rowCount).toBe(2);
  expect(libro.getWorksheet("Subcontratos")?.getCell("A1").value).toBe("Sin registros");
});

it.each([
  { dato: "2026-02-30", valor: "2026-02-30" },
  { dato: "2026-03-01", valor: new Date("2026-03-01T00:00:00Z") },
  { dato: "2026-03-01T15:30:00.000Z", valor: new Date("2026-03-01T10:30:00Z") },
  { dato: true, valor: "Sí" },
  { dato: 0.1 + 0.2, valor: 0.3 },
  { dato: Number.NaN, valor: "" },
  { dato: { motivo: "Otro" }, valor: '{"motivo":"Otro"}' },
  { dato: "x".repeat(32_001), valor: `${"x".repeat(32_000)} …[recortado: 32001 caracteres]` },
])("una celda con $dato", ({ dato, valor }) => {
  // Compares the value alone; the format that accompanies dates is not covered here.
  expect(celdaGestion(dato).valor).toEqual(valor);
});

it("un registro se nombra como lo haría una persona", () => {
  const { obra, frente, almacen, material, responsable, actividad } = GestionDePrueba.conBase();
  const tarea = actividad("A01", { nombre: "Losa" });
  const interno = obra.guardar("frentes", { codigo: "f-01", nombre: "Patio" });
  const requerimiento = obra.guardar("requerimientos", {
    ...{ actividad: tarea, material, almacen, cantidad: 1, hasta: LUNES, responsable },
  });
  const nombre = (campo: string, id: string) => etiquetaGestion(obra.g, campo, id);
  expect(nombre("frente", frente)).toBe("F1 Torre A");
  expect(nombre("frente", interno)).toBe("Patio");
  expect(nombre("requerimiento", requerimiento)).toBe("Requerimiento de CEM Cemento para A01 Losa");
  expect(nombre("material", "perdido")).toBe("perdido");
  // `detalle` is not a reference field, so even a valid material id stays as it is.
  expect(nombre("detalle", material)).toBe(material);
});
