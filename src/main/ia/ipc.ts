// El asistente.
import type { AppVantrel } from "../app";
import { manejarPendientes } from "../ipc/registro";
import type { OpcionesSistema } from "../ipc/sistema";

export function registrarIa(_app: AppVantrel, _opciones: Pick<OpcionesSistema, "fetch">): void {
  manejarPendientes([
    "ia:chat",
    "ia:informe",
    "ia:aplicarPropuesta",
    "ia:descartarPropuesta",
    "ia:uso",
    "ia:informes",
    "ia:informeAbrir",
    "ia:informeExportar",
    "planos:sugerirIa",
  ]);
}
