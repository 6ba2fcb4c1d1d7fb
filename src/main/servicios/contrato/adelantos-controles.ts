// Lo que se advierte de los adelantos: sus topes y garantías, su cobro, su amortización y la retención.
import { garantiaTodosLosPagos } from "@marevia/engine/entrada";
import type { ResultadoMotor } from "@marevia/engine/tipos";
import { importeVisible } from "@marevia/shared/base/centimos";
import type { FilaObra } from "@marevia/shared/base/tipos";
import { RET_MODO_GARANTIA, RET_MODO_NEUTRO } from "@marevia/shared/catalogo";
import { fechaPe } from "@marevia/shared/norma/plazos-habiles";
import { cita, esPublico } from "@marevia/shared/norma/regimen";
import { f2 } from "@marevia/shared/texto/formato-num";
import { etiquetaImpuesto } from "@marevia/shared/texto/internacional";
import { periodosCerrados } from "../../db/edicion/reglas";
import type { ObraSesion } from "../../db/sesion";
import { liquidada } from "../cierre/liquidacion-contrato";
import { type Lectura, numero, type Proyecto, proyectoDe } from "../filas";
import { type ItemControl, informar, revisar, sinGravedad } from "../item-control";
import { type SaldoAdelanto, saldosAdelantos } from "./adelantos";
import {
  type AjusteCambioBase,
  adicionalesValorizados,
  ajusteCambioBase,
  BASE_OP,
  controlAmortizacion,
} from "./adelantos-amortizacion";
import { camAdelantos } from "./adelantos-cam";
import { devolucionPendiente } from "./adelantos-devolucion";
import { conAviso, conFalta } from "./observar";
import { TIPOS_ADELANTO } from "./tipos-adelanto";

const GARANTIAS = "Garantías y oferta";
const CALENDARIO = "Calendario";

/**
 * Gathers the notices in a fixed order, which is the order of the returned list. Each helper
 * returns an empty list when it has nothing to say, so the pieces can be spread without checks.
 * The regime and the calculation version are decided here for whole groups; finer conditions
 * belong to each helper.
 */
export function controlesAdelantos(
  sesion: ObraSesion,
  r: ResultadoMotor,
  hoy: string,
): readonly ItemControl[] {
  // Without a project row the amounts read as absent, so confirmed advance collections are still
  // reported as not entered in Proyecto and the retention notice stays silent.
  const proyecto: Proyecto = proyectoDe(sesion) ?? {};
  // The notices on the amortization base and its adjustment are given just for version "2"; the
  // others do not depend on it here.
  const v2 = proyecto.version_calculo === "2";
  return [
    // Liquidado el contrato, el saldo ya lleva lo que faltaba amortizar.
    ...(liquidada(sesion) ? [] : saldosAdelantos(sesion, r, hoy)).flatMap(saldo =>
      controlSaldo(saldo, esPublico(proyecto)),
    ),
    ...controlesCobro(sesion, proyecto),
    ...(esPublico(proyecto) ? controlesCam(sesion, r) : []),
    ...controlesAmortizacion(sesion, r, proyecto),
    ...(v2 ? [...controlBase(sesion, r, proyecto), ...controlesAjuste(sesion, proyecto, hoy)] : []),
    ...controlDevolucion(sesion, r),
    ...controlRetencion(proyecto),
  ];
}

// ——— Montos, garantías y cobros ———

function controlSaldo(s: SaldoAdelanto, publico: boolean): ItemControl[] {
  const nombre = `Adelanto ${s.tipo.toLowerCase()}`;
  const garantia = `${nombre}: ${sinGravedad(s.estGarantia)}`;
  // Holds at most two items: one for the amount and one for the guarantee, since the guarantee
  // branches exclude each other.
  const items: ItemControl[] = [];
  if (publico && conFalta(s.estMonto))
    items.push(revisar(`${nombre}: ${sinGravedad(s.estMonto)}`, s.monto, "OK", GARANTIAS));
  // A public work is told of a faulty guarantee even when none is entered, shown as 0 against what
  // is required. A private one is told just when it has entered a guarantee, because null means
  // that it did not record any.
  if (conFalta(s.estGarantia) && (publico || s.garantia !== null))
    items.push(revisar(garantia, s.garantia ?? 0, s.exigido, GARANTIAS));
  else if (publico && conAviso(s.estGarantia))
    items.push(informar(garantia, s.garantia ?? 0, "—", GARANTIAS));
  return items;
}

/** Hasta este total no hay detracción. */
const SIN_DETRACCION = 700;

/**
 * One unit of slack, inclusive, absorbs the rounding of the deposit to whole units: 47.2 is
 * deposited as 47, and a collection of 1132.80 still matches 1133.
 */
const casi = (uno: number, otro: number): boolean => Math.abs(uno - otro) <= 1;

/** El adelanto con su IGV; sin lo que se deposita en el Banco de la Nación, si ese depósito no se anotó también. */
function cobroEsperado(
  adelanto: number,
  { igv, detraccion, moneda }: Proyecto,
  importes: readonly number[],
): number {
  // A missing IGV counts as 0, so the total is then the advance itself.
  const total = importeVisible(adelanto * (1 + (igv ?? 0)));
  // The comparison is strict: a total of exactly 700 has no deposit. Any currency other than
  // "USD", an empty one included, is treated as subject to it.
  const detrae = moneda !== "USD" && total > SIN_DETRACCION;
  const deposito = detrae ? Math.round((detraccion ?? 0) * total) : 0;
  // One collection close to the deposit is enough to expect the full total. With 1180 and a
  // deposit of 47, [1133, 47] is measured against 1180 and [1133] against 1133. When the deposit
  // is 0 both branches give the same amount.
  return importes.some(importe => casi(importe, deposito)) ? total : importeVisible(total - deposito);
}

/**
 * Compares, for each type of advance, the sum of its confirmed collections with what
 * `cobroEsperado` works out from Proyecto. Several payments of one type are added together, and
 * each type gives one notice at most.
 */
const controlesCobro = ({ db }: Lectura, proyecto: Proyecto): ItemControl[] =>
  TIPOS_ADELANTO.flatMap(({ tipo, campo, cobro }) => {
    const adelanto = numero(proyecto[campo]) ?? 0;
    const importes = db
      .listado("cobros")
      .filter(({ concepto, estado }) => concepto === cobro && estado === "Confirmado")
      .map(({ importe }) => importe ?? 0);
    const cobrado = importeVisible(importes.reduce((suma, importe) => suma + importe, 0));
    const esperado = cobroEsperado(adelanto, proyecto, importes);
    // This case must come before the next exit, which would silence it: money was collected for an
    // advance that Proyecto does not show as delivered, so no expected amount exists to compare.
    if (adelanto <= 0 && cobrado > 0)
      return revisar(
        `El ${cobro.toLowerCase()} cobrado (${f2(cobrado)}) no figura como entregado en Proyecto y no se amortiza: escriba ahí su monto sin ${etiquetaImpuesto()}`,
        cobrado,
        "Entregado",
        "Proyecto",
      );
    // Nothing collected yet is not a mismatch. A partial collection is, as soon as it differs from
    // the expected amount by more than one unit.
    if (adelanto <= 0 || cobrado === 0 || casi(cobrado, esperado)) return [];
    return revisar(
      `El cobro del adelanto ${tipo.toLowerCase()} (${f2(cobrado)}) no es el adelanto con IGV menos la detracción (${f2(esperado)})`,
      cobrado,
      esperado,
      "Cobros",
    );
  });

/**
 * The state of each observation chooses the severity: "Revisar" asks for a correction and any
 * other state just informs. An advance with several observations gives one item for each, all with
 * the same amounts.
 */
const controlesCam = (sesion: ObraSesion, r: ResultadoMotor): ItemControl[] =>
  camAdelantos(sesion, r).flatMap(({ obs, monto, camSiguientes }) =>
    obs.map(({ texto, estado }) =>
      (estado === "Revisar" ? revisar : informar)(texto, monto, camSiguientes, GARANTIAS),
    ),
  );

// ——— Amortización ———

const controlesAmortizacion = (sesion: Lectura, r: ResultadoMotor, proyecto: Proyecto): ItemControl[] =>
  controlAmortizacion(sesion, r)
    .filter(({ ratio, avance }) => Math.abs(ratio - avance) > 0.005)
    .map(({ tipo, amortizado, ratio, avance }) =>
      revisar(
        `Adelanto ${tipo.toLowerCase()}: lo amortizado (${f2(amortizado)}, ${(ratio * 100).toFixed(2)} % del adelanto) no va con el avance valorizado de la obra principal desde su pago (${(avance * 100).toFixed(2)} % del contrato original). La amortización es proporcional a la obra principal (${cita(proyecto, "RLGCP 180.1", "RLCE 183.1")}): revise las amortizaciones escritas en Calendario`,
        importeVisible(ratio * 100),
        importeVisible(avance * 100),
        CALENDARIO,
      ),
    );

/**
 * Warns a work that still amortizes in the earlier form, recognised by an empty `amort_base`, once
 * that form gives a different result.
 */
function controlBase(sesion: ObraSesion, r: ResultadoMotor, proyecto: Proyecto): ItemControl[] {
  const conAdelantos = TIPOS_ADELANTO.some(({ campo }) => (numero(proyecto[campo]) ?? 0) > 0);
  // Three conditions must hold together: no base chosen, some advance above 0 and additional work
  // already valued. Any chosen base, whichever it is, ends the notice.
  if (proyecto.amort_base || !conAdelantos || !adicionalesValorizados(sesion, r)) return [];
  // With closed periods the base is changed through another route, so the text gains this clause;
  // otherwise it stays empty and the sentence ends at the field name.
  const cerrados =
    periodosCerrados(sesion.db).size > 0
      ? ", con períodos cerrados con «Cambios contractuales…»: los cierres no cambian y la Revisión muestra el ajuste"
      : "";
  return [
    revisar(
      `Amortización de adelantos: esta obra amortiza sobre la valorización total ÷ el contrato original (forma anterior) y tiene adicionales valorizados, así que también amortiza sobre ellos. La norma descuenta en proporción a la obra principal (${cita(proyecto, "RLGCP 180.1", "RLCE 183.1")}); las obras nuevas usan «Obra principal / contrato original». Elija la base en Proyecto («Base de la amortización proporcional»)${cerrados}`,
      "Vacío",
      BASE_OP,
      "Proyecto",
    ),
  ];
}

/** El cambio de base con su documento, como lo dicen la Revisión y el informe. */
export const cambioDeBase = ({ cambio, doc }: AjusteCambioBase): string =>
  `«Base de la amortización proporcional» cambió el ${fechaPe(cambio)}${doc && ` con ${doc}`}`;
export const citaAjuste = (proyecto: Proyecto): string => cita(proyecto, "RLGCP 180.4", "RLCE 183.3");
/**
 * The sign does not matter: too much and too little amortized both count from one cent upwards.
 */
export const hayAjuste = ({ diferencia }: AjusteCambioBase["filas"][number]): boolean =>
  Math.abs(diferencia) >= 0.01;

/**
 * Reports the effect of a change of base on periods already closed. It informs and asks for no
 * correction there, because the closes keep their figures and the difference is settled later.
 */
function controlesAjuste(sesion: ObraSesion, proyecto: Proyecto, hoy: string): ItemControl[] {
  const ajuste = ajusteCambioBase(sesion, hoy);
  if (!ajuste) return [];
  // Each type of advance is judged by itself, so one may have a difference to report while another
  // has none. The item shows the signed difference against an expected 0.
  return ajuste.filas
    .filter(hayAjuste)
    .map(({ tipo, cierres, baseNueva, diferencia }) =>
      informar(
        `Ajuste de amortización por cambio de base (adelanto ${tipo.toLowerCase()}): ${cambioDeBase(ajuste)}; en los períodos cerrados 1 a ${ajuste.hasta} se amortizó ${f2(cierres)} y con la base nueva serían ${f2(baseNueva)}: diferencia ${f2(diferencia)}. Los cierres no cambian; la diferencia se toma en una valorización posterior (amortización escrita en Calendario) o en la liquidación (${citaAjuste(proyecto)})`,
        diferencia,
        0,
        CALENDARIO,
      ),
    );
}

// ——— Retención ———

function controlDevolucion(sesion: ObraSesion, r: ResultadoMotor): ItemControl[] {
  const pendiente = devolucionPendiente(sesion, r);
  // A registered collection silences the notice whatever its state, so the draft written by
  // `proponerDevolucionRetencion` is enough to end it before the entity pays.
  if (!pendiente || pendiente.registrado) return [];
  const { recepcion, monto } = pendiente;
  return [
    informar(
      `Recepción del ${fechaPe(recepcion)}: la entidad devuelve ${f2(monto)} de la retención como garantía (5 % del monto vigente; RLGCP 183.3). Regístrela como cobro pendiente con «Devolución de la retención» en Garantías y oferta, y confírmela cuando la paguen`,
      monto,
      "Cobro registrado",
      "Cobros",
    ),
  ];
}

/**
 * Stands in for an empty `ret_modo` when the item shows the current value, since an empty mode is
 * handled as a percentage of each payment.
 */
const POR_PAGO = "Porcentaje de cada pago";

/** La primera que corresponda. */
function controlRetencion(proyecto: Proyecto): ItemControl[] {
  const { regimen, ret, ret_modo: modo } = proyecto;
  // Without a positive retention there is no figure to question, whatever mode is written.
  if ((ret ?? 0) <= 0) return [];
  const comoGarantia = modo === RET_MODO_GARANTIA;
  // The tests go from here down and the first match returns. This one catches just the percentage;
  // a Ley 32069 work that retains as a guarantee goes on to the next test.
  if (regimen === "Ley 32069" && !comoGarantia)
    return [
      revisar(
        "La retención «Porcentaje de cada pago» no es una figura de la Ley 32069: la retención como garantía de fiel cumplimiento (MYPE) se prorratea en la primera mitad de los pagos (Ley 32069, art. 61.8; RLGCP 114.2). Úsela solo si el contrato lo pacta",
        modo || POR_PAGO,
        RET_MODO_GARANTIA,
        "Proyecto",
      ),
    ];
  // Must precede the Ley 30225 test: a work that meets both would otherwise be told that its
  // retention is not admitted, instead of being asked to confirm the tender terms. Severity drops
  // to information when the guarantee mode is already chosen.
  if (garantiaTodosLosPagos(proyecto as FilaObra))
    return [
      (comoGarantia ? informar : revisar)(
        "Confirme que las bases autorizan la retención según la Ley 32077. La garantía se prorratea en todos los pagos.",
        modo ?? "",
        RET_MODO_NEUTRO,
        "Proyecto",
      ),
    ];
  if (regimen === "Ley 30225" && !comoGarantia)
    return [
      revisar(
        "La retención «Porcentaje de cada pago» no es una figura del RLCE: la retención que admite es la garantía de fiel cumplimiento de la MYPE, el 10 % del contrato original, que se retiene durante la primera mitad del número total de pagos, prorrateada en cada pago (RLCE 149.4 y 149.5); el programa retiene hoy el porcentaje en cada valorización de toda la obra. Elija «Garantía prorrateada (retención)» en Proyecto (con períodos cerrados, con «Cambios contractuales…»: los cierres no cambian) o use el porcentaje solo si el contrato lo pacta",
        modo || POR_PAGO,
        RET_MODO_NEUTRO,
        "Proyecto",
      ),
    ];
  // Reached by the guarantee mode outside the case above and by a percentage under any other
  // regime, such as a private contract.
  return [];
}
