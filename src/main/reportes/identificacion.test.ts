/*
 * Checks the heading lines of the budget, the quantities sheet and the work, mainly what they
 * print when data is missing or repeated.
 */
import { expect, it } from "vitest";
import { obraDeMil } from "../servicios/presupuesto-de-prueba";
import { identMetrados, identObra, identPresupuesto } from "./identificacion";

it("la identificación dice qué falta con una raya", () => {
  const sesion = obraDeMil({ codigo: "25", nombre: "Puente", dpto: "Cusco", ubic: "Km 4", moneda: "USD" });
  expect(identPresupuesto(sesion).split("\n")).toEqual([
    "Presupuesto: 25 Puente",
    "Cliente: —     ·     Lugar: Cusco · Km 4",
    "Costo al: —     ·     Moneda: Dólares (US$)",
  ]);
  // `ubic` repeats the district in capitals and without accents; it still counts as the same place
  // and is printed once.
  const lugar = {
    dpto: "Cajamarca",
    prov: "Celendín",
    dist: "Celendín",
    ubic: "CAJAMARCA - CELENDIN - CELENDIN",
  };
  expect(identPresupuesto(obraDeMil(lugar))).toContain("Lugar: Cajamarca - Celendín - Celendín\n");
  expect(identMetrados(obraDeMil()).split("\n")[0]).toBe("Proyecto: Sin nombre");
});

it("la obra sin dirección se ubica por su distrito", () => {
  const obra = { nombre: "Losa", dpto: "Piura", prov: "Piura", dist: "Castilla" };
  expect(identObra(obra)).toMatch(/Ubicación: Piura - Piura - Castilla$/);
  // With an address the district disappears: the pattern allows nothing between the label and "Km
  // 4".
  expect(identObra({ ...obra, ubic: "Km 4" })).toMatch(/Ubicación: Km 4$/);
});
