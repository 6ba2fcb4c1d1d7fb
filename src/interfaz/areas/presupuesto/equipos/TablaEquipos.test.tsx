/*
 * Renders a one-row table to static HTML for each case and checks the text of the link cell. The
 * same row goes through porActualizar, so the text on screen and the rule for an outdated price
 * are tested together.
 */
import { renderToStaticMarkup } from "react-dom/server";
import { expect, it } from "vitest";
import { type FilaEquipoHm, porActualizar } from "./datos";
import { TablaEquipos } from "./TablaEquipos";

// The 0.004 difference sits exactly on the tolerance, which porActualizar compares strictly, so
// the row still counts as synchronised.
it.each([
  ["sin vínculo", { recursoCod: "", diferencia: null }, false, "+ Crear en Recursos"],
  [
    "con otro precio",
    { recursoCod: "EQ1", recursoUnd: "día", precioActual: 100, diferencia: 6.4 },
    true,
    "EQ1 (día)Actual: 100.00 (Δ +6.40)",
  ],
  [
    "de un recurso sin precio",
    { recursoCod: "EQ1", precioActual: null, diferencia: 106.4 },
    true,
    "Actual: — (Δ +106.40)",
  ],
  [
    "con el mismo precio",
    { recursoCod: "EQ1", recursoUnd: "hm", precioActual: 106.4, diferencia: 0.004 },
    false,
    "EQ1 (hm)Sincronizado",
  ],
  [
    "de un recurso borrado",
    { recursoCod: "EQ1", recursoUnd: "", diferencia: null },
    false,
    "EQ1 (hm)Sincronizado",
  ],
])("una ficha %s lo dice", (_, campos, pendiente, texto) => {
  const fila = { id: "f", codigo: "HM-01", nombre: "Grúa", ...campos } as FilaEquipoHm;
  expect(porActualizar(fila)).toBe(pendiente);
  const html = renderToStaticMarkup(<TablaEquipos filas={[fila]} moneda="S/" editable alEditar={() => {}} />);
  // With the tags removed, text from neighbouring elements joins up, which is why "(día)" runs
  // straight into "Actual".
  expect(html.replace(/<[^>]+>/g, "")).toContain(texto);
});
