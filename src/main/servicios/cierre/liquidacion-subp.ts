// Formato F-01 por subpresupuesto.
import type { ResultadoMotor } from "@marevia/engine/tipos";
import { pendiente } from "../../../common/pendiente";
import type { ObraSesion } from "../../db/sesion";
import type { Registro } from "../filas";

export const f01Subpresupuestos: (
  sesion: ObraSesion,
  resultado: ResultadoMotor,
  hoy: string,
  f01?: Registro | null,
) => readonly Registro[] = pendiente("f01Subpresupuestos", []);
