// Cuándo un período cerrado ya no se reabre, y qué cierre se presentó o se cobró.

import { texto } from "../base/leer";
import { f2 } from "../base/round";
import type { LectorObra } from "../base/tipos";
import type { Fila } from "../catalogo";
import { estadoDeValorizacion, pagaValorizacion } from "../norma/estado-tramite";
import { conCliente } from "../norma/regimen";
import { proyectoDe } from "./politica";

/** Lo que se presentó o se cobró no cambia: por qué no se reabre ese período, o null. */
export function rechazoDeReapertura(lector: LectorObra, per: number): string | null {
  const corrija =
    "La corrección va en la valorización siguiente (cantidad negativa aprobada o regularización)";
  // Dos pudieron empezar su trámite a la vez.
  const estado = (lector.listar("val_estado") as readonly Fila<"val_estado">[])
    .filter(tramite => tramite.per === per)
    .map(estadoDeValorizacion)
    .find(suyo => suyo !== "" && suyo !== "Borrador");
  if (estado)
    return `La valorización del período ${per} está ${estado.toLowerCase()} ante ${conCliente("la entidad", texto(proyectoDe(lector)?.regimen))}: no se reabre. ${corrija}, o corrija primero sus fechas y su estado en Valorización si la presentación no llegó a hacerse.`;
  const cobrado = lector
    .listar("cobros")
    .filter(c => c.per === per && c.estado === "Confirmado" && pagaValorizacion(c.concepto))
    .reduce((suma, { importe }) => suma + Number(importe), 0);
  return cobrado > 0.005
    ? `La valorización del período ${per} ya se cobró (${f2(cobrado)}): no se reabre. ${corrija}, o corrija en Cobros el período si el pago es de otra.`
    : null;
}

/** Lo que guarda un cierre. */
export const DEL_CIERRE = ["cierre_detalle", "cierres"] as const;
export const esDelCierre = (tabla: string): boolean => DEL_CIERRE.some(suya => suya === tabla);
