// Lo que es de toda la obra no cambia con el mes que se elija en la barra de períodos.
import { rmSync } from "node:fs";
import type { NombreVista } from "@marevia/shared/programa/ipc";
import { afterAll, beforeAll, expect, it } from "vitest";
import { contextoDePrueba } from "../../../pruebas/sesion-de-prueba";
import type { ContextoSesion } from "../db/apertura";
import { datosExpediente } from "../puente/expediente";
import { cerrarMeses, HOY, type ObraCerrada } from "../puente/obra-cerrada-de-prueba";
import { abrirObra, type Tablas } from "../puente/obra-de-prueba";
import { construirVista } from "../puente/vistas/index";
import { armar } from "./armar-de-prueba";
import type { ClaveCuerpo, TipoLibro } from "./claves";
import { libroXlsx } from "./xlsx/libro";
import { abrirLibro } from "./xlsx/recalculo-de-prueba";

/**
 * One session context serves all the tests here; each case opens its own work in it, and the
 * folder is deleted only after the last one.
 */
let ctx: ContextoSesion & { raiz: string };
beforeAll(async () => void (ctx = await contextoDePrueba()));
afterAll(() => rmSync(ctx.raiz, { recursive: true }));

const VISTAS: readonly NombreVista[] = [
  ...(["liquidacion", "liq_contrato", "recepcion", "garantias", "penalidades"] as const),
];
const INFORMES: readonly ClaveCuerpo[] = [
  ...(["liquidacion", "liquidacion_contrato", "liquidacion_comparativo", "resultado_interno"] as const),
  ...(["metrado_final", "acta_recepcion", "acta_constatacion", "garantias", "penalidades"] as const),
  ...(["reajuste_diferido", "reajuste_regularizaciones"] as const),
];
const LIBROS: readonly TipoLibro[] = ["liquidacion_contrato", "metrado_final", "garantias"];
/**
 * Without the g flag the expression keeps no position between calls, so the filter can reuse it
 * for one row after another.
 */
const CONTROLES = /Liquidación|Recepción|Garantías|Penalidades/;

/**
 * What comes in propio is spread last and wins over the defaults: partida C turns origen from Base
 * into Adicional this way.
 */
const partida = (cod: string, cbase: number, propio: object = {}) => ({
  ...{ item: `01.${cod}`, cod, desc: `Partida ${cod}`, und: "m3", cbase, pu: 50, origen: "Base" },
  ...{ doc: "Contrato 015", fecha: "2024-02-10", estado: "Aprobado", ...propio },
});
const avance = (fecha: string, par: string, cant: number) => ({
  ...{ ref: `${par}-${fecha}`, fecha, par, cant, estado: "Aprobado", doc: "Planilla" },
});

/** El cuarto mes sigue abierto, con avances. */
const OBRA = {
  contrato: [partida("A", 100), partida("B", 200)],
  programa: [
    { par: "A", ini: 1, dur: 2 },
    { par: "B", ini: 1, dur: 2 },
  ],
  avances: [
    avance("2024-03-20", "A", 30),
    avance("2024-04-20", "A", 50),
    avance("2024-04-25", "B", 120),
    avance("2024-05-20", "B", 60),
    avance("2024-06-20", "B", 10),
  ],
  constatacion: [{ fecha: "2024-06-25", acta: "3" }],
  metrado_final: [{ par: "A", cant_final: 95 }],
  recepcion: [{ f_solicitud: "2024-07-01", comite: "Ana Ríos", f_recepcion: "2024-07-15" }],
  liquidacion_tramite: [{ f_presenta: "2024-08-10", elaboro: "Contratista" }],
} as unknown as Tablas;

/** Una partida que nace cuando los meses ya están cerrados. */
const ADICIONAL = {
  modif_docs: [{ cod: "AD-01", tipo: "Adicional" }],
  contrato: [partida("C", 0, { origen: "Adicional", doc: "AD-01", fecha: "2024-06-10" })],
  modificaciones: [
    {
      num: "1",
      tipo: "Adicional",
      par: "C",
      cant: 40,
      doc: "AD-01",
      fecha: "2024-06-10",
      estado: "Aprobado",
    },
  ],
  avances: [avance("2024-06-21", "C", 10)],
} as const;

/**
 * Gathers views, reports and control rows in one object, so that a single toEqual compares them
 * and a failure shows which entry differs. The prefixes in the keys are needed: liquidacion,
 * garantias and penalidades are both a view and a report, and would overwrite each other.
 */
async function deTodaLaObra({ sesion, puente, r }: ObraCerrada): Promise<Record<string, unknown>> {
  const dice: Record<string, unknown> = {};
  for (const vista of VISTAS) {
    // Both _cab and proyecto stay out of the comparison; the chosen period is itself saved in the
    // proyecto row.
    const { _cab, proyecto: _proyecto, ...datos } = construirVista(sesion, puente, vista);
    dice[`vista ${vista}`] = datos;
  }
  for (const informe of INFORMES) dice[`informe ${informe}`] = await armar(puente, informe);
  const { recursos = [] } = datosExpediente(sesion, r(), HOY);
  dice.controles = recursos.filter(({ hoja }) => CONTROLES.test(hoja));
  return dice;
}

it.each([
  { regimen: "Privado" },
  { regimen: "Ley 32069", plazo: 61 },
  { regimen: "Ley 32069", plazo: 61, pen_modo: "En cada valorización" },
  { regimen: "Ley 32069", ret_modo: "Garantía prorrateada (Ley 32069)" },
  { regimen: "Ley 30225", plazo: 61, fecha_culminacion: "2024-06-20", reaj_momento: "En la liquidación" },
  { regimen: "Ley 30225", plazo: 61, estado_obra: "Resuelta", sistema: "Suma alzada" },
] as const)("responde lo mismo desde cualquier mes: %o", async proyecto => {
  const obra = cerrarMeses(abrirObra(ctx, { ...OBRA, proyecto: [proyecto as object] }));
  // The order matters: applied before cerrarMeses, partida C would already exist when the months
  // close, and the case of a late addition would go untested.
  obra.sesion.aplicarOperacion("Adicional", ADICIONAL, {});
  // Each call changes the same session, so the calls must be awaited one by one; two at once could
  // read the period saved by the other.
  const desde = (corte: number) => {
    obra.sesion.guardarFilas("proyecto", [{ id: "proyecto", corte }]);
    return deTodaLaObra(obra);
  };
  const alCerrar = await desde(3);
  // Equality alone would also hold if the additional were missing from every answer; this proves
  // that it reached the view.
  expect(JSON.stringify(alCerrar["vista recepcion"])).toContain("Partida C");
  // Lo que se proyecta descontar en el mes abierto es solo de ese mes.
  const otros = "pen_modo" in proyecto ? [1, 2] : [1, 2, 4];
  // Period 3 is the baseline and is not repeated. Earlier periods and, except with pen_modo, the
  // open one must match it.
  for (const corte of otros) expect(await desde(corte), `desde el período ${corte}`).toEqual(alCerrar);
});

it("sus libros son los mismos desde cualquier mes", async () => {
  const { sesion, r } = cerrarMeses(abrirObra(ctx, { ...OBRA, proyecto: [{ regimen: "Ley 32069" }] }));
  // Saves the period, then writes each book and opens it again, so the comparison covers the cell
  // contents of the finished file. Styles and column widths are not compared.
  const desde = async (corte: number) => {
    sesion.guardarFilas("proyecto", [{ id: "proyecto", corte }]);
    const dice: Record<string, string> = {};
    for (const libro of LIBROS) {
      const datos = { ident: "Obra", np: 3, tipos: new Map(), filasTabla: () => [], sesion, hoy: HOY };
      const { worksheets } = await abrirLibro(await libroXlsx(libro, r(), datos));
      // The book is part of the key because two books may have a sheet with the same name.
      for (const hoja of worksheets) dice[`${libro} · ${hoja.name}`] = JSON.stringify(hoja.getSheetValues());
    }
    return dice;
  };
  // The left call finishes before the right one starts, so the two periods do not mix in the
  // shared session.
  expect(await desde(1)).toEqual(await desde(3));
});
