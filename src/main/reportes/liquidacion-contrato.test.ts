/*
 * Follows the settlement of a contract from closed valuations to its printed documents, its
 * formats and its workbooks. Each case opens its own work, writes the rows it needs and closes a
 * number of periods; armar then gives the HTML of a document, formatos the rows of the formats,
 * and libro a reopened workbook. The figures are cross-checked between these outputs as well as
 * against fixed amounts. The only state shared is ctx, whose folder is removed at the end.
 */
import { rmSync } from "node:fs";
import { sumaVisible } from "@marevia/shared/base/centimos";
import { afterAll, beforeAll, describe, expect, it } from "vitest";
import { contextoDePrueba } from "../../../pruebas/sesion-de-prueba";
import type { ContextoSesion } from "../db/apertura";
import { cerrarMeses, cerrarObra, HOY, type ObraCerrada } from "../puente/obra-cerrada-de-prueba";
import type { Tablas } from "../puente/obra-de-prueba";
import { cuadroF01 } from "../servicios/cierre/liquidacion-f01";
import { operarLiquidacion } from "../servicios/cierre/liquidacion-operar";
import { f01Subpresupuestos } from "../servicios/cierre/liquidacion-subp";
import { abrirObraPorTipos } from "../servicios/ejecucion/obra-por-tipos-de-prueba";
import { proyectoDe } from "../servicios/filas";
import type { ClaveCuerpo, TipoLibro } from "./claves";
import { CONSTRUCTORES } from "./constructores";
import type { Cuerpo } from "./contexto";
import { filasDe, titulosDe } from "./html-de-prueba";
import { formatosLiquidacion } from "./informes/cierre/formatos-liquidacion";
import type { FormatoLiquidacion } from "./informes/formatos-tipos";
import { libroXlsx } from "./xlsx/libro";
import { abrirLibro, recalcular } from "./xlsx/recalculo-de-prueba";

/**
 * Filled by beforeAll, so it can be used inside a test but not while a describe block is being
 * declared.
 */
let ctx: ContextoSesion & { raiz: string };
beforeAll(async () => void (ctx = await contextoDePrueba()));
afterAll(() => rmSync(ctx.raiz, { recursive: true }));

/**
 * Calls the builder of a document directly with a minimal context and no options. Builders may
 * return plain HTML or an object with a title; both come out as an object, so tests can read
 * cuerpo and titulo alike.
 */
async function armar({ sesion, puente, r }: ObraCerrada, clave: ClaveCuerpo): Promise<Cuerpo> {
  const cuerpo = await CONSTRUCTORES[clave]({
    ...{ sesion, motor: puente, opciones: {}, fotos: [], np: 3, moneda: "S/", hoy: HOY },
    proyecto: proyectoDe(sesion) ?? {},
    resultado: r,
    // A document that tried to include another report would fail here instead of passing with a
    // part left out.
    construir: () => Promise.reject(new Error("No incluye otros informes")),
  });
  return typeof cuerpo === "string" ? { cuerpo } : cuerpo;
}

/**
 * The workbook is generated and opened again, so the checks run on the saved bytes and not on the
 * structure that produced them.
 */
const libro = async ({ sesion, r }: ObraCerrada, cual: TipoLibro) =>
  abrirLibro(
    await libroXlsx(cual, r(), {
      ...{ ident: "Puente", np: 3, tipos: new Map(), sesion, hoy: HOY },
      filasTabla: tabla => sesion.db.listado(tabla),
    }),
  );

/**
 * Rows of a work already received, shared by several tests. Only item A has a final quantity,
 * which the F-04 test depends on. The satisfies clause checks the tables while keeping the literal
 * values.
 */
const RECIBIDA = {
  recepcion: [{ f_solicitud: "2024-06-01", comite: "Ana Ríos", f_recepcion: "2024-07-15" }],
  recepcion_obs: [{ num: "1", par: "A", descripcion: "Fisuras" }],
  constatacion: [{ fecha: "2024-05-10", acta: "3" }],
  inventario_obra: [{ desc: "Cemento", cant: 5, pu: 28.5 }],
  metrado_final: [{ par: "A", cant_final: 102.5 }],
  liquidacion_tramite: [{ f_presenta: "2024-08-10", elaboro: "Contratista" }],
} as const satisfies Tablas;

const DOCUMENTOS = [
  "acta_recepcion",
  "metrado_final",
  "acta_constatacion",
  "liquidacion_contrato",
  "liquidacion_comparativo",
] as const;

describe.each(["Ley 32069", "Ley 30225", "Privado", "Otro"] as const)("%s", regimen => {
  it("los documentos salen completos, cada uno con las normas de su régimen", async () => {
    // Every regime gets the same CUI, so the private one has to leave it out by itself.
    const obra = cerrarObra(ctx, { ...RECIBIDA, proyecto: [{ regimen, cui: "245" }] }, 2);
    operarLiquidacion(obra.sesion, obra.r(), HOY, { op: "precargarComparativo", confirmado: true });
    // For each regime, the terms that must not appear because they belong to another one.
    const ajenas = {
      "Ley 32069": /RLCE/,
      "Ley 30225": /RLGCP/,
      Privado: /RLGCP|RLCE|CUI/,
      Otro: /RLGCP|RLCE/,
    };
    for (const clave of DOCUMENTOS) {
      const { cuerpo } = await armar(obra, clave);
      // Catches a missing value that was turned into text. The key in the assertion tells which
      // document failed, since all five are checked in one test.
      expect(cuerpo, clave).not.toMatch(/#N\/A|undefined|NaN|null/);
      expect(cuerpo, clave).not.toMatch(ajenas[regimen]);
    }
  });
});

it("mientras no se recibe, el acta es el pliego con el plazo para subsanar", async () => {
  // The third argument is the number of valuations to close; none is needed for the reception
  // record.
  const acta = (recepcion: object) =>
    armar(
      cerrarObra(ctx, { recepcion: [recepcion], proyecto: [{ regimen: "Ley 32069" }] }, 0),
      "acta_recepcion",
    );
  const pliego = {
    resultado: "Pliego de observaciones",
    f_pliego: "2024-06-20",
    f_subsanacion: "2024-06-25",
  };
  const abierto = await acta(pliego);
  expect(abierto.titulo).toBe("Pliego de observaciones");
  expect(abierto.cuerpo).toContain("10 días (hasta el 01/07/2024");
  // The observations are still there; adding the reception date is what turns the document into
  // the record. With no reception row at all, it is refused.
  expect((await acta({ ...pliego, f_recepcion: "2024-07-15" })).titulo).toBe("Acta de recepción de obra");
  await expect(armar(cerrarObra(ctx, {}, 0), "acta_recepcion")).rejects.toThrow("Registre la recepción");
});

it("sin valorizaciones cerradas, la liquidación dice por qué no hay cuadro ni formatos", async () => {
  const { cuerpo } = await armar(cerrarObra(ctx, {}, 0), "liquidacion_contrato");
  expect(titulosDe(cuerpo)).toEqual(["Ficha técnica", "Trámite"]);
  expect(cuerpo).toContain("Sin valorizaciones cerradas.");
});

describe("los formatos", () => {
  // Calculates again on every call, so a test that writes a row must call it again to see the
  // effect; formats obtained earlier keep their old figures.
  const formatos = (obra: ObraCerrada) =>
    new Map(formatosLiquidacion(obra.sesion, obra.r(), HOY).map(formato => [formato.id, formato]));
  // Takes the first row with that exact concept, leading spaces included. The block is needed when
  // several share the same concept, as the totals of the F-12 do.
  const importe = ({ filas }: FormatoLiquidacion, concepto: string, bloque?: string) =>
    filas.find(f => f.concepto === concepto && (!bloque || f.bloque === bloque))?.importe as number;

  it("el adicional vale lo mismo en el F-12 y por subpresupuesto, y con el contrato principal suma el F-01", () => {
    const sesion = abrirObraPorTipos(
      ctx,
      { reaj: "No" },
      { subpresupuestos: [{ cod: "001" }, { cod: "002" }] },
    );
    // A and B go to 001 and the additional N to 002, so each subpresupuesto matches exactly one
    // part of the F-12: the main contract or the additional.
    const subp = { A: "001", B: "001", N: "002" } as Record<string, string>;
    for (const { id, cod } of sesion.db.listado("contrato"))
      sesion.db.escribir("contrato", { id, subp: subp[cod!]! });
    const obra = cerrarMeses(sesion, 2);
    // The final quantity equals what was valued, 4.01 + 3.99 = 8, so the settlement has no
    // difference in quantity to add.
    sesion.guardarFilas("metrado_final", [{ par: "N", cant_final: 8 }]);
    const f12 = formatos(obra).get("F-12")!;
    const adicional = importe(f12, "Total con IGV", "Adicional AD-01");
    // 4.01 y 3.99 × 120.33, con 8 % de gastos y 5 % de utilidad: 545.25 + 542.54 y su IGV, sin adelantos.
    expect(adicional).toBe(1283.59);
    const f01 = cuadroF01(sesion, obra.r(), HOY);
    const grupos = f01Subpresupuestos(sesion, obra.r(), HOY, f01);
    const principal = importe(f12, "Neto del contrato principal");
    // Order matters: 001 holds the main contract and 002 the additional. Their visible sum must
    // then be the net amount of the F-01 to the cent.
    expect(grupos.map(({ netoCalculado }) => netoCalculado)).toEqual([principal, adicional]);
    expect(sumaVisible([principal, adicional])).toBe(f01.netoCalculado);
  });

  it("lo amortizado de un adelanto conserva en el costo final el IGV de su período", () => {
    const obra = cerrarMeses(abrirObraPorTipos(ctx), 1);
    // The rate changes after the period was closed, so what was amortised in it keeps 18 % and
    // only the rest of the 1,000 takes 10 %. With 200 amortised it would be 36 + 80 = 116.
    obra.sesion.db.escribir("proyecto", { id: "proyecto", igv: 0.1 });
    const [f02, f03] = [formatos(obra).get("F-02")!, formatos(obra).get("F-03")!];
    // In the F-03 the first row is the advance delivered and the second what has been amortised of
    // it.
    const amortizado = f03.filas[1]!.acum as number;
    expect(amortizado).toBeGreaterThan(0);
    expect(importe(f02, "  IGV (tasas de cada período) de los adelantos entregados")).toBeCloseTo(
      amortizado * 0.18 + (1000 - amortizado) * 0.1,
      2,
    );
  });

  it("el costo final suma los adelantos al neto, y el F-03 lo que falta amortizar", () => {
    const obra = cerrarMeses(abrirObraPorTipos(ctx, { ad_con_igv: "No" }), 1);
    const [f02, f03] = [formatos(obra).get("F-02")!, formatos(obra).get("F-03")!];
    const neto = cuadroF01(obra.sesion, obra.r(), HOY).netoCalculado;
    // The net amount has the advance already discounted, so the 1,000 delivered is added back to
    // reach what the work cost.
    expect(importe(f02, "Costo final de la obra")).toBe(sumaVisible([neto, 1000]));
    const amortizado = f03.filas[1]!.acum as number;
    expect(f03.filas.at(-1)!.importe).toBe(sumaVisible([1000, -amortizado]));
    obra.sesion.db.escribir("proyecto", { id: "proyecto", igv: 0.1 });
    expect(importe(formatos(obra).get("F-02")!, "  IGV (tasas de cada período) del F-01")).toBeGreaterThan(0);

    const pago = (monto: number, fecha: string) => ({ tipo: "Directo", monto, fecha });
    // Saved with the later payment first; the text has to list them by date. Together they are
    // still 1,000.
    obra.sesion.guardarFilas("adelantos", [pago(400, "2024-03-20"), pago(600, "2024-03-05")]);
    expect(formatos(obra).get("F-03")!.filas[0]!.concepto).toBe(
      "Adelanto directo: entregado en 2 pagos (600.00 el 05/03/2024; 400.00 el 20/03/2024)",
    );
  });

  it("el F-04 lleva lo que guardó cada cierre", () => {
    const { filas, cols } = formatos(cerrarObra(ctx, { metrado_final: RECIBIDA.metrado_final }, 2)).get(
      "F-04",
    )!;
    // There is one column for each closed valuation, so two closings must give exactly two.
    expect(cols.filter(({ porPeriodo }) => porPeriodo).map(({ titulo }) => titulo)).toEqual([
      "Val. 1",
      "Val. 2",
    ]);
    // The accumulated figure is the sum of the periods, 30 + 40 = 70, and stays apart from the
    // final quantity of 102.5. B adds up to 100 and has a null final because none was recorded for
    // it.
    expect(filas[0]).toMatchObject({ cod: "A", p1: 30, p2: 40, acum: 70, final: 102.5 });
    expect(filas[1]).toMatchObject({ cod: "B", p1: 33.333, p2: 66.667, acum: 100, final: null });
  });
});

it("los libros recalculados dan las mismas cifras", async () => {
  const obra = cerrarObra(ctx, { ...RECIBIDA, proyecto: [{ regimen: "Ley 32069" }] }, 2);
  operarLiquidacion(obra.sesion, obra.r(), HOY, { op: "precargarComparativo", confirmado: true });
  const { id } = obra.sesion.db.listado("liq_comparativo")[0]!;
  // The comparison was preloaded just before; its first row is completed with the amounts of the
  // supervisor and the entity so that the workbook has all sides to calculate with.
  obra.sesion.guardarFilas("liq_comparativo", [{ id, supervisor: 7000, entidad: 6900.5 }]);
  const liquidacion = await libro(obra, "liquidacion_contrato");
  expect(liquidacion.worksheets.map(({ name }) => name)).toEqual([
    ...["F-01", "Conciliación", "Comparativo"],
    ...["F-02", "F-03", "F-04", "F-05", "F-12", "F-13"],
  ]);
  for (const hojas of [liquidacion, await libro(obra, "metrado_final")]) {
    const { formulas, distintas } = recalcular(hojas);
    // Without this, a workbook with no formulas would pass, as it would have no differences to
    // report.
    expect(formulas).toBeGreaterThan(2);
    expect(distintas).toEqual([]);
  }
  expect(filasDe((await armar(obra, "metrado_final")).cuerpo).at(-1)).toContain("125.00");
});
