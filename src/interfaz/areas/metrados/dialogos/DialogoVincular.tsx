// Vincular una fila de metrado a otra partida: copia su total, multiplicado por un factor.
import { normaliza } from "@marevia/shared/base/leer";
import { useId, useMemo, useState } from "react";
import { abrirDialogo } from "../../../kit/dialogos";
import { mostrarAviso } from "../../../nucleo/avisos";
import { numeroOGuion } from "../../../nucleo/formato";
import { textoNodo } from "../arbol/nodos";
import type { NodoMetrados } from "../datos";

/**
 * Limits the rows drawn, not the search: the cut comes after filtering, so a partida beyond the
 * first 200 can be reached by narrowing the text.
 */
const MAX_LISTADAS = 200;

export interface Vinculo {
  /**
   * Null until a row is chosen; dialogoVincular does not return a link in that state.
   */
  cod: string | null;
  /** Como se escribió. */
  factor: string;
}

/** La partida de la que se copia el metrado y su factor; null si se canceló o no se eligió ninguna. */
export async function dialogoVincular(
  candidatas: readonly NodoMetrados[],
  escrito: Vinculo | null = null,
): Promise<Vinculo | null> {
  // The defaults come first so that an existing link overrides them. It is also a copy, so edits
  // in the dialog, cancelled or not, leave the caller's object as it was.
  const vinculo: Vinculo = { cod: null, factor: "1", ...escrito };
  const acepta = await abrirDialogo(
    "Vincular a otra partida",
    <ElegirPartida candidatas={candidatas} vinculo={vinculo} />,
    [
      { texto: "Cancelar", valor: false },
      { texto: "Vincular", valor: true, variante: "primario", id: "dlg-aceptar" },
    ],
    true,
  );
  // Accepting without a choice is told to the user, since the null returned below looks the same
  // to the caller as a cancel.
  if (acepta && vinculo.cod === null)
    mostrarAviso("aviso", "No se vinculó: elija antes una partida de la lista.");
  return acepta && vinculo.cod !== null ? vinculo : null;
}

/**
 * Edits are written straight into vinculo, which dialogoVincular reads when the dialog closes;
 * there is no callback.
 */
function ElegirPartida({ candidatas, vinculo }: { candidatas: readonly NodoMetrados[]; vinculo: Vinculo }) {
  const [texto, buscar] = useState("");
  // Copy of the chosen code kept as state, because writing to vinculo alone would not redraw the
  // selected row.
  const [elegida, elegir] = useState(vinculo.cod);
  const idFactor = useId();
  const listadas = useMemo(() => {
    const buscado = normaliza(texto);
    // Both sides are normalised before comparing, and the text searched joins item, code and
    // description, so any of the three can be typed. An empty search matches all candidates.
    return candidatas.filter(nodo => normaliza(textoNodo(nodo)).includes(buscado)).slice(0, MAX_LISTADAS);
  }, [candidatas, texto]);
  // Keeps the two copies of the choice equal: vinculo for the result, state for the highlight. The
  // choice survives a later search that hides its row.
  const marcar = (cod: string | null) => {
    vinculo.cod = cod;
    elegir(cod);
  };
  return (
    <>
      <p className="dlg-explicacion">
        El metrado de esta fila será el total de la partida elegida × factor, y se actualiza solo cuando esa
        partida cambia.
      </p>
      <input
        type="search"
        placeholder="Buscar partida"
        aria-label="Buscar partida"
        value={texto}
        onChange={evento => buscar(evento.target.value)}
        data-autofoco=""
      />
      <div className="met-lista">
        <table className="tabla">
          <thead>
            <tr>
              <th>Ítem</th>
              <th>Partida</th>
              <th>Und.</th>
              <th className="num">Metrado</th>
            </tr>
          </thead>
          <tbody>
            {listadas.map(({ id, item, cod, desc, und, met }) => (
              <tr key={id} aria-selected={cod === elegida} onClick={() => marcar(cod)}>
                <td className="justa">{item}</td>
                <td>
                  <button type="button">{desc}</button>
                </td>
                <td className="justa">{und}</td>
                <td className="num">{numeroOGuion(met)}</td>
              </tr>
            ))}
          </tbody>
        </table>
        {listadas.length === 0 && <p className="bloque-nota">No hay partidas que coincidan.</p>}
      </div>
      <p className="met-factor">
        <label htmlFor={idFactor}>Factor </label>
        <input
          id={idFactor}
          className="num"
          inputMode="decimal"
          defaultValue={vinculo.factor}
          onChange={evento => {
            // The input is uncontrolled, so no state is needed here. The factor leaves as typed
            // text, without being parsed or checked in this dialog.
            vinculo.factor = evento.target.value;
          }}
        />
      </p>
    </>
  );
}
