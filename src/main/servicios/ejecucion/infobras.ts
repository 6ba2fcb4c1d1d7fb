// Fichas de INFOBRAS y formatos 12-B y 08-A.
import type { ResultadoMotor } from "@marevia/engine/tipos";
import type { IdentidadReporte } from "../../../common/membrete";
import { pendiente } from "../../../common/pendiente";
import type { ObraSesion } from "../../db/sesion";
import type { Registro } from "../filas";
import type { Controlar } from "../item-control";

export const avanceMensual: (sesion: ObraSesion, resultado: ResultadoMotor) => readonly Registro[] =
  pendiente("avanceMensual", []);
export const eventosRegistro: (sesion: ObraSesion) => readonly Registro[] = pendiente("eventosRegistro", []);
export const controlesInfobras: Controlar = pendiente("controlesInfobras", []);
export const xlsxInfobras: (
  sesion: ObraSesion,
  resultado: ResultadoMotor,
  identidad: IdentidadReporte,
) => Promise<Uint8Array> = pendiente("xlsxInfobras");
