import { contextoInternacional, esModoInternacional } from "../../common/internacional";
import {
  disponibleInternacional,
  HERMANAS_SECUNDARIAS,
  type PerfilTrabajo,
  PRESUPUESTO,
  RESIDENTE,
} from "../../common/perfiles";

/** Si el menú lista la pantalla. `actual` es el padre de la que se muestra, o ella misma si no lo tiene. */
export function pantallaVisible(
  id: string,
  perfil: PerfilTrabajo,
  mostrarTodas: boolean,
  actual: string,
  internacional = esModoInternacional(),
  obraCompleta = contextoInternacional().internacionalObraCompleta,
): boolean {
  if (internacional) return disponibleInternacional(id, obraCompleta, HERMANAS_SECUNDARIAS);
  if (HERMANAS_SECUNDARIAS.has(id)) return false;
  if (mostrarTodas || perfil === "Empresa" || id === actual) return true;
  return (perfil === "Presupuesto" ? PRESUPUESTO : RESIDENTE).has(id);
}
