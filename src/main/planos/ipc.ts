// Metrados desde un plano.
import type { AppVantrel } from "../app";
import { manejarPendientes } from "../ipc/registro";

export function registrarPlanos(_app: AppVantrel): void {
  manejarPendientes(["planos:abrir", "planos:recalcular", "planos:vistaPrevia", "planos:importar"]);
}
