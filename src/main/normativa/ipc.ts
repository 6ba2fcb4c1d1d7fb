// Biblioteca de normas.
import type { AppVantrel } from "../app";
import { manejarPendientes } from "../ipc/registro";
import type { OpcionesSistema } from "../ipc/sistema";

export function registrarNormativa(
  _app: AppVantrel,
  _opciones: Pick<OpcionesSistema, "fetch" | "recursos">,
): void {
  manejarPendientes([
    "norma:pdf",
    "norma:apuntes",
    "norma:guardarApunte",
    "norma:borrarApunte",
    "norma:catalogo",
    "norma:buscar",
    "norma:leer",
    "norma:abrir",
    "norma:descargar",
    "norma:actualizar",
    "norma:importarPaquete",
    "norma:marcar",
  ]);
}
