// Valorizaciones independientes por tipo.
import type { ResultadoMotor } from "@marevia/engine/tipos";
import { pendiente } from "../../common/pendiente";
import type { ObraSesion } from "../db/sesion";

type Vista = Readonly<Record<string, unknown>>;

/**
 * Extending Vista leaves room for further keys, but they read as unknown; just these three have a
 * usable type.
 */
export interface ValorizacionPorTipo extends Vista {
  activo: boolean;
  per: number | null;
  bloques: Vista[];
}

export const valorizacionesIndependientes: (
  sesion: ObraSesion,
  resultado: ResultadoMotor,
) => ValorizacionPorTipo = pendiente("valorizacionesIndependientes", {
  activo: false,
  per: null,
  bloques: [],
});
/**
 * Takes the object valorizacionesIndependientes returns, not the session, so that one has to be
 * called first.
 */
export const independientesParaCierre: (valorizacion: ValorizacionPorTipo) => Vista | null = pendiente(
  "independientesParaCierre",
  null,
);
