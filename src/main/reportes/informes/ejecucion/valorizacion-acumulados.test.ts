import type { FilaCalendario } from "@marevia/engine/tipos";
import { expect, it } from "vitest";
import { escribir, obraVacia } from "../../../servicios/presupuesto-de-prueba";
import { resultadoDePrueba } from "../../../servicios/resultado-de-prueba";
import { filasDe } from "../../html-de-prueba";
import { resumenTresColumnas } from "./valorizacion-acumulados";

const modo = (cambios: object) => ({ modo: { reajDif: false, penAntesIgv: false, ...cambios } });
const MES = {
  cde: 100,
  gg: 10,
  ut: 5,
  v: 115,
  reaj: 11.5,
  ddir: 1,
  dmat: 0,
  sub: 125.5,
  igv: 22.59,
  tot: 148.09,
  neto: 148.09,
};

function imprimir(...meses: object[]) {
  const sesion = obraVacia();
  escribir(sesion, "proyecto", { id: "proyecto", regimen: "Ley 32069" });
  escribir(sesion, "liq_conceptos", {
    concepto: "Mayor costo de supervisión por atraso (R 210.5)",
    monto: 50,
  });
  const r = resultadoDePrueba({
    cierre: { periodo: meses.length },
    calendario: meses.map((mes, i) => ({ per: i + 1, ...MES, ...mes })) as Partial<FilaCalendario>[],
  });
  const html = resumenTresColumnas(sesion, r, "IGV (18 %)");
  return { html, filas: new Map(filasDe(html).map(([rotulo, ...cifras]) => [rotulo, cifras])) };
}

it("separa lo ya cobrado de lo que se cobra, y numera solo lo que muestra", () => {
  const { filas, html } = imprimir(modo({}), modo({}));
  expect(filas.get("3. Bruto reajustado")).toEqual(["126.50", "126.50", "253.00"]);
  expect(filas.get("5. Neto reajustado")).toEqual(["125.50", "125.50", "251.00"]);
  expect([...filas.keys()]).toContain("9. IGV (18 %)");
  expect([...filas.keys()].some(rotulo => rotulo?.includes("que se paga en la liquidación"))).toBe(false);
  expect(html).toContain("Mayor costo de supervisión por atraso (RLGCP 210.5) 50.00.");
});

it("si la tasa del impuesto cambió, el acumulado no lleva ninguna", () => {
  const { filas } = imprimir(modo({ igv: 0.18 }), modo({ igv: 0.16 }));
  expect([...filas.keys()]).toContain("9. IGV");
});

it("el reajuste que se paga en la liquidación solo se informa", () => {
  const diferido = modo({ reajDif: true });
  const informativo = (filas: ReturnType<typeof imprimir>["filas"]) =>
    [...filas].find(([rotulo]) => rotulo?.startsWith("Informativo"))?.[1];
  const todos = imprimir(diferido, diferido).filas;
  expect([...todos.keys()].filter(rotulo => rotulo?.includes("reajustado"))).toEqual([]);
  expect(informativo(todos)).toEqual(["10.50", "10.50", "21.00"]);
  const uno = imprimir(modo({}), diferido).filas;
  expect(uno.get("2. Reajuste bruto")).toEqual(["11.50", "0.00", "11.50"]);
  expect(informativo(uno)).toEqual(["0.00", "10.50", "10.50"]);
});

it("lo que no se puede calcular dice por qué", () => {
  const { filas } = imprimir(modo({}), { ...modo({}), reaj: "#N/A", k: "#N/A" });
  expect(filas.get("2. Reajuste bruto")).toEqual(["11.50", "Falta índice", "Falta índice"]);
  expect(filas.get("1. Valorización sin reajuste")).toEqual(["115.00", "115.00", "230.00"]);
});

it("la penalidad va antes o después del impuesto, según cada período", () => {
  const { filas } = imprimir({ ...modo({ penAntesIgv: true }), pen: 20 }, { ...modo({}), pen: 7 });
  expect(filas.get("Penalidad del período (antes del IGV)")).toEqual(["20.00", "0.00", "20.00"]);
  expect([...filas].find(([rotulo]) => /^\d+\. Penalidad del período$/.test(rotulo ?? ""))?.[1]).toEqual([
    "0.00",
    "7.00",
    "7.00",
  ]);
});
