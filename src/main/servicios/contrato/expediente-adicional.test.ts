/*
 * Checks the figures that support an addition, its verification sheet and its schedule export. The
 * cases start from obra(), a contract of round amounts whose addition AD-02 has a budget but no
 * row in Modificaciones, and then write what they need. datosDe calculates again on each call, so
 * rows written earlier in the case count. The schedule cases also depend on what is stored in
 * gestion_estado, which they fill or leave alone.
 */
import { GestionDePrueba } from "@marevia/shared/gestion/gestion-de-prueba";
import { describe, expect, it } from "vitest";
import { componer } from "../../composicion";
import type { ObraSesion } from "../../db/sesion";
import { leerGestion } from "../gestion/servicio";
import { agregarPartida, calcular, escribir, obraDeMil } from "../presupuesto-de-prueba";
import { datosExpedienteAdicional } from "./expediente-adicional";
import {
  cronogramaConAdicional,
  MSG_SIN_PROGRAMA_OBRA,
  xmlProgramaAdicional,
} from "./expediente-adicional-cronograma";
import { verificacionCgr } from "./expediente-adicional-verificacion";

const HOY = "2026-05-01";

/** Contrato de 10,000.00 sin gastos, utilidad ni IGV, y un adicional propio de 700.00 con dos partidas. */
function obra(proyecto = {}) {
  // proyecto goes last, so a case can replace any default or add a field such as regimen.
  const sesion = obraDeMil({ gg: 0, ut: 0, igv: 0, entrega: "Solo construcción", ...proyecto });
  const linea = {
    und: "und",
    pu: 1,
    origen: "Base",
    doc: "Contrato",
    fecha: "2026-01-02",
    estado: "Aprobado",
  };
  // C-1 costs 1 per unit, so the cant given to modificar is also its amount: 2000 units are
  // 2,000.00, or 20 % of the contract.
  escribir(sesion, "contrato", { ...linea, item: "01.01", cod: "C-1", desc: "C", cbase: 10000 });
  escribir(sesion, "subpresupuestos", { cod: "002", tipo: "Adicional", doc: "AD-02", gg_pct: 0 });
  // A date with a time and no resolution number: row 1 must still read as missing, while the
  // schedule takes the day from it.
  escribir(sesion, "modif_docs", { cod: "AD-02", tipo: "Adicional", res_fecha: "2026-03-15T10:00" });
  // 10 × 50 + 8 × 25 = 700. N-1 alone has a yield: 10 / 4 = 2.5, which ends up as 3 days. N-2 has
  // no duration.
  agregarPartida(sesion, { item: "01", cod: "N-1", subp: "002", rend: 4 }, 10, 50);
  agregarPartida(sesion, { item: "02", cod: "N-2", subp: "002" }, 8, 25);
  return sesion;
}
const modificar = (sesion: ObraSesion, doc: string, cant: number, propio = {}) =>
  escribir(sesion, "modificaciones", {
    ...{ num: doc, doc, par: "C-1", cant, tipo: "Adicional", estado: "Aprobado", fecha: "2026-02-01" },
    ...propio,
  });
/**
 * The default code is in lower case, so these calls also exercise the match through clave.
 */
const datosDe = (sesion: ObraSesion, doc = "ad-02") =>
  datosExpedienteAdicional(sesion, calcular(sesion), doc);

it("un presupuesto en trámite se mide sobre lo que ya rige, con sus deductivos", () => {
  const sesion = obra();
  modificar(sesion, "AD-01", 2000);
  modificar(sesion, "AD-09", 900, { estado: "Borrador" });
  modificar(sesion, "DV-01", 300, { tipo: "Deductivo vinculante", estado: "Borrador" });
  escribir(sesion, "modif_docs", { cod: "DV-01", tipo: "Deductivo vinculado", vinculado: "AD-02" });
  // 2,000 in force, less 300 linked, plus 700 of its own make 2,400, or 24 % of 10,000. The 900 in
  // draft stay out; DV-01 is a draft too, but counts because it is linked to AD-02.
  expect(datosDe(sesion)).toMatchObject({
    ...{ doc: "AD-02", tot: 700, parcial: 7, acumulada: 24, enTramite: true, heredado: false },
    ...{ nivel: 2, tramo: "más de 15 % hasta 30 %", dvs: [{ doc: "DV-01" }] },
  });
  expect(datosDe(sesion, "AD-01")).toMatchObject({ tot: 2000, pp: null, heredado: true, enTramite: false });
  // This code has neither a document in Modificaciones nor an own budget.
  expect(datosDe(sesion, "AD-77")).toBeNull();
});

it("la hoja de verificación dice cómo está cada pieza", () => {
  const sesion = obra();
  const verificar = (doc?: string) => {
    const { titulo, items } = verificacionCgr(sesion, datosDe(sesion, doc)!, HOY)!;
    return { titulo, estado: (n: string) => items.find(item => item.n === n)?.estado };
  };
  const { titulo, estado } = verificar();
  expect(titulo).toContain("Anexo 2: adicional sin deductivo vinculado");
  expect(["1", "6.3", "6.4", "6.5", "6.6", "6.7", "6.8", "8"].map(estado)).toEqual([
    "Falta registrar la resolución y su fecha (Documentos de modificación)",
    "Lo genera el programa (sección 4 y hoja «APU»)",
    "Falta el acta en Contrato de N-1, N-2",
    "Falta: use «Proponer fórmula del adicional» (Subpresupuestos)",
    "Revisar: N-1, N-2 con metrado directo, sin planilla",
    "Revisar: indique el rendimiento de cada partida nueva",
    "Falta: el cronograma de Gestión no tiene las actividades de la obra (sección 9)",
    undefined,
  ]);
  // At 35 % of the contract row 8 appears; at the 7 % of AD-02 it was undefined.
  modificar(sesion, "AD-01", 3500);
  expect(verificar("AD-01").estado("8")).toBe("Pendiente (no hay autorización registrada)");
  const privada = obra({ regimen: "Privado" });
  expect(verificacionCgr(privada, datosDe(privada)!, HOY)).toBeNull();
});

describe("el cronograma con el adicional", () => {
  const programar = (sesion: ObraSesion) => cronogramaConAdicional(sesion, calcular(sesion), "AD-02")!;
  const exportar = (sesion: ObraSesion) =>
    xmlProgramaAdicional(sesion, calcular(sesion), "AD-02", { membrete: "", ocultarMarcaSoftware: false });

  it("recibe las partidas que le faltan, sin cambiar el guardado", () => {
    componer();
    const { obra: gestion, actividad } = GestionDePrueba.conBase();
    actividad("A-1", { partida: "C-1" });
    // "n-2" has to match N-2. That leaves N-1 as the one to add and A-1 as the one activity of the
    // work.
    actividad("A-2", { partida: "n-2" });
    const sesion = obra();
    const guardado = JSON.stringify(gestion.g);
    sesion.db.sql.ejecutar("INSERT OR REPLACE INTO gestion_estado VALUES (1, ?, 0)", guardado);
    const { g, agregadas, propias } = programar(sesion);
    expect([agregadas, propias]).toEqual([["N-1"], 1]);
    expect(g.actividades.at(-1)).toMatchObject({
      ...{ codigo: "N-1", nombre: "AD-02 · N-1", partida: "N-1", duracion: 3, cantidad: 10 },
      ...{ desde: "2026-03-15", predecesoras: "" },
    });
    expect(exportar(sesion)).toContain("AD-02 · N-1");
    // Read back after both calls, to prove that neither wrote to the saved document.
    expect(leerGestion(sesion)).toEqual(gestion.g);
  });

  it("sin las actividades de la obra no se exporta", () => {
    const sesion = obra();
    // With no schedule stored, the function still returns the two partidas; the refusal belongs to
    // the export.
    expect(programar(sesion)).toMatchObject({ agregadas: ["N-1", "N-2"], propias: 0 });
    expect(() => exportar(sesion)).toThrow(MSG_SIN_PROGRAMA_OBRA);
  });
});
