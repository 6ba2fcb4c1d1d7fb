// Metrados traídos de otra planilla u otra obra.
import { pendiente } from "../../../common/pendiente";
import type { ObraSesion } from "../../db/sesion";
import type { MotorSql } from "../../db/sqlite";
import type { Pedido } from "../operaciones";

export const leer: (
  sesion: ObraSesion,
  SQL: MotorSql,
  origen: { texto?: string; ruta?: string; subp?: unknown },
) => Promise<unknown> = pendiente("leer");
export const revisar: (sesion: ObraSesion, datos: Pedido) => unknown = pendiente("revisar");
export const aplicar: (sesion: ObraSesion, datos: Pedido) => unknown = pendiente("aplicar");
