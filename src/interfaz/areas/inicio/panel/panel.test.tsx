/*
 * Renders the panel's S curve and KPI cards to static HTML and checks the text and classes that
 * come out. No DOM is mounted, so effects and clicks stay untested. The curve cases share two rows
 * and vary the cut-off period and compact mode.
 */
import { renderToStaticMarkup } from "react-dom/server";
import { expect, it } from "vitest";
import { CurvaSInteractiva } from "./CurvaSInteractiva";
import { KpiMotor } from "./Tarjetas";

type PropsKpi = Parameters<typeof KpiMotor>[0];

/**
 * At cut-off 2 the accumulated plan is 400 and the earned value 200. Against a contract of 1000
 * that is -20 points, or S/ -200, and 200/400 gives the 50.0 % index. At cut-off 1 both are 100,
 * hence zero weeks.
 */
const FILAS = [
  { per: 1, mes: "Ene-26", cdp: 100, cdpa: 100, cde: 100, cdea: 100, cra: 80 },
  { per: 2, mes: "Feb-26", cdp: 300, cdpa: 400, cde: 100, cdea: 200, cra: 260 },
];
const curva = (corte: number, compacto = false) =>
  renderToStaticMarkup(
    <CurvaSInteractiva
      id="c"
      filas={FILAS}
      corte={corte}
      simboloMoneda="S/"
      cdVigente={1000}
      compacto={compacto}
    />,
  );

it("el resumen del corte dice cuánto se va del plan, en avance y en semanas", () => {
  expect(curva(1)).toContain("En fecha (0.0 sem)");
  const atrasada = curva(2);
  for (const texto of ["-20.00 puntos", "(S/ -200.00)", "-2.9 sem", "IA 50.0 %"]) {
    expect(atrasada).toContain(texto);
  }
  for (const sinResumen of [curva(0), curva(2, true)]) expect(sinResumen).not.toContain("curva-resumen");
});

it("la tira señala el corte, los atrasos y los costos que haya hasta él", () => {
  const tira = curva(2);
  expect(tira).toContain("P2 · Feb-26 ★");
  expect(tira).toMatch(/class="num mal">-20.00 pts</);
  expect(tira).toMatch(/class="num atencion">50.0 % \(-2.9s\)</);
  expect(tira).toContain("Costo real acum. (AC)");
  expect(curva(0)).not.toContain("Costo real acum. (AC)");
});

// An SPI of 0.95 raises no alert while a CPI of 0.99 does. Text in place of a number alerts for
// "REVISAR" but not for "n.a.".
it.each<[PropsKpi["id"], Partial<PropsKpi["kpis"]>, boolean]>([
  ["spi", { spi: 0.82, spiSub: "Por debajo del umbral (0.90)" }, true],
  ["spi", { spi: 0.95, spiSub: "Dentro del umbral (0.90)" }, false],
  ["cpi", { cpi: 0.99 }, true],
  ["cpi", { cpi: "n.a." }, false],
  ["neto", { neto: "REVISAR" }, true],
  ["neto", { neto: -50 }, false],
])("la tarjeta %s con %j alerta: %s", (id, kpis, alerta) => {
  const props = { id, kpis: kpis as PropsKpi["kpis"], etq: "", formato: "indice", moneda: "PEN" } as const;
  const tarjeta = renderToStaticMarkup(<KpiMotor {...props} />);
  expect(tarjeta.includes("kpi alerta")).toBe(alerta);
});
