// Planillas de metrado del presupuesto.
import type { ResultadoMotor } from "@marevia/engine/tipos";
import { pendiente } from "../../../common/pendiente";
import type { ObraSesion } from "../../db/sesion";
import type { Biblioteca } from "../biblioteca/biblioteca";
import type { Registro } from "../filas";
import type { Pedido } from "../operaciones";
import type { AdaptacionMetrados } from "./metrados-motor";

/** Lo que las planillas piden al puente del motor. */
interface MotorMetrados {
  resultado(): ResultadoMotor;
  planilla(): AdaptacionMetrados;
}

export const vistaMetrados: (sesion: ObraSesion, motor: MotorMetrados, params: Pedido) => Registro =
  pendiente("vistaMetrados", {});
export const operarMetrados: (
  sesion: ObraSesion,
  motor: MotorMetrados,
  datos: Pedido,
  biblioteca: Biblioteca | null,
) => unknown = pendiente("operarMetrados");
