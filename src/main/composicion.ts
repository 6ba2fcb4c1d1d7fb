// Une las áreas que no pueden importarse entre sí.
import { createHash } from "node:crypto";
import { instalarSha256 } from "@marevia/shared/gestion/huella";
import { instalarGanchos } from "./db/edicion/ganchos";
import { decidirPerdidas } from "./nube/lo-que-decidio";
import { verificarAprobacionModificacion } from "./servicios/contrato/incidencia-reglas";
import { verificarAprobacionIntervenida } from "./servicios/contrato/mayores-reglas";
import { sumaSustento, verificarSustentos } from "./servicios/ejecucion/sustentos-reglas";
import { ordenesDeLosDos } from "./servicios/presupuesto/orden-partidas";

/** La llaman el arranque del programa y las pruebas que editan obras. */
export function componer(): void {
  instalarSha256(texto => createHash("sha256").update(texto).digest("hex"));
  instalarGanchos({
    verificarSustentos,
    sumaSustento,
    ordenesDeLosDos,
    decidirPerdidas,
    verificarAprobacionModificacion,
    verificarAprobacionIntervenida,
  });
}
