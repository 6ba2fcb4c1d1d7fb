/*
 * The tests build a small engine result, print the valuation as HTML and mostly read it back as
 * rows of cell texts, so they check what a reader sees and not intermediate objects. `linea`,
 * `totales`, `modo` and `resumen` are the shared base figures, and each test overrides just the
 * part it is about. The sheet and its summary come out in one list of rows, which is why some
 * tests first narrow that list by row length. The last test skips the printing and checks the tax
 * label directly.
 */
import type { LineaValorizacion } from "@marevia/engine/tipos";
import { expect, it } from "vitest";
import type { Proyecto } from "../../../servicios/filas";
import { calcular, obraDeMil } from "../../../servicios/presupuesto-de-prueba";
import { resultadoDePrueba } from "../../../servicios/resultado-de-prueba";
import { filasDe } from "../../html-de-prueba";
import { rotuloIgv, valorizacion } from "./valorizacion";

const TITULOS = [{ item: "01", desc: "Estructuras", ver: "01" }];

const linea = (campos: Partial<LineaValorizacion>): LineaValorizacion => ({
  ...{ fila: 1, item: "01.01", cod: "P1", desc: "Muro <ancho>", und: "m2", cvig: 10, pu: 10, mvig: 100 },
  ...{ cant_ant: 2, m_ant: 20, cant_act: 3, m_act: 30, cant_acum: 5, m_acum: 50 },
  ...{ saldo: 5, pav: 0.5, est: "OK" },
  ...campos,
});
const totales = { mvig: 100, m_ant: 20, m_act: 30, m_acum: 50 };
const modo = { reajDif: false, penAntesIgv: true, inei: false };
const resumen = { v: 1000, k: 1.05, reaj: 50, sub: 1050, igv: 180, neto: 1200 };

/**
 * Whatever comes in `hoja` replaces a whole key of the valuation, without merging inside it; that
 * is why callers changing one mode flag spread `modo` again. `periodo` does merge into the single
 * calendar entry, the one that cut-off 1 selects.
 */
const imprimir = (hoja: object, periodo: object = {}) =>
  filasDe(
    valorizacion(
      resultadoDePrueba({
        config: { corte: 1 },
        calendario: [{ per: 1, ...periodo }],
        valorizacion: { lineas: [linea({})], totales, modo, resumen, ...hoja },
      }),
      TITULOS,
      "IGV (18 %)",
      {},
    ),
  );

it("cada título suma lo suyo, y el saldo lleva su importe", () => {
  const lineas = [linea({}), linea({ item: "01.02", mvig: 300, m_acum: 30, pav: "n.a." })];
  // The first two rows are skipped because the column headings take two levels.
  const [, , titulo, uno, dos] = imprimir({ lineas });
  // Contract 100 + 300 = 400, previous 20 + 20 = 40, period 30 + 30 = 60, accumulated 50 + 30 =
  // 80, and progress 80 / 400 = 20 %. The balance cell of a title stays empty.
  expect(titulo!.join("|")).toBe("01||Estructuras||||400.00||40.00||60.00||80.00|20.00%|");
  // "5.0050.00" is two figures run together once the tags are gone: the quantity 5.00 and, below
  // it, the amount 100 − 50 = 50.00.
  expect([uno![2], uno!.at(-1), dos![13]]).toEqual(["Muro &lt;ancho&gt;", "5.0050.00", "n.a."]);
});

/**
 * Rows with fewer than three cells belong to the summary; those of the sheet are wider.
 */
const rotulos = (filas: string[][]) => filas.filter(fila => fila.length < 3).map(([rotulo]) => rotulo);

it("la penalidad que va antes del impuesto se lee justo encima de él", () => {
  const filas = imprimir({}, { pen: 50, detr: 40, abono: 1160 });
  const igv = filas.findIndex(([rotulo]) => rotulo === "IGV (18 %)");
  // Subtotal 1,050 less the penalty of 50 gives the base of 1,000.
  expect(filas.slice(igv - 2, igv)).toEqual([
    ["Penalidad del período (antes del IGV)", "50.00"],
    ["Base imponible del IGV (subtotal − penalidad)", "1,000.00"],
  ]);
  expect(rotulos(filas).slice(-2)).toEqual([
    "Detracción (depósito en el Banco de la Nación)",
    "Neto a abonar en la cuenta del contratista",
  ]);
});

it("el reajuste que se paga en la liquidación se muestra como información", () => {
  const filas = rotulos(imprimir({ modo: { ...modo, reajDif: true } }, { rad: 12, dav: 5 }));
  expect(filas).toContain("Deducción de reajuste por adelanto por avance (en la liquidación)");
  const reajuste = filas.indexOf("Reajuste (en la liquidación)");
  expect(filas[reajuste + 1]).toContain("con las fórmulas de subpresupuestos y adicionales");
  expect(filas[filas.indexOf("Subtotal") - 1]).toMatch(
    /^El reajuste, sus deducciones.*no entran en el subtotal\.$/,
  );
});

it("los mayores metrados sin aprobar quedan fuera del neto, con su detalle", () => {
  // Accumulated 12 against 10 in the contract leaves 2 pending, which at a unit price of 10 is the
  // 20 in `m_pend`.
  const r = resultadoDePrueba({
    valorizacion: {
      lineas: [linea({ cant_acum: 12, cant_pend: 2, m_pend: 20 })],
      totales: { ...totales, m_pend: 20 },
    },
  });
  const html = valorizacion(r, TITULOS, undefined, {});
  expect(filasDe(html).at(-1)![0]).toMatch(/^Mayores metrados presentados, pendientes/);
  expect(html).toContain("P1: Del período: ");
});

it("el rótulo del impuesto usa el reparto del año en que empieza el período", () => {
  const r = calcular(obraDeMil({ inicio: "2028-02-01", igv_detalle: "Sí" }));
  const proyecto = { igv: 0.18, igv_detalle: "Sí" } as Proyecto;
  // The two parts must add up to the full rate: 14.5 + 3.5 = 18.
  expect(rotuloIgv(proyecto, r)).toBe("IGV (18 %: IGV 14.5 % + IPM 3.5 %)");
  expect(rotuloIgv({ ...proyecto, igv_detalle: "No" }, r)).toBe("IGV (18 %)");
});
