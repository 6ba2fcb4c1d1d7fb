/*
 * Checks the signature HTML as plain strings, with no browser: the blanks left for handwriting,
 * the grid columns and where the signatures land in a body. `lineas` cuts a signature line into
 * its pieces of text, so those expectations do not depend on the inner tags.
 */
import { expect, it } from "vitest";
import { firmar, firmasObra, firmasRoles } from "./firmas";

const lineas = (html: string) =>
  [...html.matchAll(/class="linea">(.*?)<\/div>/g)].map(([, linea]) =>
    linea!.split(/<[^>]+>/).filter(Boolean),
  );

it("lo que falta en una firma queda para escribirse a mano", () => {
  const obra = { resp: " Ana ", resp_cip: "123", control_tipo: "Inspector" };
  expect(lineas(firmasObra(obra))).toEqual([
    ["Ana", "CIP N° 123", "Residente de obra"],
    ["&nbsp;", "CIP N° __________", "Inspector de obra"],
  ]);
  expect(lineas(firmasObra({ sup: "Luis" }, { soloSupervisor: true }))).toEqual([
    ["Luis", "CIP N° __________", "Supervisor / inspector"],
  ]);
});

it("cada firmante tiene su columna", () => {
  const columnas = (n: number) =>
    /repeat\((\d)/.exec(firmasRoles(Array(n).fill({ nombre: "", rol: "" })))?.[1];
  // Two signers give undefined because no inline style is written for that count, so the pattern
  // finds no match.
  expect([1, 2, 3].map(columnas)).toEqual(["1", undefined, "3"]);
});

it("bajo una tabla, las firmas son su última fila: ocupan todas sus columnas", () => {
  const tabla = (filas: string) => `<table><tbody><tr><td>a</td></tr>${filas}</tbody></table>`;
  // A cell without colspan counts as one, so this row has 6 + 1 + 1 = 8 columns, the colspan
  // expected below.
  const total = `<tr class="tot"><td colspan="6">Total</td><td class="n">1.00</td><td></td></tr>`;
  const firmada = `${total}<tr class="fila-firmas"><td colspan="8">Ana</td></tr>`;
  expect(firmar(tabla(total), "Ana")).toBe(tabla(firmada));
  expect(firmar("<p>Nota</p>", "Ana")).toBe("<p>Nota</p>Ana");
});
