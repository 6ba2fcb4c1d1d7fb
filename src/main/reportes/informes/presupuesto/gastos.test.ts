import { expect, it } from "vitest";
import { calcular, escribir, obraDeMil } from "../../../servicios/presupuesto-de-prueba";
import { filasDe } from "../../html-de-prueba";
import { pdfGastosGenerales } from "./gastos";

it("los gastos generales se listan por tipo; una línea en % muestra su tasa y su base", () => {
  const sesion = obraDeMil();
  escribir(sesion, "gg_desagregado", {
    tipo: "Variable",
    desc: "Residente",
    und: "mes",
    tiempo: 3,
    part: 0.5,
    pu: 40,
  });
  escribir(sesion, "gg_desagregado", {
    tipo: "Fijo",
    desc: "Seguro",
    und: "%",
    tasa: 0.015,
    base: "Costo directo",
  });
  escribir(sesion, "gg_desagregado", {
    tipo: "Fijo",
    desc: "De un adicional",
    und: "glb",
    pu: 9,
    pres: "050",
  });
  const html = pdfGastosGenerales(sesion, calcular(sesion));
  expect(html).toContain("Este desagregado es una vista previa");
  expect(filasDe(html).slice(1, 6)).toEqual([
    ["", "Seguro", "%", "", "", "", "1.5 % Costo directo", "15.00"],
    ["Total de gastos generales fijos", "15.00"],
    expect.anything(),
    ["", "Residente", "mes", "1.00", "3.00", "50 %", "40.00", "60.00"],
    ["Total de gastos generales variables", "60.00"],
  ]);
});
