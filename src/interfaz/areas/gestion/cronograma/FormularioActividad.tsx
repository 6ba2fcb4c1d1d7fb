// El formulario para editar una actividad (tarea) del cronograma operativo.
import type { DocumentoGestion } from "@marevia/shared/gestion/modelo";
import type { ActividadGestion } from "@marevia/shared/gestion/modelo-tablas";
import { type FormEvent, useId, useMemo, useState } from "react";
import { Boton } from "../../../kit/Boton";
import { Modal } from "../../../kit/Modal";
import { useDescarte } from "../../../kit/useDescarte";
import { comoHito, conPartida } from "../actividad-nueva";
import { AvisoAlcance } from "../CampoPartida";
import { escritoPorOtro } from "../campos";
import {
  type ActividadEditada,
  avisosConCambio,
  cambiosActividad,
  camposActividad,
  conSuFin,
  problemaActividad,
} from "./actividad";
import { Alerta, CamposPlan, Pronosticos } from "./CampoPlan";

/**
 * Shown on the first submit that finds fields changed by someone else. Submitting again with the
 * same set of fields lets the change through.
 */
const MSG_AJENO =
  "Otra persona cambió lo mismo mientras usted lo escribía: está bajo su campo. Pulse otra vez «Revisar cambio» para dejar lo suyo.";

interface PropsFormulario {
  fila: ActividadGestion;
  g: DocumentoGestion;
  hoy: string;
  libre: boolean;
  /** Por qué no se podrá revisar, se escriba lo que se escriba. */
  impedimento: string;
  cerrar: () => void;
  /** Da por qué no se puede, o vacío si el cambio ya se está revisando. */
  revisar: (cambios: Partial<ActividadGestion>) => string;
}

export function FormularioActividad(props: PropsFormulario) {
  const { fila, g, hoy, libre, impedimento, cerrar, revisar } = props;
  // The draft starts as a copy of reference to `fila` and is read from it only on mount. A later
  // `fila` does not replace what was typed, but it does become the side that changes are compared
  // with.
  const [editada, editar] = useState<ActividadEditada>(fila);
  const [error, fijarError] = useState("");
  /** Lo de otra persona que ya se dijo que se reemplaza. */
  const [dicho, decir] = useState("");
  // `en` is a parameter because the fields ask about the draft, while `enviar` asks about the
  // completed activity.
  const ajeno = (clave: string, en: ActividadEditada) =>
    escritoPorOtro(g, { tabla: "actividades", datos: fila }, en, clave);
  // Ties the submit button, which sits in the modal's foot outside the form, to the form itself.
  const idFormulario = useId();
  const campos = useMemo(() => camposActividad(g, fila, hoy), [g, fila, hoy]);
  const avisos = useMemo(() => avisosConCambio(g, editada, hoy), [g, editada, hoy]);
  const conCambios = () => Object.keys(cambiosActividad(fila, editada)).length > 0;
  const { pedirCierre, pregunta } = useDescarte(editada, conCambios, cerrar);
  const enviar = (evento: FormEvent) => {
    evento.preventDefault();
    // Completed on the way out only: the draft on screen is not updated with this result, so all
    // later checks must use `completa`.
    const completa = conSuFin(comoHito(editada, fila), fila);
    if (!libre) return;
    const cambios = cambiosActividad(fila, completa);
    const ajenos = Object.keys(cambios).filter(clave => ajeno(clave, completa) !== undefined);
    // The joined keys are the acknowledgement. With conflicts in "a,b", the first submit stores
    // that text and stops; the second finds it equal and goes on. If "c" joins them, the texts
    // differ and the warning returns.
    if (ajenos.join() !== dicho) {
      decir(ajenos.join());
      if (ajenos.length > 0) return fijarError(MSG_AJENO);
    }
    const sinCambios = Object.keys(cambios).length === 0 ? "No hay cambios por revisar." : "";
    // The first non-empty text wins, so `revisar` runs only when the fields are valid and
    // something changed. Its empty answer clears the alert.
    fijarError(problemaActividad(campos, completa) || sinCambios || revisar(cambios));
  };
  return (
    <Modal
      titulo={`Actividad · ${fila.codigo}`}
      cerrarRotulo="Cerrar diálogo"
      className="crono-ventana"
      alCerrar={pedirCierre}
      pie={
        pregunta || (
          <>
            <Boton onClick={pedirCierre}>Cancelar</Boton>
            <button type="submit" form={idFormulario} className="btn primario" disabled={!libre}>
              Revisar cambio
            </button>
          </>
        )
      }
    >
      <Alerta texto={impedimento || error} />
      <form id={idFormulario} noValidate onSubmit={enviar}>
        <CamposPlan
          campos={campos}
          valores={editada}
          ajeno={clave => ajeno(clave, editada)}
          alCambiar={(clave, valor, partidas) => {
            // With `partidas`, `conPartida` works out the fields to merge; otherwise only `clave`
            // changes. Starting from `antes` keeps edits made in the same render.
            editar(antes => ({
              ...antes,
              ...(partidas ? conPartida(g, partidas, String(valor), antes, fila) : { [clave]: valor }),
            }));
            // Clears the message but not `dicho`, so conflicts already acknowledged need no second
            // warning.
            fijarError("");
          }}
        />
      </form>
      <AvisoAlcance g={g} actividad={editada} />
      <Pronosticos avisos={avisos} />
      {!fila.resumen && (
        <p className="crono-nota">
          El avance físico se obtiene de los partes confirmados (con la cantidad corregida cuando existe). No
          se sustituye al escribir un porcentaje de duración. La duración restante puede superar la original.
        </p>
      )}
    </Modal>
  );
}
