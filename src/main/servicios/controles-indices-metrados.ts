// Los índices unificados, la antigüedad de los precios y las partidas frente a la Norma de Metrados.
import type { ResultadoMotor } from "@marevia/engine/tipos";
import { hoyIso } from "../../common/hora-local";
import type { ItemControl } from "../../common/tipos-vistas";
import type { ObraSesion } from "../db/sesion";
import { antiguedadPresupuesto } from "./antiguedad-presupuesto";
import { controlesCodigosIu } from "./controles-codigos-iu";
import { controlesPartidas, partidasGlobales } from "./controles-norma-metrados";
import { leerProyecto } from "./filas";
import { informar } from "./item-control";

export { type AntiguedadPresupuesto, antiguedadPresupuesto, masMeses } from "./antiguedad-presupuesto";
export { UNIDADES_NORMA } from "./controles-norma-metrados";

export function controlesIndicesMetrados(
  sesion: ObraSesion,
  r: ResultadoMotor,
  hoy: string = hoyIso(),
): ItemControl[] {
  const { proyecto } = leerProyecto(sesion);
  const antiguedad = antiguedadPresupuesto(proyecto, hoy);
  return [
    ...controlesCodigosIu(sesion, r),
    ...controlesPartidas(sesion),
    ...(antiguedad?.excede
      ? [informar(antiguedad.texto, antiguedad.meses, `≤ ${antiguedad.limite}`, "Proyecto")]
      : []),
    ...partidasGlobales(sesion, proyecto),
  ];
}
