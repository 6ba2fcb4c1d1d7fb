import { rmSync } from "node:fs";
import { afterAll, beforeAll, describe, expect, it } from "vitest";
import { contextoDePrueba } from "../../../pruebas/sesion-de-prueba";
import type { ContextoSesion } from "../db/apertura";
import type { ObraSesion } from "../db/sesion";
import { PuenteMotor } from "../puente/puente";
import { abrirObraPorTipos } from "../servicios/ejecucion/obra-por-tipos-de-prueba";
import { calcular, escribir } from "../servicios/presupuesto-de-prueba";
import { armar } from "./armar-de-prueba";
import type { ClaveCuerpo } from "./claves";
import { filasDe } from "./html-de-prueba";
import { pieCierre } from "./informes/cierre/pie-cierre";
import { xlsxInfobras } from "./xlsx/ejecucion/infobras";
import { libroXlsx } from "./xlsx/libro";
import { abrirLibro, recalcular } from "./xlsx/recalculo-de-prueba";

let ctx: ContextoSesion & { raiz: string };
beforeAll(async () => void (ctx = await contextoDePrueba()));
afterAll(() => rmSync(ctx.raiz, { recursive: true }));

const HOY = "2024-04-20";
const abrir = (proyecto: object = {}) => abrirObraPorTipos(ctx, { cui: "245", ...proyecto });

const armarCon = (sesion: ObraSesion, clave: ClaveCuerpo, opciones = {}) =>
  armar(
    new PuenteMotor(
      sesion,
      () => {},
      () => HOY,
    ),
    clave,
    opciones,
  );

const DEL_MES = [
  "valorizacion",
  "informe",
  "cierre",
  "informe_supervisor",
  "infobras",
  "f12b",
  "f08a",
] as const;

it.each(["Ley 32069", "Ley 30225", "Otro"])(
  "los documentos del mes salen completos con %s",
  async regimen => {
    const sesion = abrir({ regimen });
    for (const clave of DEL_MES)
      expect((await armarCon(sesion, clave)).cuerpo, clave).not.toMatch(/#N\/A|undefined|NaN|null/);
  },
);

it("un concepto del mes tiene el mismo importe en todos sus documentos", async () => {
  const sesion = abrir({ pen_modo: "En cada valorización" });
  const fecha = "2024-03-20";
  escribir(sesion, "penalidades", { tipo: "Otra penalidad", fecha, per: 1, monto: 85.5, doc: "Carta 2" });
  const importes = new Map<string, string[]>();
  for (const clave of ["valorizacion", "informe", "cierre"] as const)
    for (const [rotulo, importe, otro] of filasDe((await armarCon(sesion, clave)).cuerpo)) {
      if (otro !== undefined || !/^[\d,]+\.\d\d$/.test(importe ?? "")) continue;
      const concepto = rotulo!.replace(/ \(.*/, "");
      importes.set(concepto, [...(importes.get(concepto) ?? []), importe!]);
    }
  const comunes = ["Subtotal", "IGV", "Total", "Penalidad del período", "Neto a pagar"];
  expect(comunes.map(concepto => importes.get(concepto)?.length)).toEqual(comunes.map(() => 3));
  expect([...importes].filter(([, suyos]) => new Set(suyos).size > 1)).toEqual([]);
});

it("una obra privada no lleva los datos de las públicas, ni sus hojas", async () => {
  const sesion = abrir({ regimen: "Privado" });
  for (const clave of ["valorizacion", "informe_supervisor"] as const)
    expect((await armarCon(sesion, clave)).cuerpo, clave).not.toContain("CUI");
  for (const clave of ["infobras", "f12b", "f08a"] as const)
    await expect(armarCon(sesion, clave), clave).rejects.toThrow("Obra privada: INFOBRAS");
});

it("en una obra en dólares ningún importe lleva el signo del sol", async () => {
  const sesion = abrir({ regimen: "Privado", moneda: "USD", tipo_cambio: 3.75, ad_con_igv: "No" });
  const papeles = ["revision", "liquidacion", "liquidacion_contrato", "penalidades", "garantias"] as const;
  for (const clave of ["valorizacion", "informe", "cierre", ...papeles] as const)
    expect((await armarCon(sesion, clave)).cuerpo, clave).not.toMatch(/S\/ -?\d/);
});

it("la valorización de un adicional suma sus partidas y dice cuánto paga el período entero", async () => {
  const { cuerpo } = await armarCon(abrir(), "val_bloque", { tipo: "AD", doc: "AD-01" });
  expect(filasDe(cuerpo)).toContainEqual(["N", "Partida N", "4.01", "482.52"]);
  expect(cuerpo).toContain("es la suma de las valorizaciones del período: 9,332.66.");
  await expect(armarCon(abrir(), "val_bloque", { tipo: "OP" })).rejects.toThrow(
    "No hay valorización OP en el período 1.",
  );
});

it("los intereses de un pago tardío; si falta la tasa, el total lo dice", async () => {
  const sesion = abrir({ int_metodo: "TEA referencial", int_tea: null });
  const cobro = { ref: "C-1", per: 1, concepto: "Valorización", estado: "Confirmado", importe: 1000 };
  escribir(sesion, "cobros", { ...cobro, vence: "2024-03-01", fecha: "2024-03-31" });
  const { cuerpo } = await armarCon(sesion, "val_intereses", { per: 1 });
  expect(filasDe(cuerpo)[1]!.slice(0, 6)).toEqual(["C-1", "1", "1,000.00", "01/03/2024", "31/03/2024", "30"]);
  expect(cuerpo).toContain("el total no incluye un pago.");
  await expect(armarCon(sesion, "val_intereses", { per: 2 })).rejects.toThrow("No hay pagos tardíos");
});

describe("cada PDF del expediente para el SEACE", () => {
  it("reúne sus documentos, y el que falla deja su motivo", async () => {
    const sesion = abrir({ reaj: "No" });
    escribir(sesion, "sup_informe", { per: 1 });
    const { titulo, cuerpo, horizontal } = await armarCon(sesion, "seace", { tipo: "OP", pdf: 1 });
    expect([titulo, horizontal]).toEqual(["Valorización 1 · Obra principal", true]);
    expect(cuerpo).toContain("<h2>Resumen y planilla de la valorización</h2>");
    const { cuerpo: conReajuste } = await armarCon(abrir(), "seace", { tipo: "OP", pdf: 1 });
    expect(conReajuste).toMatch(/Del reajuste del período, [\d.]+, esta valorización cobra [\d.]+\./);
    expect((await armarCon(sesion, "seace", { tipo: "OP", pdf: 3 })).horizontal).toBe(false);
    await expect(armarCon(sesion, "seace", { tipo: "MM", pdf: 9 })).rejects.toThrow(
      "El expediente Mayores metrados · período 1 no tiene el PDF 9.",
    );
  });
});

it.each([
  ["Ley 32069", {}, null, "2024-04-03"],
  ["Ley 32069", { f_presenta: "2024-04-02" }, "2024-04-02", "2024-04-03"],
  ["Ley 30225", {}, null, null],
])("el cierre dice hasta cuándo se presenta: %s %j", (regimen, tramite, presentacion, presentarHasta) => {
  const sesion = abrir({ regimen });
  if ("f_presenta" in tramite) escribir(sesion, "val_estado", { per: 1, ...tramite });
  expect(pieCierre(sesion, calcular(sesion), { regimen })).toMatchObject({
    presentacion,
    presentarHasta,
  });
});

it("el libro de INFOBRAS trae fechas y porcentajes, no textos", async () => {
  const sesion = abrir();
  const identidad = { membrete: "", empresaSub: "", logoDataUri: null, ocultarMarcaSoftware: false };
  const libro = await abrirLibro(await xlsxInfobras(sesion, calcular(sesion), identidad));
  const avance = libro.getWorksheet("Avance mensual (12-B)")!;
  const fila = avance.getRow(avance.rowCount - 1);
  const tipos = ["C", "G", "L"].map(columna => fila.getCell(columna).value);
  expect(tipos).toEqual([expect.any(Date), expect.any(Number), expect.any(Date)]);
  expect(recalcular(libro).distintas).toEqual([]);
});

it("el libro de la valorización separa las independientes y su consolidado es el total del mes", async () => {
  const sesion = abrir();
  const r = calcular(sesion);
  const libro = await abrirLibro(
    await libroXlsx("valorizacion", r, {
      ...{ ident: "Obra", np: 3, tipos: new Map(), sesion },
      filasTabla: tabla => sesion.db.listado(tabla),
    }),
  );
  const hoja = libro.getWorksheet("Independientes")!;
  const consolidado = hoja.getColumn(1).values.indexOf("Consolidado (lo que se paga)");
  expect(hoja.getCell(consolidado, 11).value).toBe(r.calendario[0]!.tot);
  expect(recalcular(libro).distintas).toEqual([]);
});
