// Qué pagó cada cobro en el F-01: su concepto y su IGV.
import type { FilaCalendario, ResultadoMotor } from "@marevia/engine/tipos";
import { importeVisible } from "@marevia/shared/base/centimos";
import type { Fila, Opcion } from "@marevia/shared/catalogo";
import type { Periodos } from "@marevia/shared/cierres/politica";
import { f2 } from "@marevia/shared/texto/formato-num";
import { type Lectura, numero } from "../filas";
import { MAYORES, penDeCierres, reajusteNeto } from "./liquidacion-con-igv";
import { type ConceptoF01, type CtxF01, notable, sumar, trasIgv } from "./liquidacion-contexto";
import type { ClaveF01 } from "./liquidacion-tipos";
import { cerradosDe } from "./metrado-final";

type ConceptoCobro = Opcion<"cobros", "concepto">;
type Cobro = Readonly<Fila<"cobros">>;
/**
 * The narrow shape lets database rows and the entries built from withheld IGV go through the same
 * functions.
 */
type CobroContado = Pick<Cobro, "per" | "importe" | "concepto">;

/** Los adelantos cobrados no cuentan: los descuenta su amortización. */
const COBROS_LIQ: readonly ConceptoCobro[] = [
  "Valorización",
  "Detracción",
  "Regularización de reajuste",
  "Liquidación",
  "Devolución de retención",
  "Mayores gastos generales",
  "Intereses legales",
  "Mayores costos directos",
];

const deConceptos = <C extends CobroContado>(cobros: readonly C[], conceptos: readonly unknown[]): C[] =>
  cobros.filter(({ concepto }) => conceptos.includes(concepto));

/**
 * Only confirmed payments of the listed concepts get through, so a payment in another state
 * changes no figure computed here.
 */
export const cobrosContados = ({ db }: Lectura): Cobro[] =>
  deConceptos(db.listado("cobros"), COBROS_LIQ).filter(({ estado }) => estado === "Confirmado");

/** El IGV que retuvo el cliente cuenta como cobrado de su valorización. */
const retenidoDelIgv = ({ liquidacion }: ResultadoMotor): CobroContado[] =>
  liquidacion.igvRetenido.map(({ per, importe }) => ({ per, importe, concepto: "Valorización" }));

/**
 * A payment without an amount adds zero, and a concept nobody paid gives 0, which cobrosF01 uses
 * to skip it.
 */
export const cobradoPor = (cobros: readonly CobroContado[], ...conceptos: readonly ConceptoCobro[]): number =>
  sumar(deConceptos(cobros, conceptos).map(({ importe }) => importe ?? 0));

// ——— Las valorizaciones ———

const DE_VALORIZACIONES: readonly ConceptoCobro[] = ["Valorización", "Detracción"];

type Componente = "valorizacion" | "reajuste" | "amortizacion" | "igv" | "penalidades" | "retencion";
type PagadoValorizaciones = Record<Componente, number>;

interface Reparto {
  calendario: readonly FilaCalendario[];
  cerrados: Periodos;
  cobros: readonly CobroContado[];
  /** Los períodos cuyo reajuste se pagó en su valorización. */
  conReajuste: Periodos;
  diferido: boolean;
  penalidades: ReadonlyMap<number, number>;
}

/** Lo asignado a cada período cerrado; lo que no dice su período llena los netos en orden. */
function asignar(periodos: readonly FilaCalendario[], cobros: readonly CobroContado[]): Map<number, number> {
  // Each closed period starts at zero, so a missing key means the period is not closed.
  const asignado = new Map(periodos.map(({ per }) => [per, 0]));
  let libre = 0;
  for (const { per, importe } of cobros) {
    // A null period and one outside the closed set both give undefined, and the payment joins the
    // free money. In the test, 100 paid on period 9 ends up filling period 1.
    const suyo = per === null ? undefined : asignado.get(per);
    if (suyo === undefined) libre = importeVisible(libre + (importe ?? 0));
    else asignado.set(per!, importeVisible(suyo + (importe ?? 0)));
  }
  // Runs after the whole first loop, so free money only fills what the payments naming a period
  // left uncovered. With nets 100, 0 and 200, a free 150 puts 100 in period 1 and 50 in period 3.
  for (const { per, neto } of periodos) {
    const falta = importeVisible((numero(neto) ?? 0) - asignado.get(per)!);
    // A period paid beyond its net has a negative gap and is skipped; its excess stays with it and
    // does not move to other periods.
    if (libre <= 0 || falta <= 0) continue;
    const parte = Math.min(falta, libre);
    asignado.set(per, importeVisible(asignado.get(per)! + parte));
    libre = importeVisible(libre - parte);
  }
  return asignado;
}

/** Qué parte de cada valorización cerrada se cobró, de 0 a 1. */
function partesCobradas({
  calendario,
  cerrados,
  cobros,
}: Pick<Reparto, "calendario" | "cerrados" | "cobros">): ReadonlyMap<FilaCalendario, number> {
  // The calendar's order is kept, and it decides which period free money fills first.
  const periodos = calendario.filter(({ per }) => cerrados.has(per));
  const asignado = asignar(periodos, deConceptos(cobros, DE_VALORIZACIONES));
  return new Map(
    periodos.map(periodo => {
      const neto = numero(periodo.neto) ?? 0;
      // A net of half a cent or less, negative ones included, counts as fully paid, which also
      // avoids dividing by zero. The cap at 1 stops an overpaid period from inflating its
      // concepts; the excess is settled in pagadoValorizaciones.
      return [periodo, neto > 0.005 ? Math.min(1, asignado.get(periodo.per)! / neto) : 1];
    }),
  );
}

const cobrosDeLaObra = (sesion: Lectura, r: ResultadoMotor): CobroContado[] => [
  ...cobrosContados(sesion),
  ...retenidoDelIgv(r),
];

export function cobradoPorPeriodo(sesion: Lectura, r: ResultadoMotor): ReadonlyMap<number, number> {
  // The IGV withheld by the client is among these payments, so a period can reach 1 without the
  // client having handed over that part.
  const partes = partesCobradas({
    ...{ calendario: r.calendario, cerrados: cerradosDe(sesion) },
    cobros: cobrosDeLaObra(sesion, r),
  });
  return new Map([...partes].map(([{ per }, parte]) => [per, parte]));
}

/** Las seis partes suman exactamente lo cobrado: lo que sobra va a la valorización. */
export function pagadoValorizaciones(reparto: Reparto): PagadoValorizaciones {
  const { conReajuste, diferido, penalidades } = reparto;
  // Must use the same filter as partesCobradas: this list gives the total the six parts have to
  // match.
  const cobros = deConceptos(reparto.cobros, DE_VALORIZACIONES);
  const pagado: PagadoValorizaciones = {
    ...{ valorizacion: 0, reajuste: 0, amortizacion: 0 },
    ...{ igv: 0, penalidades: 0, retencion: 0 },
  };
  for (const [periodo, q] of partesCobradas(reparto)) {
    const de = (columna: "v" | "adir" | "amat" | "aav" | "igv" | "pen" | "ret") =>
      numero(periodo[columna]) ?? 0;
    // An unpaid period adds nothing. Neither does one left negative by its payments; that negative
    // amount reaches the result through the remainder.
    if (q <= 0) continue;
    pagado.valorizacion += q * de("v");
    // When some adjustment is deferred, periods outside conReajuste are left out, because their
    // adjustment was not paid with their valorización.
    if (!diferido || conReajuste.has(periodo.per)) pagado.reajuste += q * reajusteNeto(periodo);
    pagado.amortizacion -= q * (de("adir") + de("amat") + de("aav"));
    pagado.igv += q * de("igv");
    // The penalty recorded at the closing wins over the calendar's, even when it is 0; the
    // calendar only serves periods with no recorded figure.
    pagado.penalidades -= q * (penalidades.get(periodo.per) ?? de("pen"));
    pagado.retencion -= q * de("ret");
  }
  // Rounding comes before the remainder is computed, so the cents lost here are part of it.
  for (const parte of Object.keys(pagado) as Componente[]) pagado[parte] = importeVisible(pagado[parte]);
  const total = sumar(cobros.map(({ importe }) => importe ?? 0));
  // Gathers overpayments, negative payments and rounding. In the test, 350 paid against nets of
  // 300 leaves 50, and the valorización goes from 306 to 356.
  const resto = importeVisible(total - sumar(Object.values(pagado)));
  return { ...pagado, valorizacion: importeVisible(pagado.valorizacion + resto) };
}

// ——— Todos los cobros ———

export interface CobrosF01 {
  cobrado: number;
  /** Lo pagado de cada concepto, sin IGV, y el del IGV. */
  pagado: ReadonlyMap<ClaveF01, number>;
  /** Con los que solo existen porque se cobraron. */
  conceptos: readonly ConceptoF01[];
  devuelto: number;
  /**
   * Payments under "Liquidación" are not split by concept: they count in cobrado and here, but not
   * in pagado.
   */
  aCuenta: number;
}

export function cobrosF01(c: CtxF01, calculados: readonly ConceptoF01[]): CobrosF01 {
  const { r, cerrados, conReajuste, diferido, tasaIgv, sesion } = c;
  const cobros = cobrosDeLaObra(sesion, r);
  // Rows are appended below for concepts that exist only because they were paid; the copy keeps
  // the caller's list unchanged.
  const conceptos = [...calculados];
  // The retention is set apart because it only enters pagado further down, joined with what was
  // returned.
  const { retencion, ...valorizaciones } = pagadoValorizaciones({
    ...{ calendario: r.calendario, cerrados, cobros, conReajuste, diferido },
    penalidades: penDeCierres(sesion),
  });
  const pagado = new Map(Object.entries(valorizaciones) as [ClaveF01, number][]);
  const sumarA = (clave: ClaveF01, importe: number) =>
    pagado.set(clave, importeVisible((pagado.get(clave) ?? 0) + importe));
  const separarIgv = (clave: ClaveF01, importe: number, neto: number, total: number) => {
    // Splits by the concept's own net-to-total ratio: 590 paid on 1000 net and 1180 total gives
    // 500 and 90 of IGV. Without a positive total it falls back to the project's rate. The IGV is
    // taken by subtraction, so both parts add up to the payment.
    const sinIgv = importeVisible(total > 0 ? (importe * neto) / total : importe / (1 + tasaIgv));
    sumarA(clave, sinIgv);
    sumarA("igv", importeVisible(importe - sinIgv));
  };
  // Passing 1 and 1 + tasaIgv makes the ratio equal to removing the IGV at the project's rate.
  separarIgv("reajuste", cobradoPor(cobros, "Regularización de reajuste"), 1, 1 + tasaIgv);

  for (const [{ clave, concepto }, nombre] of [
    [MAYORES.MGG, "Mayores gastos generales"],
    [MAYORES.MCD, "Mayores costos directos"],
  ] as const) {
    const importe = cobradoPor(cobros, nombre);
    if (importe === 0) continue;
    let suyo = conceptos.find(fila => fila.clave === clave);
    if (!suyo) {
      const base = `Sin ${nombre.toLowerCase()} aprobados: cobro registrado`;
      // With calculado 0 the total below is 0, so separarIgv uses the project's rate for this row.
      suyo = trasIgv({ clave, concepto, seccion: "igv", base, calculado: 0 });
      conceptos.push(suyo);
    }
    const { calculado, igvCalc, igvVal } = suyo;
    // The total carries the IGV of both the pending and the already valued part; leaving one out
    // would understate the tax inside the payment.
    separarIgv(clave, importe, calculado, importeVisible(calculado + igvCalc + igvVal));
  }

  const intereses = cobradoPor(cobros, "Intereses legales");
  if (intereses !== 0) {
    if (!conceptos.some(({ clave }) => clave === "intereses"))
      conceptos.push(
        trasIgv({
          clave: "intereses",
          concepto: "Intereses legales por pagos tardíos",
          base: "Cobro registrado",
          calculado: 0,
        }),
      );
    // Interest goes in whole, with no IGV separated.
    sumarA("intereses", intereses);
  }

  const devuelto = cobradoPor(cobros, "Devolución de retención");
  if (notable(c.valor("retenciones")) || devuelto !== 0) {
    conceptos.push(
      trasIgv({
        clave: "retencion",
        concepto: "Retención de garantía",
        base: `Retenida en las valorizaciones; se devuelve con el consentimiento de la liquidación (${c.norma("RLGCP 215.5", "RLCE 149.5")}). Por devolver: ${f2(c.valor("retencionPendiente"))}, ya contado en lo valorizado`,
        calculado: 0,
      }),
    );
    // The withheld part comes in negative: −10 000 withheld and 4 000 returned leaves −6 000.
    sumarA("retencion", importeVisible(retencion + devuelto));
  }
  return {
    cobrado: cobradoPor(cobros, ...COBROS_LIQ),
    ...{ pagado, conceptos, devuelto },
    aCuenta: cobradoPor(cobros, "Liquidación"),
  };
}
