// Cuánto paga o devuelve la liquidación por los gastos generales del metrado final. Las cifras, hechas a mano.
import { rmSync } from "node:fs";
import { afterAll, beforeAll, expect, it } from "vitest";
import { contextoDePrueba } from "../../../../pruebas/sesion-de-prueba";
import type { ContextoSesion } from "../../db/apertura";
import { cerrarObra, HOY } from "../../puente/obra-cerrada-de-prueba";
import type { Tablas } from "../../puente/obra-de-prueba";
import { cuadroF01 } from "./liquidacion-f01";

let ctx: ContextoSesion & { raiz: string };
beforeAll(async () => void (ctx = await contextoDePrueba()));
afterAll(() => rmSync(ctx.raiz, { recursive: true }));

/**
 * Every item costs 100.00, so one unit of quantity is 100 of direct cost and the results can be
 * followed by hand. propio goes last and can replace the origin and the document.
 */
const partida = (cod: string, cbase: number, propio = {}) => ({
  ...{ item: `01.${cod}`, cod, desc: `Partida ${cod}`, und: "m3", cbase, pu: 100, origen: "Base" },
  ...{ doc: "Contrato", fecha: "2024-02-10", estado: "Aprobado", ...propio },
});
/**
 * doc ties the change to its paper: an additional item carries the same code in its own doc, and a
 * greater quantity needs it in modif_docs.
 */
const cambio = (tipo: string, par: string, cant: number, doc: string) => ({
  ...{ num: doc, doc, tipo, par, cant, fecha: "2024-03-05", estado: "Aprobado" },
});
const avance = (par: string, cant: number) => ({
  ...{ ref: par, fecha: "2024-03-20", par, cant, estado: "Aprobado", doc: "Planilla" },
});

/**
 * valorizado is what the closed month paid and final is what was measured at the end, both by item
 * code. An item missing from final has no final quantity registered.
 */
interface Caso {
  contrato: readonly ReturnType<typeof partida>[];
  valorizado: Readonly<Record<string, number>>;
  final: Readonly<Record<string, number>>;
  proyecto?: object;
  tablas?: object;
}

/**
 * The month pays 200,000 × 1.15 = 230,000; the extra 100 units add 10,000 × 1.05, which gives
 * 240,500.
 */
const UNA: Caso = { contrato: [partida("A", 2000)], valorizado: { A: 2000 }, final: { A: 2100 } };
/**
 * N has its own 30 % for general expenses, against 10 % for A, so the amount returned reveals
 * which rate was used: 50 units of A return 500 and 10 units of N return 300.
 */
const ADICIONAL: Caso = {
  contrato: [partida("A", 1000), partida("N", 0, { origen: "Adicional", doc: "AD-01", gg_ad: 0.3 })],
  valorizado: { A: 1000, N: 100 },
  final: { A: 950 },
  tablas: { modificaciones: [cambio("Adicional", "N", 100, "AD-01")] },
};
/**
 * B was valued at 1,100, of which 100 units are a greater quantity paid without general expenses.
 * Going down to 1,050 returns none; at 950, 50 units of the contract are lost and 500 is returned.
 */
const MAYOR: Caso = {
  contrato: [partida("A", 1000), partida("B", 1000)],
  valorizado: { A: 1000, B: 1100 },
  final: { B: 1050 },
  tablas: {
    modificaciones: [cambio("Mayor metrado", "B", 100, "MM-01")],
    modif_docs: [{ cod: "MM-01", tipo: "Mayor metrado", as_aut: "12" }],
  },
};
/**
 * The general rate would return 1,000 for the 100 units missing from B; its own 20 % returns
 * 2,000.
 */
const POR_SUBPRESUPUESTO: Caso = {
  contrato: [partida("A", 1000, { subp: "001" }), partida("B", 1000, { subp: "002" })],
  valorizado: { A: 1000, B: 1000 },
  final: { B: 900 },
  proyecto: { pie_modo: "Pie por subpresupuesto" },
  tablas: {
    subpresupuestos: [
      { cod: "001", desc: "Estructuras", gg_pct: 0.05, ut_pct: 0.05 },
      { cod: "002", desc: "Redes", gg_pct: 0.2, ut_pct: 0.05 },
    ],
    partidas: [{ item: "01.A", cod: "A", desc: "A", tipo: "Partida", und: "m3", subp: "001" }],
  },
};
/** El mayor metrado de una partida del adicional lleva la utilidad del subpresupuesto, 8 %. */
const MAYOR_DEL_ADICIONAL: Caso = {
  ...ADICIONAL,
  contrato: [
    partida("A", 1000, { subp: "001" }),
    partida("N", 0, { subp: "002", origen: "Adicional", doc: "AD-01", gg_ad: 0.3 }),
  ],
  valorizado: { A: 1000, N: 120 },
  final: { N: 110 },
  proyecto: { pie_modo: "Pie por subpresupuesto" },
  tablas: {
    ...POR_SUBPRESUPUESTO.tablas,
    subpresupuestos: [{ cod: "001" }, { cod: "002", gg_pct: 0.2, ut_pct: 0.08 }],
    modificaciones: [cambio("Adicional", "N", 100, "AD-01"), cambio("Mayor metrado", "N", 20, "MM-01")],
    modif_docs: [{ cod: "MM-01", tipo: "Mayor metrado", as_aut: "12" }],
  },
};
/**
 * proyecto and tablas are replaced whole, so the percentages by subpresupuesto no longer apply. B
 * is at a lump sum and its drop of 100 units is ignored; just the 50 units of A count, 5,000 ×
 * 1.05 less.
 */
const MIXTA: Caso = {
  ...POR_SUBPRESUPUESTO,
  final: { A: 950, B: 900 },
  proyecto: { sistema: "Esquema mixto" },
  tablas: { subpresupuestos: [{ cod: "001" }, { cod: "002", sistema: "Suma alzada" }] },
};
/**
 * The two amounts used below, 8,000 and 12,000, add up to 20,000, the same 10 % of the direct cost
 * as in the other cases.
 */
const gasto = (tipo: string, pu: number) => ({ tipo, desc: tipo, und: "glb", cant: 1, pu });
/** Con 40 % de gastos fijos y 60 % de variables. */
const DESAGREGADO = (final: number, proyecto: object): Caso => ({
  ...UNA,
  final: { A: final },
  proyecto: { gg_modo: "Desagregado", ...proyecto },
  tablas: { gg_desagregado: [gasto("Fijo", 8000), gasto("Variable", 12_000)] },
});
/**
 * With 5 % of the work not done, finishing in time returns 5 % of the fixed part, 400; without
 * this date the same drop returns 5 % of both parts, 1,000.
 */
const EN_PLAZO = { fecha_culminacion: "2024-05-31" };

/**
 * Everything is valued in a single month and without price adjustment, so the total depends on
 * quantities, expenses, utility and IGV alone. The project of the case is spread over the
 * defaults, which lets it change the regime, and its tables go last.
 */
const liquidar = ({ contrato, valorizado, final, proyecto, tablas }: Caso) => {
  const { sesion, r } = cerrarObra(
    ctx,
    {
      proyecto: [{ regimen: "Ley 32069", reaj: "No", bloq_planos: "No", ...proyecto }],
      contrato,
      programa: [],
      avances: Object.entries(valorizado).map(([par, cant]) => avance(par, cant)),
      metrado_final: Object.entries(final).map(([par, cant_final]) => ({ par, cant_final })),
      ...tablas,
    } as unknown as Tablas,
    1,
  );
  const { filas } = cuadroF01(sesion, r(), HOY);
  // A row that is not in the table reads as 0, so an expected 0 for the general expenses covers
  // both a row with no amount and no row at all.
  return ["valorizacion", "saldoGG", "total"].map(
    clave => filas.find(f => f.clave === clave)?.calculado ?? 0,
  );
};

// Partidas de 100.00, con 10 % de gastos generales y 5 % de utilidad: la valorización, el saldo de gastos y el total.
it.each<[string, Caso, number[]]>([
  ["lo que pasa del contrato lleva utilidad, no gastos", UNA, [240_500, 0, 283_790]],
  ["lo que faltaba del contrato sí los lleva", { ...UNA, valorizado: { A: 1900 } }, [239_500, 1000, 283_790]],
  [
    "la obra privada que lo pactó los paga en todo",
    { ...UNA, proyecto: { regimen: "Privado", moneda: "USD", gg_mm_priv: "Según contrato (CD × % GG)" } },
    [240_500, 1000, 284_970],
  ],
  ["a suma alzada no cambia nada", { ...UNA, proyecto: { sistema: "Suma alzada" } }, [230_000, 0, 271_400]],
  ["en un esquema mixto, solo lo que va a precios unitarios", MIXTA, [224_750, -500, 264_615]],
  ["lo que se quita devuelve los suyos, no los del adicional", ADICIONAL, [123_250, -500, 144_845]],
  ["el adicional devuelve los que tenía", { ...ADICIONAL, final: { N: 90 } }, [127_450, -300, 150_037]],
  ["un mayor metrado no devuelve los que no tuvo", MAYOR, [235_250, 0, 277_595]],
  ["más allá de él, sí", { ...MAYOR, final: { B: 950 } }, [224_750, -500, 264_615]],
  [
    "lo que sube sin gastos no paga los que se devuelven",
    { ...MAYOR, final: { A: 1050, B: 950 } },
    [230_000, -500, 270_810],
  ],
  ["y devuelve la utilidad con que se valorizó", MAYOR_DEL_ADICIONAL, [129_580, 0, 152_904.4]],
  ["cada subpresupuesto devuelve con su tasa", POR_SUBPRESUPUESTO, [224_500, -2000, 262_550]],
  ["fuera de plazo, fijos y variables en proporción", DESAGREGADO(1900, {}), [219_500, -1000, 257_830]],
  ["en plazo, los variables quedan enteros", DESAGREGADO(1900, EN_PLAZO), [219_500, -400, 258_538]],
  [
    "y los fijos, si así se liquida",
    DESAGREGADO(1900, { ...EN_PLAZO, saldo_gg_fijos: "Íntegro" }),
    [219_500, 0, 259_010],
  ],
  [
    "los fijos que se pagaron juntos, en proporción a lo que se ejecutó",
    {
      ...DESAGREGADO(900, { ggf_val: "En la valorización N°", ggf_val_per: 1 }),
      valorizado: { A: 1000 },
    },
    // Se valorizaron 8,000 y la mitad de 12,000; tocan 900 de 2,000 partes de 20,000.
    [108_500, -5000, 122_130],
  ],
])("%s", (_, caso, esperado) => expect(liquidar(caso)).toEqual(esperado));
