// Los valores que se escriben en el formulario del SEACE.
import { modoDelPeriodo } from "@marevia/engine/compute/modo-cierre";
import type { ResultadoMotor } from "@marevia/engine/tipos";
import { r2 } from "@marevia/shared/base/round";
import { NOMBRE_TIPO_VALORIZACION } from "@marevia/shared/catalogo/rotulos";
import { fechaPe } from "@marevia/shared/norma/plazos-habiles";
import { f2, porcentaje } from "@marevia/shared/texto/formato-num";
import { mesDelPeriodo, mesTexto } from "../contrato/mayores-meses";
import type { ValorizacionMayor } from "../contrato/mayores-valorizaciones";
import { type Lectura, numero, proyectoDe } from "../filas";
import type { TipoValorizacion } from "./expediente-documentos";
import { interesesDelPeriodo, numeroDeIntereses } from "./seace-intereses";
import { valorizacionesIndependientes } from "./valorizaciones-independientes";
import {
  type BloqueValorizacion,
  type DelReajuste,
  nombreBloque,
  type ValorizacionPorTipo,
} from "./valorizaciones-independientes-tipos";

export interface CampoFicha {
  campo: string;
  valor: string;
}
/**
 * Pairs rather than an object, because the order here is the order of the lines in the sheet.
 */
type Campos = readonly (readonly [campo: string, valor: string])[];

export const mesDeLaObra = (sesion: Lectura, per: number): string =>
  mesTexto(mesDelPeriodo(proyectoDe(sesion) ?? {}, per));

const monto = (v: unknown): number => numero(v) ?? 0;
/**
 * Half a cent is the threshold: 0.004 would print as 0.00 and is not worth a line, while 0.005 is.
 * The sign does not matter.
 */
const notable = (v: unknown): boolean => Math.abs(monto(v)) >= 0.005;

interface DeQueTrata {
  tipo: TipoValorizacion;
  per: number;
  mayor: ValorizacionMayor | null;
  /** Con el contrato de ese mes: su avance es sobre él. */
  delMes: ResultadoMotor;
}

/**
 * Picks the fields by kind of valuation. A given mayor wins over the type; next come the interests
 * (IL), and the rest share the period fields. OP adds the whole-work figures, which are read from
 * delMes and not from r, so their percentages rest on that month's budget.
 */
export function fichaSeace(
  sesion: Lectura,
  r: ResultadoMotor,
  { tipo, per, mayor, delMes }: DeQueTrata,
  bloque: BloqueValorizacion | null,
): CampoFicha[] {
  const campos: Campos = [
    ["Tipo de valorización", `${tipo} · ${NOMBRE_TIPO_VALORIZACION[tipo]}`],
    ...(mayor
      ? deMayores(sesion, mayor, per)
      : tipo === "IL"
        ? deIntereses(sesion, per)
        : [
            ...deValorizacion(sesion, r, per, bloque),
            ...(tipo === "OP" ? deLaObra(delMes, per, bloque) : []),
          ]),
  ];
  return campos.map(([campo, valor]) => ({ campo, valor }));
}

function deMayores(sesion: Lectura, v: ValorizacionMayor, per: number): Campos {
  // An empty amp adds no parenthesis, and a blank approval is filtered out so that no loose
  // separator remains.
  const documento = [v.cod + (v.amp && ` (ampliación ${v.amp})`), v.aprobacion].filter(Boolean).join(" · ");
  return [
    ["N° de valorización", String(v.numero ?? "—")],
    ["Documento", documento],
    ["Período", `${per} (${mesDeLaObra(sesion, per)})`],
    ["Monto (sin IGV)", f2(v.monto)],
    ["Reajuste", `${f2(v.reajuste)} (${v.criterio.rotulo})`],
    ["Subtotal", f2(v.sub)],
    [`IGV (${porcentaje(v.tasaIgv)})`, f2(v.igv)],
    ["Total", f2(v.tot)],
  ];
}

function deIntereses(sesion: Lectura, per: number): Campos {
  // A late payment whose interest is null still counts in the number of payments but adds zero to
  // the amount. A valuation number of 0 is shown as a dash.
  const filas = interesesDelPeriodo(sesion, per);
  return [
    ["N° de valorización", String(numeroDeIntereses(sesion, per) || "—")],
    ["Período", `${per} (${mesDeLaObra(sesion, per)})`],
    ["Pagos tardíos que generan intereses", String(filas.length)],
    ["Intereses legales", f2(r2(filas.reduce((s, { interes }) => s + (interes ?? 0), 0)))],
    ["IGV", "No lo calcula el programa: confirme el tratamiento tributario de los intereses con su contador"],
  ];
}

function deValorizacion(
  sesion: Lectura,
  r: ResultadoMotor,
  per: number,
  bloque: BloqueValorizacion | null,
): Campos {
  // Periods start at 1 and the calendar array at 0. If the row or one of its dates is missing, the
  // period is printed without the range of days.
  const { ini, fin } = r.calendario[per - 1] ?? {};
  const fechas = ini && fin ? `, del ${fechaPe(ini)} al ${fechaPe(fin)}` : "";
  return [
    ["Período", `${per} (${mesDeLaObra(sesion, per)})${fechas}`],
    ...(bloque ? delBloque(bloque, valorizacionesIndependientes(sesion, r)) : delCalendario(r, per)),
  ];
}

/** Sin ella, lo declarado no suma el subtotal. */
const deRegularizacion = (regularizacion: number): Campos =>
  notable(regularizacion) ? [["Regularización de reajuste", f2(regularizacion)]] : [];

/**
 * Used in the declared lines when the adjustment is left for the liquidation; the real amounts
 * then go to the informative lines.
 */
const SIN_REAJUSTE: DelReajuste = { reaj: 0, deducciones: 0, otros: 0 };
/** El reajuste que se paga en la liquidación no entra en el subtotal. */
const informativo = ({ reaj, deducciones, otros }: DelReajuste): Campos => [
  ["Reajuste informativo (se paga en la liquidación)", f2(reaj)],
  ["Deducciones informativas (se pagan en la liquidación)", f2(deducciones)],
  ["Regularización informativa (se paga en la liquidación)", f2(otros)],
];

/** Cuando las modificaciones se valorizan por separado. */
function delBloque(bloque: BloqueValorizacion, independientes: ValorizacionPorTipo): Campos {
  // The penalty is added to otros for the regularisation line and then printed on its own line, so
  // the two still net to otros: with otros at -30 and pen at 50, the sheet shows 20 of
  // regularisation and 50 of penalty. An undefined pen means no penalty line, whereas a pen of 0
  // does print one.
  const { pen, info } = bloque;
  const aviso = independientes.activo ? independientes.aviso : undefined;
  return [
    ["N° de valorización", String(bloque.numero)],
    ["Valorización", `${nombreBloque(bloque)} · ${bloque.titulo}`],
    ["Valorización (sin IGV)", f2(bloque.v)],
    ["Reajuste", f2(bloque.reaj)],
    ["Deducciones de reajuste", f2(bloque.deducciones)],
    ["Amortizaciones", f2(bloque.amortizaciones)],
    ...deRegularizacion(r2(bloque.otros + (pen ?? 0))),
    ...(pen === undefined ? [] : ([["Penalidad del período (antes del IGV)", f2(pen)]] satisfies Campos)),
    ...(info ? informativo(info) : []),
    ...(aviso ? ([["Revisar", aviso]] satisfies Campos) : []),
    ["Subtotal", f2(bloque.sub)],
    ["IGV", f2(bloque.igv)],
    ["Total", f2(bloque.tot)],
  ];
}

/**
 * Reads the same kind of fields from the month's calendar row, when there is no separate block.
 * Missing amounts count as zero in the sums, which are rounded once at the end.
 */
function delCalendario(r: ResultadoMotor, per: number): Campos {
  const fila = r.calendario[per - 1];
  const sumar = (...montos: unknown[]) => r2(montos.reduce<number>((s, v) => s + monto(v), 0));
  const pen = numero(fila?.pen);
  const { penAntesIgv, reajDif } = modoDelPeriodo(r, per);
  // Null is kept apart from zero: a penalty of 0 in this mode still prints its line and the
  // taxable base, but a missing one prints neither. With a subtotal of 1,000 and a penalty of 50,
  // the base shown is 950.
  const antesDelIgv = pen !== null && penAntesIgv;
  const reajuste = {
    reaj: monto(fila?.reaj),
    deducciones: sumar(fila?.ddir, fila?.dmat, fila?.dav, fila?.dr),
    otros: monto(fila?.rreg),
  };
  // When reajDif is set, the declared adjustment, deductions and regularisation become zero and
  // the true figures are listed as informative, so the declared lines do not include amounts
  // absent from the subtotal.
  const { reaj, deducciones, otros } = reajDif ? SIN_REAJUSTE : reajuste;
  return [
    ["N° de valorización", String(per)],
    ["Valorización (sin IGV)", f2(fila?.v)],
    ["Reajuste", f2(reaj)],
    ["Deducciones de reajuste", f2(deducciones)],
    ["Amortizaciones", f2(sumar(fila?.adir, fila?.amat, fila?.aav))],
    ...deRegularizacion(otros),
    ...(reajDif ? informativo(reajuste) : []),
    ["Subtotal", f2(fila?.sub)],
    ...(antesDelIgv
      ? ([
          ["Penalidad del período (antes del IGV)", f2(pen)],
          ["Base imponible del IGV (subtotal − penalidad)", f2(r2(monto(fila?.sub) - pen))],
        ] satisfies Campos)
      : []),
    ["IGV", f2(fila?.igv)],
    ["Total", f2(fila?.tot)],
  ];
}

/** Lo que solo se declara con la valorización de la obra principal. */
function deLaObra(r: ResultadoMotor, per: number, bloque: BloqueValorizacion | null): Campos {
  // The row is the month's total, while the block, if there is one, covers just the main work;
  // several labels below depend on that difference.
  const fila = r.calendario[per - 1];
  const { cd: directo, gg, ut } = r.presupuesto.vigente;
  const cd = monto(directo);
  // Turns direct cost into a valued amount by adding overheads and profit in the proportion they
  // have in the budget. With cd 1,000, gg 100 and ut 50 the factor is 1.15, so a programmed direct
  // cost of 200 is declared as 230. A zero cd leaves the factor at 1.
  const factor = cd === 0 ? 1 : 1 + monto(gg) / cd + monto(ut) / cd;
  const avance = (acumulado: unknown) => {
    const valor = numero(acumulado);
    // Accumulated direct cost over the budget's direct cost. Without a budget or an accumulated
    // figure it passes null instead of dividing.
    return porcentaje(cd === 0 || valor === null ? null : valor / cd);
  };
  // Stays null when the programme has no figure, so that missing data is not turned into a
  // programmed amount of zero.
  const programado = numero(fila?.cdp);
  const si = (cumple: boolean, campo: string, valor: unknown): Campos => (cumple ? [[campo, f2(valor)]] : []);
  // A month total that differs from the block's by half a cent or more shows that other valuations
  // share the period. The total is then listed too and the net payment is labelled as the
  // period's.
  const conOtras = bloque !== null && notable(monto(fila?.tot) - bloque.tot);
  // The penalty goes here just when it is not deducted before the IGV; in the other mode it
  // belongs with the valuation fields above the tax.
  return [
    ...si(conOtras, "Total del período (con las demás valorizaciones del período)", fila?.tot),
    ...si(notable(fila?.ret), "Retención de garantía", fila?.ret),
    ...si(notable(fila?.pen) && !modoDelPeriodo(r, per).penAntesIgv, "Penalidad del período", fila?.pen),
    ...si(
      monto(fila?.penPend) >= 0.005,
      "Penalidad del período que no cupo en el pago (se descuenta en la liquidación)",
      fila?.penPend,
    ),
    // Puede pasar del total de la obra principal: es el del mes.
    [conOtras ? "Neto a pagar del período" : "Neto a pagar", f2(fila?.neto)],
    ["% de avance físico acumulado programado", avance(fila?.cdpa)],
    ["% de avance físico acumulado ejecutado", avance(fila?.cdea)],
    [
      "Monto valorizado programado del período (sin IGV)",
      f2(programado === null ? null : r2(programado * factor)),
    ],
  ];
}
