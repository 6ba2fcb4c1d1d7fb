// Los cierres de la obra con su detalle conservado, y la liquidación económica.
import { ROT_PEN } from "../../../common/penalidad-periodo";
import { liquidacionPresentada } from "../../engine/controles-107";
import { lineaFirma, rotular } from "./basico";
import type { ColumnaHoja, CtxLibro } from "./contexto";
import { LETRA } from "./estilos";
import { hoja } from "./hoja";

type Columna = readonly [clave: string, titulo: string, ancho: number, tipo?: ColumnaHoja["tipo"]];
const columnas = (lista: readonly Columna[]): ColumnaHoja[] =>
  lista.map(([clave, titulo, ancho, tipo]) => ({ clave, titulo, ancho, tipo }));

// ——— Cierres ———

const AJUSTES: readonly Columna[] = [
  ["aav", "Amort. adel. por avance", 11, "num"],
  ["dav", "Ded. reaj. adel. por avance", 11, "num"],
  ["dr", "Retención reaj. por atraso", 11, "num"],
  ["draj", "de ello, ajuste ingresado", 11, "num"],
  ["rad", "Reajuste de adicionales (incluido)", 11, "num"],
];
const ABONO: readonly Columna[] = [
  ["detr", "Detracción", 11, "num"],
  ["rigv", "Retención del IGV", 11, "num"],
  ["abono", "Neto a abonar", 12, "num"],
];
const DETALLE = columnas([
  ["per", "Período", 8, "int"],
  ["cod", "Código", 10],
  ["item", "Ítem", 10],
  ["desc", "Descripción", 36],
  ["und", "Und.", 6],
  ["cvig", "Cant. vigente", 11, "num"],
  ["pu", "PU", 11, "num"],
  ["cper", "Cant. período", 11, "num"],
  ["cacum", "Cant. acumulada", 11, "num"],
  ["mper", "Monto período", 12, "num"],
  ["macum", "Monto acumulado", 12, "num"],
  ["mvig", "Monto vigente", 12, "num"],
  ["idc", "ID de cierre", 18],
]);

export function hojasCierres({ libro, lectura, resultado, ident }: CtxLibro): void {
  const r = resultado();
  const guardados = lectura.db.listado("cierres");
  const controles = new Map(r.cierres.map(control => [control.per, control]));
  const filas = guardados.map(cierre => ({ ...cierre, ...controles.get(cierre.per ?? 0) }));
  const columnasCierre = columnas([
    ["per", "Período", 8, "int"],
    ["fecha", "Fecha de cierre", 13, "fecha"],
    ["version", "ID de cierre", 18],
    ["mes", "Mes", 8],
    ["cd", "CD", 12, "num"],
    ["gg", "GG", 12, "num"],
    ["ut", "Utilidad", 12, "num"],
    ["v", "Valorización", 12, "num"],
    ["k", "K", 7, r.config.inei ? "num4" : "num3"],
    ["reaj", "Reajuste", 11, "num"],
    ["ddir", "Ded. reaj. directo", 11, "num"],
    ["dmat", "Ded. reaj. materiales", 11, "num"],
    ["adir", "Amort. directo", 11, "num"],
    ["amat", "Amort. materiales", 11, "num"],
    ["rreg", "Regularización reajuste", 11, "num"],
    ...(guardados.some(({ aav }) => aav !== null) ? AJUSTES : []),
    ["sub", "Subtotal", 12, "num"],
    ["igv", "IGV", 11, "num"],
    ["tot", "Total", 12, "num"],
    ["ret", "Retención", 11, "num"],
    ...(guardados.some(({ pen }) => pen) ? [["pen", ROT_PEN, 11, "num"] as const] : []),
    ["neto", "Neto", 12, "num"],
    ...(guardados.some(({ abono }) => abono !== null) ? ABONO : []),
    ["ctrl", "Control", 12, "num"],
    ["resp", "Responsable", 18],
    ["obs", "Observación", 20],
    ["tipoidx", "Tipo de índice", 11],
    ["cdprog", "CD programado", 12, "num"],
    ["estado", "Estado", 9],
    ["integ", "Integridad", 10],
  ]);
  hoja(libro, "Cierres", "Historial de cierres", ident, columnasCierre, filas);
  const detalle = lectura.db.listado("cierre_detalle");
  hoja(libro, "Detalle", "Detalle conservado de cierres", ident, DETALLE, detalle);
}

// ——— Liquidación ———

const LIQUIDACION = columnas([
  ["seccion", "Sección", 30],
  ["rotulo", "Concepto", 52],
  ["valor", "Importe", 16, "num"],
]);
const enMinusculas = (seccion: string): string => seccion.slice(0, 1) + seccion.slice(1).toLowerCase();

export function hojasLiquidacion({ libro, resultado, ident }: CtxLibro): void {
  const { filas, estado, firmas } = liquidacionPresentada(resultado());
  const hojaCon = (
    nombre: string,
    titulo: string,
    interna: boolean,
    pie: string,
    firmantes: readonly string[][],
  ) => {
    const suyas = filas
      .filter(({ seccion }) => seccion.startsWith("RESULTADO") === interna)
      .map(({ seccion, rotulo, valor }) => ({ seccion: enMinusculas(seccion), rotulo, valor }));
    if (interna && suyas.length === 0) return;
    const h = hoja(libro, nombre, titulo, ident, LIQUIDACION, suyas);
    const fila = h.rowCount + 2;
    rotular(h, fila, pie, LETRA.total);
    firmantes.forEach(([persona, cargo], c) => {
      rotular(h, fila + 4, lineaFirma(persona), LETRA.dato, c + 1);
      rotular(h, fila + 5, cargo!, LETRA.dato, c + 1);
    });
  };
  const residente = [firmas.residente, "Residente de obra"];
  hojaCon("Liquidación", "Conciliación de la liquidación", false, estado, [
    residente,
    [firmas.supervisor, "Supervisor / inspector"],
  ]);
  hojaCon(
    "Resultado interno",
    "Resultado económico — uso interno",
    true,
    "Uso interno: no forma parte de la liquidación del contrato.",
    [residente],
  );
}
