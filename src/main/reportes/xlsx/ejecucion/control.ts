// Los cierres de la obra con su detalle conservado, y la liquidación económica.

import { cargoControl } from "@marevia/shared/texto/ficha-obra";
import { conImpuesto } from "@marevia/shared/texto/internacional";
import { ROT_PEN } from "@marevia/shared/valorizacion/penalidad-periodo";
import { TITULOS_CIERRES, TITULOS_DETALLE_CIERRE } from "@marevia/shared/valorizacion/titulos-periodo";
import { liquidacionPresentada } from "../../../puente/revision/presentada";
import { liquidacionSaldada } from "../../../servicios/cierre/liquidacion-f01";
import { proyectoDe } from "../../../servicios/filas";
import { TITULOS } from "../../claves";
import { seccionInterna, tituloSeccion } from "../../informes/cierre/liquidacion";
import { lineaFirma, rotular } from "../basico";
import type { CtxLibro } from "../contexto";
import { LETRA } from "../estilos";
import { type ColumnaHoja, columnaTitulada, hoja } from "../hoja";

// ——— Cierres ———

const deCierre = columnaTitulada(TITULOS_CIERRES);
/**
 * Titles come from the shared table, so a column here sets only its key, width and type. Changing
 * a title there changes it in this sheet as well.
 */
const deDetalle = columnaTitulada(TITULOS_DETALLE_CIERRE);

/**
 * The draj column has its own title, which reads as "of which", so it must stay right after dr,
 * the amount it breaks down.
 */
const AJUSTES: readonly ColumnaHoja[] = [
  deCierre("aav", 11, "num"),
  deCierre("dav", 11, "num"),
  deCierre("dr", 11, "num"),
  { clave: "draj", titulo: "de ello, ajuste ingresado", ancho: 11, tipo: "num" },
  deCierre("rad", 11, "num"),
];
const ABONO: readonly ColumnaHoja[] = [
  deCierre("detr", 11, "num"),
  deCierre("rigv", 11, "num"),
  deCierre("abono", 12, "num"),
];
/**
 * The order of this list is the order of the printed columns; columns without a type hold text.
 */
const DETALLE: readonly ColumnaHoja[] = [
  deDetalle("per", 8, "int"),
  deDetalle("cod", 10),
  deDetalle("item", 10),
  deDetalle("desc", 36),
  deDetalle("und", 6),
  deDetalle("cvig", 11, "num"),
  deDetalle("pu", 11, "num"),
  deDetalle("cper", 11, "num"),
  deDetalle("cacum", 11, "num"),
  deDetalle("mper", 12, "num"),
  deDetalle("macum", 12, "num"),
  deDetalle("mvig", 12, "num"),
  deDetalle("idc", 18),
];

/**
 * Joins what was stored at each closing with what the engine now reports for the same period, then
 * writes the closings and their detail as two sheets.
 */
export function hojasCierres({ libro, lectura, resultado, ident }: CtxLibro): void {
  const r = resultado();
  const guardados = lectura.db.listado("cierres");
  const controles = new Map(r.cierres.map(control => [control.per, control]));
  // One output row per stored closing, in the order the database lists them. Where both sides have
  // a field, the control's value is the one printed.
  const filas = guardados.map(cierre => ({ ...cierre, ...controles.get(cierre.per ?? 0) }));
  // The optional groups sit inside the list so that they appear next to related amounts: the
  // adjustments before the subtotal, the penalty before the net, the payment breakdown after it. K
  // takes its number type from the project's configuration, so all rows share the same precision.
  const columnasCierre: readonly ColumnaHoja[] = [
    deCierre("per", 8, "int"),
    deCierre("fecha", 13, "fecha"),
    deCierre("version", 18),
    deCierre("mes", 8),
    deCierre("cd", 12, "num"),
    deCierre("gg", 12, "num"),
    deCierre("ut", 12, "num"),
    deCierre("v", 12, "num"),
    deCierre("k", 7, r.config.inei ? "num4" : "num3"),
    deCierre("reaj", 11, "num"),
    deCierre("ddir", 11, "num"),
    deCierre("dmat", 11, "num"),
    deCierre("adir", 11, "num"),
    deCierre("amat", 11, "num"),
    deCierre("rreg", 11, "num"),
    ...(guardados.some(({ aav }) => aav !== null) ? AJUSTES : []),
    deCierre("sub", 12, "num"),
    deCierre("igv", 11, "num"),
    deCierre("tot", 12, "num"),
    deCierre("ret", 11, "num"),
    ...(guardados.some(({ pen }) => pen)
      ? [{ clave: "pen", titulo: ROT_PEN, ancho: 11, tipo: "num" } as const]
      : []),
    deCierre("neto", 12, "num"),
    ...(guardados.some(({ abono }) => abono !== null) ? ABONO : []),
    { clave: "ctrl", titulo: "Control", ancho: 12, tipo: "num" },
    deCierre("resp", 18),
    deCierre("obs", 20),
    deCierre("tipoidx", 11),
    deCierre("cdprog", 12, "num"),
    deCierre("estado", 9),
    deCierre("integ", 10),
  ];
  hoja(libro, "Cierres", "Historial de cierres", ident, columnasCierre, filas);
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
 * The settled figures are worked out first from the stored data, the engine's result and the given
 * date, then passed with that result to liquidacionPresentada, which returns the lines, the status
 * and the signers used below.
 */
export function hojasLiquidacion({ libro, resultado, ident, lectura, hoy }: CtxLibro): void {
  const { filas, estado, firmas } = liquidacionPresentada(
    resultado(),
    liquidacionSaldada(lectura, resultado(), hoy),
  );
  const hojaCon = (
    nombre: string,
    titulo: string,
    interna: boolean,
    pie: string,
    firmantes: readonly string[][],
  ) => {
    // Sections are tested by their raw key and only then given a printed title. conImpuesto is
    // applied to the label alone; the amount passes through untouched.
    const suyas = filas
      .filter(({ seccion }) => seccionInterna(seccion) === interna)
      .map(({ seccion, rotulo, valor }) => ({
        seccion: tituloSeccion(seccion),
        rotulo: conImpuesto(rotulo),
        valor,
      }));
    // An internal sheet with no lines would be just a notice and a signature, so it is not
    // created.
    if (interna && suyas.length === 0) return;
    const h = hoja(libro, nombre, titulo, ident, LIQUIDACION, suyas);
    // rowCount already covers the table rows even though they are built only on writing, so the
    // footer lands below them with one blank row between.
    const fila = h.rowCount + 2;
    rotular(h, fila, pie, LETRA.total);
    // Three rows stay free between the footer and the signature line, leaving room to sign; the
    // role goes directly underneath.
    firmantes.forEach(([persona, cargo], c) => {
      rotular(h, fila + 4, lineaFirma(persona), LETRA.dato, c + 1);
      rotular(h, fila + 5, cargo!, LETRA.dato, c + 1);
    });
  };
  const residente = [firmas.residente, "Residente de obra"];
  // The second signer's role is derived from the project record, while the resident's is fixed
  // text.
  hojaCon("Liquidación", "Conciliación de la liquidación", false, estado, [
    residente,
    [firmas.supervisor, cargoControl(proyectoDe(lectura))],
  ]);
  // Passing true selects the internal sections and also allows the sheet to be left out.
  hojaCon(
    "Resultado interno",
    TITULOS.resultado_interno,
    true,
    "Uso interno: no forma parte de la liquidación del contrato.",
    [residente],
  );
}
