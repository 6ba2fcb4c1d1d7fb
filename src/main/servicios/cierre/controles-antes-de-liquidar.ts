// Lo que queda por resolver mientras se prepara la liquidación del contrato.
import { REAJ_EN_LIQUIDACION } from "@marevia/engine/compute/modo-cierre";
import { cerroProvisional } from "@marevia/engine/compute/regularizaciones";
import type { ResultadoMotor } from "@marevia/engine/tipos";
import { r2 } from "@marevia/shared/base/round";
import { fechaPe } from "@marevia/shared/norma/plazos-habiles";
import { cita, claveRegimen, esPublico, regimenDe } from "@marevia/shared/norma/regimen";
import { f2 } from "@marevia/shared/texto/formato-num";
import type { ObraSesion } from "../../db/sesion";
import { type Lectura, leer, leerProyecto, numero, type ProyectoLeido, type Registro, texto } from "../filas";
import { indicesPendientesLiquidacion } from "../indices/reajuste-controles";
import { notable, porRegularizar } from "../indices/regularizaciones";
import { type ItemControl, informar, revisar, segun } from "../item-control";
import { cierresCerrados, tiposDeIndice } from "../periodos-cerrados";
import { liquidada, type PlazosLiquidacion, tramiteLiquidacion } from "./liquidacion-contrato";

/**
 * Joins the pending items of each topic and prefixes them all with "Liquidación:". The helpers
 * return an empty list when they have nothing to say, so they can be spread without checks.
 */
export function controlesBloqueLiquidacion(
  sesion: ObraSesion,
  r: ResultadoMotor,
  hoy: string,
): ItemControl[] {
  const tramite = tramiteLiquidacion(sesion, r, hoy);
  // Until the procedure has a start there is no liquidation under way, and none of these controls
  // applies.
  if (!tramite?.inicio) return [];
  const obra = leerProyecto(sesion);
  // Index and regularization controls remain after the contract is liquidated. The unapproved
  // valorizaciones and the supervisor's balance only matter while it is being prepared, so they
  // drop out at that point.
  return [
    ...indicesDefinitivos(sesion, obra, r, tramite),
    ...sugeridasSinRegistrar(obra, r),
    ...(liquidada(sesion)
      ? []
      : [
          ...valorizacionesSinAprobar(obra, "mayores gastos generales", sesion.db.listado("mgg")),
          ...valorizacionesSinAprobar(obra, "mayores costos directos", sesion.db.listado("mcd")),
          ...saldoDelSupervisor(obra, tramite, hoy),
        ]),
  ].map(fila => ({ ...fila, comprobacion: `Liquidación: ${fila.comprobacion}` }));
}

/**
 * Follows one of two paths: reajuste deferred to the liquidation, which looks at the periods still
 * lacking definitive indices, or reajuste in each valorización, which looks at the periods closed
 * with provisional ones.
 */
function indicesDefinitivos(
  sesion: Lectura,
  { proyecto, txt }: ProyectoLeido,
  r: ResultadoMotor,
  tramite: PlazosLiquidacion,
): ItemControl[] {
  if (txt("reaj") !== "Sí") return [];
  const deLey32069 = claveRegimen(proyecto) === "Ley 32069";
  // Deferring is recognized only under Ley 32069; under another regime the same option is ignored
  // and the check goes on to the closed periods. This branch reports even when nothing is missing,
  // as an informative item with 0.
  if (deLey32069 && txt("reaj_momento") === REAJ_EN_LIQUIDACION) {
    const faltan = indicesPendientesLiquidacion(sesion, r);
    const hallazgo = faltan.length > 0 ? revisar : informar;
    return [hallazgo(reajusteDiferido(faltan, tramite), faltan.length, "0", "Reajuste")];
  }

  const tipos = tiposDeIndice(sesion);
  // Starts from how each period was closed, not from today's index type. That way a period whose
  // indices have since become definitive still yields the informative item below, while a works
  // with no provisional closes yields nothing.
  const provisionales = [...cierresCerrados(sesion)]
    .filter(([, cierre]) => cerroProvisional(cierre))
    .map(([per]) => per);
  if (provisionales.length === 0) return [];
  // A period with no index type recorded also counts as pending. The numeric comparator is needed
  // because the default sort compares as text and would put 10 before 2.
  const siguen = provisionales.filter(per => tipos.get(per) !== "Definitivo").sort((a, b) => a - b);
  const n = siguen.length;
  if (n === 0)
    return [
      informar(
        "los períodos cerrados con índices provisionales ya tienen sus índices definitivos",
        0,
        "0",
        "Reajuste",
      ),
    ];
  const norma = cita(proyecto, "RLGCP 209.2", "RLCE 38.3");
  return [
    revisar(
      `${segun(n, "el período cerrado", "los períodos cerrados")} P${siguen.join(", P")} ${segun(n, "sigue", "siguen")} con índices provisionales: registre los definitivos en Reajuste y su regularización (${norma})`,
      n,
      "0",
      "Reajuste",
    ),
  ];
}

/**
 * Chooses the wording by who prepared the liquidation and whether it has been presented, since the
 * contractor has a different task in each case: check someone else's calculation, regularize
 * afterwards, or present on time with the published indices.
 */
function reajusteDiferido(faltan: readonly number[], { fila }: PlazosLiquidacion): string {
  if (faltan.length === 0)
    return "con el reajuste en la liquidación, todos los períodos valorizados tienen sus índices definitivos (RLGCP 209.2 y 209.4)";
  const periodos = `${segun(faltan.length, "del período", "de los períodos")} ${faltan.join(", ")}`;
  const { txt } = leer<"liquidacion_tramite">(fila);
  const elaboro = txt("elaboro");
  // An empty author is treated as the contractor, so this branch needs an explicit other one.
  // Among those, a value beginning with "Entidad" names the entity and anything else names the
  // supervisor.
  if (elaboro && elaboro !== "Contratista")
    return `con el reajuste en la liquidación faltan los índices definitivos ${periodos}: la liquidación que presentó ${elaboro.startsWith("Entidad") ? "la entidad" : "el supervisor"} debe reajustar con ellos (RLGCP 209.2 y 209.4); verifíquelo al pronunciarse dentro de su plazo, porque sin pronunciamiento queda consentida (RLGCP 215.3)`;
  const presentada = fechaPe(txt("f_presenta"));
  return presentada
    ? `la liquidación del contratista se presentó el ${presentada} sin los índices definitivos ${periodos}: su reajuste se regulariza cuando se publiquen los del mes en que debió pagarse cada valorización (RLGCP 209.2 y 209.4). Regístrelos en Reajuste y comunique la regularización a la entidad`
    : `con el reajuste en la liquidación faltan los índices definitivos ${periodos}: la liquidación del contratista se presenta en su plazo (RLGCP 215.1) con los índices publicados y su reajuste se regulariza cuando se publiquen los del mes en que debió pagarse cada valorización (RLGCP 209.2 y 209.4). Regístrelos en Reajuste`;
}

function sugeridasSinRegistrar({ proyecto, txt }: ProyectoLeido, r: ResultadoMotor): ItemControl[] {
  // With calculation version 2, only calendar rows whose rsugf is 1 are listed; otherwise the
  // amount alone decides.
  const version2 = txt("version_calculo") === "2";
  const filas = r.calendario.flatMap(fila => {
    const { per, rsug, rsugf } = fila;
    // The pending amount from porRegularizar has priority, and a 0 from it stands because ?? only
    // skips null and undefined. Failing that, the suggested figure is used if its flag is 1, and
    // otherwise 0.
    const monto = porRegularizar(r, fila) ?? (rsugf === 1 ? numero(rsug) : null) ?? 0;
    return notable(monto) && (!version2 || rsugf === 1) ? [{ per, monto }] : [];
  });
  if (filas.length === 0) return [];
  // The control's result is this money total and not a count of periods: P3 with 500.00 and P5
  // with 120.50 show 620.50 against the criterion 0.00.
  const total = r2(filas.reduce((suma, { monto }) => suma + monto, 0));
  const periodos = filas.map(({ per, monto }) => `P${per} ${f2(monto)}`).join("; ");
  const norma = cita(proyecto, "RLGCP 209.2", "RLCE 38.3");
  return [
    revisar(
      `regularizaciones de reajuste sugeridas sin registrar: ${periodos} (total ${f2(total)}). Regístrelas en una valorización posterior o en la liquidación (${norma})`,
      total,
      "0.00",
      "Calendario",
    ),
  ];
}

function valorizacionesSinAprobar(
  { proyecto }: ProyectoLeido,
  nombre: string,
  valorizaciones: readonly Registro[],
): ItemControl[] {
  // A row needs a code or an amount to count, so blank rows of the table raise nothing. Any state
  // other than "Aprobado" is pending, the empty one included.
  const sinAprobar = valorizaciones.filter(
    ({ cod, monto, estado }) => (texto(cod) || numero(monto) !== null) && texto(estado) !== "Aprobado",
  );
  const n = sinAprobar.length;
  if (n === 0) return [];
  // Missing data is spelled out so that each row can still be found: one without code or state
  // reads "s/n sin estado".
  const lista = sinAprobar
    .map(({ cod, estado }) => `${texto(cod) || "s/n"} ${texto(estado) || "sin estado"}`)
    .join(", ");
  return [
    revisar(
      `${n} ${segun(n, "valorización", "valorizaciones")} de ${nombre} sin aprobar (${lista}): resuélvalas antes de presentar la liquidación (${cita(proyecto, "RLGCP 201", "RLCE 199 y 200")})`,
      n,
      "0",
      "Ampliaciones",
    ),
  ];
}

function saldoDelSupervisor(
  { proyecto, txt }: ProyectoLeido,
  { fila, limPresenta }: PlazosLiquidacion,
  hoy: string,
): ItemControl[] {
  const regimen = regimenDe(proyecto);
  // Under Ley 30225 the control type is not consulted and supervision is assumed. Under the other
  // regimes only "Inspector" rules it out, so an empty type counts as supervision.
  const conSupervision = regimen === "Ley 30225" || txt("control_tipo") !== "Inspector";
  // The test is against null, so a balance recorded as 0 counts as registered.
  const registrado = leer<"liquidacion_tramite">(fila).num("saldo_supervisor") !== null;
  if (!esPublico(regimen) || !conSupervision || registrado) return [];
  const vence = limPresenta ? `, que vence el ${fechaPe(limPresenta)}` : "";
  // The last day of the term is still on time: the item is informative through that day and asks
  // for review from the next one. Without a known limit it stays informative.
  const hallazgo = limPresenta && hoy > limPresenta ? revisar : informar;
  return [
    hallazgo(
      `falta el saldo según el supervisor: con supervisión, el supervisor presenta sus propios cálculos dentro del plazo de presentación de la liquidación (${cita(proyecto, "RLGCP 215.7", "RLCE 209.1")})${vence}. Regístrelo en el trámite de la liquidación`,
      "—",
      "Registrado",
      "Liquidación",
    ),
  ];
}
