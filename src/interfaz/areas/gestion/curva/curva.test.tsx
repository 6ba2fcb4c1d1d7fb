/*
 * Renders the weekly curve to static HTML over one shared test project and checks the text it
 * shows. The tests depend on their order: the first needs a project without activities, and the
 * second adds one to it.
 */
import { GestionDePrueba, LUNES } from "@marevia/shared/gestion/gestion-de-prueba";
import { renderToStaticMarkup } from "react-dom/server";
import { expect, it } from "vitest";
import { CurvaSemanal } from "./CurvaSemanal";

const { obra, actividad } = GestionDePrueba.conBase();
const dibujar = (corte: string) => renderToStaticMarkup(<CurvaSemanal g={obra.g} corte={corte} />);

it("sin actividades dice cómo empezar", () => {
  expect(dibujar(LUNES)).toContain("Registre actividades operativas en Planificación");
});

it("la semana de corte resume el atraso; antes de la primera no hay nada que comparar", () => {
  actividad("A01", { duracion: 12 });
  const alCorte = dibujar("2026-03-07");
  for (const texto of ["SEM 01 ★", "Semana de corte", "-50.00 puntos", "-1.0 sem", "SEM 02"]) {
    expect(alCorte).toContain(texto);
  }
  // This cut falls before SEM 01, so the week is still listed but none is marked.
  const antes = dibujar("2026-02-20");
  expect(antes).toContain("SEM 01");
  expect(antes).not.toMatch(/★|Semana de corte/);
});
