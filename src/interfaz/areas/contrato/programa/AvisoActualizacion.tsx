// Con períodos cerrados, el programa solo cambia dentro de una actualización. Aquí se dice si hay una en curso.

import { actualizaElPrograma } from "@marevia/shared/cierres/versiones-programa";
import { Boton } from "../../../kit/Boton";
import { Icono } from "../../../kit/Icono";
import { navegarA } from "../../../nucleo/estado";
import { usePermisoEdicion } from "../../../nucleo/permisos";
import { invocarConAviso } from "../../../nucleo/peticiones";
import type { DatosPrograma } from "./gantt";
import { pedirVersionPrograma } from "./versiones";

/**
 * Replaces the default text of `pedirVersionPrograma`, because this path starts from the notice
 * and has to tell the user that the Programa becomes editable while the new version is in
 * Borrador.
 */
const EXPLICACION =
  "Hay períodos cerrados: el Programa vigente solo se cambia con una actualización del programa. Se guardará el programa actual como una versión nueva en Borrador («Actualizado por modificación»), con el documento que la origina; puede cambiar el tipo y el motivo en Versiones del programa. Mientras esté en Borrador puede editar el Programa; luego apruébela. Los cierres conservan lo programado.";

/**
 * Passes `true` for the closed periods because the button that calls it is drawn only after
 * `hayCerrados` has held; the dialog asking for the document therefore opens each time.
 */
async function actualizar() {
  const pedido = await pedirVersionPrograma("Actualizado por modificación", true, EXPLICACION);
  // A cancelled dialog gives null and nothing is sent. The callback picks the text of the notice
  // from the answer, or an empty one if it carries no `mensaje`.
  if (pedido)
    await invocarConAviso("programa:versiones", pedido, respuesta =>
      "mensaje" in respuesta ? (respuesta.mensaje ?? "") : "",
    );
}

/**
 * One closed period is enough. With an empty list it is false, so neither the notice nor
 * `exigeActualizar` applies.
 */
export const hayCerrados = ({ _cab }: DatosPrograma): boolean =>
  _cab.periodos.some(({ estado }) => estado === "Cerrado");

/** El programa no cambia hasta que se empiece una actualización. */
export const exigeActualizar = (datos: DatosPrograma): boolean =>
  hayCerrados(datos) && !datos.versiones.some(actualizaElPrograma);

/**
 * Draws nothing without closed periods, a link to the versions while an update is under way, and
 * otherwise the call to start one.
 */
export function AvisoActualizacionPrograma({ datos }: { datos: DatosPrograma }) {
  // The hook stays above the early return so that React sees the same hooks on each render.
  const editable = usePermisoEdicion("programa_version");
  if (!hayCerrados(datos)) return null;
  // Same test as in `exigeActualizar`: when this finds a version, that function returns false, so
  // the notice and the rule agree.
  const enCurso = datos.versiones.find(actualizaElPrograma);
  if (enCurso) {
    return (
      <p className="banda" role="status">
        <span className="banda-nota">
          Actualización del programa en curso: versión {enCurso.cod} en Borrador. Los cambios del Programa
          quedan en esa versión hasta aprobarla en{" "}
          <button
            type="button"
            className="enlace"
            onClick={() => navegarA("programa", { bloque: "Versiones del programa" })}
          >
            Versiones del programa
          </button>
          .
        </span>
      </p>
    );
  }
  return (
    <div className="banda" role="status">
      <span>
        <span className="nota-aviso">
          <Icono n="alerta" t={13} />
        </span>{" "}
        Hay períodos cerrados: el Programa vigente solo se cambia con una actualización del programa (una
        versión en Borrador).
      </span>
      {editable && (
        <Boton chico onClick={actualizar}>
          Actualizar programa
        </Boton>
      )}
    </div>
  );
}
