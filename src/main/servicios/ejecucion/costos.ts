// Costos, cobros y flujo de caja.
import type { ResultadoMotor } from "@marevia/engine/tipos";
import type { DocumentoGestion } from "@marevia/shared/gestion/modelo";
import { pendiente } from "../../../common/pendiente";
import type { ObraSesion } from "../../db/sesion";
import type { Registro } from "../filas";
import type { Controlar } from "../item-control";
import type { Pedido } from "../operaciones";

export const indicadoresCosto: (sesion: ObraSesion, resultado: ResultadoMotor) => Registro | null = pendiente(
  "indicadoresCosto",
  null,
);
export const calcularFlujoCajaObra: (sesion: ObraSesion, resultado: ResultadoMotor) => Registro | null =
  pendiente("calcularFlujoCajaObra", null);
export const conciliacionCobros: (
  sesion: ObraSesion,
  resultado: ResultadoMotor,
  hoy: string,
) => readonly Registro[] = pendiente("conciliacionCobros", []);
export const controlesCostosCobros: Controlar = pendiente("controlesCostosCobros", []);
export const traerCostos: (
  sesion: ObraSesion,
  gestion: DocumentoGestion,
  hoy: string,
  datos: Pedido,
) => unknown = pendiente("traerCostos");
