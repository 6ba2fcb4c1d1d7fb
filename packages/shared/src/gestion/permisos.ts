// Qué puede hacer cada rol en la gestión de una obra compartida.
import type { TablaG } from "./modelo-tablas";
import type { AccionGestion } from "./operaciones-borrador";

interface Permitido {
  acciones: readonly AccionGestion[];
  guarda: readonly TablaG[];
}

const LIMITADOS: Readonly<Record<string, Permitido>> = {
  supervisor: { acciones: ["confirmar_parte", "liberar"], guarda: ["incidencias", "documentos"] },
  presupuestista: {
    acciones: ["planificar"],
    guarda: ["actividades", "frentes", "materiales", "necesidades"],
  },
};
/** Sin rol: una obra que no se comparte, o su propietario. */
const SIN_LIMITE: readonly (string | null | undefined)[] = [null, undefined, "", "admin", "residente"];

/** Reponer el documento entero en la nube es escribir cualquiera de sus registros. */
export const reponeGestion = (rol: string | null): boolean => SIN_LIMITE.includes(rol);

/** Nulo si el rol puede hacerlo; si no, la frase que lo explica. */
export function permisoGestion(
  rol: string | null | undefined,
  accion: AccionGestion,
  tabla?: TablaG,
): string | null {
  if (SIN_LIMITE.includes(rol)) return null;
  const suyo = Object.hasOwn(LIMITADOS, rol!) ? LIMITADOS[rol!] : undefined;
  if (suyo?.acciones.includes(accion)) return null;
  if (accion === "guardar" && tabla && suyo?.guarda.includes(tabla)) return null;
  return accion === "reabrir_semana"
    ? "Solo el Residente o el Administrador reabren una semana cerrada."
    : "Su rol no permite esta operación de gestión.";
}
