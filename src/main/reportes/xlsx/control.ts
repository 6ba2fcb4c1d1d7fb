// Los cierres de la obra con su detalle conservado, y la liquidación económica.
import { ROT_PEN } from "../../../common/penalidad-periodo";
import { liquidacionPresentada } from "../../engine/controles-107";
import { seccionInterna, tituloSeccion } from "../informes/liquidacion";
import { lineaFirma, rotular } from "./basico";
import type { CtxLibro } from "./contexto";
import { LETRA } from "./estilos";
import { type ColumnaHoja, hoja } from "./hoja";

// ——— Cierres ———

const AJUSTES: readonly ColumnaHoja[] = [
  { clave: "aav", titulo: "Amort. adel. por avance", ancho: 11, tipo: "num" },
  { clave: "dav", titulo: "Ded. reaj. adel. por avance", ancho: 11, tipo: "num" },
  { clave: "dr", titulo: "Retención reaj. por atraso", ancho: 11, tipo: "num" },
  { clave: "draj", titulo: "de ello, ajuste ingresado", ancho: 11, tipo: "num" },
  { clave: "rad", titulo: "Reajuste de adicionales (incluido)", ancho: 11, tipo: "num" },
];
/**
 * Added as a block when at least one closing has an abono that is not null; closings without it
 * then leave these cells without a stored figure.
 */
const ABONO: readonly ColumnaHoja[] = [
  { clave: "detr", titulo: "Detracción", ancho: 11, tipo: "num" },
  { clave: "rigv", titulo: "Retención del IGV", ancho: 11, tipo: "num" },
  { clave: "abono", titulo: "Neto a abonar", ancho: 12, tipo: "num" },
];
/**
 * The idc column carries the same title as version in the closings sheet, so a reader can match
 * each detail row with its closing.
 */
const DETALLE: readonly ColumnaHoja[] = [
  { clave: "per", titulo: "Período", ancho: 8, tipo: "int" },
  { clave: "cod", titulo: "Código", ancho: 10 },
  { clave: "item", titulo: "Ítem", ancho: 10 },
  { clave: "desc", titulo: "Descripción", ancho: 36 },
  { clave: "und", titulo: "Und.", ancho: 6 },
  { clave: "cvig", titulo: "Cant. vigente", ancho: 11, tipo: "num" },
  { clave: "pu", titulo: "PU", ancho: 11, tipo: "num" },
  { clave: "cper", titulo: "Cant. período", ancho: 11, tipo: "num" },
  { clave: "cacum", titulo: "Cant. acumulada", ancho: 11, tipo: "num" },
  { clave: "mper", titulo: "Monto período", ancho: 12, tipo: "num" },
  { clave: "macum", titulo: "Monto acumulado", ancho: 12, tipo: "num" },
  { clave: "mvig", titulo: "Monto vigente", ancho: 12, tipo: "num" },
  { clave: "idc", titulo: "ID de cierre", ancho: 18 },
];

/**
 * Stored closings decide which rows exist; the engine's result only adds its control fields to
 * them. A control for a period with no stored closing is not shown.
 */
export function hojasCierres({ libro, lectura, resultado, ident }: CtxLibro): void {
  const r = resultado();
  const guardados = lectura.db.listado("cierres");
  // Indexed by period so that each closing finds its control directly. If two controls shared a
  // period, the later one would remain.
  const controles = new Map(r.cierres.map(control => [control.per, control]));
  // Control fields come last and replace stored ones of the same name. A closing without a period
  // looks up 0, and when nothing is found the spread adds nothing, so the stored row survives
  // alone.
  const filas = guardados.map(cierre => ({ ...cierre, ...controles.get(cierre.per ?? 0) }));
  // Some columns depend on the data, and one row is enough to bring them in for the whole sheet.
  // The tests differ: aav and abono count when not null, so a stored 0 shows the columns, while
  // pen counts only when it is truthy, so a column of zeros stays hidden.
  const columnasCierre: readonly ColumnaHoja[] = [
    { clave: "per", titulo: "Período", ancho: 8, tipo: "int" },
    { clave: "fecha", titulo: "Fecha de cierre", ancho: 13, tipo: "fecha" },
    { clave: "version", titulo: "ID de cierre", ancho: 18 },
    { clave: "mes", titulo: "Mes", ancho: 8 },
    { clave: "cd", titulo: "CD", ancho: 12, tipo: "num" },
    { clave: "gg", titulo: "GG", ancho: 12, tipo: "num" },
    { clave: "ut", titulo: "Utilidad", ancho: 12, tipo: "num" },
    { clave: "v", titulo: "Valorización", ancho: 12, tipo: "num" },
    { clave: "k", titulo: "K", ancho: 7, tipo: r.config.inei ? "num4" : "num3" },
    { clave: "reaj", titulo: "Reajuste", ancho: 11, tipo: "num" },
    { clave: "ddir", titulo: "Ded. reaj. directo", ancho: 11, tipo: "num" },
    { clave: "dmat", titulo: "Ded. reaj. materiales", ancho: 11, tipo: "num" },
    { clave: "adir", titulo: "Amort. directo", ancho: 11, tipo: "num" },
    { clave: "amat", titulo: "Amort. materiales", ancho: 11, tipo: "num" },
    { clave: "rreg", titulo: "Regularización reajuste", ancho: 11, tipo: "num" },
    ...(guardados.some(({ aav }) => aav !== null) ? AJUSTES : []),
    { clave: "sub", titulo: "Subtotal", ancho: 12, tipo: "num" },
    { clave: "igv", titulo: "IGV", ancho: 11, tipo: "num" },
    { clave: "tot", titulo: "Total", ancho: 12, tipo: "num" },
    { clave: "ret", titulo: "Retención", ancho: 11, tipo: "num" },
    ...(guardados.some(({ pen }) => pen)
      ? [{ clave: "pen", titulo: ROT_PEN, ancho: 11, tipo: "num" } as const]
      : []),
    { clave: "neto", titulo: "Neto", ancho: 12, tipo: "num" },
    ...(guardados.some(({ abono }) => abono !== null) ? ABONO : []),
    { clave: "ctrl", titulo: "Control", ancho: 12, tipo: "num" },
    { clave: "resp", titulo: "Responsable", ancho: 18 },
    { clave: "obs", titulo: "Observación", ancho: 20 },
    { clave: "tipoidx", titulo: "Tipo de índice", ancho: 11 },
    { clave: "cdprog", titulo: "CD programado", ancho: 12, tipo: "num" },
    { clave: "estado", titulo: "Estado", ancho: 9 },
    { clave: "integ", titulo: "Integridad", ancho: 10 },
  ];
  hoja(libro, "Cierres", "Historial de cierres", ident, columnasCierre, filas);
  // Written even when there are no detail rows, as is the closings sheet above.
  const detalle = lectura.db.listado("cierre_detalle");
  hoja(libro, "Detalle", "Detalle conservado de cierres", ident, DETALLE, detalle);
}

// ——— Liquidación ———

const LIQUIDACION: readonly ColumnaHoja[] = [
  { clave: "seccion", titulo: "Sección", ancho: 30 },
  { clave: "rotulo", titulo: "Concepto", ancho: 52 },
  { clave: "valor", titulo: "Importe", ancho: 16, tipo: "num" },
];

/**
 * Splits one list of lines into two sheets: the contractual settlement and the internal result.
 * Each line goes to exactly one of them, according to seccionInterna.
 */
export function hojasLiquidacion({ libro, resultado, ident }: CtxLibro): void {
  const { filas, estado, firmas } = liquidacionPresentada(resultado());
  const hojaCon = (
    nombre: string,
    titulo: string,
    interna: boolean,
    pie: string,
    firmantes: readonly string[][],
  ) => {
    // The filter has to come before the map, because the map replaces the section key with its
    // printed title and seccionInterna expects the key.
    const suyas = filas
      .filter(({ seccion }) => seccionInterna(seccion) === interna)
      .map(({ seccion, rotulo, valor }) => ({ seccion: tituloSeccion(seccion), rotulo, valor }));
    // Only the internal sheet can be skipped; the settlement is produced even without lines, since
    // its status and signatures still have to appear.
    if (interna && suyas.length === 0) return;
    const h = hoja(libro, nombre, titulo, ident, LIQUIDACION, suyas);
    // Taken once, before the footer and signatures add rows of their own. If the table ends in row
    // 20, the footer goes in row 22, the signature lines in 26 and the roles in 27.
    const fila = h.rowCount + 2;
    rotular(h, fila, pie, LETRA.total);
    // Each signer takes the column of their position, the first one A and the second B. Entries
    // must be [person, role] pairs, which is what the assertion on cargo relies on.
    firmantes.forEach(([persona, cargo], c) => {
      rotular(h, fila + 4, lineaFirma(persona), LETRA.dato, c + 1);
      rotular(h, fila + 5, cargo!, LETRA.dato, c + 1);
    });
  };
  // Shared by both sheets, so the resident signs the settlement and the internal result alike.
  const residente = [firmas.residente, "Residente de obra"];
  hojaCon("Liquidación", "Conciliación de la liquidación", false, estado, [
    residente,
    [firmas.supervisor, "Supervisor / inspector"],
  ]);
  // The footer here is a fixed notice instead of the settlement status, and the supervisor does
  // not sign.
  hojaCon(
    "Resultado interno",
    "Resultado económico — uso interno",
    true,
    "Uso interno: no forma parte de la liquidación del contrato.",
    [residente],
  );
}
