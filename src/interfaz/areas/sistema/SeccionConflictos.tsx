import { useEffect, useState } from "react";
import type { ConflictoVisible } from "../../../common/nube";
import { Boton } from "../../kit/Boton";
import { useEstado } from "../../nucleo/estado";
import { fechaHora, textoConteo } from "../../nucleo/formato";
import { invocarConAviso } from "../../nucleo/peticiones";
import { invocar } from "../../nucleo/puente";
import { Seccion } from "./piezas";
import "./nube.css";

type Lado = "quedo" | "perdio";

const Version = ({ campos, lado }: { campos: ConflictoVisible["campos"]; lado: Lado }) => (
  <dl className="nube-version">
    {campos
      .filter(({ [lado]: valor }) => valor)
      .map(({ campo, [lado]: valor }) => (
        <div key={campo}>
          <dt>{campo}</dt>
          <dd>{valor}</dd>
        </div>
      ))}
  </dl>
);

/** Los más recientes bastan casi siempre; el resto se pide. */
const A_LA_VISTA = 50;

/** Lo que se perdió cuando dos personas cambiaron lo mismo. Verlo lo da por visto. */
export function SeccionConflictos() {
  const ultima = useEstado(e => e.sync.ultima);
  const [conflictos, fijar] = useState<readonly ConflictoVisible[]>([]);
  const [todos, fijarTodos] = useState(false);
  const visibles = todos ? conflictos : conflictos.slice(0, A_LA_VISTA);
  const ocultos = conflictos.length - visibles.length;
  // biome-ignore lint/correctness/useExhaustiveDependencies: cada sincronización puede traer otros.
  useEffect(() => {
    let vigente = true;
    invocar("sync:conflictos").then(
      leidos => {
        if (!vigente) return;
        fijar(leidos);
        if (leidos.length > 0) invocar("sync:marcarConflictos").catch(() => {});
      },
      () => {},
    );
    return () => {
      vigente = false;
    };
  }, [ultima]);

  const recuperar = async (id: string) => {
    const quedan = await invocarConAviso(
      "sync:recuperarConflicto",
      { id },
      "Se recuperó lo que se había perdido.",
    );
    if (quedan) fijar(quedan);
  };
  return (
    <Seccion
      ancha
      titulo="Conflictos"
      nota="Cuando dos personas cambian lo mismo queda lo más reciente. Lo que usted escribió y no quedó se conserva aquí."
    >
      {conflictos.length === 0 ? (
        <p className="tenue">Ningún cambio se perdió.</p>
      ) : (
        <div className="desborde">
          <table className="tabla nube-conflictos">
            <thead>
              <tr>
                <th>Fecha</th>
                <th>Dónde</th>
                <th>Quedó</th>
                <th>Se perdió</th>
                <th>Motivo</th>
                <th>
                  <span className="sr">Acciones</span>
                </th>
              </tr>
            </thead>
            <tbody>
              {visibles.map(({ id, fecha, tabla, fila, campos, motivo, recuperable }) => (
                <tr key={id}>
                  <td className="justa">{fechaHora(fecha)}</td>
                  <td>
                    {tabla}
                    <div className="tenue">{fila}</div>
                  </td>
                  <td>
                    <Version campos={campos} lado="quedo" />
                  </td>
                  <td>
                    <Version campos={campos} lado="perdio" />
                  </td>
                  <td>{motivo}</td>
                  <td className="justa">
                    {recuperable && (
                      <Boton chico ariaLabel={`Recuperar ${tabla} ${fila}`} onClick={() => recuperar(id)}>
                        Recuperar
                      </Boton>
                    )}
                  </td>
                </tr>
              ))}
            </tbody>
          </table>
        </div>
      )}
      {ocultos > 0 && (
        <div className="pref-acciones">
          <Boton chico onClick={() => fijarTodos(true)}>
            Ver {textoConteo(ocultos, "conflicto más", "conflictos más")}
          </Boton>
        </div>
      )}
    </Seccion>
  );
}
