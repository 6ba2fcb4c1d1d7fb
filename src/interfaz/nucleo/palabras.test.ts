/*
 * Checks how engine texts get the wording and colour classes of the page, with one table of inputs
 * and results per function.
 */
import { expect, it } from "vitest";
import { claseEstado, suavizarMayusculas, textoPantalla } from "./palabras";

// Softening stops at a word with lowercase letters or after a colon, so «K FALTANTE» stays in
// capitals.
it.each([
  ["REVISAR: K FALTANTE", "Revisar: K FALTANTE"],
  ["NO DISPONIBLE por falta de índice", "No disponible por falta de índice"],
  ["IGV NO INCLUIDO", "IGV no incluido"],
  ["OK", "OK"],
  ["PERÍODO P12 CERRADO", "Período P12 cerrado"],
  ["", ""],
])("suaviza %j", (texto, suave) => expect(suavizarMayusculas(texto)).toBe(suave));

// Only an unaccented capital after «la hoja» turns it into «la pantalla», so «Índices» is left
// alone.
it.each([
  ["Cambio de la hoja metálica", "Cambio de la hoja metálica"],
  ["Complete la hoja Detalle cierres", "Complete la pantalla Detalle de cierres"],
  ["Falta el precio en la hoja Recursos (¿se ordenó la hoja?)", "Falta el precio en la pantalla Recursos"],
  ["Corrija la hoja Índices", "Corrija la hoja Índices"],
  [null, ""],
  [12, "12"],
])("dice %j con palabras de la pantalla", (texto, dicho) => expect(textoPantalla(texto)).toBe(dicho));

// «OK» must be the whole text, while «Conciliado» need only begin it.
it.each([
  ["Conciliado con el banco", "est-ok"],
  ["OK con reservas", undefined],
  ["REVISAR", "est-rev"],
  ["Pendiente: índice de mayo", "est-rev"],
  ["#N/A", "est-err"],
  ["Cerrado", "est-cerrado"],
  [3, undefined],
])("da color a %j", (texto, clase) => expect(claseEstado(texto)).toBe(clase));
