import { actividadDePrueba } from "@marevia/shared/gestion/gestion-de-prueba";
import { type DocumentoGestion, fijar, gestionVacia } from "@marevia/shared/gestion/modelo";
import { expect, it } from "vitest";
import { enLineas, htmlCronograma, type OpcionesCronograma } from "./plan-pdf";

const conActividades = (cuantas: number): DocumentoGestion =>
  fijar({
    ...gestionVacia("2026-01-01"),
    actividades: Array.from({ length: cuantas }, (_, i) =>
      actividadDePrueba(`A${i + 1}`, { predecesoras: i > 0 ? `A${i}` : "", duracion: 6 }),
    ),
  });
const imprimir = (g: DocumentoGestion, opciones: Partial<OpcionesCronograma> = {}) =>
  htmlCronograma(g, "Puente <1>", {
    ...{ papel: "A4", orientacion: "horizontal", escala: "mes", desde: "2026-01-01", hasta: "2026-12-31" },
    ...{ membrete: "", empresaSub: "", logoDataUri: null, ocultarMarcaSoftware: true },
    ...opciones,
  });

it("corta por fechas y por grupos de actividades", () => {
  // Ocho filas de 50 por hoja y 365 días de 84 en 84.
  const html = imprimir(conActividades(20));
  expect(html.match(/<section/g)).toHaveLength(15);
  expect(html).toContain("Banda 2/5 · 26/03/2026 — 17/06/2026 · actividades 9–16 de 20");
  expect(html).toContain("Página 15 de 15");
  expect(html).toContain("<h1>Puente &lt;1&gt;</h1>");
});

it("un enlace se dibuja solo si sus dos fechas y sus dos filas están en la hoja", () => {
  const enlaces = (cuantas: number, opciones?: Partial<OpcionesCronograma>) =>
    imprimir(conActividades(cuantas), { hasta: "2026-03-25", ...opciones }).match(/class="enlace"/g) ?? [];
  expect(enlaces(8)).toHaveLength(7);
  expect(enlaces(9)).toHaveLength(7);
  expect(enlaces(8, { desde: "2026-02-01" })).toHaveLength(3);
});

it.each([
  ["Revise el papel, la escala y las fechas de impresión.", 1, { hasta: "2025-12-31" }],
  ["Revise el papel, la escala y las fechas de impresión.", 1, { papel: "A5" }],
  ["Imprima como máximo cinco años por reporte.", 1, { hasta: "2031-01-02" }],
  ["Agregue actividades antes de imprimir.", 0, {}],
  ["El reporte excede 200 páginas.", 100, { hasta: "2030-12-31" }],
])("%s", (mensaje, cuantas, opciones) => {
  expect(() => imprimir(conActividades(cuantas), opciones as object)).toThrow(mensaje);
});

it("parte un rótulo entre palabras, y una palabra solo si no cabe", () => {
  expect(enLineas("Muro de contención", 8)).toEqual(["Muro de", "contenci", "ón"]);
});
