/*
 * Checks the printed calendar from its HTML: partial periods are laid over zeroed amounts,
 * rendered, and cut table by table into rows of cells, so that a case can ask for the headings or
 * for one column by its title. The cases cover which columns appear and in what order, what the
 * totals leave out, the rules that change from period to period, and the tax label. That label
 * depends on a shared context, which is reset after each case.
 */
import type { FilaCalendario } from "@marevia/engine/tipos";
import { fijarContextoInternacional } from "@marevia/shared/texto/internacional";
import { afterEach, expect, it } from "vitest";
import { resultadoDePrueba } from "../../../servicios/resultado-de-prueba";
import { filasDe } from "../../html-de-prueba";
import { calendario } from "./calendario";

// One case switches to international mode; without this reset the setting would outlive it and a
// later case that expects IGV would find IVA.
afterEach(() => void fijarContextoInternacional());

const IMPORTES = "cdp cde v k reaj ddir dmat adir amat rreg sub igv tot ret neto".split(" ");
const CERO: object = Object.fromEntries(IMPORTES.map(clave => [clave, 0]));

/**
 * Position decides the period number, starting at 1, and overrides a `per` passed in.
 */
function imprimir(...periodos: readonly Partial<FilaCalendario>[]) {
  const filas = periodos.map((periodo, i) => ({ ...CERO, ...periodo, per: i + 1 }));
  const html = calendario(resultadoDePrueba({ calendario: filas }), filas.length);
  const bloques = html.split("</table>").map(filasDe);
  return {
    html,
    titulos: bloques.flatMap(([cabeza = []]) => cabeza),
    /** Sus cifras y su total. Desde la derecha: el rótulo del total ocupa varias columnas. */
    columna(titulo: string) {
      const [cabeza = [], ...resto] = bloques.find(([titulos]) => titulos?.includes(titulo)) ?? [];
      // The negative offset counts from the last cell: with 10 headings, index 8 becomes -2, which
      // still lands on the right cell in a total row that has fewer cells.
      return resto.map(fila => fila.at(cabeza.indexOf(titulo) - cabeza.length));
    },
  };
}

it("un ajuste trae su columna, antes del subtotal, solo cuando lo hay", () => {
  const { titulos } = imprimir({ dav: 0 });
  expect(titulos).not.toContain("Ded. avance");
  expect(titulos).not.toContain("Detracción");
  const con = imprimir({ rreg: 5, dav: -1, detr: 4, abono: 96 }).titulos;
  expect(con.filter(titulo => /^(Regulariz|Ded. avance|Subtotal|IGV)/.test(titulo))).toEqual([
    "Regulariz.",
    "Ded. avance",
    "Subtotal",
    "IGV",
  ]);
  expect(con.slice(con.indexOf("Neto"))).toEqual(["Neto", "Detracción", "Abono", "SPI", "CPI"]);
});

it("los totales dejan fuera lo que no se pudo calcular, y lo dicen", () => {
  // Totals skip the second valuation and keep 100.10, while both subtotals are numbers and add up
  // to 0.30.
  const { html, columna } = imprimir({ k: 1.0234, v: 100.1, sub: 0.1 }, { k: "#N/A", v: "#N/A", sub: 0.2 });
  expect(columna("K")).toEqual(["1.023", "Falta índice", ""]);
  expect(columna("Valoriz.")).toEqual(["100.10", "Falta índice", "100.10"]);
  expect(columna("Subtotal")).toEqual(["0.10", "0.20", "0.30"]);
  expect(html).toContain("sin P2: cifras sin valor");
});

it("cada período usa los decimales de K y la penalidad de sus reglas", () => {
  const modo = {
    origen: "cierre",
    reaj: true,
    reajDif: false,
    penVal: true,
    igv: 0.18,
    independiente: false,
  } as const;
  const periodo = { k: 1.01234, sub: 100, pen: 10 };
  // Same amounts, different rules: a penalty of 10 taken before tax leaves a base of 90, the other
  // period keeps 100, and the total is 190.
  const { columna } = imprimir(
    { ...periodo, modo: { ...modo, inei: true, penAntesIgv: true } },
    { ...periodo, modo: { ...modo, inei: false, penAntesIgv: false } },
  );
  expect(columna("K")).toEqual(["1.0123", "1.012", ""]);
  expect(columna("Base imponible del IGV")).toEqual(["90.00", "100.00", "190.00"]);
});

it("en otro país lleva el impuesto de ese país, y la detracción solo si se descontó", () => {
  fijarContextoInternacional({ modoInternacional: true });
  // Neither a zero nor an empty deduction brings the column, even with an amount in `abono`.
  const { titulos } = imprimir({ detr: 0, rigv: 0, abono: 100 }, { detr: "" });
  expect(titulos).toContain("IVA");
  expect(titulos).not.toContain("IGV");
  expect(titulos).not.toContain("Detracción");
  expect(imprimir({ detr: 4, abono: 96 }).titulos).toContain("Detracción");
});
