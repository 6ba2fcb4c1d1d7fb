// Las operaciones de la pantalla de Liquidación.
import type { ResultadoMotor } from "@marevia/engine/tipos";
import { fechaPe, sumarDias } from "@marevia/shared/norma/plazos-habiles";
import { cita } from "@marevia/shared/norma/regimen";
import type { ObraSesion } from "../../db/sesion";
import { proyectoDe, texto } from "../filas";
import {
  hecho,
  operacionDesconocida,
  type Pedido,
  porConfirmar,
  type RespuestaConfirmable,
} from "../operaciones";
import { operarConstatacion } from "./constatacion";
import { precargarComparativo } from "./liquidacion-comparativo";
import { tramiteLiquidacion } from "./liquidacion-contrato";

/**
 * Routes a request by its op. Each operation receives confirmado and decides for itself whether to
 * ask first or act, so a caller normally sends the same request twice.
 */
export function operarLiquidacion(
  sesion: ObraSesion,
  r: ResultadoMotor,
  hoy: string,
  datos: Pedido,
): RespuestaConfirmable {
  // Only the boolean true confirms; the text "true" or a 1 still leads to the question.
  const confirmado = datos.confirmado === true;
  switch (texto(datos.op)) {
    case "consentir":
      return consentir(sesion, r, hoy, confirmado);
    case "precargarComparativo":
      return precargarComparativo(sesion, r, hoy, confirmado);
    case "precargarInventario":
      return operarConstatacion(sesion, r, confirmado);
    default:
      return operacionDesconocida();
  }
}

/** Nadie se pronunció a tiempo: queda consentida desde el día siguiente al vencimiento. */
function consentir(
  sesion: ObraSesion,
  r: ResultadoMotor,
  hoy: string,
  confirmado: boolean,
): RespuestaConfirmable {
  const { fila, fictaConsentida, limPronuncia } = tramiteLiquidacion(sesion, r, hoy);
  // The conditions are checked again on the confirmed call, because the procedure may have changed
  // since the question was shown.
  if (!fila || !fictaConsentida || !limPronuncia) return hecho("No hay un plazo de pronunciamiento vencido.");
  if (!confirmado)
    return porConfirmar(
      `Venció el plazo de pronunciamiento (${fechaPe(limPronuncia)}) sin observaciones registradas: la liquidación se considera consentida (${cita(proyectoDe(sesion), "RLGCP 215.3", "RLCE 209.4")}). Se registra el consentimiento con esa fecha.`,
    );
  // Reuses the id of the existing row so that the consent belongs to that procedure. A deadline on
  // the 10th is recorded as consent on the 11th, whatever day the user confirms.
  const consentida = {
    id: fila.id,
    f_consentida: sumarDias(limPronuncia, 1),
    // Una liquidación ya pagada lo sigue estando.
    estado: fila.estado === "Pagada" ? fila.estado : "Consentida",
    resultado: "Consentida",
  };
  sesion.guardarFilas("liquidacion_tramite", [consentida], "Liquidación: consentida");
  return hecho("Liquidación consentida.");
}
