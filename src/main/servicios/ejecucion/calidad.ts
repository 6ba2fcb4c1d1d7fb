// Ensayos y protocolos.
import type { FilaObra } from "@marevia/shared/tipos";
import { pendiente } from "../../../common/pendiente";
import type { ObraSesion } from "../../db/sesion";
import type { Controlar } from "../item-control";

interface PartidasEnsayo {
  codigos: ReadonlySet<string>;
  delContrato: boolean;
}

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
export const controlesCalidad: Controlar = pendiente("controlesCalidad", []);
