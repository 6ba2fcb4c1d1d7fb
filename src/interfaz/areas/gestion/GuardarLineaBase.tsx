// Guardar una línea base del cronograma operativo, con su nombre.
import { useState } from "react";
import { Boton } from "../../kit/Boton";
import type { PropsGestion } from "./gestion";

/** Conserva el cronograma de hoy, para compararlo después. */
export function GuardarLineaBase({ gestion: { g, editable, permite, operar } }: PropsGestion) {
  const [nombre, nombrar] = useState("");
  const { disabled, title } = permite("linea_base");
  // Blocks saving without permission, with no activities in `g`, or with a name made only of
  // spaces. The button and `guardar` both use this one flag.
  const impedida = disabled || g.actividades.length === 0 || !nombre.trim();
  const guardar = async () => {
    // Enter in the text field calls this without passing through the disabled button, so the flag
    // is checked again here. The field is emptied only when `operar` gives a truthy result;
    // otherwise the typed name stays for another try.
    if (!impedida && (await operar("linea_base", { nombre }))) nombrar("");
  };
  return (
    <>
      <label className="cab-selector">
        Nombre de nueva línea base
        <input
          type="text"
          maxLength={500}
          disabled={!editable}
          placeholder="Plan aprobado · revisión 01"
          value={nombre}
          onChange={({ target }) => nombrar(target.value)}
          onKeyDown={({ key }) => key === "Enter" && guardar()}
        />
      </label>
      <Boton
        disabled={impedida}
        title={title ?? (nombre.trim() ? undefined : "Escriba el nombre de la línea base.")}
        onClick={guardar}
      >
        Guardar línea base
      </Boton>
    </>
  );
}
