// Avance por capítulos y partes diarios frente a los avances.
import type { ResultadoMotor } from "@marevia/engine/tipos";
import { pendiente } from "../../../common/pendiente";
import type { ItemControl } from "../../../common/tipos-vistas";
import type { ObraSesion } from "../../db/sesion";
import type { DocumentoGestion } from "../../gestion/servicio";
import type { Registro } from "../filas";

export const impactoCapitulos: (
  sesion: ObraSesion,
  resultado: ResultadoMotor,
  subp?: string,
) => readonly Registro[] = pendiente("impactoCapitulos", []);
export const controlesLean: (
  sesion: ObraSesion,
  gestion?: DocumentoGestion | null,
) => readonly ItemControl[] = pendiente("controlesLean", []);
