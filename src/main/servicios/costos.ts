// Costos, cobros y flujo de caja.
import type { ResultadoMotor } from "@marevia/engine/tipos";
import { pendiente } from "../../common/pendiente";
import type { ItemControl } from "../../common/tipos-vistas";
import type { ObraSesion } from "../db/sesion";
import type { DocumentoGestion } from "../gestion/servicio";

type Vista = Readonly<Record<string, unknown>>;
type Datos = Readonly<Record<string, unknown>>;

export const indicadoresCosto: (sesion: ObraSesion, resultado: ResultadoMotor) => Vista | null = pendiente(
  "indicadoresCosto",
  null,
);
export const calcularFlujoCajaObra: (sesion: ObraSesion, resultado: ResultadoMotor) => Vista | null =
  pendiente("calcularFlujoCajaObra", null);
export const conciliacionCobros: (
  sesion: ObraSesion,
  resultado: ResultadoMotor,
  hoy: string,
) => readonly Vista[] = pendiente("conciliacionCobros", []);
export const controlesCostosCobros: (
  sesion: ObraSesion,
  resultado: ResultadoMotor,
  hoy: string,
) => readonly ItemControl[] = pendiente("controlesCostosCobros", []);
export const traerCostos: (
  sesion: ObraSesion,
  gestion: DocumentoGestion | null,
  hoy: string,
  datos: Datos,
) => unknown = pendiente("traerCostos");
