// Corregir el seguimiento de una actividad del cronograma: inicio y fin reales, avance y duración restante.
import type { DocumentoGestion } from "@marevia/shared/gestion/modelo";
import type { ActividadGestion } from "@marevia/shared/gestion/modelo-tablas";
import { useMemo, useState } from "react";
import { Boton } from "../../../kit/Boton";
import { Modal } from "../../../kit/Modal";
import { useDescarte } from "../../../kit/useDescarte";
import { igualJson } from "../../../nucleo/pendientes";
import { escritoPorOtro } from "../campos";
import { avisosConCambio, cambiosActividad } from "./actividad";
import { Alerta, CamposPlan, type DatosCampo, Pronosticos } from "./CampoPlan";

/** Solo lo que se escribió: lo demás pudo corregirlo otra persona entre tanto. */
export type CorreccionSeguimiento = Partial<ActividadGestion> & { readonly motivo: string };

/**
 * Each clave must also exist in the state that CorregirSeguimiento starts from, since that is
 * where CamposPlan reads the values. Kept outside the component so the list is the same array on
 * every render.
 */
const CAMPOS: readonly DatosCampo<"inicioReal" | "finReal" | "avanceDuracion" | "restante" | "motivo">[] = [
  { clave: "inicioReal", rotulo: "Inicio real corregido", tipo: "date" },
  { clave: "finReal", rotulo: "Fin real corregido", tipo: "date" },
  { clave: "avanceDuracion", rotulo: "Avance de duración corregido (%)", tipo: "number" },
  { clave: "restante", rotulo: "Duración restante corregida (días)", tipo: "number" },
  { clave: "motivo", rotulo: "Motivo de corrección", tipo: "textarea", obligatorio: true },
];

interface PropsCorregir {
  fila: ActividadGestion;
  g: DocumentoGestion;
  hoy: string;
  /**
   * Disables the confirm button alone; the fields can still be filled in while it is false.
   */
  libre: boolean;
  cerrar: () => void;
  /**
   * Receives the changed values together with id and motivo. Closing the window after a successful
   * save is up to whoever supplies it.
   */
  guardar: (correccion: CorreccionSeguimiento) => Promise<unknown>;
}

export function CorregirSeguimiento({ fila, g, hoy, libre, cerrar, guardar }: PropsCorregir) {
  const { id, codigo, inicioReal, finReal, avanceDuracion, restante } = fila;
  // State without a setter: it freezes what the window showed when it opened, even if fila is
  // replaced later by newer data. Both the discard question and the final comparison measure
  // against it. An avanceDuracion of null starts as 0.
  const [limpia] = useState({
    inicioReal,
    finReal,
    avanceDuracion: avanceDuracion || 0,
    restante,
    motivo: "",
  });
  const [correccion, corregir] = useState(limpia);
  const [error, fijarError] = useState("");
  const { motivo } = correccion;
  // The whole row as it would look with the correction, needed because the forecasts are worked
  // out on a complete activity and not on loose fields.
  const editada = useMemo(() => ({ ...fila, ...correccion }), [fila, correccion]);
  const avisos = useMemo(() => avisosConCambio(g, editada, hoy), [g, editada, hoy]);
  // Closing goes through pedirCierre so that text that differs from the opening values is not lost
  // without asking. While pregunta has content, it takes the place of the footer buttons.
  const { pedirCierre, pregunta } = useDescarte(correccion, () => !igualJson(correccion, limpia), cerrar);
  return (
    <Modal
      titulo={`Corregir seguimiento · ${codigo}`}
      cerrarRotulo="Cerrar diálogo"
      className="crono-ventana"
      alCerrar={pedirCierre}
      pie={
        pregunta || (
          <>
            <Boton onClick={pedirCierre}>Cancelar</Boton>
            <Boton
              variante="primario"
              disabled={!libre}
              onClick={() => {
                // Both sides share the current fila, so a difference can come only from the fields
                // of this form. Example: the window opens with avance 40 and restante 10, the user
                // types restante 6, and meanwhile someone else sets avance to 50. Both sides still
                // hold avance 40, so it does not count as a change and the other person's 50 is
                // not overwritten.
                const escrito = cambiosActividad({ ...fila, ...limpia }, editada);
                // A reason made only of spaces counts as empty. id and motivo come after the
                // spread so they are present even if the comparison yields neither.
                if (motivo.trim()) return guardar({ ...escrito, id, motivo });
                fijarError("Complete el campo obligatorio «Motivo de corrección».");
              }}
            >
              Confirmar corrección auditada
            </Boton>
          </>
        )
      }
    >
      <p className="dlg-explicacion">
        Para reabrir, quite el fin real, indique un avance menor de 100 % y la duración restante. La restante
        puede superar la duración original. Esta corrección conserva su historial y no cambia los partes de
        campo.
      </p>
      <Pronosticos avisos={avisos} />
      <Alerta texto={error} />
      <CamposPlan
        campos={CAMPOS}
        valores={correccion}
        ajeno={clave => escritoPorOtro(g, { tabla: "actividades", datos: fila }, correccion, clave)}
        alCambiar={(clave, valor) => {
          // Builds on the previous state, so two changes in the same tick do not overwrite each
          // other. Any edit also clears the pending error message.
          corregir(antes => ({ ...antes, [clave]: valor }));
          fijarError("");
        }}
      />
    </Modal>
  );
}
