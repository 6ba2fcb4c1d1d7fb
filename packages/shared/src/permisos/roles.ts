// Los roles de una obra compartida. Sin rol: el propietario, o una obra que no se comparte.
import type { NombreTabla } from "../catalogo";
import { GRUPO_TABLA, TABLAS_OBRA } from "../sync/tablas";

export const NOMBRE_ROL = {
  admin: "Administrador",
  residente: "Residente",
  supervisor: "Supervisor",
  presupuestista: "Presupuestista",
  lector: "Lector",
} as const;
export type RolObra = keyof typeof NOMBRE_ROL;
export const ROLES_OBRA = Object.keys(NOMBRE_ROL) as readonly RolObra[];

export const esRolObra = (valor: unknown): valor is RolObra =>
  typeof valor === "string" && Object.hasOwn(NOMBRE_ROL, valor);

/** El de quien compartió la obra: no tiene límites ni cambia. */
export const PROPIETARIO = "propietario";
/** En lugar de un rol, cuando el servidor dice que la cuenta ya no participa en la obra. */
export const SIN_ACCESO = "sin_acceso";
export const MSG_SIN_ACCESO =
  "Ya no participa en esta obra compartida: en este equipo queda en solo lectura. Para seguir en ella, pida acceso a quien la administra.";

/** Cerrar y reabrir períodos, y migrar la versión de cálculo. */
export const puedeCerrar = (rol: unknown): boolean => rol === "admin" || rol === "residente";

const DEL_SUPERVISOR: readonly NombreTabla[] = [
  "bitacora",
  "avances",
  "adjuntos",
  "registro",
  "sup_revision",
  "sup_informe",
  "liquidacion_tramite",
  "liq_comparativo",
];
const delPresupuestista = (tabla: NombreTabla) =>
  ["presupuesto", "contrato", "registro"].includes(GRUPO_TABLA[tabla]!) || tabla === "adjuntos";

/** Filtro grueso por tabla; dentro de cada una decide `permisoEscritura`. */
export function tablasEditables(rol: RolObra): NombreTabla[] {
  if (rol === "lector") return [];
  if (rol === "supervisor") return [...DEL_SUPERVISOR];
  return rol === "presupuestista" ? TABLAS_OBRA.filter(delPresupuestista) : [...TABLAS_OBRA];
}
