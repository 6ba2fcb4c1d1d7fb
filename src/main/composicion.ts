// Une las áreas que no pueden importarse entre sí.
import { createHash } from "node:crypto";
import { instalarSha256 } from "@marevia/shared/gestion/huella";
import { pendiente } from "../common/pendiente";
import { instalarGanchos } from "./db/ganchos";
import { verificarAprobacionIntervenida } from "./servicios/contrato/mayores-reglas";

/** La llaman el arranque del programa y las pruebas que editan obras. */
export function componer(): void {
  instalarSha256(texto => createHash("sha256").update(texto).digest("hex"));
  instalarGanchos({
    verificarSustentos: pendiente("verificarSustentos", undefined),
    verificarAprobacionModificacion: pendiente("verificarAprobacionModificacion", undefined),
    verificarEntregablesLiquidacion: pendiente("verificarEntregablesLiquidacion", undefined),
    verificarAprobacionIntervenida,
  });
}
