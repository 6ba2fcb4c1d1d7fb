// El cronograma de obra frente al plazo del contrato.
import type { ResultadoMotor } from "@marevia/engine/tipos";
import { pendiente } from "../../common/pendiente";
import type { ItemControl } from "../../common/tipos-vistas";
import type { ObraSesion } from "../db/sesion";

export const controlesCronograma: (sesion: ObraSesion, resultado: ResultadoMotor) => readonly ItemControl[] =
  pendiente("controlesCronograma", []);
