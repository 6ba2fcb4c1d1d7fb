// Lo que impide cerrar un período y el motor no ve.
import type { ResultadoMotor } from "@marevia/engine/tipos";
import type { ObraSesion } from "../db/sesion";
import { bloqueoCierreContrato } from "../servicios/contrato/contrato-ficha";
import { bloqueoCierreRegimen } from "../servicios/contrato/controles-regimen";
import { bloqueoRegularizaciones } from "../servicios/indices/regularizaciones-controles";

/** El primer motivo, en el orden en que el usuario debe resolverlos. */
export const bloqueoCierre = (sesion: ObraSesion, r: ResultadoMotor, per: number): string | null =>
  bloqueoCierreContrato(sesion, r, per) ||
  bloqueoCierreRegimen(sesion, r) ||
  bloqueoRegularizaciones(sesion, r) ||
  null;
