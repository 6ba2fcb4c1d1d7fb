// Obras compartidas en Marevia Cloud.
import type { AppVantrel } from "../app";
import { manejarGrupo } from "../ipc/registro";
import type { OpcionesSistema } from "../ipc/sistema";
import { registrarBibliotecaNube } from "./biblioteca";

export async function registrarNube(
  app: AppVantrel,
  opciones: Pick<OpcionesSistema, "fetch">,
): Promise<void> {
  manejarGrupo(app, {
    "sync:estado": remitente => {
      const { nube } = app.estadoObra(app.ventanaDe(remitente));
      // Sin servicio, una obra enlazada desde otro equipo no puede ponerse al día.
      const estado = nube?.obraId ? "desconectado" : "sin_nube";
      return { estado, pendientes: nube?.pendientes ?? 0, conflictos: nube?.conflictos ?? 0 };
    },
    // Nadie más puede estar editando: no hay reservas que repartir.
    "sync:bloqueo": () => ({ bloqueado: false, bloqueos: [] }),
  });
  registrarBibliotecaNube(app, opciones);
}
