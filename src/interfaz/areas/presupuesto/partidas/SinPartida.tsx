// Lo que quedó de una partida que se eliminó o cambió de código: no está en ninguna otra lista.

import { Boton } from "../../../kit/Boton";
import { textoConteo } from "../../../nucleo/formato";
import { invocarConAviso } from "../../../nucleo/peticiones";
import { useVista } from "../../../nucleo/vistas";

/**
 * Reads the analysis lines and the measurement rows still stored under a code that no item has,
 * and offers to delete them together. Nothing is drawn until both views have arrived, so a partial
 * count is not taken for the total. The button appears only with the right to edit and when
 * something remains.
 */
export function SinPartida({ cod, editable }: { cod: string; editable: boolean }) {
  const lineas = useVista("apu", { par: cod }).datos?.filas;
  const metrados = useVista("metrados", { par: cod }).datos?.filas;
  if (!lineas || !metrados) return null;
  // An empty list gives `false`, which the filter drops: with 3 lines and no measurement rows a
  // single entry is left, and `join` adds no " y ".
  const quedan = [
    lineas.length > 0 && textoConteo(lineas.length, "línea de APU", "líneas de APU"),
    metrados.length > 0 && textoConteo(metrados.length, "fila de metrados", "filas de metrados"),
  ].filter(Boolean);
  // Sends only the code, not the rows read above, and covers both kinds in a single operation.
  const eliminar = () => invocarConAviso("metrados:operar", { op: "eliminarLoQueQueda", cod });
  return (
    <div className="apu-cuerpo">
      <header className="apu-barra">
        <h2>Ninguna partida tiene el código {cod}</h2>
        <p>
          {quedan.length === 0
            ? "No queda nada con ese código. Elija una partida arriba."
            : `Todavía hay ${quedan.join(" y ")} con ese código. Si son de una partida de la lista, escríbale ese código; si no, elimínelas. Ctrl+Z deshace.`}
        </p>
        {editable && quedan.length > 0 && (
          <div>
            <Boton icono="borrar" onClick={eliminar}>
              Eliminar lo que queda de {cod}
            </Boton>
          </div>
        )}
      </header>
    </div>
  );
}
