// Gestión de obra.
import type { AppVantrel } from "../app";
import type { OpcionesSistema } from "../ipc/sistema";
import { registrarPlan } from "./plan-ipc";

/**
 * Registration is handed whole to registrarPlan, which receives only app and not the options.
 */
export function registrarGestion(app: AppVantrel, _opciones: Pick<OpcionesSistema, "fetch">): void {
  registrarPlan(app);
}
