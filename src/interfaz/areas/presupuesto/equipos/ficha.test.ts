/*
 * Checks the validation of the ficha form one field at a time, and then the list of resources it
 * can be linked to. The validation cases cover decimal steps, thousands separators, text that is
 * not a number, and blanks in mandatory and optional fields.
 */
import { expect, it } from "vitest";
import { type CampoFicha, camposFicha, erroresFicha, fichaHmNueva, opcionesRecurso } from "./ficha";

/**
 * A valid ficha to start from. The name has to be filled in because fichaHmNueva leaves it empty
 * and it is mandatory.
 */
const NUEVA = { ...fichaHmNueva({ filas: [], hhOperario: 28.93 }), nombre: "Grúa" };

it.each<[CampoFicha, string, boolean]>([
  ["mantenimientoPct", "80.5", false],
  ["vidaAnios", "7.5", true],
  ["vidaAnios", "7.3", false],
  ["galHora", "0.35", true],
  ["precioCombustible", "14.205", false],
  ["valorAdquisicion", "350,000.10", true],
  ["valorAdquisicion", "", false],
  ["valorAdquisicion", "trescientos", false],
  ["nombre", "  ", false],
  ["fuente", "", true],
])("en %s, «%s» se admite: %s", (clave, texto, admitido) => {
  const errores = erroresFicha(camposFicha("S/"), { ...NUEVA, [clave]: texto });
  // Comparing the whole list of keys also catches an error that appears in a field other than the
  // one changed.
  expect(Object.keys(errores)).toEqual(admitido ? [] : [clave]);
});

it("la lista conserva el vínculo escrito de otra forma o con un recurso borrado", () => {
  const recursos = [{ id: "1", cod: "EQ-01", desc: "Grúa", und: "hm", precio: null }];
  const valores = (vinculado: string) => opcionesRecurso(recursos, vinculado).map(([valor]) => valor);
  expect(valores("")).toEqual(["", "EQ-01"]);
  // The written link takes the place of the catalogue spelling, so the resource is listed once and
  // not twice.
  expect(valores("eq-01")).toEqual(["", "eq-01"]);
  expect(valores("EQ-99")).toEqual(["", "EQ-01", "EQ-99"]);
});
