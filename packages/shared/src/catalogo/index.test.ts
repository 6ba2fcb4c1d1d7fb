/*
 * Checks the whole catalogue through its lookup functions and table lists, so a new table is
 * covered without adding a test.
 */
import { expect, test } from "vitest";
import { type DefTabla, fieldOf, isTableName, TABLAS_EDITABLES, TABLE_NAMES, TABLES } from "./index";

test("solo son tablas las del catálogo, no los nombres que tiene todo objeto", () => {
  expect(["partidas", "constructor", "toString", "Partidas", "", null, 3].map(isTableName)).toEqual([
    true,
    false,
    false,
    false,
    false,
    false,
    false,
  ]);
  // Inherited names such as constructor must come back undefined both as a field and as a table.
  expect([fieldOf("partidas", "constructor"), fieldOf("constructor", "name")]).toEqual([
    undefined,
    undefined,
  ]);
});

test("cada tabla se llama como se exporta, no repite campos y solo cita tablas que existen", () => {
  for (const t of TABLE_NAMES) {
    const { name, fields }: DefTabla = TABLES[t];
    // A repeated key shrinks the Set, so its size would fall below fields.length.
    expect([name, new Set(fields.map(c => c.key)).size]).toEqual([t, fields.length]);
    expect(fields.flatMap(c => c.cita ?? []).filter(citada => !isTableName(citada))).toEqual([]);
  }
});

test("los cierres y el registro no los escribe el usuario", () => {
  expect(TABLE_NAMES.filter(t => !TABLAS_EDITABLES.includes(t))).toEqual([
    "cierres",
    "cierre_detalle",
    "registro",
  ]);
});
