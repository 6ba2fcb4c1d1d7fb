// Cuaderno de obra.
import type { ResultadoMotor } from "@marevia/engine/tipos";
import type { FilaObra } from "@marevia/shared/tipos";
import { pendiente } from "../../../common/pendiente";
import type { ObraSesion } from "../../db/sesion";
import type { Controlar } from "../item-control";
import type { Pedido } from "../operaciones";

export const estadoFilasBitacora: (filas: readonly FilaObra[]) => ReadonlyMap<string, string> = pendiente(
  "estadoFilasBitacora",
  new Map(),
);
export const controlesCuaderno: Controlar = pendiente("controlesCuaderno", []);
export const operarCuaderno: (
  sesion: ObraSesion,
  resultado: ResultadoMotor,
  hoy: string,
  datos: Pedido,
) => unknown = pendiente("operarCuaderno");
