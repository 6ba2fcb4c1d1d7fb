// Columnas de Avances, Costos, Cobros, Bitácora, Controles de calidad, Supervisión, Cierres y Registro.

import { decimalesKDelPeriodo, rotuloKDePeriodos } from "@marevia/shared/indices/ka";
import { refAvanceVisible } from "@marevia/shared/texto/ref-avance";
import { ROT_PEN } from "@marevia/shared/valorizacion/penalidad-periodo";
import { TITULOS_CIERRES, TITULOS_DETALLE_CIERRE } from "@marevia/shared/valorizacion/titulos-periodo";
import type { ColumnaGrilla, FilaGrilla } from "../grilla/tipos";
import { formatoK } from "../textos/k";
import { columnaDescPartida, columnaSimple, columnasDe, columnaTitulada, type Distribuciones } from "./base";

/**
 * Gives the CSS class for a state cell, and the avances layout attaches it to its estado column.
 * The comparison is strict and case-sensitive, so only the exact text "Borrador" gets est-rev;
 * another state, an empty cell or a non-string value returns undefined and adds no class. The
 * parameter is unknown because cell values arrive untyped, and the strict comparison needs no
 * conversion first. If the wording of that state changes in the data, this literal has to change
 * with it, or drafts lose their mark without any error.
 */
const claseBorrador = (estado: unknown) => (estado === "Borrador" ? "est-rev" : undefined);

/**
 * The part of a closed-period row that decides how K is shown. Grid rows are cast to it in
 * kDelPeriodo and conTituloK, and a cast checks nothing at run time, so both levels are optional
 * and a row may arrive without modo. The flag belongs to each row, not to the list: with K =
 * 1.0234567, a row with inei true shows 1.0235 and one with inei false shows 1.023, even side by
 * side in one table. Renaming modo or inei in the stored rows would not be caught by the compiler
 * here.
 */
type PeriodoCerrado = { modo?: { inei?: boolean } };
// Una lista de cierres mezcla períodos con factores del INEI (4 decimales) y con fórmula (3).
const kDelPeriodo = (k: unknown, fila: FilaGrilla) =>
  formatoK(k, decimalesKDelPeriodo(fila as PeriodoCerrado));

/** El título de K dice con qué coeficiente se valorizaron los períodos cerrados. */
export const conTituloK = (
  columnas: readonly ColumnaGrilla[],
  filas: readonly FilaGrilla[],
  inei?: boolean,
): ColumnaGrilla[] =>
  columnas.map(columna =>
    columna.campo === "k"
      ? { ...columna, titulo: rotuloKDePeriodos(filas as readonly PeriodoCerrado[], inei) }
      : columna,
  );

/** El supervisor revisa los avances: solo cambia su estado. */
export const soloEstado = (columnas: readonly ColumnaGrilla[]): ColumnaGrilla[] =>
  columnas.map(columna =>
    columna.entrada && columna.campo !== "estado"
      ? { ...columna, bloqueada: true, origen: "con su rol los avances se aprueban, no se cambian" }
      : columna,
  );

/**
 * Builder bound to the shared titles of the closings table; each call adds the field, type, width
 * and optional extras. Columns of cierres whose heading is not taken from that table, such as
 * draj, pen, ctrl, ctrlv and avq, go through columnaSimple with their own title. The K column made
 * with it carries kDelPeriodo as its formatter because the number of decimals varies by row, which
 * a fixed dec could not express. Its heading can later be replaced by conTituloK, which finds the
 * column by the field name "k", so that name must stay.
 */
const deCierre = columnaTitulada(TITULOS_CIERRES);
/**
 * The same kind of builder, bound to the titles of the closing detail instead. The two are kept
 * apart because both layouts use some of the same field names, per among them, and each must read
 * its heading from its own table. In cierredetalle only clave bypasses it: that column is marked
 * oculta and brings its own title. Of the amounts there, just mper asks for a total; the
 * accumulated macum and the current mvig do not, so a new amount column needs a deliberate choice
 * about total.
 */
const deDetalle = columnaTitulada(TITULOS_DETALLE_CIERRE);

/**
 * Keys are the layout names by which COLUMNAS_GRILLA is indexed; satisfies checks the shape yet
 * keeps those literal keys, so a misspelt name fails to compile. Inside columnasDe, c(...) asks
 * for a field of the named table, while columnaSimple spells out title and type for the rest. The
 * layout name and the table may differ: infobras_avance uses val_estado, the source of f_infobras
 * and f_12b. No layout may repeat a field or mark more than one column crecer. A key also used by
 * the later COLUMNAS_CIERRE would be replaced in the merge.
 */
export const COLUMNAS_EJECUCION = {
  avances: columnasDe("avances", c => [
    c("ref", 8, { formato: refAvanceVisible }),
    c("fecha", 11),
    c("par", 9),
    columnaDescPartida(28, true),
    c("cant", 10),
    c("estado", 10, { clase: claseBorrador }),
    c("resp", 14),
    c("doc", 16),
    c("asiento", 9),
    columnaSimple("per", "Período", "int", 8),
    columnaSimple("pu", "PU contractual", "num", 11),
    columnaSimple("cvig", "Cantidad vigente", "num", 11),
    columnaSimple("acum", "Acumulado aprobado", "num", 11),
    columnaSimple("cval", "Cantidad valorizable", "num", 11),
    columnaSimple("cd", "CD partida-período", "num", 12, { total: true }),
    columnaSimple("val", "Validación", "estado", 15),
  ]),
  costos: columnasDe("costos", c => [
    c("ref", 8),
    c("fecha", 11),
    c("tipo", 13),
    c("importe", 13, { total: true }),
    c("doc", 24, { crecer: true }),
    c("par", 10),
    columnaDescPartida(26),
    columnaSimple("per", "Período", "int", 8),
    c("posterior", 9),
    columnaSimple("est", "Estado", "estado", 15),
  ]),
  cobros: columnasDe("cobros", c => [
    c("ref", 8),
    c("fecha", 11),
    c("per", 8, { titulo: "Val. N°" }),
    c("concepto", 22),
    c("importe", 13, { total: true }),
    c("doc", 24, { crecer: true }),
    c("pagador", 18),
    c("estado", 11),
    c("vence", 12),
    columnaSimple("val", "Validación", "estado", 15),
  ]),
  bitacora: columnasDe("bitacora", c => [
    c("ref", 8),
    c("fecha", 11),
    c("frente", 14),
    c("tipo", 11),
    c("hechos", 40, { crecer: true }),
    c("sust", 16),
    c("resp", 14),
    c("rol", 12),
    c("accion", 24),
    c("fobj", 11),
    c("estado", 10),
    c("titulo", 28),
    c("tipo_cdi", 30),
    c("asiento", 8),
    c("fecha_asiento", 11),
    c("enlazado", 9),
    c("estado_cdi", 10),
    columnaSimple("est", "Control", "estado", 18),
  ]),
  val_estado: columnasDe("val_estado", c => [
    c("per", 6),
    c("f_presenta", 10),
    columnaSimple("lim_presentacion", "Límite de presentación", "fecha", 10),
    c("f_informe", 10),
    columnaSimple("lim_informe", "Límite del informe", "fecha", 10),
    columnaSimple("neto", "Neto", "num", 11),
    c("observado", 11),
    columnaSimple("no_cuestionado", "No cuestionado", "num", 11),
    c("f_subsana", 10),
    c("estado", 11),
    columnaSimple("lim_pago", "Límite de pago", "fecha", 10),
    columnaSimple("pagado", "Pagado", "num", 11),
    c("version", 6),
    c("motivo", 18),
    columnaSimple("est", "Estado del control", "estado", 30),
  ]),
  sup_revision: columnasDe("sup_revision", c => [
    columnaSimple("cod", "Partida", "texto", 9),
    columnaSimple("desc", "Descripción", "texto", 28, { crecer: true }),
    columnaSimple("und", "Und.", "texto", 5),
    columnaSimple("cant", "Metrado del residente", "num", 11),
    c("cant_verif", 11),
    columnaSimple("pu", "PU", "num", 10),
    columnaSimple("monto", "Monto del período", "num", 12, { total: true }),
    columnaSimple("montoVerif", "Monto verificado", "num", 12, { total: true }),
    columnaSimple("dif", "Diferencia", "num", 11, { total: true }),
    c("estado", 11),
    c("obs", 30),
  ]),
  ensayos: columnasDe("ensayos", c => [
    c("ref", 7),
    c("fecha", 10),
    columnaSimple("per", "Período", "int", 7),
    c("par", 9),
    c("elemento", 18),
    c("tipo", 24, { crecer: true }),
    c("norma", 14),
    c("resultado", 18),
    c("conforme", 11),
    c("lab", 16),
    c("certificado", 14),
    columnaSimple("est", "Control", "estado", 18),
  ]),
  factores_inei: columnasDe("factores_inei", c => [
    c("mes", 9),
    c("factor", 10),
    c("factor_mo", 10),
    c("rj", 24, { crecer: true }),
  ]),
  regularizaciones: columnasDe("regularizaciones", c => [
    c("origen", 9),
    c("cobro", 10),
    c("monto", 13),
    c("fecha", 10),
    c("doc", 18, { crecer: true }),
  ]),
  infobras_avance: columnasDe("val_estado", c => [
    columnaSimple("per", "Período", "int", 7),
    columnaSimple("mes", "Mes", "texto", 7),
    columnaSimple("progExpPct", "Programado (expediente)", "pct", 10),
    columnaSimple("progVigPct", "Actualizado (vigente)", "pct", 10),
    columnaSimple("realPct", "Real (valorizado)", "pct", 10),
    columnaSimple("real", "Real (CD)", "num", 12),
    columnaSimple("financieroPct", "Financiero", "pct", 10),
    columnaSimple("financiero", "Financiero", "num", 12),
    columnaSimple("limInfobras", "INFOBRAS hasta", "fecha", 10),
    c("f_infobras", 10),
    columnaSimple("limF12b", "12-B hasta", "fecha", 10),
    c("f_12b", 10),
  ]),
  inv_componentes: columnasDe("inv_componentes", c => [
    c("comp", 20),
    c("monto", 13, { total: true }),
    c("doc", 20, { crecer: true }),
  ]),
  problematica: columnasDe("problematica", c => [
    c("per", 7),
    c("categoria", 18),
    c("detalle", 40, { crecer: true }),
    c("accion", 28),
  ]),
  cierres: [
    deCierre("per", "int", 7),
    deCierre("fecha", "fechahora", 15),
    deCierre("version", "texto", 14),
    deCierre("mes", "texto", 8),
    deCierre("cd", "num", 12),
    deCierre("gg", "num", 11),
    deCierre("ut", "num", 11),
    deCierre("v", "num", 12),
    deCierre("k", "num", 9, { formato: kDelPeriodo }),
    deCierre("reaj", "num", 11),
    deCierre("ddir", "num", 11),
    deCierre("dmat", "num", 11),
    deCierre("adir", "num", 11),
    deCierre("amat", "num", 11),
    deCierre("rreg", "num", 11),
    deCierre("aav", "num", 11),
    deCierre("dav", "num", 11),
    deCierre("dr", "num", 11),
    columnaSimple("draj", "de ello, ajuste de retención ingresado", "num", 12),
    deCierre("rad", "num", 12),
    deCierre("sub", "num", 12),
    deCierre("igv", "num", 11),
    deCierre("tot", "num", 12),
    deCierre("ret", "num", 11),
    columnaSimple("pen", ROT_PEN, "num", 12, { siDatos: true }),
    deCierre("neto", "num", 12),
    deCierre("detr", "num", 11, { siDatos: true }),
    deCierre("rigv", "num", 11, { siDatos: true }),
    deCierre("abono", "num", 12, { siDatos: true }),
    columnaSimple("ctrl", "Suma de control", "num", 12, {
      ayuda: "Permite detectar cambios posteriores al cierre. No es una firma.",
    }),
    deCierre("resp", "texto", 16),
    deCierre("obs", "texto", 20),
    deCierre("tipoidx", "texto", 11),
    deCierre("cdprog", "num", 12),
    deCierre("estado", "estado", 12),
    columnaSimple("ctrlv", "Suma de control actual", "num", 12),
    deCierre("integ", "estado", 12),
    columnaSimple("avq", "Avances vs cierre", "estado", 15),
  ],
  cierredetalle: [
    deDetalle("per", "int", 7),
    deDetalle("cod", "codigo", 10),
    deDetalle("item", "codigo", 10),
    deDetalle("desc", "texto", 36, { crecer: true }),
    deDetalle("und", "texto", 6),
    deDetalle("cvig", "num", 11),
    deDetalle("pu", "num", 11),
    deDetalle("cper", "num", 11),
    deDetalle("cacum", "num", 11),
    deDetalle("mper", "num", 12, { total: true }),
    deDetalle("macum", "num", 12),
    deDetalle("mvig", "num", 12),
    deDetalle("idc", "texto", 14),
    columnaSimple("clave", "Clave", "texto", 14, { oculta: true }),
  ],
  registro: [
    columnaSimple("fecha", "Fecha y hora", "fechahora", 16),
    columnaSimple("accion", "Acción", "texto", 26),
    columnaSimple("per", "Período", "mix", 8, { dec: 0 }),
    columnaSimple("usuario", "Usuario", "texto", 16),
    columnaSimple("detalle", "Detalle", "texto", 70, { crecer: true }),
  ],
} satisfies Distribuciones;
