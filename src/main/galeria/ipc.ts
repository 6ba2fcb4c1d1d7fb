// Galería de fotos y su recepción desde el teléfono.
import type { AppVantrel } from "../app";
import { manejarPendientes } from "../ipc/registro";
import type { OpcionesSistema } from "../ipc/sistema";

export function registrarGaleria(_app: AppVantrel, _opciones: Pick<OpcionesSistema, "dirRenderer">): void {
  manejarPendientes([
    "galeria:original",
    "galeria:leer",
    "galeria:agregar",
    "galeria:editar",
    "galeria:borrar",
    "galeria:miniatura",
    "galeria:vincular",
    "galeria:editarUso",
    "galeria:quitarUso",
    "galeria:ordenar",
    "galeria:exportar",
    "galeria:redes",
    "galeria:qrIniciar",
    "galeria:qrEstado",
    "galeria:qrAceptar",
    "galeria:qrDescartar",
    "galeria:qrCerrar",
    "galeria:exportarSeace",
  ]);
}
