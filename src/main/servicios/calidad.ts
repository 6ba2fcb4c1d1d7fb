// Ensayos y protocolos.
import type { ResultadoMotor } from "@marevia/engine/tipos";
import type { FilaObra } from "@marevia/shared/tipos";
import { pendiente } from "../../common/pendiente";
import type { ItemControl } from "../../common/tipos-vistas";
import type { ObraSesion } from "../db/sesion";

/**
 * Its two fields match the last two parameters of estEnsayo, so one result can serve for a whole
 * list of rows.
 */
interface PartidasEnsayo {
  codigos: ReadonlySet<string>;
  delContrato: boolean;
}

/**
 * The second argument has the shape of the declared result: no codes, and delContrato false.
 */
export const partidasValidasEnsayo: (sesion: ObraSesion) => PartidasEnsayo = pendiente(
  "partidasValidasEnsayo",
  { codigos: new Set(), delContrato: false },
);
export const estEnsayo: (
  fila: FilaObra,
  inicio: unknown,
  validas: ReadonlySet<string>,
  delContrato: boolean,
) => string = pendiente("estEnsayo", "");
/**
 * The list is readonly, so callers must copy it before adding controls.
 */
export const controlesCalidad: (sesion: ObraSesion, resultado: ResultadoMotor) => readonly ItemControl[] =
  pendiente("controlesCalidad", []);
