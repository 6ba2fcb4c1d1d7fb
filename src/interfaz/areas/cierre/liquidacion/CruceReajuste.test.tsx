/*
 * Feeds CruceReajuste a plain object of keys and amounts, renders it to static markup and checks
 * when the note appears and which net it prints. Empty markup means the component returned null.
 */
import { renderToStaticMarkup } from "react-dom/server";
import { expect, it } from "vitest";
import { CruceReajuste } from "./CruceReajuste";

const cruce = (valores: object) =>
  renderToStaticMarkup(
    <CruceReajuste
      filas={Object.entries(valores).map(([clave, valor]) => ({ clave, valor, rotulo: "", seccion: "" }))}
    />,
  );

it("solo con reajuste retenido por atraso, y con lo que falta o no se calculó en cero", () => {
  // 0.004 falls short of the half-cent threshold, so nothing is drawn; −0.005 reaches it because
  // the comparison uses the absolute value.
  expect(cruce({ reajustes: 100, reajusteRetenido: 0.004 })).toBe("");
  expect(cruce({ reajusteRetenido: -0.005 })).not.toBe("");
  // 1000 − (50 + 25.5) − 200 + 0 = 724.50, with the "#N/A" counted as zero.
  expect(
    cruce({
      reajustes: 1000,
      deducciones: 50,
      deduccionesAvance: 25.5,
      reajusteRetenido: 200,
      regularizaciones: "#N/A",
    }),
  ).toContain("<b>724.50</b>");
});
