// Al pie de la ventana: cómo está la obra, su copia en la nube y el programa.

import { esRolObra, NOMBRE_ROL, SIN_ACCESO } from "@marevia/shared/permisos/roles";
import type { EstadoUpdate } from "@marevia/shared/programa/actualizaciones";
import type { ObraAbierta } from "@marevia/shared/programa/ipc";
import { type EstadoSync, navegarA, useEstado } from "../nucleo/estado";
import { fechaHora, textoConteo } from "../nucleo/formato";
import { guardarObraComo } from "../nucleo/navegar";
import { sincronizar } from "../nucleo/sincronizar";

const Punto = ({ clase }: { clase: string }) => <span className={`punto ${clase}`} />;

/**
 * Reasons for read-only run from the most specific to the general `soloLectura`, and the first
 * match wins. Unsaved changes are looked at only after all of them, so an obra without a role that
 * is also `sucio` reads "Solo lectura (sin rol)".
 */
function situacionGuardado(obra: ObraAbierta): string {
  const { rol, rolPendiente, archivoDe, soloLectura, sucio, sinGuardarDesde } = obra;
  if (rol === SIN_ACCESO) return "Solo lectura (ya no participa)";
  if (archivoDe) return `Solo lectura (archivo de ${archivoDe})`;
  if (rolPendiente) return "Solo lectura (sin rol)";
  if (soloLectura) return "Solo lectura";
  if (!sucio) return "Guardada";
  // `fechaHora` puts the day before the first space and the time after it; index 1 keeps the time.
  // Without a start time the short text is used.
  return sinGuardarDesde
    ? `Sin guardar desde las ${fechaHora(sinGuardarDesde).split(" ")[1]}`
    : "Sin guardar";
}

function Guardado({ obra }: { obra: ObraAbierta }) {
  const { cerrojoPerdido, errorGuardado, sucio } = obra;
  // A lost lock outranks a save error, whose message then survives only as the tooltip. Saving as
  // a copy is offered only when there are changes that would otherwise be left behind.
  if (cerrojoPerdido) {
    return (
      <>
        <strong className="est-err" data-cerrojo-perdido="" title={errorGuardado ?? undefined}>
          Otra PC tomó la obra{sucio && " · cambios sin guardar"}
        </strong>
        {sucio && (
          <button
            type="button"
            id="btn-estado-guardar-como"
            className="estado-accion"
            title="Guarde sus cambios como una copia (Ctrl+Mayús+S)"
            onClick={guardarObraComo}
          >
            Guardar como…
          </button>
        )}
      </>
    );
  }
  if (errorGuardado) {
    return (
      <strong className="est-err" data-error-guardado="" title={errorGuardado}>
        No se pudo guardar
      </strong>
    );
  }
  // Reached only with the lock held and no save error, so `situacionGuardado` doesn't have to deal
  // with either.
  return <span className="tenue">{situacionGuardado(obra)}</span>;
}

/**
 * A backup error is shown next to the save state, not in place of it, because an obra can be saved
 * and still lack its backup. Its button leads to the preferences.
 */
function BloqueObra() {
  const obra = useEstado(e => e.obra);
  if (!obra.abierta) return <span data-estado="obra">Sin obra abierta</span>;
  return (
    <span data-estado="obra" title={obra.ruta ?? undefined}>
      <Punto clase={obra.errorGuardado ? "err" : obra.sucio ? "rev" : "ok"} />
      <span className="estado-nombre">{obra.nombre}</span>
      <Guardado obra={obra} />
      {obra.errorRespaldo && (
        <button
          type="button"
          className="est-rev"
          data-error-respaldo=""
          title={obra.errorRespaldo}
          onClick={() => navegarA("preferencias")}
        >
          <Punto clase="rev" /> Respaldo pendiente
        </button>
      )}
    </span>
  );
}

function desdeCuando(ultima: string): string {
  const [dia, hora] = fechaHora(ultima).split(" ");
  // The present moment goes through the same formatter, so the two days compare as equal text. If
  // `ultima` falls on today's date the result is "a las" plus the time; otherwise it is "el" plus
  // the day, without the time.
  const hoy = fechaHora(new Date().toISOString()).startsWith(dia!);
  return hoy ? `a las ${hora}` : `el ${dia}`;
}

/** Clase del punto (ninguna si no lo lleva) y texto. */
export function situacionSync({
  estado,
  pendientes = 0,
  conflictos = 0,
  ultima,
}: EstadoSync): [string | null, string] {
  // Conflicts are added to the text in every state, even without a connection: "Sin conexión · 2
  // conflictos". With 0 the suffix is empty.
  const sufijo = conflictos > 0 ? ` · ${textoConteo(conflictos, "conflicto", "conflictos")}` : "";
  const con = (punto: string | null, texto: string): [string | null, string] => [punto, texto + sufijo];
  switch (estado) {
    case "sin_nube":
      return con(null, "Sin nube");
    case "sincronizando":
      return con("azul", "Sincronizando…");
    case "error":
      return con("err", "No se pudo sincronizar");
    case "pendiente":
      return con("rev", `${textoConteo(pendientes, "cambio", "cambios")} por subir`);
    case "desconectado":
      return con(null, "Sin conexión");
    case "listo":
      // Lo que otra persona subió después no está aquí.
      return con("ok", `Sincronizada${ultima ? ` ${desdeCuando(ultima)}` : ""}`);
    // Also covers a state that hasn't arrived yet (`undefined`). It gets no dot, unlike "listo".
    default:
      return con(null, "Sincronizada");
  }
}

/**
 * The tooltip prefers the message over the time of the last sync. Clicking opens the cloud screen,
 * directly at its conflicts section when there are any.
 */
function BloqueSync() {
  const sync = useEstado(e => e.sync);
  const [punto, texto] = situacionSync(sync);
  // The manual sync button needs a connected cloud and a known state other than "sin_nube". While
  // a sync is running it stays in place but disabled, so a second one can't be started from here.
  const compartida = sync.conectado && sync.estado !== undefined && sync.estado !== "sin_nube";
  return (
    <>
      <button
        type="button"
        data-estado="sync"
        data-desconectado={sync.estado === "desconectado" || undefined}
        title={sync.mensaje ?? (sync.ultima && `Última vez: ${fechaHora(sync.ultima)}`)}
        onClick={() => navegarA("nube", sync.conflictos ? { seccion: "nube-conflictos" } : {})}
      >
        {punto && <Punto clase={punto} />}
        {texto}
      </button>
      {compartida && (
        <button
          type="button"
          className="estado-accion"
          disabled={sync.estado === "sincronizando"}
          onClick={sincronizar}
        >
          Sincronizar
        </button>
      )}
    </>
  );
}

/** Null si no hay una versión nueva de la que hablar. */
export function situacionUpdate({ estado, version = "", progreso = 0 }: EstadoUpdate): string | null {
  // Must stay in step with `BloqueUpdate`, which draws a button for any text and nothing for
  // `null`. States such as "sin_buscar" end in `null`.
  if (estado === "descargada") return `Reiniciar para actualizar (v${version})`;
  if (estado === "descargando") return `Descargando v${version} (${Math.round(progreso)}%)…`;
  return estado === "disponible" ? `Actualizar a v${version}` : null;
}

function BloqueUpdate() {
  const update = useEstado(e => e.update);
  // `update` may be missing; then `texto` is empty too, which is why `update.estado` can be read
  // below without another check.
  const texto = update && situacionUpdate(update);
  return texto ? (
    <button type="button" onClick={() => navegarA("actualizaciones")}>
      <Punto clase={update.estado === "descargada" ? "ok" : "azul"} />
      {texto}
    </button>
  ) : null;
}

export function BarraEstado() {
  const abierta = useEstado(e => e.obra.abierta);
  const corte = useEstado(e => e.obra.corte);
  // While the role is pending this gives `false`, which is not a role, so the label stays hidden
  // instead of showing one that isn't settled.
  const rol = useEstado(({ obra }) => !obra.rolPendiente && obra.rol);
  return (
    <footer className="estado" role="contentinfo">
      <BloqueObra />
      <BloqueSync />
      {abierta && <span data-estado="corte">Período de corte {corte ?? "—"}</span>}
      {esRolObra(rol) && <span>Rol: {NOMBRE_ROL[rol]}</span>}
      <span className="hueco" />
      <BloqueUpdate />
    </footer>
  );
}
