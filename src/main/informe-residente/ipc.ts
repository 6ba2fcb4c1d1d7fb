// Informe mensual del residente.
import type { AppVantrel } from "../app";
import { manejarPendientes } from "../ipc/registro";
import type { OpcionesSistema } from "../ipc/sistema";

export function registrarInformeResidente(
  _app: AppVantrel,
  _opciones: Pick<OpcionesSistema, "fetch" | "dirRenderer">,
): void {
  manejarPendientes([
    "ir:guardarSeccion",
    "ir:fotoActualizar",
    "ir:fotoBorrar",
    "ir:fotoReordenar",
    "ir:fotoGirar",
    "ir:miniatura",
    "ir:vistaPrevia",
    "ir:exportar",
    "ir:redactarIa",
  ]);
}
