// Los cambios que propone el asistente: cada uno con lo que hay y lo que habría.

import type { PropuestaIa, RenglonPropuesto } from "@marevia/shared/programa/ia";
import { useState } from "react";
import { Boton } from "../kit/Boton";
import { mostrarAviso } from "../nucleo/avisos";
import { useEstado } from "../nucleo/estado";
import { textoConteo } from "../nucleo/formato";
import { invocarConAviso } from "../nucleo/peticiones";
import { valorPropuesta } from "../textos/ia";
import { decidir } from "./conversacion";

/**
 * A changed row shows each field as old value, arrow, new value, such as 10 → 12. A new row has no
 * previous value, so it shows only 12 and names its table underneath. A row without fila uses the
 * table name as its heading.
 */
const Renglon = ({ renglon }: { renglon: RenglonPropuesto }) => (
  <span className="ia-renglon">
    <b>{renglon.fila || renglon.tabla}</b>
    {renglon.nueva && <small>Fila nueva en {renglon.tabla}</small>}
    {renglon.campos.map(({ campo, antes, despues }) => (
      <span key={campo}>
        {campo}: {!renglon.nueva && <del>{valorPropuesta(antes)}</del>}
        {!renglon.nueva && " → "}
        <ins>{valorPropuesta(despues)}</ins>
      </span>
    ))}
    <small>{renglon.motivo}</small>
  </span>
);

interface PropsPropuesta {
  /**
   * Must be the very object held in the conversation: decidir finds the message by identity, so a
   * copy would match none.
   */
  propuesta: PropuestaIa;
  /** Qué se hizo con ella; falta mientras espera. */
  decidido?: string;
}

export function Propuesta({ propuesta, decidido }: PropsPropuesta) {
  const { id, renglones } = propuesta;
  // Holds the positions the user has unticked, so every row starts out accepted.
  const [quitados, fijarQuitados] = useState<ReadonlySet<number>>(new Set());
  // Read-only takes precedence over someone else editing. Either reason disables Aplicar and
  // becomes its tooltip, while Descartar stays available.
  const impedimento = useEstado(({ obra, editadoPor }) =>
    obra.soloLectura ? "La obra está en solo lectura" : editadoPor && `Editando: ${editadoPor}`,
  );
  // Positions in the original proposal, in ascending order. With three rows and the middle one
  // unticked, the result is [0, 2].
  const aceptados = renglones.map((_, i) => i).filter(i => !quitados.has(i));

  const aplicar = async () => {
    const hecho = await invocarConAviso("ia:aplicarPropuesta", { propuesta: id, aceptados });
    // Without a result nothing is marked as decided, so the checkboxes and buttons remain and the
    // user can try again.
    if (!hecho) return;
    for (const aviso of hecho.avisos) mostrarAviso("aviso", aviso);
    // The count comes from the reply rather than from the ticked rows. Once decidir stores this
    // text, it returns as decidido, which locks the checkboxes and replaces the buttons.
    decidir(
      propuesta,
      `${textoConteo(hecho.aplicados, "cambio aplicado", "cambios aplicados")}. Ctrl+Z lo deshace.`,
    );
  };
  const descartar = async () => {
    // The proposal is marked as discarded only after the call returns a truthy result.
    if (await invocarConAviso("ia:descartarPropuesta", { propuesta: id }))
      decidir(propuesta, "Propuesta descartada.");
  };
  const marcar = (i: number) => {
    // A new Set is needed because React compares state by reference and would skip the render if
    // the old one were modified.
    const nuevos = new Set(quitados);
    // delete returns false when the position was absent, and only then is it added. From {1},
    // marking 1 gives an empty set, and marking 2 gives {1, 2}.
    if (!nuevos.delete(i)) nuevos.add(i);
    fijarQuitados(nuevos);
  };

  return (
    <div className="ia-propuesta">
      <ul>
        {renglones.map((renglon, i) => (
          // biome-ignore lint/suspicious/noArrayIndexKey: se aceptan por su lugar en la propuesta.
          <li key={i}>
            <label className="marca-casilla">
              <input
                type="checkbox"
                checked={!quitados.has(i)}
                disabled={decidido !== undefined}
                onChange={() => marcar(i)}
              />
              <Renglon renglon={renglon} />
            </label>
          </li>
        ))}
      </ul>
      {decidido ? (
        <p role="status">{decidido}</p>
      ) : (
        <div className="ia-acciones">
          <Boton
            chico
            variante="primario"
            disabled={aceptados.length === 0 || !!impedimento}
            title={impedimento ?? undefined}
            onClick={aplicar}
          >
            Aplicar {textoConteo(aceptados.length, "cambio", "cambios")}
          </Boton>
          <Boton chico onClick={descartar}>
            Descartar
          </Boton>
        </div>
      )}
    </div>
  );
}
