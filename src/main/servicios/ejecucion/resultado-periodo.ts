import { compute } from "@marevia/engine/compute";
import type { ResultadoMotor } from "@marevia/engine/tipos";
import type { ObraSesion } from "../../db/sesion";
import { armarInput } from "../entrada";

/** El resultado visto desde otro período de corte, sin mover el de la obra. */
export const resultadoDelPeriodo = (
  sesion: ObraSesion,
  r: ResultadoMotor,
  per: number,
  hoy: string,
): ResultadoMotor => (r.config.corte === per ? r : compute(armarInput(sesion), { hoy, corte: per }));
