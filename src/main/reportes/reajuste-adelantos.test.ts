import type { ModoPeriodo } from "@marevia/engine/tipos";
import { describe, expect, it } from "vitest";
import { sesionDeFilas } from "../db/lectura";
import { resultadoDePrueba } from "../servicios/resultado-de-prueba";
import { filasDe } from "./html-de-prueba";
import { htmlReajusteDiferido, htmlRegularizaciones } from "./reajuste-adelantos";

type Partes = NonNullable<Parameters<typeof resultadoDePrueba>[0]>;

const OBRA = [{ id: "proyecto", reaj: "Sí", regimen: "Ley 30225" }];
const sesion = (regularizaciones: readonly object[] = []) =>
  sesionDeFilas(tabla =>
    tabla === "proyecto"
      ? OBRA
      : tabla === "regularizaciones"
        ? regularizaciones.map((fila, i) => ({ id: `r${i}`, ...fila }))
        : [],
  );

describe("las regularizaciones", () => {
  it("dicen dónde se cobra cada una y cuáles no se regularizan", () => {
    const r = resultadoDePrueba({
      liquidacion: { valores: {} },
      calendario: [
        { per: 1, mes: "Ene", estado: "Cerrado", k: 1.01, kvig: 1.02, rsug: 100, rsugp: 30 },
        { per: 2, mes: "Feb", estado: "Cerrado", k: 1.01, kvig: "#N/A", rsug: 5 },
      ],
    });
    const cobros = [5, 3].map(cobro => ({ origen: 1, cobro, monto: 35 }));
    const [, uno, dos, total] = filasDe(htmlRegularizaciones(sesion(cobros), r));
    expect(uno).toEqual(["P1", "Ene", "—", "—", "1.010", "1.020", "100.00", "70.00", "P3, P5", "30.00"]);
    expect(dos!.slice(5)).toEqual(["", "5.00", "0.00", "—", "No se regulariza"]);
    expect(total).toEqual(["Totales", "105.00", "70.00", "", "30.00"]);
  });

  it("con el reajuste en la liquidación remiten a su reporte", () => {
    const html = htmlRegularizaciones(sesion(), resultadoDePrueba({ config: { reajDif: true } }));
    expect(html).toContain("«Reajuste diferido por valorización»");
    expect(filasDe(html)).toEqual([]);
  });
});

describe("el reajuste diferido", () => {
  const modo = { reajDif: true, inei: false } as ModoPeriodo;
  const importes = { k: 1.05, kvig: 1.06, reaj: 50, ddir: 5, dmat: 0, dr: 1 };
  const entrada = { base: 44, tasaIgv: 0.18, igv: 0, total: 0 };
  const imprimir = (reajusteDiferido: number | string, calendario: Partes["calendario"] = []) =>
    htmlReajusteDiferido(
      sesion(),
      resultadoDePrueba({
        config: { modo },
        liquidacion: {
          valores: { reajusteDiferido },
          reajusteDiferido: [
            { ...entrada, per: 1, pagado: false, reg: 2, neto: 46 },
            { ...entrada, per: 2, pagado: true, reg: 3, neto: 3 },
          ],
        },
        calendario,
      }),
    );
  const PERIODOS: Partes["calendario"] = [
    { ...importes, per: 1, mes: "Ene", estado: "Cerrado" },
    { ...importes, per: 2, mes: "Feb", estado: "Cerrado" },
    { ...importes, per: 3, mes: "Mar", estado: "Abierto" },
    { ...importes, per: 4, mes: "Abr", estado: "Cerrado" },
  ];

  it("separa lo cobrado en su valorización y lo que falta cerrar", () => {
    const [, ...filas] = filasDe(imprimir(49, PERIODOS));
    expect(filas.map(fila => [fila[2], fila.at(-2), fila.at(-1)])).toEqual([
      ["Cerrado", "2.00", "46.00"],
      ["Cerrado (cobrado en su valorización)", "3.00", "3.00"],
      ["Abierto (entra en la liquidación al cerrarlo)", "", "44.00"],
      [undefined, expect.stringContaining("se paga en la liquidación"), "49.00"],
    ]);
    expect(filas[1]!.slice(6, 11)).toEqual(["", "", "", "", ""]);
  });

  it("avisa si las filas no dan lo que calcula la liquidación, o si no lo calcula", () => {
    expect(imprimir(49, PERIODOS)).not.toContain("Revisar:");
    expect(imprimir(50, PERIODOS)).toContain("Revisar: la suma de las filas (49.00) no coincide");
    expect(imprimir("#N/A", PERIODOS)).toContain("Revisar: la liquidación no calcula");
  });

  it("no hay nada que mostrar cuando se paga en cada valorización", () => {
    expect(filasDe(htmlReajusteDiferido(sesion(), resultadoDePrueba()))).toEqual([]);
  });
});
