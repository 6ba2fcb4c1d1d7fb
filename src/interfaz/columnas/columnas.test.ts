/*
 * Checks rules that hold across the merged column layouts, then a few columns whose behaviour
 * depends on the row. Layouts are read from COLUMNAS_GRILLA by name, and formatters and
 * editability are exercised with small hand-made rows.
 */
import { expect, it } from "vitest";
import { celdaEditable } from "../grilla/celda";
import { COLUMNAS_GRILLA } from ".";

const columna = (distribucion: keyof typeof COLUMNAS_GRILLA, campo: string) =>
  COLUMNAS_GRILLA[distribucion].find(c => c.campo === campo)!;

// Fields are looked up by name with find, which would return just the first of two equal ones.
it("ninguna distribución repite un campo, y cada una tiene dónde crecer a lo más una vez", () => {
  for (const [nombre, columnas] of Object.entries(COLUMNAS_GRILLA)) {
    const campos = columnas.map(({ campo }) => campo);
    expect(campos, nombre).toHaveLength(new Set(campos).size);
    expect(columnas.filter(({ crecer }) => crecer).length, nombre).toBeLessThanOrEqual(1);
  }
});

it("quién aprobó no se escribe a mano", () => {
  for (const nombre of [
    "modif_docs",
    "penalidades",
    "programa_version",
    "ampliaciones",
    "mgg",
    "mcd",
  ] as const) {
    expect(columna(nombre, "aprob_por").entrada, nombre).toBe(false);
    expect(columna(nombre, "aprob_rol"), nombre).toMatchObject({ siDatos: true });
  }
});

// The same K prints with four or three decimals depending on modo.inei of its own row.
it("K lleva los decimales con que se valorizó cada período", () => {
  const { formato } = columna("cierres", "k");
  expect(formato!(1.0234567, { id: "1", modo: { inei: true } })).toBe("1.0235");
  expect(formato!(1.0234567, { id: "2", modo: { inei: false } })).toBe("1.023");
});

it("el monto y el vencimiento de una garantía renovada se corrigen en su renovación", () => {
  const editables = (renovada: boolean) =>
    COLUMNAS_GRILLA.garantias.flatMap(c =>
      c.entrada && celdaEditable(c, { id: "g", renovada }) ? c.campo : [],
    );
  const todas = editables(false);
  // Fields editable before renewal minus those editable after it must leave exactly these two.
  expect(todas.filter(campo => !editables(true).includes(campo))).toEqual(["monto", "vence"]);
});
