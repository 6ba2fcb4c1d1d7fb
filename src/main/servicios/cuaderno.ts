// Cuaderno de obra.
import type { ResultadoMotor } from "@marevia/engine/tipos";
import type { FilaObra } from "@marevia/shared/tipos";
import { pendiente } from "../../common/pendiente";
import type { ItemControl } from "../../common/tipos-vistas";
import type { ObraSesion } from "../db/sesion";

type Datos = Readonly<Record<string, unknown>>;

export const estadoFilasBitacora: (filas: readonly FilaObra[]) => ReadonlyMap<string, string> = pendiente(
  "estadoFilasBitacora",
  new Map(),
);
export const controlesCuaderno: (sesion: ObraSesion, resultado: ResultadoMotor) => readonly ItemControl[] =
  pendiente("controlesCuaderno", []);
export const operarCuaderno: (
  sesion: ObraSesion,
  resultado: ResultadoMotor,
  hoy: string,
  datos: Datos,
) => unknown = pendiente("operarCuaderno");
