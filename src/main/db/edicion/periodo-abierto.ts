// El período de corte de quien todavía no eligió uno, o no puede elegirlo.
import { periodoDelTermino } from "@marevia/shared/cierres/calendario";
import { periodosEnCerrado, ultimoDe } from "@marevia/shared/cierres/politica";
import { esRolObra, tablasEditables } from "@marevia/shared/permisos/roles";
import type { ObraDb } from "../filas/obra-db";
import { lectorDe } from "./permisos";

/** Lleva la obra al período que sigue al último cerrado. */
export function mirarElAbierto(db: ObraDb): void {
  const proyecto = db.obtener("proyecto", "proyecto");
  if (!proyecto) return;
  const ultimo = ultimoDe(periodosEnCerrado(lectorDe(db)));
  const corte = Math.max(1, ultimo < (periodoDelTermino(proyecto) ?? 0) ? ultimo + 1 : ultimo);
  if (corte !== proyecto.corte) db.escribir("proyecto", { id: proyecto.id, corte });
}

export function eligePeriodo(db: ObraDb): boolean {
  const { rol } = db.rolGuardado();
  return !esRolObra(rol) || tablasEditables(rol).includes("proyecto");
}
