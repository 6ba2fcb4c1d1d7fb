/*
 * Checks the text and rows that datosDelEstado builds for a reception, and the yes or no that
 * moraSinLlevar gives. Each case starts from one complete public-work state and overrides only the
 * fields it is about, so the expected strings follow from the base figures plus those overrides.
 */
import { expect, it } from "vitest";
import { type DatosRecepcion, datosDelEstado, moraSinLlevar } from "./estado";

/**
 * The deadline dates are left out on purpose of these cases: the cast in datos lets the partial
 * object through.
 */
const ESTADO = {
  regimen: "Ley 32069",
  publico: true,
  privado: false,
  plazoSub: 10,
  plazoSubDecimal: 9.5,
  criterioSub: "se redondea hacia arriba",
  moraProvisional: false,
  corteMora: "2026-08-01",
  diasMoraSub: 12,
  penPorDeducir: 0,
  devolucionEnEspera: null,
  devolucionRetencion: 5000,
  fianzaMinima: 7000,
  finResponsabilidad: null,
  obs: { total: 3, pendientes: 1, costoEntidad: 0 },
};
/**
 * Overrides are spread last, so they win over the base state.
 */
const datos = (cambios: object, diasMoraRegistrados: number | null = null) =>
  ({ estado: { ...ESTADO, ...cambios }, diasMoraRegistrados }) as DatosRecepcion;
/**
 * Matches the start of the label because some labels carry a suffix such as "(5 %)". It gives
 * undefined when no row matches.
 */
const leido = (cambios: object, rotulo: string) =>
  datosDelEstado(datos(cambios)).find(dato => dato.rotulo.startsWith(rotulo))?.valor;

// The days come straight from plazoSub; the regime changes only the cap named in the text, 40 or
// 45. An empty criterion must leave no dangling semicolon.
it.each([
  [{}, "10 días (el menor entre 1/10 del plazo vigente, 9.5, y 40 días; se redondea hacia arriba)"],
  [
    { regimen: "Ley 30225", criterioSub: "" },
    "10 días (el menor entre 1/10 del plazo vigente, 9.5, y 45 días)",
  ],
  [{ plazoSub: null }, "—"],
])("el plazo de subsanación dice su tope y su redondeo: %j", (cambios, texto) => {
  expect(leido(cambios, "Plazo de subsanación")).toBe(texto);
});

// The patterns are anchored at the start only, so they fix the amounts and the refusal but not the
// legal citation that follows.
it("con penalidades sin deducir no ofrece devolver la retención ni bajar la fianza", () => {
  const debe = { penPorDeducir: 800, devolucionEnEspera: 5000, devolucionRetencion: null };
  expect(leido(debe, "Devolución de la retención")).toMatch(/^5,000\.00: no procede todavía, hay 800\.00 de/);
  expect(leido(debe, "Fianza de fiel")).toMatch(/^No se reduce todavía: hay 800\.00 de/);
  expect(leido({}, "Devolución de la retención")).toBe("5,000.00");
});

// Comparing the whole list of labels also fixes their order and proves that no public row slips
// in.
it.each([
  ["privada", { publico: false, privado: true }, ["Fin de la responsabilidad (5 años)", "Observaciones"]],
  ["sin régimen", { publico: false }, ["Observaciones"]],
])("una obra %s no muestra plazos de la norma pública", (_, cambios, rotulos) => {
  expect(datosDelEstado(datos(cambios)).map(({ rotulo }) => rotulo)).toEqual(rotulos);
});

// 12 counted days against 9 registered are pending; 12 against 12 are not. A null register counts
// as 0, and a work that is not public is never pending, even with 12 against nothing.
it.each([
  [{}, 9, true],
  [{}, 12, false],
  [{ diasMoraSub: 0 }, null, false],
  [{ publico: false }, null, false],
])("la mora %j con %s días en Proyecto queda por llevar: %s", (cambios, registrados, porLlevar) => {
  expect(moraSinLlevar(datos(cambios, registrados))).toBe(porLlevar);
});
