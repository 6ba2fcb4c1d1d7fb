// Actualizaciones del programa.
import type { AppVantrel } from "../app";
import { manejarGrupo } from "../ipc/registro";
import type { OpcionesSistema } from "../ipc/sistema";

export function registrarActualizaciones(
  app: AppVantrel,
  _opciones: Pick<OpcionesSistema, "fetch" | "publicas">,
): void {
  manejarGrupo(app, { "update:estado": () => ({ estado: "sin_buscar" }) });
}
