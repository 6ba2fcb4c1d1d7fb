// Cronograma de obra: propuestas, intercambio e impresión.
import type { AppVantrel } from "../app";
import { manejarPendientes } from "../ipc/registro";

export function registrarPlan(_app: AppVantrel): void {
  manejarPendientes([
    "plan:proponer",
    "plan:aplicarPropuesta",
    "plan:exportarPropuesta",
    "plan:importarXML",
    "plan:exportarXML",
    "plan:pdf",
    "plan:vistaPdf",
  ]);
}
