// La lista de respaldos (copias de seguridad) de las obras, y restaurar uno como obra nueva.
import type { EstadoObra } from "@marevia/shared/programa/ipc";
import { explicacionRestaurar } from "@marevia/shared/programa/restaurar";
import { useCallback, useEffect, useState } from "react";
import { Boton } from "../../kit/Boton";
import { pedirConfirmacion } from "../../kit/dialogos";
import { navegarA } from "../../nucleo/estado";
import { fechaHora, textoConteo, textoTamano } from "../../nucleo/formato";
import { invocarConAviso, vaciarConAviso } from "../../nucleo/peticiones";
import { Seccion } from "./piezas";

/**
 * Lists the backups of the works and restores one as a new work. The list is requested on mount
 * and again with the refresh button, and lives in the component's state. Restoring goes through a
 * confirmation, then `vaciarConAviso`, then the request, and ends in the panel if the new work is
 * open. `archivo` identifies a backup throughout: it is the row key and what the show and restore
 * requests send.
 */
interface Respaldo {
  archivo: string;
  nombre: string;
  nombreObra: string;
  bytes: number;
  /** Fecha y hora ISO. */
  fecha: string;
  tipo: string;
}

/**
 * Visible names by kind. A kind that is not here is shown with its raw value, so a new one does
 * not leave the cell blank.
 */
const TIPOS: Readonly<Record<string, string>> = {
  cierre: "De cierre",
  premigracion: "Antes de actualizar",
  diario: "Diario",
  rotativo: "Automático",
  operacion: "Antes de una operación",
};

/** Lo que no se pudo guardar queda entre las copias fijas, con su propio nombre. */
const rotuloTipo = ({ nombre, tipo }: Respaldo) =>
  nombre.startsWith("sin-guardar") ? "Cambios sin guardar" : (TIPOS[tipo] ?? tipo);

/** Los más recientes bastan casi siempre; el resto se pide. */
const A_LA_VISTA = 12;

/**
 * Asks first, naming the work and the date of the copy, since several backups can belong to the
 * same work.
 */
async function restaurar({ archivo, nombreObra, fecha, tipo }: Respaldo) {
  // Text that depends on the kind of backup; when there is none, its paragraph is left out of the
  // question.
  const { antes } = explicacionRestaurar(tipo);
  const acepta = await pedirConfirmacion(
    "Restaurar respaldo",
    <>
      <p>
        Se creará una obra nueva con la copia de <strong>{nombreObra}</strong> del {fechaHora(fecha)}. La obra
        original no cambia.
      </p>
      {antes && <p className="pref-antes">{antes}</p>}
    </>,
    "Restaurar",
  );
  // The order matters: refusing the question returns before `vaciarConAviso` is called, so
  // cancelling has no effect. A falsy answer from that call also stops the restore.
  if (!acepta || !(await vaciarConAviso())) return;
  const obra = await invocarConAviso<EstadoObra>("obra:restaurarRespaldo", { archivo });
  if (obra?.abierta) navegarA("panel");
}

export function SeccionRespaldos() {
  // Null means that no answer has come yet, which is different from an empty list: while it is
  // null, neither the table nor the message about having no backups appears.
  const [respaldos, fijarRespaldos] = useState<readonly Respaldo[] | null>(null);
  const [todos, fijarTodos] = useState(false);

  // The empty dependency list keeps the same function across renders, so the effect below runs on
  // mount and not after each update of the list.
  const actualizar = useCallback(async () => {
    fijarRespaldos((await invocarConAviso<Respaldo[]>("obra:respaldos")) ?? []);
  }, []);
  // `void` discards the promise: React expects an effect to return nothing or a cleanup function.
  useEffect(() => void actualizar(), [actualizar]);

  // Cuts from the start of the list and does not sort, so showing the latest ones relies on the
  // reply coming with the newest first.
  const visibles = todos ? respaldos : respaldos?.slice(0, A_LA_VISTA);
  const ocultos = (respaldos?.length ?? 0) - (visibles?.length ?? 0);
  return (
    <Seccion
      id="pref-respaldos"
      ancha
      titulo="Respaldos"
      nota="Copias que Marevia guarda sola. Restaurar una crea siempre una obra nueva. Para llevarla a otro equipo, restáurela antes: sus fotos se guardan aparte."
    >
      {respaldos?.length === 0 && (
        <p className="tenue">Todavía no hay respaldos. El primero se guarda con la primera obra.</p>
      )}
      {visibles && visibles.length > 0 && (
        <table className="tabla">
          <thead>
            <tr>
              <th>Obra</th>
              <th>Fecha</th>
              <th>Tipo</th>
              <th className="num">Tamaño</th>
              <th>
                <span className="sr">Acciones</span>
              </th>
            </tr>
          </thead>
          <tbody>
            {visibles.map(respaldo => (
              <tr key={respaldo.archivo}>
                <td>{respaldo.nombreObra}</td>
                <td className="justa">{fechaHora(respaldo.fecha)}</td>
                <td className="justa">{rotuloTipo(respaldo)}</td>
                <td className="num justa">{textoTamano(respaldo.bytes)}</td>
                <td className="justa">
                  <Boton
                    chico
                    variante="fantasma"
                    title="Ver el archivo en su carpeta"
                    onClick={() => invocarConAviso("app:mostrarArchivo", { ruta: respaldo.archivo })}
                  >
                    Mostrar
                  </Boton>
                  <Boton
                    chico
                    ariaLabel={`Restaurar ${respaldo.nombreObra} del ${fechaHora(respaldo.fecha)}`}
                    onClick={() => restaurar(respaldo)}
                  >
                    Restaurar
                  </Boton>
                </td>
              </tr>
            ))}
          </tbody>
        </table>
      )}
      <div className="pref-acciones">
        {ocultos > 0 && (
          <Boton chico onClick={() => fijarTodos(true)}>
            Ver {textoConteo(ocultos, "respaldo más", "respaldos más")}
          </Boton>
        )}
        <Boton chico icono="sync" onClick={actualizar}>
          Actualizar la lista
        </Boton>
      </div>
    </Seccion>
  );
}
