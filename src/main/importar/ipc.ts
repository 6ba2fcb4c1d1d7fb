// Presupuestos que llegan en libros de otros programas.
import type { AppVantrel } from "../app";
import { manejarPendientes } from "../ipc/registro";

export function registrarImportar(_app: AppVantrel): void {
  manejarPendientes(["obra:importar050", "s10:previa", "s10:importarNueva", "s10:importarEnObra"]);
}
