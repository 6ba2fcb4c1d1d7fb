// Qué registros de la Bitácora se incluyen en el informe del residente.
import { Boton } from "../../kit/Boton";
import { useBorrador } from "../../nucleo/borrador";
import { navegarA } from "../../nucleo/estado";
import { fechaCorta, unirPuntos } from "../../nucleo/formato";
import { guardarSeccion, type PropsParte } from "./datos";

/**
 * The draft keeps the ids that are left out, not those that go in, so a record whose id is not in
 * it is shown ticked.
 */
export function ListaBitacora({ datos, editable }: PropsParte) {
  const { per, bitacora } = datos;
  // Rebuilds the excluded list from each record's incluida flag; this is the saved value the draft
  // is compared with.
  const guardadas = bitacora.filter(({ incluida }) => !incluida).map(({ id }) => id);
  // The list as it stood when the edit began goes along as "antes", next to the new one. The
  // middle argument is not needed here.
  const guardar = (excluir: string[], _: string[], alEmpezar?: string[]) =>
    guardarSeccion(per, "ocurrencias", { opciones: { excluir }, antes: { excluir: alEmpezar } });
  // The period identifies the draft, so the exclusions of one month are not carried into another.
  const { local: fuera, cambiar, vaciar } = useBorrador(guardadas, guardar, null, String(per));
  // Counted from the draft, so the heading follows each tick: with 8 records and 2 left out it
  // says 6 of 8.
  const incluidas = bitacora.filter(({ id }) => !fuera.includes(id)).length;
  return (
    <div className="ir-bitacora">
      <div className="ir-rotulo">
        <h3>
          Registros de Bitácora del período ({incluidas} de {bitacora.length} incluidos)
        </h3>
        <Boton chico onClick={() => navegarA("bitacora")}>
          Abrir Bitácora
        </Boton>
      </div>
      {bitacora.length === 0 && (
        <p className="bloque-nota">No hay registros de Bitácora con fecha dentro del período.</p>
      )}
      <ul>
        {bitacora.map(({ id, ref, fecha, frente, tipo, hechos, accion, estado }) => {
          const incluida = !fuera.includes(id);
          return (
            <li key={id} data-fuera={!incluida || undefined}>
              <input
                type="checkbox"
                aria-label={`Incluir el registro ${ref ?? ""}`}
                checked={incluida}
                disabled={!editable}
                onChange={() => {
                  // Unticking adds the id and ticking removes it. Both build a new array, leaving
                  // the previous draft as it was.
                  cambiar(incluida ? [...fuera, id] : fuera.filter(otro => otro !== id));
                  // A tick is a finished change, so the draft is flushed at once, without waiting
                  // for more edits. It must come after cambiar, or there would be nothing new to
                  // save.
                  vaciar();
                }}
              />
              <div>
                <p>
                  {unirPuntos(ref, fechaCorta(fecha))} · <b>{tipo}</b>
                  {frente && ` · ${frente}`}
                </p>
                <p>{hechos}</p>
                <small>{unirPuntos(accion && `Acción: ${accion}`, estado)}</small>
              </div>
            </li>
          );
        })}
      </ul>
    </div>
  );
}
