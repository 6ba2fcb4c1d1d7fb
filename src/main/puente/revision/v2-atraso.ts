// El reajuste retenido mientras la obra está atrasada (D.S. 011-79-VC, art. 7 B).
import { ATRASO_NO_APLICAR, ATRASO_SOLO_MIENTRAS } from "@marevia/engine/compute/ctx";
import type { FilaCalendario } from "@marevia/engine/tipos";
import { r2 } from "@marevia/shared/base/round";
import { LISTAS } from "@marevia/shared/catalogo";
import { esPublico } from "@marevia/shared/norma/regimen";
import { f2 } from "@marevia/shared/texto/formato-num";
import { numero } from "../../servicios/filas";
import { notable } from "../../servicios/indices/regularizaciones";
import { type ItemControl, informar, revisar, segun } from "../../servicios/item-control";
import { porSuDocumento } from "../../servicios/periodos-cerrados";
import { type ObraV2, sumar } from "./obra";

/**
 * The first option of the list is the criterion applied when the project has none chosen.
 */
const [TOPE_ACUMULADO] = LISTAS.reajAtraso;

/**
 * Negative when the real progress is behind the programme. A missing figure gives 0, so such a
 * period counts neither as delayed nor as ahead.
 */
const diferencia = ({ cdea, cdpa }: FilaCalendario): number => {
  const [valorizado, programado] = [numero(cdea), numero(cdpa)];
  return valorizado === null || programado === null ? 0 : valorizado - programado;
};
/**
 * One delayed period up to the cut-off is enough, even if the work has since caught up. The
 * half-cent margin keeps float residue from passing as a delay.
 */
const estuvoAtrasada = ({ hastaElCorte }: ObraV2): boolean =>
  hastaElCorte.some(fila => diferencia(fila) < -0.005);

/**
 * The three parts decide separately, so one project can receive rows from more than one: what is
 * retained, what this period catches up on, and why nothing was retained.
 */
export const retencionPorAtraso = (obra: ObraV2): ItemControl[] => [
  ...retenido(obra),
  ...puestaAlDia(obra),
  ...sinRetener(obra),
];

function retenido(obra: ObraV2): ItemControl[] {
  const { hastaElCorte, corte, txt } = obra;
  const monto = sumar(hastaElCorte, "dr");
  const ajustes = sumar(hastaElCorte, "draj");
  if (!notable(monto)) return [];
  const atrasada = estuvoAtrasada(obra);
  // The amount is attributed to manual adjustments when there was no delay, or when nothing
  // notable is left after subtracting them. With a delay, 500 retained and 500 adjusted ends here;
  // 500 and 200 goes on, and the adjustments are only mentioned.
  if (notable(ajustes) && (!atrasada || !notable(monto - ajustes)))
    return [
      informar(
        `Retención por atraso al período de corte: ${f2(monto)}, que viene de ajustes ingresados en Calendario (${f2(ajustes)} en total; «Ajuste de retención por atraso (ingreso)»). No es un cálculo del D.S. 011-79-VC 7.B: verifique que coincida con lo aprobado por la entidad y que cada ajuste tenga su documento`,
        r2(monto),
        "—",
        "Calendario",
      ),
    ];

  const criterio = txt("reaj_atraso") || TOPE_ACUMULADO;
  const soloMientras = criterio === ATRASO_SOLO_MIENTRAS;
  const conAjustes = notable(ajustes) ? `. Incluye ${f2(ajustes)} de ajustes ingresados en Calendario` : "";
  // Needs an earlier delay as well as being ahead at the cut-off. Without a cut-off row it is
  // false.
  const adelantadaHoy = atrasada && corte !== undefined && diferencia(corte) > 0.005;
  // Being ahead again raises a warning only under the criteria that do not return the retention by
  // themselves; with the other one the informative row below is enough.
  if (adelantadaHoy && !soloMientras)
    return [
      revisar(
        `Reajuste retenido por atraso al período de corte: ${f2(monto)}. La obra estuvo atrasada y hoy está adelantada. Con el criterio del programa por defecto («${TOPE_ACUMULADO}»), el tope del 7.B.a sigue y el reintegro queda sujeto a él (7.B.c), también para el reajuste del avance adelantado: es una interpretación. Con el criterio del Formato 09 de la Directiva 003-2005-MTC/14 («${ATRASO_SOLO_MIENTRAS}») se devolvería al dejar de estar atrasada. Coordine con la entidad y elija el criterio en Proyecto («Retención de reajuste en obras atrasadas»)${conAjustes}${porSuDocumento(obra.cierres)}`,
        r2(monto),
        "0",
        "Calendario",
      ),
    ];
  const reintegro = soloMientras
    ? "con el criterio elegido se devuelve todo cuando la obra deja de estar atrasada"
    : "se reintegra en la medida en que deje de superarlo (7.B.c)";
  return [
    informar(
      `Reajuste retenido por atraso al período de corte: ${f2(monto)}. El reajuste acumulado sobre el avance real supera al que correspondería al avance programado (D.S. 011-79-VC 7.B; Directiva 003-2005-MTC/14, Formato 09); ${reintegro}. Criterio: «${criterio}». Los períodos abiertos usan el calendario registrado en Programación; los cerrados, el programado con que se cerraron${conAjustes}`,
      r2(monto),
      "0",
      "Calendario",
    ),
  ];
}

/** El período de corte retiene o devuelve de una vez lo que los cierres anteriores no hicieron. */
function puestaAlDia({ corte, n, cierres }: ObraV2): ItemControl[] {
  const previo = numero(corte?.drAj) ?? 0;
  // Applies only while the cut-off period is open and carries a notable amount from before,
  // positive or negative.
  if (!corte || corte.estado === "Cerrado" || !notable(previo)) return [];
  // Several closing rows can share a period, so the set leaves one of each. The numeric sort is
  // needed because the default compares as text and would put 10 before 2: rows 10, 3 and 3 read
  // "P3, P10".
  const sinRetencion = [
    ...new Set(
      cierres.flatMap(({ per, dr }) => {
        const periodo = numero(per);
        // Only periods before the cut-off whose closing has no dr at all count; a recorded 0 is a
        // value and is left out.
        return periodo !== null && periodo < n && numero(dr) === null ? [periodo] : [];
      }),
    ),
  ].sort((a, b) => a - b);
  const m = sinRetencion.length;
  // If no such closing is found, the amount must still be explained, so the message gives the
  // general causes instead of naming periods.
  const causa =
    m > 0
      ? `${segun(m, "el período", "los períodos")} P${sinRetencion.join(", P")}, cerrado${segun(m, "", "s")} sin esta retención`
      : "períodos ya cerrados (cambió el régimen, el criterio de retención o los índices después de cerrarlos)";
  // The sign selects the wording: a positive amount was still to be retained and is now deducted,
  // a negative one is given back.
  const [correspondia, hace] =
    previo > 0 ? ["correspondía retener", "descuenta"] : ["corresponde devolver", "devuelve"];
  return [
    revisar(
      `La retención por atraso del período ${n} (${f2(numero(corte.dr) ?? 0)}) incluye ${f2(previo)} que ${correspondia} por ${causa}. El acumulado es el que pide el 7.B, pero se ${hace} de una vez en esta valorización: coordine con la entidad antes de presentarla`,
      r2(previo),
      "0",
      "Calendario",
    ),
  ];
}

function sinRetener(obra: ObraV2): ItemControl[] {
  const { txt, regimen } = obra;
  // Without adjustment, or without any delay, there was nothing to retain and so nothing to
  // explain.
  if (txt("reaj") !== "Sí" || !estuvoAtrasada(obra)) return [];
  // Tested before the criterion, because without a regime the retention is not applied whatever
  // option was chosen.
  if (!regimen)
    return [
      revisar(
        "Régimen de contratación sin registrar y la obra estuvo atrasada: sin régimen no se aplicó la retención de reajuste por atraso (D.S. 011-79-VC 7.B). Al registrarlo, el período abierto retiene de una vez lo que corresponda",
        1,
        "0",
        "Proyecto",
      ),
    ];
  // Only the express choice of not applying it, in a public regime, is worth noting.
  if (txt("reaj_atraso") !== ATRASO_NO_APLICAR || !esPublico(regimen)) return [];
  return [
    informar(
      "Retención de reajuste por atraso desactivada en Proyecto («No aplicar»), aunque la obra estuvo atrasada. Confirme que las bases o la entidad lo disponen (D.S. 011-79-VC 7.B)",
      ATRASO_NO_APLICAR,
      "—",
      "Proyecto",
    ),
  ];
}
