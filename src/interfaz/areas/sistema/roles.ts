// Cómo se llama cada rol de una obra compartida y qué puede editar: residente, supervisor, lector…
import { esRolObra, NOMBRE_ROL, type RolObra } from "@marevia/shared/permisos/roles";

export const nombreRol = (rol: string): string => (esRolObra(rol) ? NOMBRE_ROL[rol] : "Propietario");

export const QUE_EDITA: Readonly<Record<RolObra, string>> = {
  admin: "todo, y quiénes participan",
  residente: "todo, también los cierres",
  supervisor: "aprueba avances y escribe lo suyo",
  presupuestista: "presupuesto y contrato",
  lector: "solo consulta",
};
