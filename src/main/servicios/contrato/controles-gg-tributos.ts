// Gastos generales, utilidad, comprobante y penalidades: lo que el régimen y el cliente no admiten o piden revisar.

import { GGF_VAL_PERIODO } from "@marevia/engine/compute/gg-fijos";
import { PEN_ANTES_DEL_IGV } from "@marevia/engine/compute/modo-cierre";
import type { ResultadoMotor } from "@marevia/engine/tipos";
import { r2 } from "@marevia/shared/base/round";
import { PIE_POR_SUBPRESUPUESTO } from "@marevia/shared/catalogo/rotulos";
import { cita, esPublico, regimenDe, rotuloNoPublico } from "@marevia/shared/norma/regimen";
import { cifra, f2 } from "@marevia/shared/texto/formato-num";
import { esModoInternacional } from "@marevia/shared/texto/internacional";
import { type Lectura, leerProyecto, numero, type ProyectoLeido, proyectoDe } from "../filas";
import { type ItemControl, informar, revisar } from "../item-control";
import { cierresCerrados, porSuDocumento } from "../periodos-cerrados";

/**
 * The project must be checked before leerProyecto is called. The object it returns carries the
 * readers txt, num and monto, which the checks share; their order here is the order of the items.
 */
export function controlesGgTributos(sesion: Lectura, r: ResultadoMotor): ItemControl[] {
  if (!proyectoDe(sesion)) return [];
  const obra = leerProyecto(sesion);
  return [
    ...criterioSinElegir(sesion, obra),
    ...sobreElTope(obra, r),
    ...fijosEnUnaValorizacion(sesion, obra, r),
    ...delCliente(obra),
    ...penalidadAntesDelIgv(obra),
  ];
}

const esPrivada = (regimen: string): boolean => regimen === "Privado" || regimen === "Otro";

/**
 * Speaks up just when three things coincide: calculation version 2, a private regime and no
 * criterion chosen. It informs rather than asks for review, because the calculation already
 * follows a rule.
 */
function criterioSinElegir(sesion: Lectura, { proyecto, txt }: ProyectoLeido): ItemControl[] {
  if (txt("version_calculo") !== "2" || !esPrivada(regimenDe(proyecto)) || txt("gg_mm_priv")) return [];
  return [
    informar(
      `${rotuloNoPublico(proyecto)}: el GG se valoriza con reglas de la Ley 32069 (mayores metrados sin GG y tope del GG vigente, RLGCP 197.2 y 210.8), como se hacía antes. En un contrato privado rige lo pactado: elija el criterio en Proyecto («Régimen Privado u Otro: gastos generales de los mayores metrados y tope»)${porSuDocumento(sesion.db.listado("cierres"))}`,
      "Vacío",
      "Según contrato o Reglas de la Ley 32069",
      "Proyecto",
    ),
  ];
}

/**
 * Absorbs the rounding of the division: with a cap of 0.15, a ratio that comes out as
 * 0.1500000000000002 is still treated as equal to the cap.
 */
const MARGEN = 1e-9;
const pct = (fraccion: number): string => `${cifra(r2(fraccion * 100))} %`;

/**
 * A cap of zero or less means that none was set. The expediente column is examined whenever there
 * is a cap; that of the original contract needs at least one contract row, so a project without a
 * contract is not judged on it.
 */
function sobreElTope({ monto }: ProyectoLeido, { presupuesto, contrato }: ResultadoMotor): ItemControl[] {
  const tope = monto("gg_u_max");
  if (tope <= 0) return [];
  const columnas = [
    { columna: presupuesto.estimado, nombre: "presupuesto del expediente", ir: "Gastos generales" as const },
    ...(contrato.length > 0
      ? [{ columna: presupuesto.original, nombre: "contrato original", ir: "Contrato" as const }]
      : []),
  ];
  return columnas.flatMap(({ columna, nombre, ir }) => {
    const [cd, gg, ut] = [numero(columna.cd), numero(columna.gg), numero(columna.ut)];
    // A column with an unreadable figure is skipped instead of being read as zero, which would
    // give a ratio lower than the real one. Direct cost must be positive because it is the
    // divisor.
    if (cd === null || cd <= 0 || gg === null || ut === null) return [];
    // With direct cost 1,000, GG 120 and utility 50.50 the ratio is 0.1705; against a cap of 0.15
    // it is reported as 17.05 %.
    const razon = (gg + ut) / cd;
    if (razon <= tope + MARGEN) return [];
    return [
      revisar(
        `(GG + utilidad) ÷ costo directo del ${nombre}: ${pct(razon)} (GG ${f2(gg)} + utilidad ${f2(ut)} sobre CD ${f2(cd)}) supera el tope de las bases (${pct(tope)})`,
        r2(razon * 100),
        `≤ ${r2(tope * 100)}`,
        ir,
      ),
    ];
  });
}

/** Los gastos generales fijos del contrato; null si no están separados de los variables. */
function gastosFijos({ txt, num }: ProyectoLeido, r: ResultadoMotor): number | null {
  // The offered amount counts just when the utility is registered too; with one of them missing,
  // the breakdown of the expediente is used.
  const oferta = num("oferta_ggf");
  if (oferta !== null && num("oferta_ut") !== null) return oferta;
  const { total = 0, fijos = 0 } = r.gastosGenerales ?? {};
  if (txt("gg_modo") !== "Desagregado" || total <= 0) return null;
  // Applies the fixed share of the breakdown to the GG of the original contract. If the breakdown
  // totals 200 with 50 fixed and the contract has GG of 120, the result is 30.00. The guard above
  // keeps total from being zero here.
  return r2(((numero(r.presupuesto.original.gg) ?? 0) * fijos) / total);
}

/**
 * Returns the first obstacle found, or null when the criterion can be applied. The user therefore
 * sees one reason at a time, and solving it may reveal the next.
 */
function porQueNoAplica({ db }: Lectura, { txt, num }: ProyectoLeido, fijos: number | null): string | null {
  if (txt("version_calculo") !== "2") return "solo se aplica en la versión de cálculo 2";
  if (num("ggf_val_per") === null)
    return "falta el número de la valorización («Valorización N° de los gastos generales fijos»)";
  if (fijos === null)
    return "faltan los GG fijos: desagregue los gastos generales (fijos y variables) o registre la oferta con sus GG fijos y variables";
  // The footer by subpresupuesto is not an obstacle in itself: it takes at least one
  // subpresupuesto with its own GG rate.
  const conTasaPropia = db.listado("subpresupuestos").some(({ gg_pct }) => numero(gg_pct) !== null);
  return txt("pie_modo") === PIE_POR_SUBPRESUPUESTO && conTasaPropia
    ? "no se aplica con el pie por subpresupuesto (cada subpresupuesto valoriza su GG con su tasa)"
    : null;
}

/**
 * Distinguishes two situations: the criterion cannot be applied, and GG go in proportion to direct
 * cost; or it can, but the chosen valorización was already closed with less than the fixed GG.
 */
function fijosEnUnaValorizacion(sesion: Lectura, obra: ProyectoLeido, r: ResultadoMotor): ItemControl[] {
  const { proyecto, txt, monto } = obra;
  if (txt("ggf_val") !== GGF_VAL_PERIODO) return [];
  const fijos = gastosFijos(obra, r);
  const motivo = porQueNoAplica(sesion, obra, fijos);
  if (motivo !== null)
    return [
      revisar(
        `«GG fijos en la valorización N°»: ${motivo}. Mientras tanto los GG se valorizan en proporción al costo directo`,
        GGF_VAL_PERIODO,
        "—",
        "Proyecto",
      ),
    ];
  // The period is known to be filled in by now, since porQueNoAplica gives a reason when it is
  // null.
  const per = monto("ggf_val_per");
  const cierre = cierresCerrados(sesion).get(per);
  const cerrado = cierre?.gg ?? 0;
  // With fixed GG of 1,500 and a closure at 900 there is a finding; a closure at 1,500 or more
  // gives none. A closure without gg counts as 0. The null test on fijos repeats what motivo
  // already ensured and lets the type narrow.
  if (!cierre || fijos === null || cerrado + 0.005 >= fijos) return [];
  return [
    revisar(
      `Los GG fijos (${f2(fijos)}) iban en la valorización ${per}, que se cerró con GG ${f2(cerrado)} (antes de elegir el criterio): el cierre no cambia; la diferencia se define en la liquidación (${cita(proyecto, "RLGCP 210.8", "RLCE 194.5")})`,
      cerrado,
      fijos,
      "Liquidación",
    ),
  ];
}

/**
 * The tests are independent and may add up: a public entity with a boleta under a private regime
 * gets two items. The last two exclude each other, as one needs a client that is not an entity and
 * the other needs one that is. Without a client type nothing can be contrasted.
 */
function delCliente({ proyecto, txt }: ProyectoLeido): ItemControl[] {
  const regimen = regimenDe(proyecto);
  const cliente = txt("cliente_tipo");
  if (!cliente) return [];
  const filas: ItemControl[] = [];
  const entidad = cliente === "Entidad pública";
  if (entidad && txt("comprobante") === "Boleta de venta")
    filas.push(
      revisar(
        "Tipo de cliente «Entidad pública» con boleta de venta: a una entidad (con RUC) se le emite factura, y con boleta el programa no calcula la detracción. Confirme el comprobante con su contador",
        "Boleta de venta",
        "Factura",
        "Proyecto",
      ),
    );
  if (cliente === "Persona natural" && txt("ret_igv") === "Sí")
    filas.push(
      revisar(
        "Tipo de cliente «Persona natural» como agente de retención del IGV: la SUNAT designa los agentes de retención entre empresas y entidades. Confirme con su contador si corresponde la retención del 3 %",
        "Sí",
        "No",
        "Proyecto",
      ),
    );
  if (esPublico(regimen) && !entidad)
    filas.push(
      revisar(
        `Régimen ${regimen} con tipo de cliente «${cliente}»: los contratos de la ${regimen} los celebra una entidad pública. Revise el régimen o el tipo de cliente`,
        cliente,
        "Entidad pública",
        "Proyecto",
      ),
    );
  if (esPrivada(regimen) && entidad)
    filas.push(
      revisar(
        `Régimen ${regimen} con tipo de cliente «Entidad pública»: si el contrato se celebró con una entidad, el régimen es la Ley 32069 o la Ley 30225`,
        cliente,
        "Empresa privada o Persona natural",
        "Proyecto",
      ),
    );
  return filas;
}

function penalidadAntesDelIgv({ proyecto, txt, monto }: ProyectoLeido): ItemControl[] {
  if (esModoInternacional() || txt("pen_igv") !== PEN_ANTES_DEL_IGV) return [];
  const regimen = regimenDe(proyecto);
  const publica = esPublico(regimen);
  // A private contract is included just when its IGV rate is above zero; with the regime «Otro» no
  // finding is made. The legal citation added to the message is for public works alone.
  if (!publica && !(regimen === "Privado" && monto("igv") > 0)) return [];
  const norma = publica ? `; ${cita(proyecto, "RLGCP 119.3", "RLCE 161.4")}` : "";
  return [
    revisar(
      `La penalidad está configurada «Antes del IGV»: en el Perú las penalidades contractuales tienen naturaleza indemnizatoria y se deducen después del IGV sin reducir la base imponible facturada (TUO de la Ley del IGV, arts. 1, 13 y 14; Informe N° 016-2019-SUNAT/7T0000${norma}). Cambie «Penalidad respecto del IGV» a «Después del IGV»`,
      PEN_ANTES_DEL_IGV,
      "Después del IGV",
      "Proyecto",
    ),
  ];
}
