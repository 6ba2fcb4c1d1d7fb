/*
 * Checks the printed schedule through its HTML: how it is split into sheets, which links are
 * drawn, which requests are rejected and how labels are wrapped. Small generated documents are
 * printed with default options that each test overrides as needed. The expected counts follow from
 * 14 rows per sheet and bands of 84 days.
 */
import { actividadDePrueba } from "@marevia/shared/gestion/gestion-de-prueba";
import { type DocumentoGestion, fijar, gestionVacia } from "@marevia/shared/gestion/modelo";
import { expect, it } from "vitest";
import { enLineas, htmlCronograma, type OpcionesCronograma } from "./plan-pdf";

/**
 * By default each activity follows the previous one, so a chain of n has n − 1 links. With
 * seguidas false there are no predecessors.
 */
const conActividades = (cuantas: number, duracion = 6, seguidas = true): DocumentoGestion =>
  fijar({
    ...gestionVacia("2026-01-01"),
    actividades: Array.from({ length: cuantas }, (_, i) =>
      actividadDePrueba(`A${i + 1}`, { predecesoras: seguidas && i > 0 ? `A${i}` : "", duracion }),
    ),
  });
/**
 * The test's options are spread last, so they override the defaults.
 */
const imprimir = (g: DocumentoGestion, opciones: Partial<OpcionesCronograma> = {}) =>
  htmlCronograma(g, "Puente <1>", {
    ...{ papel: "A4", orientacion: "horizontal", escala: "mes", desde: "2026-01-01", hasta: "2026-12-31" },
    ...{ membrete: "", empresaSub: "", logoDataUri: null, ocultarMarcaSoftware: true },
    ...opciones,
  });

it("corta por fechas y por grupos de actividades", () => {
  // Catorce filas por hoja y 365 días de 84 en 84: las hojas sin barras no se imprimen.
  const html = imprimir(conActividades(20));
  // 365 / 84 rounds up to five bands, and 20 activities make two groups, ten possible sheets.
  // Three have bars. Bands keep their number out of five, but pages are counted after the empty
  // sheets are dropped.
  expect(html.match(/class="banda">[^<]+/g)).toEqual([
    expect.stringContaining("Banda 1/5 · 01/01/2026 — 25/03/2026 · actividades 1–14 de 20"),
    expect.stringContaining("Banda 2/5 · 26/03/2026 — 17/06/2026 · actividades 1–14 de 20"),
    expect.stringContaining("Banda 2/5 · 26/03/2026 — 17/06/2026 · actividades 15–20 de 20"),
  ]);
  expect(html).toContain("Página 3 de 3");
  expect(html).toContain("<h1>Puente &lt;1&gt;</h1>");
});

it("un enlace se dibuja solo si sus dos fechas y sus dos filas están en la hoja", () => {
  // From 1 January to 25 March is exactly 84 days, a single band, so dates do not split the sheets
  // here.
  const enlaces = (cuantas: number, opciones?: Partial<OpcionesCronograma>, duracion?: number) =>
    imprimir(conActividades(cuantas, duracion), { hasta: "2026-03-25", ...opciones }).match(
      /class="enlace"/g,
    ) ?? [];
  expect(enlaces(8)).toHaveLength(7);
  // Fifteen activities have 14 links, but A15 falls on the second sheet and its link with A14 is
  // lost, leaving 13.
  expect(enlaces(15, {}, 1)).toHaveLength(13);
  expect(enlaces(8, { desde: "2026-02-01" })).toHaveLength(3);
});

// Each row gives the message, the number of activities and the options that trigger it. The first
// range ends the day before it starts, and the third runs just past five years.
it.each([
  ["Revise el papel, la escala y las fechas de impresión.", 1, { hasta: "2025-12-31" }],
  ["Revise el papel, la escala y las fechas de impresión.", 1, { papel: "A5" }],
  ["Imprima como máximo cinco años por reporte.", 1, { hasta: "2031-01-02" }],
  ["Agregue actividades antes de imprimir.", 0, {}],
  ["El reporte excede 200 páginas.", 100, { hasta: "2030-12-31", escala: "semana" }],
])("%s", (mensaje, cuantas, opciones) => {
  // Unlinked activities of 1000 days keep bars on many sheets, so dropping empty ones does not
  // bring the last case back under the limit. The cast lets through a paper size such as A5.
  expect(() => imprimir(conActividades(cuantas, 1000, false), opciones as object)).toThrow(mensaje);
});

it("parte un rótulo entre palabras, y una palabra solo si no cabe", () => {
  // "Muro de" takes 7 of the 8 characters and the next word does not fit beside it. "contención"
  // has 10, so it is cut after the eighth.
  expect(enLineas("Muro de contención", 8)).toEqual(["Muro de", "contenci", "ón"]);
});
