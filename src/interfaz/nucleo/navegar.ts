// Acciones que primero guardan lo que se está escribiendo; si no se puede, no siguen.

import type { EstadoObra } from "@marevia/shared/programa/ipc";
import { mostrarAviso } from "./avisos";
import { navegarA, type ParametrosPantalla } from "./estado";
import { hayPendientes } from "./pendientes";
import { invocarConAviso, vaciarConAviso } from "./peticiones";

export async function navegarConVaciado(pantalla: string, params?: ParametrosPantalla): Promise<void> {
  if (!hayPendientes() || (await vaciarConAviso())) navegarA(pantalla, params);
}

export async function guardarObraComo(): Promise<void> {
  if (!(await vaciarConAviso())) return;
  const obra = await invocarConAviso<EstadoObra>("obra:guardarComo", {});
  if (obra) mostrarAviso("ok", `Obra guardada como ${obra.ruta || obra.nombre || "copia"}.`);
}
