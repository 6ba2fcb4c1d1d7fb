// Los informes que sustentan el precio de los recursos.
import { expect, it } from "vitest";
import { operarEquiposHm } from "../../../servicios/presupuesto/equipos-hm-operar";
import { operarManoObra } from "../../../servicios/presupuesto/mano-obra-operar";
import { calcular, escribir, obraDeMil, obraVacia } from "../../../servicios/presupuesto-de-prueba";
import { filasDe } from "../../html-de-prueba";
import { pdfCotizaciones } from "./cotizaciones";
import { pdfEquiposHm } from "./equipos-hm";
import { pdfManoObra } from "./mano-obra";

it("cada recurso cotizado va con sus proformas", () => {
  const sesion = obraDeMil();
  // The code is written in lower case and must still find R-C-1; the ampersand in the supplier
  // must come out escaped.
  escribir(sesion, "cotizaciones", {
    rec: "r-c-1",
    proveedor: "A & B",
    sust: "P-1",
    precio: 100,
    fecha: "2026-02-03",
  });
  // The first row is the header. A proforma follows the resource it belongs to, so the order of
  // the rows is part of what is checked.
  const [, recurso, proforma, ...otras] = filasDe(pdfCotizaciones(sesion, calcular(sesion)));
  expect(recurso!.slice(0, 6)).toEqual(["R-C-1", "R-C-1", "und", "1", "100.00", "100.00"]);
  expect(recurso!.slice(8, 10)).toEqual(["100.00", "60.00 %"]);
  expect(proforma!.slice(1, 6)).toEqual(["A &amp; B · P-1", "", "", "100.00", "03/02/2026"]);
  // El otro material aparece porque le faltan cotizaciones.
  expect(otras.map(([cod]) => cod)).toEqual(["R-A-1"]);
});

it("la hora-hombre se lee componente por componente", () => {
  const sesion = obraVacia();
  expect(pdfManoObra(sesion)).toBe("<p>La obra no tiene categorías de mano de obra.</p>");
  operarManoObra(sesion, { op: "cargar2026" });
  operarManoObra(sesion, { op: "completarLey", confirmado: true });
  const html = pdfManoObra(sesion);
  // Rows are looked up by their first cell. If a label is repeated, the map keeps the last row
  // that has it.
  const costos = new Map(filasDe(html).map(([concepto, ...valores]) => [concepto, valores]));
  expect(costos.get("EsSalud")).toEqual(expect.arrayContaining(["9.00 %"]));
  expect(costos.get("Costo por hora-hombre")).toEqual(["28.93", "22.66", "20.52"]);
  expect(html).toContain("Comparación de la hora-hombre · 2026");
  // The categories stay loaded; changing the currency alone is enough to drop the comparison
  // table.
  escribir(sesion, "proyecto", { id: "proyecto", moneda: "USD" });
  expect(pdfManoObra(sesion)).not.toContain("Comparación de la hora-hombre");
});

it("cada equipo muestra su tarifa y lo que la sustenta", () => {
  const sesion = obraVacia();
  expect(pdfEquiposHm(sesion)).toContain("aún no registra fichas");
  operarEquiposHm(sesion, { op: "cargar2026" });
  const tabla = filasDe(pdfEquiposHm(sesion));
  expect(tabla[1]!.at(-1)).toBe("132.73");
  // HM-01 can head more than one row, so the second cell is needed to pick this one. The expected
  // texts may be in any of its cells.
  expect(tabla.find(fila => fila[0] === "HM-01" && fila[1] === "20 %")).toEqual(
    expect.arrayContaining(["5 × 2000", "248,200.00", "Diésel B5: 3.4 × S/ 14.20"]),
  );
});
