// La tarjeta de una foto en la galería: su casilla para elegirla, su fecha, su frente y su partida.
import { fechaCorta, textoConteo, textoTamano, unirPuntos } from "../../nucleo/formato";
import { type Foto, tituloDe } from "./datos";
import { Miniatura } from "./Miniatura";

/**
 * Draws one photo as a list item and keeps no state: whether it is ticked comes from the parent,
 * and ticking or enlarging is reported back through the callbacks. Missing data is replaced by a
 * fixed text or left out.
 */
interface PropsTarjeta {
  foto: Foto;
  elegida: boolean;
  alElegir: (id: string, elegida: boolean) => void;
  alAmpliar: (foto: Foto) => void;
}

export function Tarjeta({ foto, elegida, alElegir, alAmpliar }: PropsTarjeta) {
  // The same title names the checkbox, the enlarge button and the tooltip, so they cannot
  // disagree.
  const titulo = tituloDe(foto);
  const { fecha, fuente, frente, par, usos, bytes_jpeg: bytes, etiquetas } = foto;
  // `undefined` removes `data-elegida` altogether; a plain false would be written as the text
  // "false", and a selector that checks only for the attribute would still match.
  return (
    <li className="gal-tarjeta" data-elegida={elegida || undefined}>
      <input
        type="checkbox"
        aria-label={`Seleccionar ${titulo}`}
        checked={elegida}
        onChange={({ target }) => alElegir(foto.id, target.checked)}
      />
      <button type="button" aria-label={`Ampliar ${titulo}`} onClick={() => alAmpliar(foto)}>
        <Miniatura foto={foto} />
      </button>
      <div className="gal-datos">
        <strong title={titulo}>{titulo}</strong>
        <span>{fecha ? `${fechaCorta(fecha)} · ${fuente}` : "Sin fecha de toma"}</span>
        <span className="gal-lugar" title={unirPuntos(frente, par)}>
          <span>{frente || "Sin frente"}</span>
          {par && <span>&nbsp;· {par}</span>}
        </span>
        {foto.partidaFaltante && (
          <span className="est-err">La partida ya no existe. Revise la etiqueta.</span>
        )}
        <span>
          {unirPuntos(textoConteo(usos, "vínculo", "vínculos"), textoTamano(bytes ?? 0), etiquetas)}
        </span>
      </div>
    </li>
  );
}
