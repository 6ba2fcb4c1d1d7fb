// Cuánto debe garantizar cada adelanto y qué parte cubren sus garantías, entrega por entrega.
import type { ResultadoMotor } from "@marevia/engine/tipos";
import { importeVisible } from "@marevia/shared/base/centimos";
import { conFilaDeCierre } from "@marevia/shared/cierres/politica";
import { diasEntre, esFecha, fechaPe } from "@marevia/shared/norma/plazos-habiles";
import { type ConRegimen, cita } from "@marevia/shared/norma/regimen";
import { f2 } from "@marevia/shared/texto/formato-num";
import { conImpuesto } from "@marevia/shared/texto/internacional";
import { clave, type Lectura, numero, type Proyecto, porResultado, proyectoDe, texto } from "../filas";
import { esVigente, type GarantiaVigente, garantiasVigentes } from "./garantias-vigentes";
import { dia, observar, porEscritura } from "./observar";
import { TIPOS_ADELANTO, type TipoAdelanto } from "./tipos-adelanto";

/** Desde cuántos días antes se avisa que vence la garantía de un adelanto. */
export const DIAS_POR_VENCER_ADELANTO = 30;

// ——— Lo que se exige ———

interface Entrega {
  numero: string;
  /** Fecha ISO de pago; vacía si falta. */
  fecha: string;
  monto: number;
  /** Las que nombra el registro. */
  nombradas: string;
}

/**
 * What is owed for one type of advance, before looking at any guarantee. The amounts handed over
 * and amortised exclude the tax; only exigido includes it.
 */
interface DeudaAdelanto extends Pick<TipoAdelanto, "tipo" | "garantia"> {
  /** Entregado, sin IGV. */
  monto: number;
  /** Solo lo de los períodos cerrados reduce la garantía. */
  amortizadoCerrado: number;
  /**
   * Never negative, even if more was amortised than was handed over.
   */
  saldo: number;
  /** La tasa que se suma a lo exigido. */
  igv: number;
  /**
   * Null when no advance of this type was handed over; zero when there was one and it has been
   * fully amortised.
   */
  exigido: number | null;
  pagos: readonly Entrega[];
}

/**
 * Rounds after applying the rate: 600 at 0.18 gives 708.
 */
const conIgv = (monto: number, igv: number): number => importeVisible(monto * (1 + igv));

/**
 * Only an explicit "No" removes the tax; a blank answer applies the project's rate. A missing or
 * negative rate counts as zero.
 */
export const igvDelAdelanto = ({ igv, ad_con_igv }: Proyecto): number =>
  ad_con_igv === "No" ? 0 : Math.max(0, igv ?? 0);

/** Sus palabras: una coma o una barra separa dos garantías, y una barra también es parte de muchos números. */
const palabras = (numeros: unknown): string =>
  ` ${clave(numeros)
    .split(/[\s,;/]+/)
    .join(" ")} `;

/**
 * Returns the deliveries oldest first, an order that repartir depends on. One without a date sorts
 * before the rest, because an empty string compares lower.
 */
function entregasDe({ db }: Lectura, proyecto: Proyecto, { tipo, campo, fecha }: TipoAdelanto): Entrega[] {
  const registradas = db
    .listado("adelantos")
    .filter(fila => fila.tipo === tipo && (fila.monto ?? 0) > 0)
    .map(fila => ({
      numero: texto(fila.numero),
      fecha: texto(fila.fecha),
      monto: fila.monto!,
      nombradas: palabras(fila.garantia),
    }))
    .sort((a, b) => (a.fecha < b.fecha ? -1 : Number(a.fecha > b.fecha)));
  // The project's amount is a substitute, not an addition: it is used only when the register has
  // no positive row of this type, so the same advance is not counted twice.
  const enProyecto = numero(proyecto[campo]) ?? 0;
  if (registradas.length > 0 || enProyecto <= 0) return registradas;
  return [{ numero: "", fecha: texto(proyecto[fecha]), monto: enProyecto, nombradas: "" }];
}

export const deudaAdelantos = porResultado(
  (sesion: Lectura, { calendario }: ResultadoMotor): readonly DeudaAdelanto[] => {
    const proyecto: Proyecto = proyectoDe(sesion) ?? {};
    // Periods without a closing row are left out of the amortisation, so an open valuation does
    // not yet lower what must be guaranteed.
    const cerrados = conFilaDeCierre(sesion.db.listado("cierres"));
    const valorizados = calendario.filter(({ per }) => cerrados.has(per));
    const igv = igvDelAdelanto(proyecto);
    return TIPOS_ADELANTO.map(tipo => {
      const pagos = entregasDe(sesion, proyecto, tipo);
      const monto = importeVisible(pagos.reduce((suma, pago) => suma + pago.monto, 0));
      // Kept unrounded for exigido, which is rounded once after the tax; the balance starts from
      // the rounded figure.
      const amortizado = valorizados.reduce((suma, fila) => suma + (numero(fila[tipo.amort]) ?? 0), 0);
      const amortizadoCerrado = importeVisible(amortizado);
      // With 1,000 handed over, 400 amortised in closed periods and a rate of 0.18, the balance is
      // 600 and the guarantee required is 708.
      return {
        ...{ tipo: tipo.tipo, garantia: tipo.garantia, pagos, igv, monto, amortizadoCerrado },
        saldo: importeVisible(Math.max(0, monto - amortizadoCerrado)),
        exigido: monto > 0 ? conIgv(Math.max(0, monto - amortizado), igv) : null,
      };
    });
  },
);

export const razonGarantiaAdelanto = (obra: ConRegimen, igv: number): string =>
  `el adelanto se garantiza por idéntico monto y la garantía solo se reduce hasta el saldo por amortizar${igv > 0 ? conImpuesto(", con su IGV porque el adelanto se entregó con IGV (Proyecto → Adelantos)") : ""} (${cita(obra, "RLGCP 113.3", "RLCE 153.1 y 153.2", "según el contrato")})`;

// ——— Lo que se cubre ———

export interface EntregaAdelanto {
  numero: string;
  fecha: string;
  monto: number;
  exigido: number;
  /** Números de las garantías vigentes que el registro le asigna. */
  garantias: string[];
  /**
   * Adds the full amount of each guarantee named. One that is named by two deliveries counts in
   * both, so these figures may add up to more than the cover of the whole type.
   */
  cubierto: number;
}

/**
 * Joins the debt for one type with its guarantees. The total cover decides falta; the split by
 * delivery only explains where it is lacking.
 */
export interface CoberturaAdelanto extends Omit<DeudaAdelanto, "pagos"> {
  garantias: readonly GarantiaVigente[];
  vencidas: readonly GarantiaVigente[];
  cubierto: number;
  falta: number;
  /** La primera que vence. */
  vence: string | null;
  entregas: readonly EntregaAdelanto[];
  est: string;
}

/**
 * A guarantee without an amount adds zero, though it still counts as one of the guarantees in
 * force.
 */
export const sumaDeGarantias = (garantias: readonly GarantiaVigente[]): number =>
  importeVisible(garantias.reduce((suma, { monto }) => suma + (monto ?? 0), 0));

/** El 10 % del contrato, o el IGV de un monto ya redondeado, puede dejar un céntimo que nadie debe. */
export const cubre = (garantizado: number, exigido: number): boolean =>
  importeVisible(exigido - garantizado) <= 0.01;

/** En el orden de los tipos de adelanto. */
export const coberturaAdelantos = porEscritura(
  (sesion: Lectura, r: ResultadoMotor, hoy: string): readonly CoberturaAdelanto[] => {
    const proyecto = proyectoDe(sesion);
    const todas = garantiasVigentes(sesion).filter(esVigente);
    return deudaAdelantos(sesion, r).map(({ pagos, ...deuda }) => {
      const suyas = todas.filter(({ tipo }) => tipo === deuda.garantia);
      // A guarantee that expires today still covers, since the comparison is strict. One without a
      // valid date is not treated as expired and stays among those that cover.
      const vencio = ({ vence }: GarantiaVigente) => esFecha(vence) && dia(vence) < hoy;
      const garantias = suyas.filter(garantia => !vencio(garantia));
      const cubierto = sumaDeGarantias(garantias);
      // Expired guarantees are kept apart and add nothing to the cover. The earliest expiry comes
      // from sorting ISO dates as text, after dropping the blank ones.
      const cobertura = {
        ...deuda,
        garantias,
        vencidas: suyas.filter(vencio),
        cubierto,
        falta: importeVisible(Math.max(0, (deuda.exigido ?? 0) - cubierto)),
        vence: garantias.flatMap(({ vence }) => dia(vence) || []).sort()[0] ?? null,
        entregas: repartir(pagos, deuda, garantias),
      };
      // Worked out last because the observation reads the finished figures, including the split by
      // delivery.
      return { ...cobertura, est: observarCobertura(cobertura, proyecto, hoy) };
    });
  },
);

/** Lo amortizado se descuenta de la entrega más antigua; la última lleva lo que falte para el total. */
function repartir(
  pagos: readonly Entrega[],
  { amortizadoCerrado, igv, exigido }: Omit<DeudaAdelanto, "pagos">,
  garantias: readonly GarantiaVigente[],
): EntregaAdelanto[] {
  // Both counters carry over from one delivery to the next, so the list must be walked in order,
  // oldest first.
  let amortizado = amortizadoCerrado;
  let resto = exigido ?? 0;
  return pagos.map(({ nombradas, ...pago }, i) => {
    // With deliveries of 600 and 400 and 700 amortised, the first absorbs 600 and the second 100;
    // without tax, 0 and 300 remain to be guaranteed.
    const suya = Math.min(amortizado, pago.monto);
    amortizado -= suya;
    // The last delivery takes the remainder so that the parts add up to the total despite
    // rounding. Two of 10.03 at 0.18 require 23.67 together: the first takes 11.84 and the last
    // 11.83, not another 11.84.
    const parte =
      i === pagos.length - 1 ? importeVisible(Math.max(0, resto)) : conIgv(pago.monto - suya, igv);
    resto -= parte;
    // Both texts go through palabras, which puts a space at each end, so number 12 is not found
    // inside 123. A guarantee without a number cannot be assigned to a delivery.
    const propias = garantias.filter(
      ({ numero }) => texto(numero) !== "" && nombradas.includes(palabras(numero)),
    );
    return {
      ...pago,
      exigido: parte,
      garantias: propias.map(garantia => texto(garantia.numero)),
      cubierto: sumaDeGarantias(propias),
    };
  });
}

function observarCobertura(
  c: Omit<CoberturaAdelanto, "est">,
  proyecto: Proyecto | null,
  hoy: string,
): string {
  const { exigido, garantias, vencidas, cubierto, entregas } = c;
  // Nothing handed over, or less than a visible cent outstanding, needs no guarantee, so the
  // remaining checks are skipped.
  if (exigido === null || exigido <= 0.005) return "OK";
  const razon = razonGarantiaAdelanto(proyecto, c.igv);
  const expiradas = vencidas
    .map(({ numero, vence }) => `${numero || "sin N°"} venció el ${fechaPe(vence)}`)
    .join("; ");
  const suman =
    garantias.length > 1
      ? `las ${garantias.length} garantías vigentes suman ${f2(cubierto)}`
      : `la garantía vigente es de ${f2(cubierto)}`;
  // With a single delivery there is no doubt about what the guarantees cover, so a missing
  // assignment is mentioned only from two upwards, and only for deliveries that still require
  // something.
  const sueltas =
    entregas.length < 2 ? [] : entregas.filter(e => e.exigido > 0.005 && e.garantias.length === 0);
  const sinAsignar = sueltas.map(e => `adelanto ${e.numero || "(sin N°)"} (${f2(e.exigido)})`).join(", ");
  // The expired ones were already removed from this list, so what remains expires between today
  // and 30 days from now, both included.
  const porVencer = garantias.filter(
    ({ vence }) => esFecha(vence) && diasEntre(hoy, vence) <= DIAS_POR_VENCER_ADELANTO,
  );
  // Each pair holds a condition and its text. All the texts are built before observar runs, so
  // they must also be able to form when their condition is false.
  return observar([
    [
      garantias.length === 0,
      `Revisar: saldo por amortizar ${f2(exigido)} sin garantía vigente${expiradas && ` (${expiradas})`}: ${razon}`,
    ],
    [
      !cubre(cubierto, exigido),
      `Revisar: ${suman}, menos que lo exigido (${f2(exigido)}); faltan ${f2(c.falta)}${sinAsignar && `. Sin garantía en su columna «Garantía (N°)»: ${sinAsignar}`}: ${razon}`,
    ],
    [
      porVencer.length > 0,
      `Aviso: ${porVencer.map(({ numero, vence }) => `la garantía ${numero || "sin N°"} vence el ${fechaPe(vence)}`).join("; ")}`,
    ],
  ]);
}
