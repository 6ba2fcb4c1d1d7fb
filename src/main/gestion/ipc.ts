// Gestión de obra.
import type { AppVantrel } from "../app";
import { manejarPendientes } from "../ipc/registro";
import type { OpcionesSistema } from "../ipc/sistema";
import { registrarPlan } from "./plan-ipc";

export function registrarGestion(app: AppVantrel, _opciones: Pick<OpcionesSistema, "fetch">): void {
  registrarPlan(app);
  manejarPendientes([
    "gestion:leer",
    "gestion:operar",
    "gestion:exportar",
    "gestion:empresa",
    "gestion:evidencias",
    "gestion:adjuntar",
    "gestion:evidencia",
    "gestion:historial",
    "gestion:catalogoInsumos",
    "gestion:informeSemanalPdf",
    "gestion:sembrarDesdeObra",
  ]);
}
