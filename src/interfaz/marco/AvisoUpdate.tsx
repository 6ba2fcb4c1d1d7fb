// En el menú: una versión nueva, su descarga y su instalación.

import type { EstadoUpdate } from "@marevia/shared/programa/actualizaciones";
import { pedirConfirmacion } from "../kit/dialogos";
import { Icono } from "../kit/Icono";
import { fijarEstado, useEstado } from "../nucleo/estado";
import { invocarConAviso } from "../nucleo/peticiones";

/**
 * Lowest width, in percent, that the progress bar is drawn with, so a download that has just begun
 * still shows a sliver.
 */
const AVANCE_VISIBLE = 4;

/**
 * The answer replaces `update` in the shared state, and that alone redraws this notice. A falsy
 * answer leaves the state, and so the button, as it was.
 */
export async function descargar() {
  const update = await invocarConAviso("update:descargar", {});
  if (update) fijarEstado({ update });
}

export async function instalar(version: string) {
  const acepta = await pedirConfirmacion(
    "Instalar actualización",
    `Marevia guardará las obras abiertas, instalará la versión ${version} automáticamente y volverá a abrirse.`,
    "Actualizar y reiniciar",
  );
  if (acepta) await invocarConAviso("update:instalar", {});
}

function Contenido({ estado, version = "", progreso = 0 }: EstadoUpdate) {
  if (estado === "disponible") {
    return (
      <button
        type="button"
        id="btn-lateral-descargar-update"
        title="Descargar la nueva versión en segundo plano sin perder su trabajo"
        onClick={descargar}
      >
        <Icono n="bajar" /> Actualizar a v{version}
      </button>
    );
  }
  if (estado === "descargada") {
    return (
      <button
        type="button"
        id="btn-lateral-instalar-update"
        title="Guarda sus obras abiertas, instala la actualización sin desinstalar y vuelve a abrir Marevia"
        onClick={() => instalar(version)}
      >
        <Icono n="sync" /> Reiniciar y actualizar (v{version})
      </button>
    );
  }
  // Only the bar is clamped, to the range 4–100: a `progreso` of 0 draws 4%, 37.6 draws 37.6% and
  // 120 draws 100%. The text rounds the raw value, so at 0 it reads 0% beside a bar that is
  // already visible.
  const ancho = Math.min(100, Math.max(AVANCE_VISIBLE, progreso));
  return (
    <>
      <span>
        Descargando v{version}… {Math.round(progreso)}%
      </span>
      <div className="nav-update-avance">
        <div style={{ width: `${ancho}%` }} />
      </div>
    </>
  );
}

export function AvisoUpdate() {
  const update = useEstado(e => e.update);
  // Other states draw nothing. `Contenido` relies on this list: whatever is neither "disponible"
  // nor "descargada" it draws as a download in progress.
  if (!update || !["disponible", "descargando", "descargada"].includes(update.estado)) return null;
  return (
    <div className={`nav-update ${update.estado}`} data-nav-update={update.estado}>
      <Contenido {...update} />
    </div>
  );
}
