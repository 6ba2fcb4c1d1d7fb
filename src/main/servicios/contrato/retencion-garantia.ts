// La retención que hace de garantía de fiel cumplimiento: cuánto falta retener y si el régimen la admite.
import { garantiaTodosLosPagos } from "@marevia/engine/entrada";
import type { ResultadoMotor } from "@marevia/engine/tipos";
import { importeVisible } from "@marevia/shared/base/centimos";
import type { FilaObra } from "@marevia/shared/base/tipos";
import { type Fila, RET_MODO_GARANTIA } from "@marevia/shared/catalogo";
import { esFecha } from "@marevia/shared/norma/plazos-habiles";
import { claveRegimen } from "@marevia/shared/norma/regimen";
import { f2 } from "@marevia/shared/texto/formato-num";
import { aSoles, enSoles, simboloMoneda } from "@marevia/shared/texto/moneda";
import { type Lectura, numero, proyectoDe } from "../filas";
import { cierresCerrados } from "../periodos-cerrados";

/**
 * Partial, so an empty object can stand in when there is no project row; the checks below then
 * have to cope with missing fields.
 */
type Obra = Readonly<Partial<Fila<"proyecto">>>;

/** La retención es la garantía, y no un porcentaje de cada pago. */
export const retieneGarantia = ({ ret_modo, ret }: Obra): boolean =>
  ret_modo === RET_MODO_GARANTIA && (ret ?? 0) > 0;

// ——— Cuánto ———

interface EstadoRetencion {
  /** Rige la retención como garantía; si no, lo que depende de ella queda vacío. */
  aplica: boolean;
  /** El mayor entre el contrato original y el vigente. */
  base: number | null;
  /**
   * The full amount to withhold: the retention fraction times the base.
   */
  garantia: number | null;
  /** Valorizaciones del plazo vigente, y entre cuántas se reparte. */
  np: number | null;
  /**
   * Number of payments that share the guarantee. It is the whole np, not half of it, when
   * enTodosLosPagos is true.
   */
  mitad: number | null;
  enTodosLosPagos: boolean;
  /** La del siguiente pago. */
  cuota: number | null;
  retenido: number;
  devuelto: number;
  /**
   * Withheld minus confirmed refunds. There is no floor at zero here, unlike porRetener.
   */
  saldo: number;
  /**
   * Measured against what was withheld, not against the balance, so a refund does not reopen an
   * amount to withhold.
   */
  porRetener: number | null;
}

export const devolucionesConfirmadas = ({ db }: Lectura) =>
  db
    .listado("cobros")
    .filter(({ concepto, estado }) => concepto === "Devolución de retención" && estado === "Confirmado");

/** Lo retenido en las valorizaciones cerradas. */
export function retenidoEnCierres(sesion: Lectura, { calendario }: ResultadoMotor): number {
  // Only periods already closed count; the calendar's retention for open periods is left out, and
  // a period without a figure adds zero.
  const cerrados = cierresCerrados(sesion);
  const retenciones = calendario.filter(({ per }) => cerrados.has(per)).map(({ ret }) => numero(ret) ?? 0);
  return importeVisible(retenciones.reduce((suma, ret) => suma + ret, 0));
}

export function estadoRetencion(sesion: Lectura, r: ResultadoMotor): EstadoRetencion {
  // Without a project row the empty object fails retieneGarantia, so the result takes the early
  // return with null amounts.
  const proyecto: Obra = proyectoDe(sesion) ?? {};
  const cerrados = cierresCerrados(sesion);
  const retenido = retenidoEnCierres(sesion, r);
  const devuelto = importeVisible(
    devolucionesConfirmadas(sesion).reduce((suma, { importe }) => suma + (importe ?? 0), 0),
  );
  // Built before the early return because these sums are reported whether or not the retention
  // acts as the guarantee.
  const comun = { retenido, devuelto, saldo: importeVisible(retenido - devuelto) };
  const enTodosLosPagos = garantiaTodosLosPagos(proyecto as FilaObra);
  const { original, vigente } = r.presupuesto;
  // If just one total is known it is used alone; the base is null only when both are missing.
  const base = maximo(numero(original.tot), numero(vigente.tot));
  const np = numero(r.config.np);
  if (!retieneGarantia(proyecto) || proyecto.version_calculo !== "2") {
    const nada = { base: null, garantia: null, np: null, mitad: null, cuota: null, porRetener: null };
    return { aplica: false, enTodosLosPagos, ...nada, ...comun };
  }
  const garantia = base === null ? null : importeVisible((proyecto.ret ?? 0) * base);
  // Half is rounded down but never below one: np 7 gives 3, and np 1 gives 1 instead of 0.
  const mitad = np === null ? null : enTodosLosPagos ? np : Math.max(1, Math.floor(np / 2));
  // The quota is recalculated from what is still missing. With a guarantee of 90,000 and np 6
  // shared among 3 payments, one closed period that withheld 20,000 leaves 70,000 over 2 payments,
  // so 35,000. Once the closed periods reach the share count, the divisor stays at 1 and the whole
  // remainder falls on the next payment.
  return {
    ...{ aplica: true, enTodosLosPagos, base, garantia, np, mitad },
    cuota: garantia === null || !mitad ? null : cuotaSiguiente(garantia - retenido, mitad - cerrados.size),
    porRetener: garantia === null ? null : importeVisible(Math.max(0, garantia - retenido)),
    ...comun,
  };
}

/** Lo que falta retener, entre los pagos que faltan: cambia con el plazo, como en las valorizaciones. */
const cuotaSiguiente = (falta: number, pagos: number): number =>
  importeVisible(Math.max(0, falta) / Math.max(1, pagos));

const maximo = (a: number | null, b: number | null): number | null =>
  a === null || b === null ? (a ?? b) : Math.max(a, b);

// ——— Si procede ———

export interface ProcedenciaRetencion {
  /** La ley dice cuándo; en una obra que no es del Estado, el contrato. */
  aplica: boolean;
  procede: boolean;
  /** Por qué no procede. */
  obs: string[];
  cita: string;
  /** La adjudicada, cuando hay que compararla con el umbral. */
  cuantia: number | null;
}

const UMBRAL_RETENCION_OBRA = 5_000_000;
const LEY_32077 = "2024-07-03";
const PLAZO_MINIMO = 60;

export function retencionProcede(obra: object | null, r: ResultadoMotor): ProcedenciaRetencion {
  const proyecto: Obra = obra ?? {};
  // Any regime other than the two named cases is judged under Ley 32069.
  switch (claveRegimen(proyecto)) {
    case "Privado":
      return { aplica: false, procede: true, obs: [], cita: "según contrato", cuantia: null };
    case "Ley 30225":
      return segunLey30225(proyecto, r);
    default:
      return segunLey32069(proyecto, r);
  }
}

const dictamen = (
  observaciones: readonly (readonly [falla: boolean, texto: string])[],
  cita: string,
  cuantia: number | null = null,
): ProcedenciaRetencion => {
  // Keeps the texts of the failed checks in the order given; a single failure is enough for
  // procede to be false. Callers build every text beforehand, including those that are discarded.
  const obs = observaciones.flatMap(([falla, texto]) => (falla ? texto : []));
  return { aplica: true, procede: obs.length === 0, obs, cita, cuantia };
};

/**
 * The original term takes precedence over the current one. With neither recorded the default
 * equals the minimum, so missing data raises no observation; exactly 60 days also passes.
 */
const pocoPlazo = ({ plazo, plazo_orig }: Obra): boolean =>
  (plazo_orig ?? plazo ?? PLAZO_MINIMO) < PLAZO_MINIMO;
/**
 * An unknown count defaults to 2 and is not reported.
 */
const pocosPagos = ({ config }: ResultadoMotor): boolean => (numero(config.np) ?? 2) < 2;

function segunLey30225(proyecto: Obra, r: ResultadoMotor): ProcedenciaRetencion {
  // Uses || so that an empty call date also falls back to the contract date.
  const convocada = proyecto.fecha_conv || proyecto.contrato_fecha;
  // ISO dates sort as text, and the slice drops any time part. The day 2024-07-03 itself is
  // included; without a valid date the earlier rules apply.
  const con32077 = esFecha(convocada) && convocada.slice(0, 10) >= LEY_32077;
  const { proc_seleccion: procedimiento } = proyecto;
  const norma = (rlce: string, ley: string) => (con32077 ? `Ley 32077, art. ${ley}; ${rlce}` : rlce);
  const simplificada =
    "en obras la retención solo procede si el contrato deriva de una adjudicación simplificada (RLCE 149.4 a)";
  // The two procedure checks exclude each other, one for a missing procedure and one for a
  // different one, and neither applies when con32077 is true.
  return dictamen(
    [
      [
        proyecto.mype !== "Sí",
        `el contratista no está registrado como micro o pequeña empresa (MYPE): solo la MYPE puede dar la garantía de fiel cumplimiento como retención (${norma("RLCE 149.4", "2")})`,
      ],
      [!con32077 && !procedimiento, `registre en Proyecto el procedimiento de selección: ${simplificada}`],
      [
        !con32077 && !!procedimiento && procedimiento !== "Adjudicación simplificada",
        `el procedimiento de selección es «${procedimiento}»: ${simplificada}`,
      ],
      [
        pocoPlazo(proyecto),
        `el plazo de ejecución es menor de 60 días calendario (${norma("RLCE 149.4 b", "3")})`,
      ],
      [pocosPagos(r), `hay menos de dos valorizaciones (${norma("RLCE 149.4 c", "3")})`],
    ],
    con32077 ? "Ley 32077, arts. 2 y 3; RLCE 149.4" : "RLCE 149.4 y 149.5",
  );
}

function segunLey32069(proyecto: Obra, r: ResultadoMotor): ProcedenciaRetencion {
  // An award of 0 is kept; only a missing one falls back to the original budget total.
  const cuantia = proyecto.oferta_monto ?? numero(r.presupuesto.original.tot);
  return dictamen(
    [
      [
        proyecto.mype !== "Sí" && aSoles(cuantia ?? 0, proyecto) > UMBRAL_RETENCION_OBRA + 0.005,
        `la cuantía adjudicada (${simboloMoneda(proyecto)} ${f2(cuantia)} con IGV) supera ${enSoles(f2(UMBRAL_RETENCION_OBRA))}: solo procede si el contratista es micro o pequeña empresa (MYPE; RLGCP 114.1)`,
      ],
      [pocoPlazo(proyecto), "el plazo de ejecución es menor de 60 días calendario (Ley 32069, art. 61.9)"],
      [pocosPagos(r), "hay menos de dos valorizaciones (Ley 32069, art. 61.9)"],
    ],
    "Ley 32069, art. 61.8; RLGCP 114",
    cuantia,
  );
}
