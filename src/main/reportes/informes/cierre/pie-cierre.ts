// Cuándo se presentó el cierre y hasta cuándo se presenta su valorización.
import type { ResultadoMotor } from "@marevia/engine/tipos";
import { esFecha } from "@marevia/shared/norma/plazos-habiles";
import { cita } from "@marevia/shared/norma/regimen";
import { tramiteDelPeriodo } from "../../../servicios/ejecucion/expediente-documentos";
import { limitePresentacion } from "../../../servicios/ejecucion/plazos-valorizacion";
import { type Lectura, numero, type Proyecto } from "../../../servicios/filas";

export interface PieCierre {
  /** Fechas ISO. */
  presentacion: string | null;
  presentarHasta: string | null;
  /** Norma que fija el plazo. */
  cita: string;
}

export function pieCierre(sesion: Lectura, r: ResultadoMotor, p: Proyecto): PieCierre {
  const n = numero(r.cierre.periodo);
  const presentada = n === null ? null : tramiteDelPeriodo(sesion, n)?.f_presenta;
  const fin = n === null ? null : r.calendario[n - 1]?.fin;
  return {
    presentacion: esFecha(presentada) ? presentada.slice(0, 10) : null,
    presentarHasta: (esFecha(fin) && limitePresentacion(p, fin)) || null,
    cita: cita(p, "RLGCP 210.2", "RLCE 194.6"),
  };
}
