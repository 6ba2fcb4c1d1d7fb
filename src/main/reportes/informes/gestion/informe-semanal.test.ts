/*
 * Checks the weekly report through the HTML of its body, without producing a PDF. Test documents
 * go through the same function that the real report uses, and the assertions read titles, rows and
 * text back from the result. The choice of visible weeks is tested separately with a minimal
 * curve.
 */
import type { ResultadoCurvaSemanal } from "@marevia/shared/gestion/curva-semanal";
import { GestionDePrueba } from "@marevia/shared/gestion/gestion-de-prueba";
import type { DocumentoGestion } from "@marevia/shared/gestion/modelo";
import { expect, it } from "vitest";
import { filasDe, titulosDe } from "../../html-de-prueba";
import { cuerpoInformeSemanalHtml, semanasALaVista } from "./informe-semanal-pdf";

/**
 * Today equals the cut unless given, so only tests about due dates need to tell them apart. The
 * angle brackets in the name are there to prove that it is escaped.
 */
const informe = (g: DocumentoGestion, corte: string, hoy = corte) =>
  cuerpoInformeSemanalHtml({
    ...{
      g,
      corte,
      hoy,
      simboloMoneda: "S/",
      responsable: "Ana <Rojas>",
      planes: { contrato: { puntos: 0.36, al: "2026-05-30" }, cronograma: null },
    },
    ...{ montosPartida: {}, avancesContrato: [] },
  });

it("sin actividades dice qué falta y no numera lo que no hay", () => {
  const html = informe(new GestionDePrueba().g, "2026-03-31");
  // The first character of each title is its number. Section 2 is absent because there are no
  // fronts, while the others print their own message.
  expect(titulosDe(html).map(titulo => titulo[0])).toEqual(["1", "3", "4", "5"]);
  expect(html).toContain("Sin semana activa");
  expect(html).toContain("Ana &lt;Rojas&gt;");
  expect(html).not.toMatch(/undefined|NaN/);
});

it("lo que aún no vence no está vencido, aunque el corte sea el fin del mes", () => {
  const { obra, actividad, responsable } = GestionDePrueba.conBase();
  const tarea = actividad("A", { duracion: 40 });
  const restriccion = { actividad: tarea, tipo: "Permiso", detalle: "Licencia", responsable };
  for (const hasta of ["2026-03-09", "2026-03-14"]) obra.guardar("restricciones", { ...restriccion, hasta });
  // Today, 10 March, falls between the two limits and the cut lies after both, so judging by the
  // cut would mark both as overdue.
  const html = informe(obra.g, "2026-03-31", "2026-03-10");
  // Cell 2 is the restriction's detail and cell 4 its limit date.
  const limites = filasDe(html).flatMap(fila => (fila[2] === "Licencia" ? [fila[4]] : []));
  expect(limites).toEqual(["09/03/2026 (Vencida)", "14/03/2026"]);
  expect(html).toContain("2 restric. (1 venc.)");
  expect(
    filasDe(html)
      .find(([codigo, nombre]) => codigo === "A" && nombre === "A")
      ?.at(-1),
  ).toBe("Licencia · Licencia");
});

it.each([
  { semanas: 10, corte: 9, primera: 0 },
  { semanas: 30, corte: 20, primera: 12 },
  { semanas: 30, corte: 27, primera: 16 },
  { semanas: 30, corte: -1, primera: 0 },
])(
  "con $semanas semanas y el corte en $corte, la tabla empieza en $primera",
  ({ semanas, corte, primera }) => {
    // The function reads only the index and the list, so a cast partial object is enough. Each sem
    // holds its original position, which shows where the window starts.
    const curva = { indiceCorte: corte, semanas: Array.from({ length: semanas }, (_, sem) => ({ sem })) };
    const vistas = semanasALaVista(curva as unknown as ResultadoCurvaSemanal);
    expect(vistas[0]).toEqual({ sem: primera });
    expect(vistas).toHaveLength(Math.min(14, semanas));
  },
);
