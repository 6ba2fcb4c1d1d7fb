// Une las áreas que no pueden importarse entre sí.
import { pendiente } from "../common/pendiente";
import { instalarGanchos } from "./db/ganchos";

/** La llaman el arranque del programa y las pruebas que editan obras. */
export function componer(): void {
  instalarGanchos({
    verificarSustentos: pendiente("verificarSustentos", undefined),
    verificarAprobacionModificacion: pendiente("verificarAprobacionModificacion", undefined),
    verificarEntregablesLiquidacion: pendiente("verificarEntregablesLiquidacion", undefined),
    verificarAprobacionIntervenida: pendiente("verificarAprobacionIntervenida", undefined),
  });
}
