// Hoja de avances del período de corte.
import type { ResultadoMotor } from "@marevia/engine/tipos";
import { pendiente } from "../../../common/pendiente";
import type { ObraSesion } from "../../db/sesion";
import type { Registro } from "../filas";
import type { Pedido } from "../operaciones";

export const periodoAvances: (sesion: ObraSesion, resultado: ResultadoMotor) => Registro | null = pendiente(
  "periodoAvances",
  null,
);
export const operarPeriodo: (
  sesion: ObraSesion,
  resultado: ResultadoMotor,
  datos: Pedido,
  rol: string | null,
) => unknown = pendiente("operarPeriodo");
