// La valorización propia de cada mayor gasto general o costo directo aprobado.

import type { ResultadoMotor } from "@marevia/engine/tipos";
import { ErrorUsuario } from "@marevia/shared/base/errores";
import { decimalesK } from "@marevia/shared/indices/ka";
import { fechaPe } from "@marevia/shared/norma/plazos-habiles";
import { f2 } from "@marevia/shared/texto/formato-num";
import { mesTexto } from "../../../servicios/contrato/mayores-meses";
import {
  type ComprobanteValorizado,
  motivoSinMayores,
  notaRegimen,
  type ValorizacionMayor,
  valorizacionesMayores,
} from "../../../servicios/contrato/mayores-valorizaciones";
import { clave, type Lectura, type Proyecto, proyectoDe, texto } from "../../../servicios/filas";
import { cifras } from "../../cifras";
import { firmasObra } from "../../firmas";
import { columnas, lista, pares, total, vacia } from "../../lista";
import { celda, nota, seccion } from "../../piezas";

/**
 * Also the answer of porQueNinguna when no particular document was requested.
 */
export const SIN_MAYORES =
  "No hay mayores gastos generales ni costos directos aprobados con su período y su monto.";

/** `firman`: la obra con las personas que firman. */
export function pdfValorizacionMayores(
  sesion: Lectura,
  r: ResultadoMotor,
  hoy: string,
  doc?: string,
  firman: Proyecto | null = proyectoDe(sesion),
): string {
  const todas = valorizacionesMayores(sesion, r, hoy);
  const pedido = texto(doc);
  const pedidas = pedido ? todas.filter(({ cod }) => clave(cod) === clave(pedido)) : todas;
  // A valuation without a number is not printed. The unfiltered pedidas is kept apart because the
  // error message needs the state of those discarded.
  const numeradas = pedidas.filter(({ numero }) => numero !== null);
  if (numeradas.length === 0) throw new ErrorUsuario(porQueNinguna(pedido, pedidas));
  // The signature block is built once and repeated in each valuation, since each one is a document
  // of its own. The first stays on the current sheet; from the second on, i > 0 asks for a new
  // one.
  const firmas = firmasObra(firman);
  return numeradas.map((v, i) => htmlValorizacion(v, i > 0, firmas)).join("");
}

function porQueNinguna(pedido: string, pedidas: readonly ValorizacionMayor[]): string {
  if (!pedido) return SIN_MAYORES;
  // A document expressly left without increases gets its own reason, taken from its state.
  // Otherwise the general requirements are listed, which also covers a code that matched nothing.
  const negada = pedidas.find(({ est }) => est.startsWith("Sin mayores"));
  const motivo = negada
    ? `${motivoSinMayores(negada.est)}.`
    : "debe estar aprobado, con su período (MGG: fecha de aprobación) y un monto acreditado.";
  return `${pedido} no tiene una valorización: ${motivo}`;
}

function htmlValorizacion(v: ValorizacionMayor, enOtraHoja: boolean, firmas: string): string {
  const que = v.tipo === "MGG" ? "Mayores gastos generales" : "Mayores costos directos";
  // The K appears beside the readjustment only under the "kmes" criterion, where a single K serves
  // the whole valuation; under "kgasto" it goes voucher by voucher in the table. The number of
  // decimals depends on v.inei.
  const conK =
    v.criterio.clave === "kmes" && v.kPago !== null ? ` (K ${v.kPago.toFixed(decimalesK(v.inei))})` : "";
  // The state "OK" adds nothing to the note, so it is left out; any other opens the note.
  const estado = v.est === "OK" ? "" : `${v.est}. `;
  // filter(Boolean) removes the extension and the approval when they are empty, so no loose
  // separators remain. The voucher table is left out when the valuation has none.
  const html = [
    pares([
      ["Documento", [v.cod, v.amp && `ampliación ${v.amp}`, v.aprobacion].filter(Boolean).join(" · ")],
      ["Período de la valorización", `${v.per ?? "—"} (${mesTexto(v.mes)})`],
      ["Mes de pago", mesTexto(v.mesPago)],
      ["Criterio de reajuste", v.criterio.rotulo],
    ]),
    v.comprobantes.length > 0 ? tablaComprobantes(v) : "",
    cifras([
      [`${que} (sin IGV)`, v.monto],
      [`Reajuste${conK}`, v.reajuste],
      ["Subtotal", v.sub],
      [`IGV (${f2(v.tasaIgv * 100)} %)`, v.igv],
      ["Total", v.tot, "neto"],
    ]),
    nota(`${estado}${v.criterio.texto} ${notaRegimen(v.regimen)}`),
    firmas,
  ];
  return seccion(v.titulo, html.join(""), enOtraHoja ? "salto" : "");
}

/** El K y el factor de cada comprobante solo se muestran si con ellos se reajusta. */
function tablaComprobantes(v: ValorizacionMayor): string {
  // This flag decides both the extra columns and the extra cells of the total row; the two must
  // change together or the total would no longer line up.
  const conK = v.criterio.clave === "kgasto";
  // The type check turns null and undefined into a dash, where calling toFixed on them would
  // throw.
  const conDecimales = (n: number) => (valor: unknown) =>
    typeof valor === "number" ? valor.toFixed(n) : "—";
  const k = conDecimales(decimalesK(v.inei));
  const delComprobante = columnas<ComprobanteValorizado>(
    ["Comprobante", c => c.ref],
    ["Fecha", c => fechaPe(c.fecha)],
    ["Mes del gasto", c => mesTexto(c.mes)],
    ["Importe reconocido", c => c.base, f2],
  );
  // The payment-month K belongs to the valuation, so its getter ignores the voucher and repeats
  // the same value in each row.
  const delReajuste = columnas<ComprobanteValorizado>(
    ["K del mes del gasto", c => c.kGasto, k],
    ["K del mes de pago", () => v.kPago, k],
    ["Factor", c => c.factor, conDecimales(6)],
    ["Reajuste", c => c.reajuste, f2],
  );
  // The four added columns need four cells: vacia(3) covers both K and the factor, and the
  // readjustment total falls under the last one.
  const reajustado = conK ? [vacia(3), celda(f2(v.reajuste))] : [];
  return lista(conK ? [...delComprobante, ...delReajuste] : delComprobante, [
    ...v.comprobantes,
    total("Total acreditado", celda(f2(v.monto)), ...reajustado),
  ]);
}
