// Los parámetros de la obra frente a su fecha, su régimen y su presupuesto.
import { r2, roundHalfAwayFromZero } from "@marevia/shared/base/round";
import { fechaPe } from "@marevia/shared/norma/plazos-habiles";
import { cita, claveRegimen, esPublico } from "@marevia/shared/norma/regimen";
import { f2, porcentaje } from "@marevia/shared/texto/formato-num";
import { esModoInternacional, IGV_VIGENTE } from "@marevia/shared/texto/internacional";
import { enSoles, simboloMoneda } from "@marevia/shared/texto/moneda";
import { numero } from "../../../servicios/filas";
import { type ItemControl, informar, revisar } from "../../../servicios/item-control";
import type { Expediente } from "./datos";

/** Primera convocatoria que se rige por la Ley 32069. */
const INICIO_LEY_32069 = "2025-04-22";
/**
 * Compared as text with the first seven characters of an ISO date, where alphabetical order is
 * also date order.
 */
const PRIMER_MES_BASE_2025 = "2026-01";

/**
 * The spread order is the order in which the rows appear. Each check returns an empty list when it
 * has nothing to report, so a new one can be added without touching the others.
 */
export const controlesDeProyecto = (e: Expediente): ItemControl[] => [
  ...fechaDelPresupuesto(e),
  ...convocatoria(e),
  ...modalidadYEntrega(e),
  ...esquemaMixto(e),
  ...impuesto(e),
  ...montoViable(e),
  ...reajusteSobreCosto(e),
  ...gastosGenerales(e),
];

/**
 * Every value other than "2025" is described as the 1992 base.
 */
const nombreDeBase = (base: string): string =>
  base === "2025" ? "diciembre 2025 = 100" : "julio 1992 = 100";

function fechaDelPresupuesto({ proyecto, txt }: Expediente): ItemControl[] {
  const fecha = txt("fecha_ppto");
  // Ends here without a date, because the expected base is derived from it and there would be
  // nothing to compare.
  if (!fecha) {
    const norma = cita(proyecto, "RLGCP, Anexo I, num. 31", "RLCE, Anexo N° 1, «Expediente Técnico de Obra»");
    return [
      revisar(
        `Fecha del presupuesto («Costo al») sin registrar en Proyecto. El expediente técnico la exige (${norma}) y los índices base de la fórmula son los de esa fecha (D.S. 011-79-VC, art. 2). Los reportes del presupuesto la imprimen en su encabezado (sin ella, «Costo al: —»)`,
        1,
        "0",
        "Proyecto",
      ),
    ];
  }
  // "2026-01-15" becomes "2026-01" and expects base 2025; "2025-12-31" becomes "2025-12" and
  // expects 1992.
  const esperada = fecha.slice(0, 7) >= PRIMER_MES_BASE_2025 ? "2025" : "1992";
  const base = txt("base_io");
  // A blank base is not reported; only a recorded one that disagrees with the date is.
  if (!base || base === esperada) return [];
  return [
    revisar(
      `La base de los índices (${nombreDeBase(base)}) no es la que corresponde a la fecha del presupuesto (${fechaPe(fecha)}: ${nombreDeBase(esperada)}). Los índices base (Io) son los de la fecha del presupuesto (D.S. 011-79-VC, art. 2; RJ 016-2026-INEI)`,
      base,
      esperada,
      "Proyecto",
    ),
  ];
}

function convocatoria({ txt }: Expediente): ItemControl[] {
  const fecha = txt("fecha_conv");
  if (!fecha) return [];
  // ISO dates compare correctly as text. The first day itself is not earlier: 2025-04-22 fits Ley
  // 32069 and is reported under Ley 30225, while 2025-04-21 does the opposite. Other regimens
  // yield no row.
  const anterior = fecha < INICIO_LEY_32069;
  if (txt("regimen") === "Ley 32069" && anterior)
    return [
      revisar(
        `Convocatoria del ${fechaPe(fecha)}, anterior al 22/04/2025: el contrato se rige por la Ley 30225 y su Reglamento, no por la Ley 32069 (Ley 32069, 4.ª Disposición Complementaria Transitoria)`,
        fecha,
        "≥ 22/04/2025",
        "Proyecto",
      ),
    ];
  if (txt("regimen") === "Ley 30225" && !anterior)
    return [
      revisar(
        `Convocatoria del ${fechaPe(fecha)}, desde el 22/04/2025: el contrato se rige por la Ley 32069 y su Reglamento, no por la Ley 30225`,
        fecha,
        "< 22/04/2025",
        "Proyecto",
      ),
    ];
  return [];
}

function modalidadYEntrega({ proyecto, txt }: Expediente): ItemControl[] {
  // Rows accumulate because modality and delivery system are independent, and one project can
  // trigger both.
  const filas: ItemControl[] = [];
  if (txt("modalidad") === "Administración directa")
    filas.push(
      revisar(
        "Modalidad «Administración directa»: Marevia no la soporta todavía. Su valorización por específica de gasto, el kárdex de almacén y la liquidación técnico-financiera siguen la Directiva de la Contraloría y no los formatos de un contrato de obra",
        "Administración directa",
        "Contrata",
        "Proyecto",
      ),
    );
  if (txt("entrega") === "Diseño y construcción") {
    // Brings its own leading space and closes with a semicolon, so the sentence reads on with or
    // without it.
    const reglas =
      claveRegimen(proyecto) === "Ley 32069"
        ? " Los adelantos se calculan sobre el monto de obra del expediente aprobado y los tramos de adicionales son 20/40/50 % (RLGCP 178.3 c y 195.1 b);"
        : "";
    filas.push(
      revisar(
        `Sistema de entrega «Diseño y construcción»: Marevia no lo soporta todavía.${reglas} El programa aplica las reglas de solo construcción`,
        "Diseño y construcción",
        "Solo construcción",
        "Proyecto",
      ),
    );
  }
  return filas;
}

function esquemaMixto({ proyecto, txt, subpresupuestos }: Expediente): ItemControl[] {
  if (txt("sistema") !== "Esquema mixto") return [];
  // Counts those with neither payment system recorded. Since leerExpediente drops rows without a
  // code, they do not count here.
  const sinSistema = subpresupuestos.filter(subp => !subp.txt("sistema")).length;
  // The length is checked too because an empty list also gives a count of 0, yet the mixed scheme
  // is then undefined. That case reports 1 through `sinSistema || 1`, so the result does not look
  // like the expected "0".
  if (subpresupuestos.length > 0 && sinSistema === 0) return [];
  return [
    revisar(
      `Esquema mixto: cada subpresupuesto debe indicar si se paga a precios unitarios o a suma alzada (${cita(proyecto, "RLGCP, Anexo I, num. 30", "RLCE 35 c")}). Defínalo en Subpresupuestos`,
      sinSistema || 1,
      "0",
      "Subpresupuestos",
    ),
  ];
}

const VIGENTE = porcentaje(IGV_VIGENTE, 0);

/** Fuera del Perú rigen otra tasa y otras exoneraciones. */
function impuesto({ txt, num }: Expediente): ItemControl[] {
  const igv = num("igv");
  // A missing rate gives no row, but 0 is a recorded rate and goes on to the check of its reason.
  if (esModoInternacional() || igv === null || igv === IGV_VIGENTE) return [];
  if (igv !== 0)
    return [
      revisar(
        `IGV de ${porcentaje(igv, 0, 3)}: la tasa vigente es ${VIGENTE} (IGV + IPM; Ley 32387). Use 0 % solo con exoneración o si la operación no está gravada`,
        igv,
        VIGENTE,
        "Proyecto",
      ),
    ];
  // Only a rate of 0 reaches this point, and any recorded reason is enough to accept it.
  if (txt("igv_motivo")) return [];
  return [
    revisar(
      "IGV 0 % sin motivo: indique en Proyecto si está exonerado (Ley 27037) o no gravado, y adjunte el sustento",
      0,
      "Motivo",
      "Proyecto",
    ),
  ];
}

function montoViable({ proyecto, monto, r }: Expediente): ItemControl[] {
  const viable = monto("monto_viable");
  // An unreadable total counts as 0, which cannot exceed a positive viable amount, so it yields no
  // row.
  const total = numero(r.presupuesto.estimado.tot) ?? 0;
  // A viable amount of 0 is treated as not recorded; this also keeps the division below from
  // dividing by zero.
  if (viable <= 0 || total <= viable) return [];
  // The result is the excess in percent: 1,250 over 1,000 gives (1.25 − 1) × 100 = 25.
  return [
    revisar(
      `El presupuesto (${simboloMoneda(proyecto)} ${f2(total)} con IGV) supera el monto de inversión viable (${enSoles(f2(viable))}). Revise la consistencia con la fase de formulación (${cita(proyecto, "RLGCP 170.1", "RLCE 42.3 c")})`,
      r2((total / viable - 1) * 100),
      "≤ 0 %",
      "Presupuesto",
    ),
  ];
}

function reajusteSobreCosto({ txt, monomios }: Expediente): ItemControl[] {
  if (txt("reaj") !== "Sí" || txt("reaj_base") !== "Costo directo") return [];
  // Only monomials with a blank formula count, which leaves out those of additional or
  // subpresupuesto formulas. A public work is reported even without an IPC monomial; another
  // regimen only if it has one.
  const conIpc = monomios.some(monomio => !monomio.txt("formula") && monomio.txt("iu") === "39");
  if (!conIpc && !esPublico(txt("regimen"))) return [];
  return [
    revisar(
      "El K se aplica solo al costo directo. El reajuste se calcula sobre la valorización con GG y utilidad, que tienen su propio monomio con el índice 39 (D.S. 011-79-VC, arts. 2 y 7 A). Use «Valorización (CD+GG+U)» salvo que el contrato disponga otra cosa",
      "Costo directo",
      "Valorización",
      "Proyecto",
    ),
  ];
}

function gastosGenerales({ proyecto, txt, num, r, subp, gastosSubp }: Expediente): ItemControl[] {
  const norma = cita(
    proyecto,
    "RLGCP, Anexo I, nums. 31, 34 y 35",
    "RLCE, Anexo N° 1, «Gastos Generales Fijos» y «Gastos Generales Variables»",
  );
  if (txt("gg_modo") !== "Desagregado") {
    if (!esPublico(txt("regimen")) || txt("version_calculo") !== "2") return [];
    const desagregados = new Set(gastosSubp.map(({ cod }) => cod));
    // The project's single percentage is accepted when the subpresupuestos bring their own
    // breakdowns, at least one and for every row with a cost. A cost of 0 or less needs none; an
    // unknown cost is taken as 1, so it does need one. For example, 001 with a cost of 49,122.60
    // must appear in `gastosSubp`.
    if (
      subp &&
      desagregados.size > 0 &&
      subp.filas.every(({ cod, cd }) => (numero(cd) ?? 1) <= 0 || desagregados.has(cod))
    )
      return [];
    return [
      revisar(
        `Gastos generales como un % único: el expediente técnico de una obra pública incluye el análisis de gastos generales fijos y variables (${norma}). Desagréguelos en Gastos generales`,
        "Porcentaje",
        "Desagregado",
        "Gastos generales",
      ),
    ];
  }

  // Without a calculated breakdown `estado` is undefined, which differs from "OK" and is reported
  // as "sin calcular"; `pct` stays null and silences the comparison with the contract.
  const { estado, pct = null } = r.gastosGenerales ?? {};
  const filas: ItemControl[] = [];
  if (estado !== "OK")
    filas.push(
      revisar(
        `Desagregado de gastos generales: ${estado ?? "sin calcular"}. Complételo en Gastos generales: el presupuesto usa su monto (${norma})`,
        estado ?? "—",
        "OK",
        "Gastos generales",
      ),
    );
  const delContrato = num("gg");
  // A missing rate on either side gives a change of 0, so the message below is built only when
  // both exist; its two `!` rely on that.
  const cambio = pct === null || delContrato === null ? 0 : pct - delContrato;
  // The tolerance ignores floating-point noise. The result is given in percentage points: 0.1234
  // against 0.10 in the contract gives 2.34. It is informative and can accompany the row above,
  // since an incomplete breakdown may also have changed.
  if (Math.abs(cambio) > 1e-9 && r.contrato.length > 0)
    filas.push(
      informar(
        `El desagregado de gastos generales (${(pct! * 100).toFixed(4)} % del costo directo) cambió después de aprobar el contrato, que conserva ${(delContrato! * 100).toFixed(4)} %. El contrato no cambia; si corresponde, registre la modificación`,
        roundHalfAwayFromZero(cambio * 100, 4),
        "0",
        "Gastos generales",
      ),
    );
  return filas;
}
