/*
 * Checks the kit's text helpers by calling them directly, and its components by rendering them to
 * static HTML and comparing the markup. No browser is needed, but effects and events do not run,
 * so nothing here covers focus or clicks. Some expectations match the exact HTML, so a change of
 * class or attribute order can break them.
 */
import { renderToStaticMarkup } from "react-dom/server";
import { expect, it } from "vitest";
import { abreviaturaMes } from "./BarraPeriodo";
import { Boton } from "./Boton";
import { colorConAlfa, enDosLineas, formatoEje } from "./grafico-textos";
import { CeldaNumero, Insignia } from "./Insignia";
import { TablaResumen } from "./TablaResumen";

// The step decides the decimals: 250,000 is not a whole number of millions, so one decimal is
// kept; 2,000,000 is, so none.
it.each([
  [2_500_000, 250_000, "2.5 M"],
  [4_000_000, 2_000_000, "4 M"],
  [2500, 500, "2.5 mil"],
  [2000, 1000, "2 mil"],
  [0.5, 0.25, "0.5"],
])("la marca %d con paso %d se lee %s", (valor, paso, texto) => {
  expect(formatoEje(valor, paso, false)).toBe(texto);
  expect(formatoEje(12.5, 0.5, true)).toBe("12.5 %");
});

it("parte un rótulo largo donde mejor se lee", () => {
  // The last space within the first 10 positions wins, which is 7 in "Mano de obra". "Subcontratos
  // varios" has none there and breaks at its first space, 12. "Materiales" is exactly 10 long and
  // stays whole.
  expect(["Mano de obra", "Subcontratos varios", "Materiales"].map(enDosLineas)).toEqual([
    ["Mano de", "obra"],
    ["Subcontratos", "varios"],
    "Materiales",
  ]);
  expect([colorConAlfa("#3a64d8", 0.24), colorConAlfa("teal", 0.5)]).toEqual([
    "rgba(58, 100, 216, 0.24)",
    "teal",
  ]);
  expect(["Agosto", "ábaco", "#N/A", null].map(abreviaturaMes)).toEqual(["Ago", "ába", "", ""]);
});

it("un botón sin rótulo se anuncia con su globo; con rótulo vacío no es solo icono", () => {
  const dibujar = renderToStaticMarkup;
  expect(dibujar(<Boton icono="pdf" title="Exportar" />)).toMatch(
    /class="btn solo-icono".*aria-label="Exportar"/,
  );
  // An empty string is still a child, unlike leaving the label out.
  const conRotulo = dibujar(
    <Boton icono="pdf" title="Exportar">
      {""}
    </Boton>,
  );
  expect(conRotulo).not.toMatch(/solo-icono|aria-label/);
});

it("una insignia larga lleva su texto entero en el globo y un importe ausente no lleva símbolo", () => {
  // The limit is 24 characters: 25 is the first length that needs the tooltip.
  expect(renderToStaticMarkup(<Insignia texto={"x".repeat(25)} />)).toContain("title=");
  expect(renderToStaticMarkup(<Insignia texto={"x".repeat(24)} />)).not.toContain("title=");
  expect(renderToStaticMarkup(<CeldaNumero v="#N/A" moneda="PEN" />)).toBe(
    '<span class="num est-rev">Revisar</span>',
  );
  expect(renderToStaticMarkup(<CeldaNumero v={-5} moneda="PEN" />)).toBe(
    '<span class="num neg">S/ -5.00</span>',
  );
});

it("una tabla de lectura distingue lo que falta, lo que no se pudo calcular y lo negativo", () => {
  interface Fila {
    doc: string;
    fecha: string | null;
    monto: number | string | null;
  }
  const filas: Fila[] = [
    { doc: "AD-01", fecha: "2026-03-31", monto: -1234.5 },
    { doc: "AD-02", fecha: null, monto: "#N/A" },
    { doc: "AD-03", fecha: null, monto: null },
  ];
  const html = renderToStaticMarkup(
    <TablaResumen
      columnas={[
        { titulo: "Documento", campo: "doc" },
        { titulo: "Aprobado", campo: "fecha", formato: "fecha" },
        { titulo: "Monto", campo: "monto", formato: "num" },
      ]}
      filas={filas}
      total={{ doc: "Total" }}
    />,
  );
  // Each closing cell becomes a bar before the other tags are removed, so empty cells still count:
  // the total row, with only doc filled, reads "Total|||".
  const leido = [...html.matchAll(/<tr[^>]*>(.*?)<\/tr>/g)].map(([, fila]) =>
    fila!.replaceAll(/<\/t[dh]>/g, "|").replaceAll(/<[^>]+>/g, ""),
  );
  expect(leido).toEqual([
    "Documento|Aprobado|Monto|",
    "AD-01|31/03/2026|-1,234.50|",
    "AD-02|—|Revisar|",
    "AD-03|—|—|",
    "Total|||",
  ]);
});
