// Lo que el contrato debe tener en orden para cerrar un período, y lo que se advierte de él.
import type { ResultadoMotor } from "@marevia/engine/tipos";
import { importeVisible } from "@marevia/shared/base/centimos";
import { conFilaDeCierre } from "@marevia/shared/cierres/politica";
import { cita, esPublico } from "@marevia/shared/norma/regimen";
import { cifra, f2 } from "@marevia/shared/texto/formato-num";
import { simboloMoneda } from "@marevia/shared/texto/moneda";
import { conContrato, type Lectura, numero, type Proyecto, proyectoDe } from "../filas";
import { bloquear, type ItemControl, informar, revisar } from "../item-control";
import { porSuDocumento } from "../periodos-cerrados";
import { avisoCulminacion, bloqueoCulminacion } from "./contrato-culminacion";
import { controlesSupervision } from "./contrato-supervision";
import { controlesGarantias, controlTasaRetencion } from "./garantias-controles";
import { dia } from "./observar";
import { type EstadoOferta, esOfertaFija, estadoOferta } from "./oferta";
import { diasSuspendidos } from "./suspensiones";

// ——— Bloqueos ———

type Bloqueo = (sesion: Lectura, r: ResultadoMotor, per: number) => ItemControl | null;

/**
 * A null diferencia counts as zero, so an offer that could not be compared is not reported as
 * different. The sign does not matter and the comparison is strict: 0.01 is accepted, while 0.02
 * or -0.02 is a difference.
 */
const difiereDelContrato = ({ diferencia }: EstadoOferta): boolean => Math.abs(diferencia ?? 0) > 0.01;
/**
 * An empty result here means the first valorización is still to be closed, the condition that
 * turns an offer mismatch from a warning into a block.
 */
const sinCierres = ({ db }: Lectura): boolean => conFilaDeCierre(db.listado("cierres")).size === 0;

/**
 * Takes no period because it applies just while there are no closures and its message names the
 * first valorización. For that reason it stays out of DE_TODO_CIERRE: once a closure row exists,
 * the same mismatch is shown by controlesOferta as something to review.
 */
const bloqueoOferta: Bloqueo = (sesion, r) => {
  const oferta = estadoOferta(sesion, r);
  if (!sinCierres(sesion) || !difiereDelContrato(oferta)) return null;
  const { calculado, monto, diferencia } = oferta;
  const simbolo = simboloMoneda(proyectoDe(sesion));
  return bloquear(
    `No se cierra la primera valorización: el contrato original calculado con la oferta (${simbolo} ${f2(calculado)}) no coincide con el monto ofertado (${simbolo} ${f2(monto)}); diferencia ${simbolo} ${f2(diferencia)}. Importe en Garantías y oferta los precios unitarios (y los APU) de la oferta, registre en Proyecto sus gastos generales fijos y variables y su utilidad, o corrija el monto ofertado.`,
    diferencia,
    "0.00",
    "Garantías y oferta",
  );
};

/**
 * With an original contract of 100,000 before IGV the cap is 20,000: an advance of 20,000 passes
 * and one of 20,000.01 blocks, because it exceeds the cap by more than the 0.005 tolerance. A
 * project without ad_mat counts as having no advance.
 */
const bloqueoAdelantoMateriales: Bloqueo = (sesion, r, per) => {
  const proyecto = proyectoDe(sesion);
  const original = numero(r.presupuesto.original.sub) ?? 0;
  const adelanto = proyecto?.ad_mat ?? 0;
  const tope = importeVisible(original * 0.2);
  // The check on original > 0 matters: an unreadable subtotal becomes 0, the cap would be 0 too,
  // and any advance would then block the closing.
  const rige = esPublico(proyecto) && proyecto?.entrega !== "Diseño y construcción" && original > 0;
  if (!rige || adelanto <= tope + 0.005) return null;
  const simbolo = simboloMoneda(proyecto);
  return bloquear(
    `No se cierra el período ${per}: el adelanto para materiales (${simbolo} ${f2(adelanto)} sin IGV) supera el 20 % del contrato original sin IGV (${simbolo} ${f2(tope)}; ${cita(proyecto, "RLGCP 178.3 b", "RLCE 180 b")}). Corrija el monto en Proyecto o en el registro de adelantos.`,
    adelanto,
    `≤ ${f2(tope)}`,
    "Proyecto",
  );
};

/**
 * Requires equality in both directions: applying more days than those registered blocks just as
 * applying fewer does. The engine result is not used; the parameter is there to match the Bloqueo
 * signature.
 */
const bloqueoSuspension: Bloqueo = (sesion, _r, per) => {
  const proyecto = proyectoDe(sesion);
  // Brings the stored value to a whole, non-negative number of days before comparing: 12.7 becomes
  // 12, -3 becomes 0 and a missing value becomes 0.
  const aplicados = Math.max(0, Math.floor(numero(proyecto?.dias_susp) ?? 0));
  const registrados = diasSuspendidos(dia(proyecto?.inicio), sesion.db.listado("suspensiones"));
  if (aplicados === registrados) return null;
  return bloquear(
    `No se cierra el período ${per}: los días de suspensión del plazo aplicados al término (${aplicados}) no son los de las suspensiones registradas con su reinicio (${registrados}). Use «Aplicar al plazo vigente» en Ampliaciones de plazo: el término vigente y los días de atraso del período dependen de ellos (${cita(proyecto, "RLGCP 107 y 202", "RLCE 178", "según el contrato")}).`,
    aplicados,
    registrados,
    "Ampliaciones de plazo",
  );
};

/** Los que siguen valiendo después del primer cierre. */
const DE_TODO_CIERRE: readonly Bloqueo[] = [bloqueoAdelantoMateriales, bloqueoSuspension, bloqueoCulminacion];

/**
 * Keeps the order of the array it receives and drops the checks that answer null, since an empty
 * array adds nothing in flatMap. If just the second of three checks objects, the result has one
 * item.
 */
const reunir = (bloqueos: readonly Bloqueo[], sesion: Lectura, r: ResultadoMotor, per: number) =>
  bloqueos.flatMap(bloqueo => bloqueo(sesion, r, per) ?? []);

/**
 * The offer goes first so that, when several blocks coincide, bloqueoCierreContrato reports that
 * one.
 */
export const bloqueosContrato = (sesion: Lectura, r: ResultadoMotor, per: number): ItemControl[] =>
  reunir([bloqueoOferta, ...DE_TODO_CIERRE], sesion, r, per);

/**
 * Gives the text of the first block, or null when none of these checks objects. Reordering the
 * list in bloqueosContrato therefore changes the message the caller receives, though not whether
 * there is one.
 */
export const bloqueoCierreContrato = (sesion: Lectura, r: ResultadoMotor, per: number): string | null =>
  bloqueosContrato(sesion, r, per)[0]?.comprobacion ?? null;

// ——— Controles ———

/** Con los decimales que tenga, como se escribió. */
const escrito = (monto: number | null): string => (monto === null ? "—" : cifra(monto, 2, 3));

/**
 * A missing project is replaced by an empty object, so the controls read absent fields instead of
 * failing on null. The order of the spreads is the order of the returned items. The closing
 * controls wait for a contract; controlesOferta makes that cut itself, halfway through.
 */
export function controlesContrato(sesion: Lectura, r: ResultadoMotor, hoy: string): readonly ItemControl[] {
  const proyecto: Proyecto = proyectoDe(sesion) ?? {};
  return [
    ...controlesOferta(sesion, r, proyecto),
    ...(conContrato(sesion) ? controlesCierre(sesion, r, proyecto) : []),
    ...controlesSupervision(sesion, r),
    ...controlModalidad(proyecto),
    ...controlesGarantias(sesion, r, hoy),
    ...controlValorizacionModificaciones(proyecto),
    ...controlTasaRetencion(sesion, proyecto),
  ];
}

/**
 * The range test comes before the contract guard on purpose of order: an offer outside its limits
 * is reported even when there is no contract yet, while the comparisons that follow need one.
 */
function controlesOferta(sesion: Lectura, r: ResultadoMotor, proyecto: Proyecto): ItemControl[] {
  const oferta = estadoOferta(sesion, r);
  const { estado, monto, min, max, ratio, rango, cita: norma, calculado, diferencia } = oferta;
  const items: ItemControl[] = [];
  if (estado === "Fuera")
    items.push(
      revisar(
        esOfertaFija(oferta) && min === max
          ? `La oferta (${escrito(monto)}) no coincide con la cuantía fija al 100 %: debe ser ${escrito(min)} (${norma})`
          : `La oferta (${escrito(monto)}) está fuera del rango de ${rango} de la cuantía: entre ${escrito(min)} y ${escrito(max)} (${norma})`,
        ratio,
        rango,
        "Proyecto",
      ),
    );
  if (!conContrato(sesion)) return items;
  // Same condition as bloqueoOferta, with the severity decided by whether closures exist. It does
  // not appear twice in the sheet because controlesCierre gathers DE_TODO_CIERRE, which leaves the
  // offer out.
  if (difiereDelContrato(oferta)) {
    const bloquea = sinCierres(sesion);
    items.push(
      (bloquea ? bloquear : revisar)(
        `El contrato original calculado con la oferta (${escrito(calculado)}) no coincide con el monto ofertado (${escrito(monto)}): diferencia ${escrito(diferencia)}. Importe los precios unitarios (o los APU) de la oferta en Contrato y registre sus gastos generales fijos y variables${bloquea ? ". Mientras no coincidan, la primera valorización no se cierra" : ""}`,
        diferencia,
        "0.00",
        "Contrato",
      ),
    );
  }
  // Informs without asking for a correction, as the calculation can still go on with the rates of
  // the expediente técnico. The comparison is with null, not with a falsy value.
  if (esPublico(proyecto) && numero(proyecto.oferta_ut) === null)
    items.push(
      informar(
        `El contrato no tiene registrada la oferta (gastos generales fijos y variables y utilidad): el contrato original se calcula con las tasas del expediente técnico. Regístrela en Proyecto → Contrato${porSuDocumento(sesion.db.listado("cierres"))}`,
        "Sin oferta",
        "Oferta",
        "Proyecto",
      ),
    );
  return items;
}

/**
 * Runs the same checks that stop a closing, so the blocks can be seen in the list of controls
 * before the user tries to close.
 */
function controlesCierre(sesion: Lectura, r: ResultadoMotor, proyecto: Proyecto): ItemControl[] {
  // Takes the period of the engine's closing, then the project's corte, then 1. With ?? a period 0
  // would be kept and not replaced by the next option.
  const per = numero(r.cierre.periodo) ?? proyecto.corte ?? 1;
  const culminacion = avisoCulminacion(sesion, r, per);
  return [
    ...(proyecto.pen_modo
      ? []
      : [
          revisar(
            `Elija cómo se aplica la penalidad por mora: en cada valorización o solo en la liquidación (decisión del contrato). En los dos casos se calcula y se muestra cada mes${porSuDocumento(sesion.db.listado("cierres"))}`,
            "Sin elegir",
            "Elegida",
            "Proyecto",
          ),
        ]),
    ...reunir(DE_TODO_CIERRE, sesion, r, per),
    ...(culminacion ? [revisar(culminacion, "Sin fecha", "Fecha de culminación", "Proyecto")] : []),
  ];
}

/**
 * Keyed by the exact text stored in modalidad. A modality without an entry gives no warning, so an
 * altered spelling would silence this one.
 */
const MODALIDADES_SIN_CALCULO: Readonly<Record<string, string>> = {
  "Costo reembolsable":
    "Modalidad «Costo reembolsable»: Marevia no la calcula todavía. El programa valoriza los metrados con los precios unitarios del contrato y sus porcentajes de gastos generales y utilidad; en costo reembolsable las valorizaciones se formulan con los costos unitarios reales en los que incurre el contratista, que los acredita con su documentación, agregando por separado los gastos generales y la utilidad (RLGCP 210.9). Use las cifras solo como referencia",
};

/**
 * The assertion on modalidad holds because a missing value finds no entry in the table, and
 * without a warning that branch is not reached.
 */
function controlModalidad({ modalidad }: Proyecto): ItemControl[] {
  const aviso = MODALIDADES_SIN_CALCULO[modalidad ?? ""];
  return aviso ? [revisar(aviso, modalidad!, "Contrata", "Proyecto")] : [];
}

/**
 * Asks while nothing has been chosen under this regime; whichever value modif_val holds, the
 * reminder disappears.
 */
function controlValorizacionModificaciones({ regimen, modif_val }: Proyecto): ItemControl[] {
  if (regimen !== "Ley 32069" || modif_val) return [];
  return [
    revisar(
      "Elija en Proyecto cómo se valorizan las modificaciones (G3-02; RLGCP 210.1): «Independiente» (los adicionales y los mayores metrados en valorizaciones propias, lo de las obras nuevas) o «Conjunta» con la obra principal, que es como la valoriza hoy (forma anterior). «Conjunta» se confirma sin documento; con períodos cerrados, «Independiente» se activa con «Cambios contractuales…»",
      "Sin elegir",
      "Independiente o Conjunta",
      "Proyecto",
    ),
  ];
}
