// Elegir una partida de la biblioteca del usuario.

import { type KeyboardEvent, useEffect, useId, useRef, useState } from "react";
import type { Respuestas } from "../../../respuestas";
import { abrirDialogo } from "../../kit/dialogos";
import { formatoNumero } from "../../nucleo/formato";
import { mostrarError } from "../../nucleo/peticiones";
import { invocar } from "../../nucleo/puente";
import "./presupuesto.css";

/**
 * Lets the user search the library and resolves to the code of the chosen partida, or null. The
 * dialog function owns the result; the search component inside it reports each change of selection
 * through a callback, and the result is read once the dialog closes. Every change of the text
 * starts a search, and the selection in force is derived on each render from the rows found and
 * the last code marked. Enter and double click press the dialog's own accept button, so they close
 * it by the same path as a mouse click.
 */
type PartidaBiblioteca = Respuestas["bib:buscar"]["partidas"][number];

/**
 * Serves both as the limit sent with the search and as the sign that the list may be cut: the
 * closing note appears when exactly 200 rows come back.
 */
const MAX_HALLADAS = 200;
const ID_ELEGIR = "dlg-aceptar";
const aceptar = () => document.getElementById(ID_ELEGIR)?.click();

/** El código elegido, o null si se canceló. */
export async function DialogoBibliotecaPartidas(): Promise<string | null> {
  // A plain variable is enough because it is written from the rendered component and read after
  // the await, when the dialog has closed.
  let marcada: string | null = null;
  const eligio = await abrirDialogo(
    "Biblioteca de partidas",
    <BuscadorPartidas
      alMarcar={cod => {
        marcada = cod;
      }}
    />,
    [
      { texto: "Cancelar", valor: false },
      { texto: "Elegir", valor: true, variante: "primario", id: ID_ELEGIR },
    ],
    true,
  );
  // Accepting with nothing selected also gives null, so the caller sees it as a cancel.
  return eligio === true ? marcada : null;
}

function BuscadorPartidas({ alMarcar }: { alMarcar: (cod: string | null) => void }) {
  const [texto, fijarTexto] = useState("");
  // Null means no answer has arrived yet, which keeps the "no matches" note hidden; an empty array
  // shows it.
  const [partidas, fijarPartidas] = useState<readonly PartidaBiblioteca[] | null>(null);
  const [marcada, fijarMarcada] = useState<string | null>(null);
  const lista = useRef<HTMLDivElement>(null);
  const idTabla = useId();

  useEffect(() => {
    // Each run has its own flag. If the answer for "mu" arrives after the text became "muro", its
    // cleanup has already set the flag to false, and neither its rows nor its error reach the
    // screen.
    let vigente = true;
    invocar("bib:buscar", { texto, limite: MAX_HALLADAS }).then(
      hallado => vigente && fijarPartidas(hallado.partidas),
      error => vigente && mostrarError(error),
    );
    return () => {
      vigente = false;
    };
  }, [texto]);

  // Una partida que la búsqueda ya no muestra no se elige a ciegas.
  const unica = partidas?.length === 1 ? partidas[0]!.cod : null;
  // With A1 marked, results A1 and B2 keep A1, B2 alone selects B2, and B2 with C3 select nothing.
  // The mark itself is kept, so A1 is selected again if a later search brings it back.
  const elegida = partidas?.some(({ cod }) => cod === marcada) ? marcada : unica;
  // Reports null too, so the dialog's variable does not keep a code that has left the list.
  useEffect(() => alMarcar(elegida), [elegida, alMarcar]);
  useEffect(() => {
    // Focus stays in the search box, so the browser would not bring the selected row into view by
    // itself.
    if (elegida) lista.current?.querySelector("[aria-selected=true]")?.scrollIntoView({ block: "nearest" });
  }, [elegida]);

  const alTeclear = (evento: KeyboardEvent) => {
    const paso = { ArrowDown: 1, ArrowUp: -1 }[evento.key];
    if (paso && partidas) {
      const actual = partidas.findIndex(({ cod }) => cod === elegida);
      // With no selection either arrow goes to the first row. At the ends the index falls outside
      // the array (row 2 of 0 to 2, plus 1, gives 3), so the destination is undefined and the
      // selection stays.
      const destino = partidas[actual < 0 ? 0 : actual + paso];
      if (destino) fijarMarcada(destino.cod);
    } else if (evento.key === "Enter" && elegida) aceptar();
    else return;
    // Reached by handled keys alone; the return above lets normal typing through.
    evento.preventDefault();
  };

  return (
    <>
      <input
        type="search"
        // Las flechas eligen sin salir de la búsqueda: así también lo dicen los lectores de pantalla.
        role="combobox"
        aria-expanded="true"
        aria-haspopup="grid"
        aria-controls={idTabla}
        aria-activedescendant={elegida ? `${idTabla}-elegida` : undefined}
        placeholder="Buscar por código o descripción"
        aria-label="Buscar por código o descripción"
        value={texto}
        onChange={evento => fijarTexto(evento.target.value)}
        onKeyDown={alTeclear}
        data-autofoco=""
      />
      <div ref={lista} className="bib-lista">
        {/* biome-ignore lint/a11y/noNoninteractiveElementToInteractiveRole: sus filas se eligen. */}
        <table id={idTabla} className="tabla" role="grid" aria-label="Partidas de la biblioteca">
          <thead>
            <tr>
              <th>Código</th>
              <th>Descripción</th>
              <th>Und.</th>
              <th className="num">PU ref.</th>
              <th>Origen</th>
            </tr>
          </thead>
          <tbody>
            {partidas?.map(({ id, cod, desc, und, pu, origen }) => (
              <tr
                key={id}
                id={cod === elegida ? `${idTabla}-elegida` : undefined}
                aria-selected={cod === elegida}
                // El foco se queda en la búsqueda: Intro elige la que se acaba de pulsar.
                onMouseDown={evento => evento.preventDefault()}
                onClick={() => fijarMarcada(cod)}
                onDoubleClick={aceptar}
              >
                <td className="justa">{cod}</td>
                <td>{desc}</td>
                <td>{und}</td>
                {/* Cero es una partida cuyos recursos no tienen precio. */}
                <td className="num">{pu ? formatoNumero(pu) : ""}</td>
                <td>{origen}</td>
              </tr>
            ))}
          </tbody>
        </table>
        {partidas?.length === MAX_HALLADAS && (
          <p className="bloque-nota">
            Se muestran las primeras {MAX_HALLADAS}: escriba algo más para acortar la lista.
          </p>
        )}
        {partidas?.length === 0 && <p className="bloque-nota">No hay partidas que coincidan.</p>}
      </div>
    </>
  );
}
