// El cuadro F-01: junta los conceptos, los cobros y sus totales, y concilia su saldo con el del motor.
import { modoDelPeriodo } from "@marevia/engine/compute/modo-cierre";
import type { ResultadoMotor } from "@marevia/engine/tipos";
import { importeVisible } from "@marevia/shared/base/centimos";
import { estadoDeLiquidacion } from "@marevia/shared/norma/estado-tramite";
import { type ConRegimen, claveRegimen } from "@marevia/shared/norma/regimen";
import { f2 } from "@marevia/shared/texto/formato-num";
import { simboloMoneda } from "@marevia/shared/texto/moneda";
import { valorOMotivo } from "@marevia/shared/texto/valor-motivo";
import { fielCumplimientoVigente } from "../contrato/garantias";
import { porEscritura } from "../contrato/observar";
import { type Lectura, leerProyecto, numero, texto } from "../filas";
import { tramiteVigente } from "./constatacion";
import { cuentaMancomunada } from "./cuenta-mancomunada";
import {
  avisoMoraSinCulminacion,
  avisoPeriodosAbiertos,
  avisoRegularizacionSinCobrar,
} from "./liquidacion-abiertos";
import { type CobrosF01, cobrosF01 } from "./liquidacion-cobros";
import { conceptosConIgv } from "./liquidacion-con-igv";
import { type ConceptoF01, type CtxF01, contextoF01, notable, sumar } from "./liquidacion-contexto";
import type { AFavor, FilaF01, GarantiaF01, ImportesF01, LiquidacionF01 } from "./liquidacion-tipos";
import { conceptosTrasIgv } from "./liquidacion-tras-igv";

/**
 * Shown as the reason when the version is not 2, together with migrar, so the user learns where
 * the version 1 balance is and how to obtain this table.
 */
const MOTIVO_V1 =
  "La versión de cálculo 1 no calcula la liquidación del contrato (F-01): penalidades, mayores gastos generales, intereses legales ni saldo de gastos generales (decisión D-01). El saldo de la versión 1 está en «Liquidación»: saldo antes de adelantos, amortización pendiente de adelantos, su reajuste y saldo neto después de adelantos. Para el F-01, use «Migrar a la versión 2» en Proyecto.";

/**
 * Two conditions decide whether there is a table, and their order matters: the calculation version
 * first, then whether anything has been valued. A missing or non-numeric accumulated valuation
 * counts as 0 and also stops here. Even an empty result carries the IGV rate and the template, so
 * its shape does not change.
 */
export const cuadroF01 = porEscritura((sesion: Lectura, r: ResultadoMotor, hoy: string): LiquidacionF01 => {
  const { txt, monto, proyecto } = leerProyecto(sesion);
  const tasaIgv = monto("igv");
  const plantilla = claveRegimen(proyecto) === "Privado" ? "privado" : "publico";
  const vacio = { ...VACIO, tasaIgv, plantilla } as const;
  if (txt("version_calculo") !== "2") return { ...vacio, motivo: MOTIVO_V1, migrar: true };
  if ((numero(r.liquidacion.valores.valorizacionAcum) ?? 0) <= 0)
    return { ...vacio, motivo: "Sin valorizaciones cerradas." };
  return armar(contextoF01(sesion, r, hoy), vacio);
});

/** El contrato terminó de pagarse. */
export function liquidacionSaldada(sesion: Lectura, r: ResultadoMotor, hoy: string): boolean {
  // aplica has to be checked first: an empty table has a balance of 0 and would otherwise pass the
  // balance condition.
  const { aplica, saldo } = cuadroF01(sesion, r, hoy);
  return aplica && sePago(sesion, saldo);
}

/**
 * Needs both conditions: a balance of zero alone does not mean paid, nor does the state of the
 * procedure while an amount remains. armar and conciliar use this same test, so the retention and
 * its reconciliation line disappear together.
 */
const sePago = (sesion: Lectura, saldo: number): boolean =>
  !notable(saldo) && estadoDeLiquidacion(tramiteVigente(sesion)) === "Pagada";

/**
 * Base for both outcomes: cuadroF01 returns it with a reason, and armar spreads it and replaces
 * what it calculates. The rate and the template are left out of the type because they depend on
 * the project.
 */
const VACIO: Omit<LiquidacionF01, "tasaIgv" | "plantilla"> = {
  ...{ aplica: false, motivo: "", migrar: false, filas: [] },
  ...{ netoCalculado: 0, netoValorizado: 0, cobrado: 0, saldo: 0 },
  aFavor: "saldado",
  ...{ retencionPorDevolver: 0, igvValorizaciones: 0, igvDiferencias: [] },
  ...{ conciliacion: [], diferenciaMotor: 0, garantia: { monto: 0, cubre: null } },
};

/** El que presenta cada parte: sin los pagos que después lo saldan. */
export const saldoPresentable = ({ saldo, filas }: LiquidacionF01): number =>
  importeVisible(saldo + sumar(filas.filter(({ clave }) => clave === "pagosLiq").map(f => f.pagado)));

/**
 * The sign is read from the contractor's side: positive is owed to them, negative is owed by them.
 * Negligible amounts are discarded first, so a rounding residue does not name a creditor.
 */
export function favorDe(saldo: number, obra: ConRegimen): AFavor {
  if (!notable(saldo)) return "saldado";
  if (saldo > 0) return "del contratista";
  return claveRegimen(obra) === "Privado" ? "del cliente" : "de la entidad";
}

// ——— Filas y totales ———

type Columnas = Pick<ImportesF01, "calculado" | "valorizado" | "pagado">;

/** Los cinco importes de una fila. */
export function importesF01({ calculado, valorizado, pagado }: Columnas): ImportesF01 {
  // saldo and porPagar are subtracted before rounding, not taken from the rounded columns. Both
  // start from calculado: one measures what was not valued, the other what was not paid.
  return {
    calculado: importeVisible(calculado),
    valorizado: importeVisible(valorizado),
    saldo: importeVisible(calculado - valorizado),
    pagado: importeVisible(pagado),
    porPagar: importeVisible(calculado - pagado),
  };
}

/**
 * Adds the three source columns; the two differences are derived later by importesF01. As it
 * returns the same shape it takes, armar can feed one total into the next: subtotal, total with
 * IGV, net.
 */
export const totalF01 = (filas: readonly Columnas[]): Columnas => ({
  calculado: sumar(filas.map(({ calculado }) => calculado)),
  valorizado: sumar(filas.map(({ valorizado }) => valorizado)),
  pagado: sumar(filas.map(({ pagado }) => pagado)),
});

/**
 * The tax fields are separated from the rest because they do not belong to the row's columns: the
 * rows show amounts without IGV, and the tax is gathered in its own row.
 */
function filaDe(
  { clave, concepto, base, seccion, igvCalc, igvVal, partes, tasas, ...c }: ConceptoF01,
  pagado: number,
): FilaF01 {
  // partes and tasas appear just when the concept has them, so the row does not carry empty keys.
  const detalle = { dif: igvCalc, val: igvVal, ...(partes && { partes }), ...(tasas && { tasas }) };
  return {
    ...{ clave, concepto, base, seccion },
    ...importesF01({ ...c, pagado }),
    ...(seccion === "igv" && { igv: detalle }),
  };
}

/**
 * Concepts before and after the tax go to cobrosF01 together, which spreads the payments over
 * them; the rows are built afterwards from its list and its map of payments by key. Totals,
 * guarantee, notices and reconciliation depend on that result, so this order has to be kept.
 */
function armar(c: CtxF01, vacio: LiquidacionF01): LiquidacionF01 {
  const { valor, tasaIgv } = c;
  const cobros = cobrosF01(c, [...conceptosConIgv(c), ...conceptosTrasIgv(c)]);
  const { conceptos, cobrado, pagado, aCuenta } = cobros;
  const filasDe = (seccion: ConceptoF01["seccion"]) =>
    conceptos.filter(fila => fila.seccion === seccion).map(fila => filaDe(fila, pagado.get(fila.clave) ?? 0));

  const conIgv = filasDe("igv");
  const subtotal = totalF01(conIgv);
  // The tax already valued is the engine's accumulated IGV plus what each concept adds to it. All
  // the concepts are summed, not just those of the «igv» section, so a concept placed after the
  // tax must carry zero there if it has none.
  const igvValorizaciones = importeVisible(valor("igv") + sumar(conceptos.map(({ igvVal }) => igvVal)));
  // The calculated column adds the tax on the differences to the tax already valued. The payment
  // is looked up by the key «igv» because the tax is not one of the concepts.
  const igv = {
    calculado: importeVisible(igvValorizaciones + sumar(conceptos.map(({ igvCalc }) => igvCalc))),
    valorizado: igvValorizaciones,
    pagado: pagado.get("igv") ?? 0,
  };
  // For 240,500 before tax and 43,290 of IGV the total is 283,790; the rows after the tax are then
  // added to reach the net.
  const total = totalF01([subtotal, igv]);
  const tras = filasDe("post");
  const neto = totalF01([total, ...tras]);
  // Uses everything collected and not neto.pagado, because payments on account of the liquidation
  // go in a row of their own below the net and are not part of its sum.
  const saldo = importeVisible(neto.calculado - cobrado);
  const garantia = garantiaF01(c, saldo);
  // A notice that does not apply gives an empty value and is filtered out. If none is left the
  // joined text is empty and avisoAbiertos is omitted from the result.
  const aviso = [avisoPeriodosAbiertos, avisoRegularizacionSinCobrar, avisoMoraSinCulminacion]
    .map(avisar => avisar(c.sesion, c.r))
    .filter(Boolean)
    .join(". ");
  // A closed period may have kept a rate different from the project's, and a deferred adjustment
  // brings its own. This changes only the label of the IGV row, which then stops quoting a single
  // percentage; the amounts were added above.
  const otrasTasas = [
    ...[...c.cerrados].map(per => modoDelPeriodo(c.r, per).igv ?? tasaIgv),
    ...(c.r.liquidacion.reajusteDiferido ?? []).map(entrada => entrada.tasaIgv),
  ].some(tasa => tasa !== tasaIgv);
  // The position of the rows is part of the result: the tables by subpresupuesto are matched to
  // this one by index once the notes are removed. That is why the notes go at the end.
  const filas: FilaF01[] = [
    ...conIgv,
    { clave: "subtotal", concepto: "Subtotal sin IGV", base: "", tipo: "sub", ...importesF01(subtotal) },
    {
      clave: "igv",
      concepto: otrasTasas ? "IGV (tasas de cada período)" : `IGV (${(tasaIgv * 100).toFixed(0)} %)`,
      base: "De las valorizaciones más el de las diferencias; el reajuste diferido conserva la tasa de su cierre",
      tipo: "sub",
      ...importesF01(igv),
    },
    { clave: "total", concepto: "Total con IGV", base: "", tipo: "tot", ...importesF01(total) },
    ...tras,
    {
      clave: "neto",
      concepto: "Neto de la liquidación",
      base: "Lo que corresponde al contratista",
      tipo: "tot",
      ...importesF01(neto),
    },
    ...(aCuenta === 0 ? [] : [pagosACuenta(aCuenta)]),
    ...garantia.notas,
    ...notaCuenta(c),
    ...notaRedondeo(c),
  ];
  // Once paid, the retention is no longer pending and is reported as 0. The detail of tax
  // differences leaves out concepts after the tax and those whose tax does not change.
  return {
    ...vacio,
    ...{ aplica: true, filas, cobrado, saldo, igvValorizaciones },
    netoCalculado: neto.calculado,
    netoValorizado: neto.valorizado,
    aFavor: favorDe(saldo, c.proyecto),
    retencionPorDevolver: sePago(c.sesion, saldo) ? 0 : valor("retencionPendiente"),
    igvDiferencias: conceptos
      .filter(({ seccion, igvCalc }) => seccion === "igv" && igvCalc !== 0)
      .map(({ concepto, calculado, valorizado, igvCalc }) => ({
        concepto,
        base: importeVisible(calculado - valorizado),
        igv: igvCalc,
      })),
    ...conciliar(c, cobros, saldo),
    garantia: garantia.estado,
    ...(aviso && { avisoAbiertos: aviso }),
  };
}

/**
 * With nothing calculated, porPagar comes out as minus the amount paid. saldoPresentable finds
 * this row by its key to add the payments back to the balance, so the key must not change.
 */
const pagosACuenta = (pagado: number): FilaF01 => ({
  clave: "pagosLiq",
  concepto: "Pagos a cuenta del saldo de la liquidación",
  base: "Cobros «Liquidación»",
  seccion: "pago",
  ...importesF01({ calculado: 0, valorizado: 0, pagado }),
});

// ——— Notas ———

const nota = (clave: FilaF01["clave"], concepto: string, base: string): FilaF01 => ({
  ...{ clave, concepto, base, tipo: "info" },
  ...importesF01({ calculado: 0, valorizado: 0, pagado: 0 }),
});

const dinero = ({ proyecto }: CtxF01, importe: number): string => `${simboloMoneda(proyecto)} ${f2(importe)}`;

function garantiaF01(c: CtxF01, saldo: number): { estado: GarantiaF01; notas: FilaF01[] } {
  const { fianzas, montoFianzas, porRetencion, retenido } = fielCumplimientoVigente(c.sesion, c.r, c.hoy);
  // null means that the question does not arise, because the contractor owes nothing. The half
  // cent absorbs rounding: a debt of 1,000.00 is covered by 999.996 but not by 999.99. Amounts
  // held by retention are reported separately and do not count towards the cover.
  const cubre = notable(saldo) && saldo < 0 ? montoFianzas + 0.005 >= -saldo : null;
  const cuales = fianzas.map(({ numero, forma }) => texto(numero) || texto(forma)).join("; ");
  return {
    estado: { monto: montoFianzas, cubre, ...(porRetencion && { porRetencion: true, retenido }) },
    notas: cubre
      ? [
          nota(
            "garantia",
            `Saldo cubierto con la garantía de fiel cumplimiento (${dinero(c, montoFianzas)})`,
            cuales,
          ),
        ]
      : [],
  };
}

/**
 * The balance goes in the text and the amounts of the row stay at zero, so this money is shown
 * without entering any total. Without movements there is no note.
 */
function notaCuenta(c: CtxF01): FilaF01[] {
  const { filas, ingresos, egresos, saldo } = cuentaMancomunada(c.sesion);
  if (filas.length === 0) return [];
  return [
    nota(
      "cuentaMancomunada",
      `Saldo de la cuenta mancomunada (${dinero(c, saldo)})`,
      `Ingresos ${f2(ingresos)} − egresos ${f2(egresos)}: fondos de las valorizaciones cobradas en la cuenta de la intervención (${c.norma("RLGCP 208", "RLCE 204")})`,
    ),
  ];
}

/** Con la obra terminada, la utilidad redondeada de cada mes puede no sumar la del presupuesto. */
function notaRedondeo(c: CtxF01): FilaF01[] {
  const { r, mf, cerrados, unitarios, valor } = c;
  const cd = numero(r.presupuesto.vigente.cd) ?? 0;
  const ut = numero(r.presupuesto.vigente.ut) ?? 0;
  // The comparison makes sense only when the direct cost valued, corrected by the final
  // quantities, reaches that of the budget; before that, the missing utility is simply work not
  // done.
  if (cd <= 0 || ut <= 0 || notable(valor("valorizadoCerrado") + mf.difCd - cd)) return [];
  const delMes = r.calendario.filter(({ per }) => cerrados.has(per)).map(fila => numero(fila.ut) ?? 0);
  const valorizada = importeVisible(sumar(delMes) + (unitarios ? mf.utMf : 0));
  const diferencia = importeVisible(ut - valorizada);
  // Below one cent there is nothing to report, and above five it is no longer treated as rounding.
  // A budget utility of 583.30 against 583.28 valued gives a note for 0.02.
  if (Math.abs(diferencia) < 0.01 || Math.abs(diferencia) > 0.05) return [];
  return [
    nota(
      "redondeoUtilidad",
      `Diferencia de redondeo acumulado de utilidad (${dinero(c, diferencia)})`,
      `Utilidad del presupuesto vigente ${f2(ut)} frente a Σ utilidad redondeada por valorización ${f2(valorizada)} (100 % ejecutado; si se pacta incluirla en el saldo, regístrela en «Otros conceptos»)`,
    ),
  ];
}

// ——— Conciliación ———

function conciliar(
  { sesion, r, valor }: CtxF01,
  { conceptos, cobrado, devuelto }: CobrosF01,
  saldo: number,
): Pick<LiquidacionF01, "conciliacion" | "diferenciaMotor"> {
  // Ya pagada, el saldo del cálculo y la retención se compensaron con el pago final.
  const pagada = sePago(sesion, saldo);
  const porDevolver = pagada ? 0 : valor("retencionPendiente");
  const compensado = pagada ? valor("saldoPorCobrar") + valor("retencionPendiente") : 0;
  // Removes from the total collected what the engine already counts, the retention returned and,
  // once paid, what the final payment offset. What is left reduces this balance but not the
  // engine's, so it enters the list with a negative sign.
  const otrosCobros = importeVisible(cobrado - valor("cobrado") - devuelto - compensado);
  const lineas = [
    ...(porDevolver === 0
      ? []
      : [{ concepto: "Retención de garantía por devolver (incluida en el F-01)", importe: porDevolver }]),
    ...conceptos.map(({ clave, concepto, seccion, calculado, valorizado, igvCalc, igvVal, motor }) => {
      // El saldo del cálculo no lleva mayores gastos ni costos: de ellos falta todo.
      const reconocido = clave === "mgg" || clave === "mcd" ? 0 : valorizado;
      return {
        concepto: seccion === "igv" ? `${concepto} (con IGV)` : concepto,
        importe: importeVisible(calculado - reconocido + igvCalc + igvVal - motor),
      };
    }),
    {
      concepto:
        "Cobros que el saldo del cálculo no descuenta (mayores gastos generales, mayores costos directos, intereses y cobros incompletos)",
      importe: importeVisible(-otrosCobros),
    },
  ];
  // Negligible lines are dropped from both the list and the sum, so what the reader sees is
  // exactly what explains the difference.
  const explicadas = lineas.filter(({ importe }) => notable(importe));
  const calculado = valorOMotivo(r.liquidacion.valores.saldoPorCobrar) ?? 0;
  // A paid liquidation starts from 0, since the final payment already offset the engine's balance.
  // A text is kept in either case, because there is no figure to replace.
  const delMotor = pagada && typeof calculado === "number" ? 0 : calculado;
  // The engine's balance plus the lines listed must give the balance of the table, and
  // diferenciaMotor is what they fail to explain: 0 when it squares. If the engine gave a reason,
  // that text takes the place of the number, as subtracting from it would produce a false
  // difference.
  return {
    conciliacion: [
      { concepto: "Saldo neto por cobrar del cálculo (Liquidación)", importe: delMotor },
      ...explicadas,
    ],
    diferenciaMotor:
      typeof delMotor === "string"
        ? delMotor
        : importeVisible(saldo - sumar([delMotor, ...explicadas.map(({ importe }) => importe)])),
  };
}
