// La biblioteca en la nube.
import type { AppVantrel } from "../app";
import { manejarPendientes } from "../ipc/registro";
import type { OpcionesSistema } from "../ipc/sistema";

export function registrarBibliotecaNube(_app: AppVantrel, _opciones: Pick<OpcionesSistema, "fetch">): void {
  manejarPendientes(["bib:sincronizar", "bib:estadoSync"]);
}
