// El trámite de la liquidación del contrato: sus plazos, lo que falta entregar y en qué estado está.
import type { ResultadoMotor } from "@marevia/engine/tipos";
import type { Fila } from "@marevia/shared/catalogo";
import { estadoDeLiquidacion } from "@marevia/shared/norma/estado-tramite";
import { esFecha, Habiles, sumarDias, venceCalendario } from "@marevia/shared/norma/plazos-habiles";
import { claveRegimen, esPublico } from "@marevia/shared/norma/regimen";
import { obraCompleta } from "../contrato/contrato-culminacion";
import { fechaRecepcion } from "../contrato/garantias-fiel";
import { garantiasVigentes } from "../contrato/garantias-vigentes";
import { dia } from "../contrato/observar";
import { retieneGarantia } from "../contrato/retencion-garantia";
import { type Lectura, leer, numero, type Proyecto, proyectoDe } from "../filas";
import { tramiteVigente } from "./constatacion";
import { entregablesFaltantes } from "./entregables";
import { cerradosDe } from "./metrado-final";
import { estadoRecepcion } from "./recepcion";

export interface PlazosLiquidacion {
  /** El último trámite registrado. */
  fila: Readonly<Fila<"liquidacion_tramite">> | null;
  regimen: string;
  /** Desde cuándo corre el plazo para presentarla. */
  inicio: string | null;
  limPresenta: string | null;
  limPronuncia: string | null;
  limResponde: string | null;
  limPago: string | null;
  estado: string;
  /** Venció el plazo de pronunciamiento y falta registrar el consentimiento. */
  fictaConsentida: boolean;
  /** Entregables que condicionan el pago del saldo. */
  bloquean: readonly string[];
  /** Los mismos y la garantía, si no alcanza hasta el consentimiento. */
  faltan: readonly string[];
  pagoRegistrado: boolean;
}

/** Días para presentarla, para pronunciarse y para responder a las observaciones. */
function diasDelTramite(
  { plazo, ...proyecto }: Proyecto,
  elaboro: string,
): { presentar: number; pronunciarse: number } | null {
  switch (claveRegimen(proyecto)) {
    case "Ley 30225":
      return {
        presentar: Math.max(60, Math.ceil((plazo ?? 0) / 10)),
        pronunciarse: laElaboroElContratista(elaboro) ? 60 : 15,
      };
    case "Ley 32069":
      return esPublico(proyecto) ? { presentar: 30, pronunciarse: 50 } : null;
    default:
      return null;
  }
}
const DIAS_RESPUESTA = 15;
const HABILES_PAGO = 10;

export const laElaboroElContratista = (elaboro: string): boolean => ["", "Contratista"].includes(elaboro);

export function tramiteLiquidacion(sesion: Lectura, r: ResultadoMotor, hoy: string): PlazosLiquidacion {
  const proyecto: Proyecto = proyectoDe(sesion) ?? {};
  const fila = tramiteVigente(sesion);
  const { txt } = leer<"liquidacion_tramite">(fila);
  const inicio = dia(fila?.f_inicio) || estadoRecepcion(sesion, r, hoy).recepcion;
  const [presentada, pronunciada, consentida] = [fila?.f_presenta, fila?.f_pronuncia, fila?.f_consentida].map(
    dia,
  ) as [string, string, string];
  const habiles = new Habiles(proyecto.dias_no_habiles);
  const vence = (desde: string | null, dias: number | undefined) =>
    desde && dias !== undefined ? venceCalendario(desde, dias, habiles) : null;

  const dias = diasDelTramite(proyecto, txt("elaboro"));
  const limPresenta = vence(inicio, dias?.presentar);
  const limPronuncia = limPresenta && vence(presentada, dias?.pronunciarse);
  const observada = ["Observada", "Elaboró otra"].includes(txt("resultado"));
  const consentimiento =
    limPronuncia ?? (limPresenta && dias ? sumarDias(limPresenta, dias.pronunciarse) : null);
  const bloquean = entregablesFaltantes(sesion.db.listado("entregables"), proyecto);
  return {
    ...{ fila, inicio, limPresenta, limPronuncia, bloquean },
    regimen: txtRegimen(proyecto),
    limResponde: vence(observada ? pronunciada : null, DIAS_RESPUESTA),
    limPago:
      consentida && txtRegimen(proyecto) === "Ley 32069" ? habiles.sumar(consentida, HABILES_PAGO) : null,
    estado: estadoDeLiquidacion(fila) || (inicio ? "Por presentar" : "Sin recepción"),
    fictaConsentida: limPronuncia !== null && !pronunciada && !consentida && hoy > limPronuncia,
    faltan: [
      ...bloquean,
      ...(esPublico(proyecto) && !garantizada(sesion, proyecto, consentimiento)
        ? ["garantía de fiel cumplimiento vigente hasta el consentimiento"]
        : []),
    ],
    pagoRegistrado:
      esFecha(fila?.f_pago) ||
      estadoDeLiquidacion(fila) === "Pagada" ||
      sesion.db
        .listado("cobros")
        .some(({ concepto, estado }) => concepto === "Liquidación" && estado === "Confirmado"),
  };
}

const txtRegimen = ({ regimen }: Proyecto): string => regimen ?? "";

/** La retención, o una garantía que llega al consentimiento. */
const garantizada = (sesion: Lectura, proyecto: Proyecto, consentimiento: string | null): boolean =>
  retieneGarantia(proyecto) ||
  garantiasVigentes(sesion).some(
    ({ tipo, estado, vence }) =>
      tipo === "Fiel cumplimiento" &&
      (!estado || estado === "Vigente") &&
      (consentimiento === null || dia(vence) >= consentimiento),
  );

/** Su saldo ya es el definitivo: lleva los adelantos y las penalidades que quedaban, y no se le opone otro cálculo. */
export const liquidada = (sesion: Lectura): boolean =>
  ["Consentida", "Pagada"].includes(estadoDeLiquidacion(tramiteVigente(sesion)));

/** La obra ya está en la etapa de su liquidación. */
export function liquidacionEnTramite(sesion: Lectura, r?: ResultadoMotor): boolean {
  if (sesion.db.contar("liquidacion_tramite") > 0 || fechaRecepcion(sesion)) return true;
  if (esFecha(proyectoDe(sesion)?.fecha_culminacion)) return true;
  if (!r) return false;
  const np = numero(r.config.np);
  return obraCompleta(r) || (np !== null && cerradosDe(sesion).size >= np);
}
