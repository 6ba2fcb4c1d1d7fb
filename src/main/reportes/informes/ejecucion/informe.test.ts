/*
 * Checks the HTML of two reports by building them from small inputs and reading back their table
 * rows or text. The period report is tested for where the penalty row falls; the assistant's
 * report, for its highlighting, its escaping and its table conversion.
 */
import { expect, it } from "vitest";
import { resultadoDePrueba } from "../../../servicios/resultado-de-prueba";
import { filasDe } from "../../html-de-prueba";
import { informe } from "./informe";
import { informeIa } from "./informe-ia";

it("el informe descuenta la penalidad del período antes del neto", () => {
  const html = informe(resultadoDePrueba({ config: { corte: 1 }, calendario: [{ per: 1, pen: 20 }] }), {});
  const rotulos = filasDe(html).map(([rotulo]) => rotulo);
  // The penalty has no entry of its own in the payment list; it is inserted around the "neto" row,
  // so its position is what can break.
  expect(rotulos.slice(-3)).toEqual(["Retención", "Penalidad del período", "Neto a pagar"]);
});

it("el informe del asistente resalta sus cifras y no deja pasar etiquetas", () => {
  // The loose <b> must come out as text, while **Mayo** must turn into real bold.
  const parrafos = ["Van ⟦S/ 10⟧ de ⟦S/ 20⟧ <b>", "| Mes | Monto |\n|---|---:|\n| **Mayo** | 30 |"];
  const html = informeIa([{ titulo: "Avance", parrafos }], ["50 %", "K"], { ocultarMarcaSoftware: true });
  expect(html.match(/<span style="background:#fdf1d6">S\/ \d0<\/span>/g)).toHaveLength(2);
  expect(html).toContain("&lt;b&gt;");
  // Two rows, not three: the separator line of the table must not reach the output.
  expect(filasDe(html)).toEqual([
    ["Mes", "Monto"],
    ["Mayo", "30"],
  ]);
  expect(html).not.toMatch(/[⟦⟧]|Marevia/);
  expect(html).toContain("Cifras por revisar: 50 %; K");
});
