// Los resultados de la obra en un período que no es el de corte, y qué partidas se valorizan en él.
import { compute } from "@marevia/engine/compute";
import type { LineaValorizacion, ResultadoMotor } from "@marevia/engine/tipos";
import type { ObraSesion } from "../../db/sesion";
import { armarInput } from "../entrada";
import { numero } from "../filas";

/** El resultado visto desde otro período de corte, sin mover el de la obra. */
export const resultadoDelPeriodo = (
  sesion: ObraSesion,
  r: ResultadoMotor,
  per: number,
  hoy: string,
): ResultadoMotor => (r.config.corte === per ? r : compute(armarInput(sesion), { hoy, corte: per }));

/** Lo ejecutado antes de aprobarse se paga en un mes que no tiene metrado suyo. */
export const esDelPeriodo = ({ cant_act, m_act }: Pick<LineaValorizacion, "cant_act" | "m_act">): boolean =>
  Boolean(numero(cant_act) || numero(m_act));
