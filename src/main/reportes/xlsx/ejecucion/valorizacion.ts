// La valorización del período de corte: sus partidas, su resumen y las firmas.
import { modoValorizacion } from "@marevia/engine/compute/modo-cierre";
import { etiquetasValorizacion } from "@marevia/shared/indices/ka";
import { f2 } from "@marevia/shared/texto/formato-num";
import { conImpuesto } from "@marevia/shared/texto/internacional";
import {
  muestraAbono,
  ROTULO_ABONO,
  ROTULO_RETENCION_IGV,
  rotuloDetraccion,
} from "@marevia/shared/texto/moneda";
import { esNumeroFinito, motivoFila } from "@marevia/shared/texto/valor-motivo";
import { lineasAjustesV2 } from "@marevia/shared/valorizacion/ajustes-v2";
import { lineaMmPendiente, notasMmPendiente } from "@marevia/shared/valorizacion/mm-pendiente";
import { lineasPenalidad } from "@marevia/shared/valorizacion/penalidad-periodo";
import { lineasReajustePropio } from "../../../servicios/indices/reajuste-formulas";
import { proyectoDelPeriodo } from "../../../servicios/periodos-cerrados";
import { conSubpPorCod, titulos } from "../../../servicios/presupuesto/titulos-periodo";
import { TITULOS_XLSX } from "../../claves";
import { MONTOS, porTitulos } from "../../informes/ejecucion/valorizacion";
import { firmasHoja, fx, rotular } from "../basico";
import type { CtxLibro } from "../contexto";
import type { Estilo } from "../documento";
import { estilar, FMT, LETRA } from "../estilos";
import { type ColumnaHoja, hoja, valor } from "../hoja";
import { hojaIndependientes } from "./independientes";

/**
 * Writes the valuation sheet of the cut-off period: its items grouped under titles, the summary of
 * amounts below them and the signatures. The engine result supplies the figures, while the reading
 * session supplies titles and project data. The summary starts from the last row of the table, so
 * the table must be complete first. Some cells carry formulas that name columns by letter (G, O),
 * which ties them to the order of these columns. The sheet of independent valuations is requested
 * last, on the same book.
 */
const COLUMNAS: readonly ColumnaHoja[] = [
  { clave: "item", titulo: "Ítem", ancho: 9 },
  { clave: "cod", titulo: "Código", ancho: 9 },
  { clave: "desc", titulo: "Descripción", ancho: 36 },
  { clave: "und", titulo: "Und.", ancho: 6 },
  { clave: "cvig", titulo: "Cant. vigente", ancho: 11, tipo: "num" },
  { clave: "pu", titulo: "PU", ancho: 10, tipo: "num" },
  { clave: "mvig", titulo: "Monto vigente", ancho: 13, tipo: "num" },
  { clave: "cant_ant", titulo: "Cant. anterior", ancho: 11, tipo: "num" },
  { clave: "cant_act", titulo: "Cant. actual", ancho: 11, tipo: "num" },
  { clave: "cant_acum", titulo: "Cant. acumulada", ancho: 11, tipo: "num" },
  { clave: "saldo", titulo: "Saldo", ancho: 10, tipo: "num" },
  { clave: "pav", titulo: "% avance", ancho: 9, tipo: "pct" },
  { clave: "m_ant", titulo: "Monto anterior", ancho: 13, tipo: "num" },
  { clave: "m_act", titulo: "Monto actual", ancho: 13, tipo: "num" },
  { clave: "m_acum", titulo: "Monto acumulado", ancho: 13, tipo: "num" },
  { clave: "est", titulo: "Estado", ancho: 16 },
];

export function hojaValorizacion(c: CtxLibro): void {
  const { libro, lectura, ident } = c;
  const { valorizacion, config } = c.resultado();
  const { titulo, lineas } = valorizacion;
  const filas = porTitulos(conSubpPorCod(lectura, lineas, config.corte), titulos(lectura, config.corte));
  const nombre = titulo || TITULOS_XLSX.valorizacion;
  const h = hoja(libro, "Valorización", nombre, ident, COLUMNAS, filas, {
    totales: MONTOS,
    sangria: "desc",
    // G is Monto vigente and O is Monto acumulado: in row 9, with 200 and 50, the formula gives
    // 0.25. The test for zero avoids a division error, and the computed pav goes along as the
    // cell's result. Returning {} sets no formula for the row.
    formulaFila: ({ pav }, fila, _, ultima) =>
      ultima > 0 && esNumeroFinito(pav) ? { pav: fx(`IF(G${fila}=0,"",O${fila}/G${fila})`, pav) } : {},
  });
  escribirResumen(c, h);
  hojaIndependientes(c);
}

function escribirResumen({ lectura, resultado }: CtxLibro, h: ReturnType<typeof hoja>): void {
  const r = resultado();
  const { valorizacion } = r;
  const resumen: Readonly<Record<string, unknown>> = valorizacion.resumen;
  const { corte } = r.config;
  const proyecto = proyectoDelPeriodo(lectura, corte);
  // Periods count from 1 and the array from 0, so cut-off 3 reads calendario[2]. Without a numeric
  // cut-off there is no period, and the blocks that depend on it are skipped or get undefined.
  const periodo = typeof corte === "number" ? r.calendario[corte - 1] : undefined;
  const { inei, penAntesIgv } = modoValorizacion(r);
  const motivo = motivoFila(periodo ?? resumen);

  // Leaves two empty rows under the table. From here on, only linea moves this cursor.
  let fila = h.rowCount + 3;
  // Puts the amount in column G and returns its row, which later formulas use to refer to it.
  const linea = (
    rotulo: string,
    dato?: unknown,
    { numFmt = FMT.num, font = LETRA.dato }: { numFmt?: string; font?: Estilo["font"] } = {},
  ): number => {
    rotular(h, fila, conImpuesto(rotulo), font, 3);
    const celda = h.getCell(`G${fila}`);
    celda.value = valor(dato, "num", motivo);
    estilar(celda, { numFmt, font, alignment: { horizontal: "right" } });
    return fila++;
  };
  const negrita = { font: LETRA.total };
  linea("Resumen", null, negrita);

  // Row of the "sub" line, kept for the formula of the taxable base; that key has to come earlier
  // in the labels than the penalty lines that use it.
  let subtotal = 0;
  for (const [clave, rotulo, decimales] of etiquetasValorizacion(inei)) {
    const penalidad = lineasPenalidad(clave, periodo, penAntesIgv, resumen.sub);
    for (const { clave: cual, rotulo: suyo, valor: monto } of penalidad.antes) {
      const n = linea(suyo, monto);
      // The base is the subtotal minus the line directly above. With the subtotal in row 40 and
      // the penalty in 43, row 44 gets ROUND(G40-G43,2). Inserting a line between the penalty and
      // the base would subtract the wrong cell. A null amount keeps what linea wrote.
      if (cual === "bimp" && monto !== null)
        h.getCell(`G${n}`).value = fx(`ROUND(G${subtotal}-G${n - 1},2)`, monto);
    }
    // Adjustments are listed just above the subtotal, so they must be written before its own line.
    if (clave === "sub") for (const ajuste of lineasAjustesV2(periodo)) linea(ajuste.rotulo, ajuste.valor);
    const numFmt = decimales === 3 ? FMT.num3 : decimales === 4 ? FMT.num4 : FMT.num;
    // Spreading false adds nothing, so only "neto" gets the bold font.
    const n = linea(rotulo, resumen[clave], { numFmt, ...(clave === "neto" && negrita) });
    if (clave === "sub") subtotal = n;
    for (const resto of penalidad.despues) linea(resto.rotulo, resto.valor);
    if (clave === "reaj")
      for (const propio of lineasReajustePropio(r, periodo)) linea(propio.rotulo, propio.valor);
  }
  if (periodo && muestraAbono(periodo)) {
    linea(rotuloDetraccion(proyecto), periodo.detr);
    // Tested against undefined and not for truth, so a retention of zero still gets its line.
    if (periodo.rigv !== undefined) linea(ROTULO_RETENCION_IGV, periodo.rigv);
    linea(ROTULO_ABONO, periodo.abono, negrita);
  }
  const pendiente = lineaMmPendiente(valorizacion);
  if (pendiente) {
    linea(pendiente.rotulo, pendiente.valor);
    linea(pendiente.nota ?? "");
  }
  for (const { cod, texto } of notasMmPendiente(valorizacion.lineas, f2)) linea(`${cod}: ${texto}`);
  // The cursor is already on the next free row; adding 3 leaves three blank rows for signing.
  firmasHoja(h, fila + 3, proyecto, ["C", "H"]);
}
