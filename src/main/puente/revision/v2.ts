// Las reglas de la versión de cálculo 2 y los datos que necesitan. Ninguna de estas filas impide cerrar.

import type { ResultadoMotor } from "@marevia/engine/tipos";
import { REAJ_TIPO_INEI } from "@marevia/shared/catalogo/rotulos";
import { diaDe } from "@marevia/shared/cierres/calendario";
import { fechaPe } from "@marevia/shared/norma/plazos-habiles";
import { cita, esPublico } from "@marevia/shared/norma/regimen";
import {
  AMORT_MAT_UTILIZADO,
  AVISO_MATERIAL_INEI,
} from "@marevia/shared/valorizacion/amortizacion-materiales";
import { type Leible, leer, numero, texto } from "../../servicios/filas";
import { type ItemControl, informar, revisar, segun } from "../../servicios/item-control";
import { porSuDocumento } from "../../servicios/periodos-cerrados";
import { etiquetas, leerObra, type ObraV2 } from "./obra";
import { retencionPorAtraso } from "./v2-atraso";
import { adelantoOtorgable, adelantoPorAvance, saldoPorAvance } from "./v2-avance";
import { adicionales, detraccion, garantiaRetenida, penalidades } from "./v2-contrato";
import { montosIngresados } from "./v2-ingresados";

/**
 * Chooses the rows by the project's calculation version. Only the text "2" leads to the version 2
 * rules; a missing project or any other value goes to deVersion1. The lists default to empty, so a
 * caller without contract or closings still gets its rows.
 */
export function controlesV2(
  r: ResultadoMotor,
  proyecto: Leible<"proyecto"> | null | undefined,
  contrato: readonly Leible<"contrato">[] = [],
  cierres: readonly Leible<"cierres">[] = [],
): ItemControl[] {
  if (!proyecto || leer(proyecto).txt("version_calculo") !== "2") return deVersion1(proyecto, cierres);
  // The work is read once here and the same ObraV2 goes to each rule below, so they all judge the
  // same data. The order of the spreads is the order of the rows.
  const obra = leerObra(r, proyecto, contrato, cierres);
  return [
    informar(
      "Versión de cálculo 2: índice del mes de pago, base de los índices de adelantos por su fecha de pago, mayores metrados sin GG, GG propio de adicionales, tope del GG valorizado, retención según la forma elegida, detracción, penalidades, intereses, adelanto por avance, materiales por material utilizado, retención de reajuste por atraso y regularización final",
      "2",
      "—",
      "Proyecto",
    ),
    ...fechasDePago(obra),
    ...amortizacionDeMateriales(obra),
    ...adelantoPorAvance(obra),
    ...montosIngresados(obra),
    ...saldoPorAvance(obra),
    ...retencionPorAtraso(obra),
    ...adelantoOtorgable(obra),
    ...penalidades(obra),
    ...adicionales(obra),
    ...detraccion(obra),
    ...garantiaRetenida(obra),
  ];
}

/**
 * Gives one informative row for any project, even a null one, and adds a row to check only when
 * the regime is public.
 */
function deVersion1(
  proyecto: Leible<"proyecto"> | null | undefined,
  cierres: readonly Leible<"cierres">[],
): ItemControl[] {
  const version = informar(
    "Versión de cálculo 1: reglas anteriores (índice del mes ejecutado; GG sobre todo el CD; retención por porcentaje de cada pago)",
    "1",
    "—",
    "Proyecto",
  );
  const regimen = leer<"proyecto">(proyecto).txt("regimen");
  if (!esPublico(regimen)) return [version];
  // The destructuring depends on position: these three results fill points (1) index, (2) overhead
  // and (3) retention of the message below. Reordering one side alone would put a citation under
  // the wrong point.
  const [indice, gastos, retencion] = [
    cita(regimen, "RLGCP 209.2", "RLCE 38.3"),
    cita(regimen, "RLGCP 197.2 y 210.8", "RLCE 194.2 y 194.5 modificados por el D.S. 162-2021-EF"),
    cita(regimen, "RLGCP 114.2", "RLCE 149.5: prorrateada en la primera mitad de los pagos"),
  ];
  // A single closed period is enough to change the advice: with one "Cerrado" among three
  // closings, the text stops suggesting the switch.
  const consejo = cierres.some(({ estado }) => texto(estado) === "Cerrado")
    ? "Con períodos cerrados la versión no se cambia: el paso al índice del mes siguiente dejaría un mes sin reajustar; consulte cómo migrarla"
    : "Cámbiela a la versión 2 en Proyecto antes del primer cierre";
  return [
    version,
    revisar(
      `Obra pública en la versión de cálculo 1: (1) el K usa el índice del mes ejecutado y no el del mes en que se paga la valorización (D.S. 011-79-VC, art. 7 A a; ${indice}); (2) el gasto general se aplica a todo el costo directo, también a los mayores metrados, y sin tope (${gastos}); (3) la retención es un porcentaje de cada pago (${retencion}). ${consejo}`,
      "1",
      "2",
      "Proyecto",
    ),
  ];
}

/**
 * In each entry, monto and fecha name project fields, while amortizado names a calendar column.
 * The literal types from "as const" are what let fila[amortizado] be checked against the calendar
 * row.
 */
const ADELANTOS = [
  { nombre: "adelanto directo", monto: "ad_dir", fecha: "fecha_ad_dir", amortizado: "adir" },
  { nombre: "adelanto para materiales", monto: "ad_mat", fecha: "fecha_ad_mat", amortizado: "amat" },
] as const;

/**
 * Builds two kinds of rows, both limited to advances with an amount above zero: one shared row for
 * missing payment dates, then one per advance for amortization placed before its payment.
 */
function fechasDePago({ r, txt, monto }: ObraV2): ItemControl[] {
  const entregados = ADELANTOS.filter(adelanto => monto(adelanto.monto) > 0);
  const sinFecha = entregados.filter(({ fecha }) => !txt(fecha));
  const filas: ItemControl[] = [];
  // Both advances share this row, and its value is how many lack a date. With both missing it
  // reads "del adelanto directo y del adelanto para materiales" and shows 2.
  if (sinFecha.length > 0)
    filas.push(
      revisar(
        `Fecha de pago del ${sinFecha.map(({ nombre }) => nombre).join(" y del ")}: define la base de su índice y desde qué período se amortiza. Sin ella se usa el supuesto anterior`,
        sinFecha.length,
        "0",
        "Proyecto",
      ),
    );
  for (const { nombre, fecha, amortizado } of entregados) {
    // When no day can be read, the empty string makes "fin < pago" false for every period, so an
    // undated advance adds no row here and stays with the check above.
    const pago = diaDe(txt(fecha)) ?? "";
    // Keeps open periods that end strictly before the payment and carry an amount other than zero.
    // With payment on 10 April, a period ending 31 March counts and one ending 30 April does not.
    // An amount that cannot be read counts as zero.
    const antes = r.calendario.filter(fila => {
      const fin = diaDe(fila.fin);
      return fila.estado !== "Cerrado" && fin && fin < pago && (numero(fila[amortizado]) ?? 0) !== 0;
    });
    if (antes.length > 0)
      filas.push(
        revisar(
          `Amortización del ${nombre} en ${etiquetas(antes)}: ${segun(antes.length, "ese período termina", "esos períodos terminan")} antes de su fecha de pago (${fechaPe(pago)}). Es un monto escrito: el programa no amortiza antes del pago (criterio del programa). Revise si corresponde`,
          antes.length,
          "0",
          "Calendario",
        ),
      );
  }
  return filas;
}

/**
 * Returns one row at most, because each case below ends the method. Without a materials advance
 * there is nothing to check.
 */
function amortizacionDeMateriales({ r, txt, monto, cierres }: ObraV2): ItemControl[] {
  if (monto("ad_mat") <= 0) return [];
  // The materials setting wins and the general one fills in when it is empty: with amort_mat blank
  // and amort "Proporcional", the mode is "Proporcional".
  const modo = txt("amort_mat") || txt("amort");
  const porDocumento = porSuDocumento(cierres);
  // This adjustment type returns in both branches, so the proportional and monomial checks below
  // do not apply to it.
  if (txt("reaj_tipo") === REAJ_TIPO_INEI)
    return modo === AMORT_MAT_UTILIZADO
      ? [
          revisar(
            AVISO_MATERIAL_INEI + porDocumento,
            AMORT_MAT_UTILIZADO,
            "Proporcional o Manual",
            "Proyecto",
          ),
        ]
      : [];
  if (modo === "Proporcional")
    return [
      revisar(
        `Adelanto para materiales amortizado en forma proporcional a la valorización. El D.S. 011-79-VC (modificado por el D.S. 022-80-VC, art. 3) la vincula al material utilizado: elija «Material utilizado (D.S. 022-80-VC)» en «Amortización del adelanto para materiales», o «Manual» con los montos del contrato${porDocumento}`,
        "Proporcional",
        "Material utilizado o Manual",
        "Proyecto",
      ),
    ];
  // Here amort_mat is read directly, without the fallback to amort. A readable imaImoMat from the
  // engine, even 0, means the monomial data was enough, so the row appears only when that number
  // is missing.
  if (txt("amort_mat") !== AMORT_MAT_UTILIZADO || numero(r.reajuste.imaImoMat) !== null) return [];
  return [
    revisar(
      "«Material utilizado»: faltan datos del monomio de materiales. Registre en Proyecto el número del monomio y, en Reajuste, su coeficiente, su Io, su índice a la fecha de pago del adelanto y, si hace falta el enlace de base, su IU de diciembre de 2025. Sin ellos la amortización del adelanto para materiales queda en error",
      1,
      "0",
      "Reajuste",
    ),
  ];
}
