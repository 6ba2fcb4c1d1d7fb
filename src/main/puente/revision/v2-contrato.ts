// Penalidades, adicionales, moneda y garantía retenida: lo que el contrato debe respaldar.

import { PEN_PRIV_DIA, PEN_PRIV_MIL } from "@marevia/engine/compute/penalidades";
import { garantiaTodosLosPagos } from "@marevia/engine/entrada";
import { r2 } from "@marevia/shared/base/round";
import type { FilaObra } from "@marevia/shared/base/tipos";
import { RET_MODO_GARANTIA } from "@marevia/shared/catalogo/rotulos";
import { TOPE_ESCRITO } from "@marevia/shared/norma/penalidades";
import { cita, claveRegimen, enNoPublico, esPublico } from "@marevia/shared/norma/regimen";
import { f2 } from "@marevia/shared/texto/formato-num";
import { porDescontar } from "../../servicios/contrato/penalidades";
import { retencionProcede } from "../../servicios/contrato/retencion-garantia";
import { clave, numero, texto } from "../../servicios/filas";
import { conforme, type ItemControl, informar, revisar, segun } from "../../servicios/item-control";
import { type ObraV2, sumar } from "./obra";

/**
 * The severity follows who set the rule. Public regimes and agreed penalties are only informed;
 * any other regime without an agreed rule goes to revision, because the legal formula was applied
 * to a contract that may have settled its own.
 */
export function penalidades({ r, regimen }: ObraV2): ItemControl[] {
  const { penalidadesAplicadas, penalidadDiaria } = r.liquidacion.valores;
  const monto = numero(penalidadesAplicadas) ?? 0;
  if (monto <= 0) return [];
  const diaria = f2(numero(penalidadDiaria) ?? 0);
  const descontadas = r.liquidacion.penalidades?.enValorizaciones ?? 0;
  const { abiertas } = porDescontar(r);
  // Splits the total by where it is collected, leaving out the parts that are zero. Of 1200 with
  // 700 deducted in valorizaciones, only the 700 is mentioned; if both lists are empty the text
  // presents the whole sum as pending for the liquidation.
  const aparte = [
    ...(descontadas > 0 ? [`${f2(descontadas)} ya descontadas en las valorizaciones`] : []),
    ...(abiertas > 0 ? [`${f2(abiertas)} por descontar en la que sigue abierta`] : []),
  ];
  const intro =
    aparte.length > 0
      ? `Penalidades aplicadas: ${f2(monto)}, de ellas ${aparte.join(" y ")}`
      : `Penalidades a descontar en la liquidación: ${f2(monto)}`;
  const revise = "Revise que los días registrados sean de atraso injustificado";
  if (esPublico(regimen)) {
    const norma = cita(regimen, "RLGCP 119–120", "RLCE 161–162");
    return [
      informar(`${intro} (penalidad diaria ${diaria}; ${norma}). ${revise}`, monto, "—", "Liquidación"),
    ];
  }
  const regla = r.liquidacion.penalidades?.regla ?? "";
  if (regla === PEN_PRIV_DIA || regla === PEN_PRIV_MIL)
    return [
      informar(
        `${intro}, con la penalidad pactada en el contrato («${regla}», penalidad diaria ${diaria}). ${revise}`,
        monto,
        "—",
        "Liquidación",
      ),
    ];
  return [
    revisar(
      `${intro}. Régimen ${regimen || "sin registrar"}: se aplicaron el factor F y el tope conjunto del ${TOPE_ESCRITO} de la Ley 32069 (RLGCP 119–120). En un contrato privado rige lo pactado: regístrelo en Proyecto («Penalidad por mora pactada»)`,
      monto,
      "—",
      "Liquidación",
    ),
  ];
}

// ——— Adicionales ———

const ADICIONAL = "Adicional";
/** Las fórmulas de los subpresupuestos no llevan el nombre de un documento. */
const DE_SUBPRESUPUESTO = /^F[1-8]$/;

/**
 * Matches the additional items of the contract with the formulas of Reajuste through their
 * normalized document names. The rows come in a fixed order: own profit, loose formulas, items
 * without a formula, formulas with observations and repeated names.
 */
export function adicionales(obra: ObraV2): ItemControl[] {
  const { r, txt, contrato } = obra;
  const partidas = contrato.filter(({ origen }) => texto(origen) === ADICIONAL);
  // Items in any state are enough to justify a formula's name, but only approved ones are asked
  // for a formula. A draft therefore neither turns its formula into a loose one nor raises a
  // request.
  const aprobadas = partidas.filter(({ estado }) => texto(estado) === "Aprobado");
  // Counts a registered own profit even when it is 0, since null is what marks the field as not
  // filled in.
  const propia = utilidadPropia(obra, aprobadas.filter(({ ut_ad }) => numero(ut_ad) !== null).length);
  // The formulas matter only with reajuste, so without it the own-profit row is the sole result
  // possible.
  if (txt("reaj") !== "Sí") return propia;

  const formulas = r.reajuste.formulasAd ?? [];
  const documentos = new Set(partidas.map(({ doc }) => clave(doc)));
  // Works on the normalized key, so "AD-01" and "ad-01" leave one entry here. The repeated groups
  // are later searched from this set, and for that reason each group is reported once rather than
  // once per spelling.
  const conFormula = new Set(formulas.map(({ formula }) => clave(formula)));
  const sueltas = formulas
    .map(({ formula }) => formula)
    .filter(formula => !documentos.has(clave(formula)) && !DE_SUBPRESUPUESTO.test(clave(formula)));
  const sinFormula = aprobadas.filter(({ doc }) => !conFormula.has(clave(doc)));
  const observadas = formulas.filter(({ estado }) => estado !== "OK");
  const repetidas = [...conFormula]
    .map(nombre => formulas.filter(({ formula }) => clave(formula) === nombre))
    .filter(grupo => grupo.length > 1);

  const filas = [...propia];
  if (sueltas.length > 0)
    filas.push(
      revisar(
        `Fórmula registrada en Reajuste que no corresponde a ninguna partida adicional del Contrato: ${sueltas.join(", ")}. No se aplica. Revise que su nombre sea el documento del adicional (columna «Documento» en Contrato)`,
        sueltas.length,
        "0",
        "Reajuste",
      ),
    );
  // Counts items, while the list of documents removes duplicates: three items of one document give
  // 3 with a single name in the text.
  const n = sinFormula.length;
  if (n > 0) {
    const docs = [...new Set(sinFormula.map(({ doc }) => texto(doc) || "sin documento"))].join(", ");
    const regla = obra.regimen === "Ley 32069" ? "El RLGCP 209.2 pide" : "Corresponde";
    filas.push(
      informar(
        `${segun(n, "Una partida adicional aprobada se reajusta", `${n} partidas adicionales aprobadas se reajustan`)} con la fórmula polinómica del contrato (${docs}). ${regla} la fórmula polinómica del presupuesto del adicional: regístrela en Reajuste eligiendo el adicional en «Fórmula»`,
        n,
        "0",
        "Reajuste",
      ),
    );
  }
  // The two passes split the observed formulas by comparing the pattern's result with the flag.
  // Each formula falls in exactly one of them, so its row names what is left in error: one
  // additional or the items of the subbudgets.
  for (const [cual, deSubps, que] of [
    ["del adicional", false, "ese adicional"],
    ["de subpresupuestos", true, "sus partidas"],
  ] as const) {
    const suyas = observadas.filter(({ formula }) => DE_SUBPRESUPUESTO.test(clave(formula)) === deSubps);
    if (suyas.length > 0)
      filas.push(
        revisar(
          `Fórmula ${cual} con observaciones: ${suyas.map(f => `${f.formula} (${f.estado})`).join("; ")}. Mientras no esté en orden, el reajuste de ${que} queda en error`,
          suyas.length,
          "0",
          "Reajuste",
        ),
      );
  }
  if (repetidas.length > 0) {
    const grupos = repetidas.map(grupo => grupo.map(({ formula }) => `«${formula}»`).join(" y ")).join("; ");
    filas.push(
      revisar(
        `Fórmula de adicional escrita de más de una forma (${grupos}): el programa las calcula como fórmulas distintas, cada una solo con sus monomios, y el adicional usa una sola. Escriba el nombre igual en todos los monomios e índices de esa fórmula`,
        repetidas.length,
        "0",
        "Reajuste",
      ),
    );
  }
  return filas;
}

function utilidadPropia({ regimen }: ObraV2, n: number): ItemControl[] {
  // In the private regime the own profit does apply, so nothing is reported. An empty regime is
  // still reported, citing both norms because neither can be chosen.
  if (n === 0 || claveRegimen(regimen) === "Privado") return [];
  const segunRegimen = regimen ? `Con la ${regimen}` : "Sin régimen registrado";
  const norma = regimen ? cita(regimen, "RLGCP 196.1", "RLCE 205.9") : "RLGCP 196.1; RLCE 205.9";
  return [
    revisar(
      `Utilidad propia registrada en ${segun(n, "una partida adicional", `${n} partidas adicionales`)}: no se aplica. ${segunRegimen} el presupuesto adicional lleva la utilidad del presupuesto ofertado (${norma}); la utilidad propia solo se aplica con régimen Privado u Otro`,
      n,
      "0",
      "Contrato",
    ),
  ];
}

// ——— Moneda y garantía ———

export function detraccion({ txt, monto }: ObraV2): ItemControl[] {
  const moneda = txt("moneda");
  // Needs a foreign currency, a detraction rate and no exchange rate, all at once. An empty
  // currency is left alone like soles.
  if (!moneda || moneda === "PEN" || monto("detraccion") <= 0 || monto("tipo_cambio") > 0) return [];
  return [
    revisar(
      `Obra en ${moneda}: la detracción no se calcula, porque el depósito en el Banco de la Nación se hace en soles con el tipo de cambio de la operación. Registre el tipo de cambio en Proyecto`,
      moneda,
      "PEN",
      "Valorización",
    ),
  ];
}

export function garantiaRetenida(obra: ObraV2): ItemControl[] {
  // Both checks make sense only with the guarantee mode chosen and a positive percentage. The
  // verdict on whether it applies comes first and is always present; the row on the first half
  // follows only if there is something to tell.
  if (obra.txt("ret_modo") !== RET_MODO_GARANTIA || obra.monto("ret") <= 0) return [];
  return [procedencia(obra), ...mitadIncompleta(obra)];
}

function procedencia({ r, proyecto, regimen }: ObraV2): ItemControl {
  // The order of the exits matters: "aplica" decides first whether the legal conditions are
  // relevant, and only then do the observations count. Outside that scope the contract rules, so
  // the row just informs.
  const { aplica, obs, cita: norma } = retencionProcede(proyecto as FilaObra, r);
  if (!aplica)
    return informar(
      `Garantía prorrateada (retención) ${enNoPublico(proyecto)}: es un fondo de garantía según contrato; el programa la retiene en la primera mitad de las valorizaciones. Confirme que el contrato la pacta así`,
      0,
      "0",
      "Proyecto",
    );
  if (obs.length > 0)
    return revisar(
      `Retención como garantía prorrateada: ${obs.join("; ")}. Si no corresponde, el contratista entrega la garantía de fiel cumplimiento`,
      obs.length,
      "0",
      "Proyecto",
    );
  const condiciones =
    regimen === "Ley 30225"
      ? "MYPE, adjudicación simplificada, plazo y número de valorizaciones compatibles"
      : "plazo, número de valorizaciones y monto compatibles";
  return conforme(
    `Retención como garantía prorrateada (${norma}): ${condiciones}. Confirme que la entidad la aceptó en el contrato`,
    0,
    "0",
    "Proyecto",
  );
}

/** No se examina cuando la garantía se reparte, como debe, en todos los pagos. */
function mitadIncompleta({ r, proyecto, monto }: ObraV2): ItemControl[] {
  const np = numero(r.config.np);
  const inicial = numero(r.presupuesto.original.tot);
  // Without the number of periods there is no half, and without the original total there is no
  // base for the guarantee, so the check gives no result rather than assume zeros.
  if (np === null || inicial === null || garantiaTodosLosPagos(proyecto as FilaObra)) return [];
  // The percentage applies to the larger of the original and current totals, so a contract that
  // shrank keeps its initial guarantee and one that grew raises it.
  const garantia = r2(monto("ret") * Math.max(inicial, numero(r.presupuesto.vigente.tot) ?? inicial));
  // Rounds down but never below one: 5 periods give a half of 2, and a single period gives 1
  // instead of an empty first half.
  const mitad = Math.max(1, Math.floor(np / 2));
  // Both ends are included, so the second call must start at mitad + 1 or the middle period would
  // be counted twice.
  const retenido = (desde: number, hasta: number) =>
    sumar(
      r.calendario.filter(({ per }) => per >= desde && per <= hasta),
      "ret",
    );
  const despues = retenido(mitad + 1, np);
  // What triggers the row is money retained after the half, not the shortfall alone. If nothing is
  // retained later, the check stays silent.
  if (garantia <= 0 || despues <= 0.005) return [];
  return [
    revisar(
      `La garantía no se completó en la primera mitad de las valorizaciones (${mitad}): se retuvo ${f2(retenido(1, mitad))} de ${f2(garantia)} y el saldo se está reteniendo en los pagos siguientes (${f2(despues)}). Coordine con la entidad si corresponde otra forma de completarla`,
      r2(despues),
      "0",
      "Calendario",
    ),
  ];
}
