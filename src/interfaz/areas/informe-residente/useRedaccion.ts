// Redactar con IA una sección del informe del residente, y las cifras que quedan por revisar.
import { useState } from "react";
import { pedirConfirmacion } from "../../kit/dialogos";
import { mostrarAviso } from "../../nucleo/avisos";
import { hayPendientes } from "../../nucleo/pendientes";
import { invocarConAviso, vaciarConAviso } from "../../nucleo/peticiones";
import { guardarSeccion, type SeccionInforme } from "./datos";

const REEMPLAZA =
  "La IA toma su texto actual como borrador y lo reemplaza con su redacción. Las cifras salen del cálculo y las que no se puedan verificar quedan marcadas. Puede deshacerlo con Ctrl+Z.";

/**
 * Shared starting value, also used to clear the list before a new draft.
 */
const SIN_OBSERVACIONES = { de: "", lista: [] as readonly string[] };

/** El asistente redacta la sección; lo que haya que revisar queda a la vista mientras se esté en ella. */
export function useRedaccion(per: number, { clave, texto }: Pick<SeccionInforme, "clave" | "texto">) {
  const [observaciones, fijar] = useState(SIN_OBSERVACIONES);
  // Names the period and section a list of observations belongs to, for example "3:calidad".
  const de = `${per}:${clave}`;

  const redactar = async () => {
    // Worked out before the pending edits are flushed: afterwards hayPendientes could no longer
    // tell that the user had just typed something, and the texto held here may not include it yet.
    const conTexto = texto.trim() !== "" || hayPendientes();
    // What was typed must be stored before the assistant takes the current text as its draft. If
    // it cannot be saved, nothing is requested.
    if (!(await vaciarConAviso())) return;
    // An empty section with nothing pending goes ahead without a question, since there is no text
    // to replace.
    if (conTexto && !(await pedirConfirmacion("Redactar con IA", REEMPLAZA, "Redactar"))) return;
    // Cleared only after the confirmation, so cancelling keeps the observations already on view.
    fijar(SIN_OBSERVACIONES);
    const hecho = await invocarConAviso("ir:redactarIa", { per, sec: clave });
    if (!hecho) return;
    if (!hecho.texto) {
      mostrarAviso("aviso", "La IA no devolvió texto para esta sección.");
      return;
    }
    // Observations are published only if the text was stored; otherwise they would point to
    // figures the section does not contain.
    if (!(await guardarSeccion(per, clave, { texto: hecho.texto }))) return;
    // de keeps the value it had when the request began. If the user has moved to another section
    // by now, the list is still labelled with the one that was drafted.
    fijar({ de, lista: hecho.observaciones });
    if (hecho.observaciones.length > 0) {
      mostrarAviso("aviso", "Texto redactado: revise las cifras marcadas antes de emitir.");
    } else {
      mostrarAviso("ok", `Texto redactado: ${hecho.verificados} cifras coinciden con los datos del cálculo.`);
    }
  };
  // Compares the label with the section now open, so another section shows an empty list without
  // any effect having to clear the state.
  return { observaciones: observaciones.de === de ? observaciones.lista : [], redactar };
}
