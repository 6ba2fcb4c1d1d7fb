// Un presupuesto de dos capítulos con cifras redondas: costo directo 1000.00, total 1357.00.
import { compute } from "@marevia/engine/compute";
import type { ResultadoMotor } from "@marevia/engine/tipos";
import { cargarSql } from "../db/filas/sqlite";
import { ObraSesion } from "../db/sesion";
import { armarInput } from "./entrada";

type Campos = Readonly<Record<string, string | number | null>>;

/**
 * Loaded once, when the module is imported; every session created here shares it, and the
 * functions below can stay synchronous.
 */
const SQL = await cargarSql();

export const obraVacia = (): ObraSesion =>
  ObraSesion.nueva({ SQL, nodeId: "prueba", appVersion: "1", carpetaRespaldos: "" });

/**
 * Returns the ids in the order of the rows given.
 */
export const escribir = ({ db }: ObraSesion, tabla: string, ...filas: readonly Campos[]): string[] =>
  filas.map(fila => db.escribir(tabla, fila).id);

/**
 * The fixed date keeps results from changing with the day they are calculated.
 */
export const calcular = (sesion: ObraSesion): ResultadoMotor =>
  compute(armarInput(sesion), { hoy: "2026-03-01" });

/** Cada partida se compone de un insumo con su mismo precio. */
export function agregarPartida(sesion: ObraSesion, partida: Campos, metd: number, precio: number): void {
  // The resource takes its code from the item, C-1 giving R-C-1, and enters the APU with quantity
  // 1, so the unit price equals precio.
  const rec = `R-${partida.cod}`;
  escribir(sesion, "recursos", { cod: rec, desc: rec, tipo: "Material", und: "und", precio, iu: "21" });
  escribir(sesion, "partidas", { tipo: "Partida", desc: String(partida.cod), und: "und", metd, ...partida });
  escribir(sesion, "apu", { par: partida.cod ?? null, rec, met: "Cantidad", cant: 1 });
}

/**
 * 6 × 100 + 8 × 50 = 1000 of direct cost; 10 % and 5 % add 150, and 18 % of 1150 adds 207, which
 * makes 1357. Fields passed in proyecto replace the defaults, so other rates change that total.
 */
export function obraDeMil(proyecto: Campos = {}): ObraSesion {
  const sesion = obraVacia();
  const tasas = { gg: 0.1, ut: 0.05, igv: 0.18, plazo: 90, plazo_orig: 90 };
  escribir(sesion, "proyecto", { id: "proyecto", regimen: "Ley 32069", ...tasas, ...proyecto });
  escribir(sesion, "partidas", { item: "01", tipo: "Título", desc: "Estructuras", esp: "Estructuras" });
  agregarPartida(sesion, { item: "01.01", cod: "C-1" }, 6, 100);
  escribir(sesion, "partidas", { item: "02", tipo: "Título", desc: "Arquitectura", esp: "Arquitectura" });
  agregarPartida(sesion, { item: "02.01", cod: "A-1" }, 8, 50);
  return sesion;
}
