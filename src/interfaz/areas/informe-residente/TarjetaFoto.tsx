// Una foto del informe del residente: su leyenda, su frente, su fecha y su partida; girarla, moverla o quitarla.
import { LARGOS, MAX_LEYENDA } from "@marevia/shared/programa/galeria";
import { useEffect, useState } from "react";
import { Boton } from "../../kit/Boton";
import { CampoAutoguardado } from "../../kit/CampoAutoguardado";
import { pedirConfirmacion } from "../../kit/dialogos";
import { useEstado } from "../../nucleo/estado";
import { fechaCorta, unirPuntos } from "../../nucleo/formato";
import { invocarConAviso } from "../../nucleo/peticiones";
import { invocar } from "../../nucleo/puente";
import { CampoCodigo } from "../../tabla/CampoCodigo";
import { conFecha, type FotoInforme, guardarFoto } from "./datos";

/** Por la huella de su imagen: una foto girada es otra. */
const miniaturas = new Map<string, string | null>();

/**
 * Returns one of three answers: undefined while no answer is stored, null when the reply carried
 * no image, and the image source otherwise. The map lives outside React and is shared by the
 * cards, so a photo already fetched shows at once when its card mounts again.
 */
function useMiniatura({ id, sha256 }: FotoInforme): string | null | undefined {
  // A photo without a hash uses its id and a bare colon as key. When the hash changes, the key
  // changes with it, the lookup misses and the effect requests the new image.
  const clave = `${id}:${sha256 ?? ""}`;
  // The count itself is discarded. Writing to the map does not make React render, so raising this
  // number is what makes the card read the map again.
  const [, llego] = useState(0);
  useEffect(() => {
    // Uses has and not get, because a stored null is a settled answer: with get, a photo without
    // an image would be requested again on each mount.
    if (miniaturas.has(clave)) return;
    const guardar = (src: string | null) => {
      miniaturas.set(clave, src);
      llego(n => n + 1);
    };
    // Un pedido que falló se repite al volver a la foto.
    invocar("ir:miniatura", { id }).then(
      ({ src }) => guardar(src),
      () => {},
    );
  }, [id, clave]);
  // Read during render and not held in state, so a change of photo gives the new key's answer in
  // that same render, never the previous photo's picture.
  return miniaturas.get(clave);
}

/**
 * The card keeps no copy of the order. It reports moves through alMover and alSoltar, and expects
 * n and ultima to come back updated from the parent.
 */
interface PropsTarjeta {
  foto: FotoInforme;
  /**
   * Position counted from 1: the Subir button is disabled when it equals 1, and the number also
   * appears in the title, the alt text and the removal question.
   */
  n: number;
  ultima: boolean;
  editable: boolean;
  /**
   * -1 moves the photo one place up and 1 moves it one place down.
   */
  alMover: (paso: 1 | -1) => unknown;
  /** Otra foto quedó sobre esta. */
  alSoltar: (id: string) => void;
}

/**
 * A private drag type tells a photo card from other things dragged over the list, such as files or
 * selected text. The drag source and both drop handlers must use the same string.
 */
const TIPO_ARRASTRE = "text/x-foto-informe";
/**
 * One shared array for the empty case. A literal written inside the component would be a new
 * reference on every render and would look like a changed list to the code field.
 */
const NINGUNO: readonly string[] = [];

/**
 * Shows one photo and sends each edit on its own: the text fields and the code field save through
 * guardarFoto, while rotating and removing call their own requests. With editable false the fields
 * are disabled, the buttons disappear and the image cannot be dragged.
 */
export function TarjetaFoto({ foto, n, ultima, editable, alMover, alSoltar }: PropsTarjeta) {
  const { id, ancho, alto, bytes, compartida } = foto;
  // True while a photo is held over this card; it becomes the data-destino attribute, which is
  // left out altogether when false.
  const [destino, marcar] = useState(false);
  const src = useMiniatura(foto);
  // The selector may yield undefined while the lists are not loaded; the fallback is applied
  // outside it, so the field below always gets an array.
  const partidas = useEstado(e => e.listas?.contrato) ?? NINGUNO;
  const nombres = useEstado(e => e.nombres?.contrato) ?? NINGUNO;
  // Both sides are needed: if either is missing or 0 the measure is left blank, so a half-known
  // size such as "800 × undefined" is never printed.
  const medidas = ancho && alto ? `${ancho} × ${alto} px` : "";
  // Nothing is sent unless the question is accepted. The card does not hide itself afterwards; it
  // goes away when the parent stops rendering it.
  const quitar = async () => {
    const pregunta = `¿Quitar la foto ${n} del informe? Puede deshacerlo con Ctrl+Z.`;
    if (await pedirConfirmacion("Quitar foto", pregunta, "Quitar"))
      await invocarConAviso("ir:fotoBorrar", { id });
  };
  // Spread into the three autosaving fields, so they share the photo id as context and lock
  // together. The code field takes its own disabled property.
  const comunes = { contexto: id, disabled: !editable };

  return (
    <li
      className="ir-foto"
      data-destino={destino || undefined}
      onDragOver={evento => {
        // While dragging, the browser exposes the types but not the data, so the check has to be
        // made on the type name.
        if (!evento.dataTransfer.types.includes(TIPO_ARRASTRE)) return;
        // Browsers refuse a drop by default; without this call onDrop would never fire on the
        // card.
        evento.preventDefault();
        marcar(true);
      }}
      onDragLeave={() => marcar(false)}
      onDrop={evento => {
        // A drop is not followed by a dragleave event, so the highlight has to be cleared here,
        // and before the early return below.
        marcar(false);
        // getData gives an empty string when the drag carries no value of this type, which is how
        // foreign drops are discarded.
        const otra = evento.dataTransfer.getData(TIPO_ARRASTRE);
        if (!otra) return;
        // Stops the browser from applying its own handling to the dropped data.
        evento.preventDefault();
        // The dragged id is passed on as it is, even when a photo is dropped on itself; mover
        // leaves the order unchanged in that case.
        alSoltar(otra);
      }}
    >
      {src ? (
        <img
          src={src}
          alt={foto.leyenda || `Foto ${n}`}
          draggable={editable}
          title={editable ? "Arrastre para cambiar el orden" : undefined}
          onDragStart={({ dataTransfer }) => {
            // The id is all that travels with the drag. The handler sits on the image, so a card
            // still showing the loading text cannot be picked up, though it can receive a drop.
            dataTransfer.setData(TIPO_ARRASTRE, id);
            dataTransfer.effectAllowed = "move";
          }}
        />
      ) : (
        <span className="ir-sin-imagen">{src === undefined ? "Cargando…" : "Imagen no disponible"}</span>
      )}
      <div className="ir-foto-cab">
        <b>Foto {n}</b>
        <small>{unirPuntos(medidas, bytes > 0 && `${Math.round(bytes / 1024)} KB`)}</small>
        {editable && (
          <>
            <Boton
              chico
              variante="fantasma"
              icono="subir"
              title="Subir"
              disabled={n === 1}
              onClick={() => alMover(-1)}
            />
            <Boton
              chico
              variante="fantasma"
              icono="bajar"
              title="Bajar"
              disabled={ultima}
              onClick={() => alMover(1)}
            />
            <Boton
              chico
              variante="fantasma"
              icono="rehacer"
              title={
                compartida
                  ? "Imagen compartida de la galería: la orientación se conserva en todos sus documentos"
                  : "Girar 90° a la derecha"
              }
              disabled={compartida}
              onClick={() => invocarConAviso("ir:fotoGirar", { id, sentido: 1 })}
            />
            <Boton
              chico
              variante="fantasma"
              icono="borrar"
              title="Quitar la foto del informe"
              onClick={quitar}
            />
          </>
        )}
      </div>
      <div className="ir-foto-campos">
        <div className="campo ancho">
          <label htmlFor={`${id}-leyenda`}>Leyenda</label>
          <CampoAutoguardado
            {...comunes}
            id={`${id}-leyenda`}
            tipo="textarea"
            placeholder="Qué se ve y dónde"
            maxLength={MAX_LEYENDA}
            valor={foto.leyenda}
            guardar={leyenda => guardarFoto(id, { leyenda })}
          />
        </div>
        <div className="campo">
          <label htmlFor={`${id}-frente`}>Frente</label>
          <CampoAutoguardado
            {...comunes}
            id={`${id}-frente`}
            placeholder="Frente, eje o sector"
            maxLength={LARGOS.frente}
            valor={foto.frente}
            guardar={frente => guardarFoto(id, { frente })}
          />
        </div>
        <div className="campo">
          <label htmlFor={`${id}-fecha`}>Fecha</label>
          <CampoAutoguardado
            {...comunes}
            id={`${id}-fecha`}
            placeholder="dd/mm/aaaa"
            valor={fechaCorta(foto.fecha)}
            guardar={conFecha(fecha => guardarFoto(id, { fecha }))}
          />
        </div>
        <div className="campo ancho">
          <label htmlFor={`${id}-par`}>Partida</label>
          <CampoCodigo
            id={`${id}-par`}
            disabled={!editable}
            valor={foto.par}
            codigos={partidas}
            nombres={nombres}
            alCambiar={par => guardarFoto(id, { par })}
          />
        </div>
      </div>
    </li>
  );
}
