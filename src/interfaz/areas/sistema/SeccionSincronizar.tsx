// Compartir la obra en la nube y, ya compartida, cómo va su sincronización y qué falta subir.
import { Boton } from "../../kit/Boton";
import { pedirConfirmacion } from "../../kit/dialogos";
import { useEstado } from "../../nucleo/estado";
import { fechaHora, textoConteo } from "../../nucleo/formato";
import { invocarConAviso, vaciarConAviso } from "../../nucleo/peticiones";
import { sincronizar } from "../../nucleo/sincronizar";
import { Marca, NOTA_SIN_CONEXION, Seccion } from "./piezas";

/**
 * Offers to share the open work or, once it is linked to the cloud, shows how its synchronisation
 * stands. The link is the presence of `obraId` in the shared state: sharing does not change the
 * view directly, which switches when that id appears. A copy of an already shared work can be
 * shared too, but it comes with this warning and an extra confirmation. From then on the state,
 * the pending count and the last time are read from `sync`.
 */
const MSG_COPIA =
  "Esta obra es una copia de una que ya se comparte. Para trabajar con los demás, abra o descargue esa en «Obras en la nube».";

async function compartir(deCompartida: boolean | undefined) {
  const pregunta = `${MSG_COPIA} Si comparte la copia, en la nube habrá dos obras distintas.`;
  // Only a copy needs the question, because sharing it creates a second work in the cloud. For any
  // other work the condition ends at `deCompartida` and no dialog opens.
  if (deCompartida && !(await pedirConfirmacion("Compartir la copia", pregunta, "Compartir la copia")))
    return;
  // Comes before the upload, and a falsy answer cancels it.
  if (!(await vaciarConAviso())) return;
  await invocarConAviso(
    "sync:subirObra",
    {},
    "La obra está en la nube. Agregue a quienes participan en ella.",
  );
}

/**
 * `pendiente` is missing on purpose from this table: its text carries the number of changes, so it
 * is built where the state is drawn. Any other new state needs an entry here.
 */
const ESTADOS = {
  // Se acaba de compartir.
  sin_nube: "Sincronizando…",
  listo: "Sin cambios por subir",
  sincronizando: "Sincronizando…",
  error: "No se pudo sincronizar",
  desconectado: "Sin conexión",
} as const;

/** Cómo está la copia de la obra en la nube, o el botón que la crea. */
export function SeccionSincronizar() {
  const enlazada = useEstado(({ obra }) => !!obra.nube?.obraId);
  const deCompartida = useEstado(({ obra }) => obra.nube?.deCompartida);
  // Zero stands in for a missing count, so the comparison and the text below have a number to work
  // with.
  const { estado, pendientes = 0, mensaje, ultima, auto } = useEstado(e => e.sync);
  if (!enlazada) {
    return (
      <Seccion titulo="Compartir" nota="Varias personas trabajan la misma obra, cada una en su equipo.">
        <p>
          Suben los datos y sus sustentos. Las fotos de la galería y las fichas de costo horario de equipos se
          quedan en este equipo.
        </p>
        {deCompartida && <p>{MSG_COPIA}</p>}
        <div className="pref-acciones">
          <Boton
            variante={deCompartida ? undefined : "primario"}
            mientras="Compartiendo…"
            onClick={() => compartir(deCompartida)}
          >
            {deCompartida ? "Compartir la copia" : "Compartir esta obra"}
          </Boton>
        </div>
      </Seccion>
    );
  }
  // In these two states the state line tells of the failure and has no room for the count, so
  // pending changes get their own row. With `error` and 4 pending, both rows appear; with 0
  // pending, just the state.
  const fallo = estado === "error" || estado === "desconectado";
  return (
    <Seccion titulo="Sincronización" nota={NOTA_SIN_CONEXION}>
      <div className="pref-acciones">
        <Boton variante="primario" icono="sync" onClick={sincronizar}>
          Sincronizar ahora
        </Boton>
      </div>
      <dl className="pares">
        <dt>Estado</dt>
        <dd>
          {estado === "pendiente"
            ? `${textoConteo(pendientes, "cambio", "cambios")} por subir`
            : ESTADOS[estado]}
        </dd>
        {fallo && pendientes > 0 && (
          <>
            <dt>Por subir</dt>
            <dd>{textoConteo(pendientes, "cambio", "cambios")}</dd>
          </>
        )}
        <dt>Última vez</dt>
        <dd>{ultima ? fechaHora(ultima) : "—"}</dd>
      </dl>
      {fallo && mensaje && <p className="tenue">{mensaje}</p>}
      <Marca marcada={auto ?? false} alCambiar={syncAuto => invocarConAviso("sync:configurar", { syncAuto })}>
        Sincronizar cada 2 minutos
      </Marca>
    </Seccion>
  );
}
