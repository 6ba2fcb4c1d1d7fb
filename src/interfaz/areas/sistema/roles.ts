import { esRolObra, NOMBRE_ROL } from "@marevia/shared/permisos/roles";

export const nombreRol = (rol: string): string => (esRolObra(rol) ? NOMBRE_ROL[rol] : "Propietario");
