// Envío de diagnósticos.
import type { AppVantrel } from "../app";
import { manejarPendientes } from "../ipc/registro";
import type { OpcionesSistema } from "../ipc/sistema";

export function registrarDiagnostico(_app: AppVantrel, _opciones: Pick<OpcionesSistema, "fetch">): void {
  manejarPendientes(["diagnostico:preparar", "diagnostico:enviar"]);
}
