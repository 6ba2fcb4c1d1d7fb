// El panel fotográfico del informe del residente: agregar fotos y ordenarlas.
import { useRef, useState } from "react";
import { traeArchivos } from "../../kit/arrastre";
import { Boton } from "../../kit/Boton";
import { navegarA } from "../../nucleo/estado";
import { invocarConAviso } from "../../nucleo/peticiones";
import { FotosPorPagina } from "./DatosDelInforme";
import { mover, type PropsParte } from "./datos";
import { agregarFotosInforme } from "./subir-fotos";
import { TarjetaFoto } from "./TarjetaFoto";

/**
 * The order of datos.fotos is the order of the panel, and the number on each card is simply its
 * position plus one.
 */
export function PanelFotos({ datos, editable }: PropsParte) {
  const { per, fotos } = datos;
  const ids = fotos.map(({ id }) => id);
  // Sends the complete list of ids for the period, not just the photo that moved. The cards change
  // place when datos comes back with the new order.
  const ordenar = (nuevo: readonly string[]) => invocarConAviso("ir:fotoReordenar", { per, ids: nuevo });
  return (
    <div className="ir-panel">
      <div className="ir-panel-cab">
        <FotosPorPagina datos={datos} editable={editable} />
        <Boton
          icono="foto"
          onClick={() => navegarA("galeria", { destino: { documento: "informe", per, registro: "" } })}
        >
          Elegir fotos de la galería
        </Boton>
      </div>
      {editable && <Carga per={per} />}
      {fotos.length === 0 && <p className="bloque-nota">Todavía no hay fotos para este período.</p>}
      <ol className="ir-fotos">
        {fotos.map((foto, i) => (
          <TarjetaFoto
            key={foto.id}
            foto={foto}
            n={i + 1}
            ultima={i === fotos.length - 1}
            editable={editable}
            alMover={paso => ordenar(mover(ids, foto.id, ids[i + paso]!))}
            alSoltar={otra => {
              // Ignores a photo dropped on itself and any id that is not in this panel, so a
              // foreign drag cannot slip into the saved order. The arrows rely on the card
              // instead: paso must lead to an existing neighbour.
              if (otra !== foto.id && ids.includes(otra)) void ordenar(mover(ids, otra, foto.id));
            }}
          />
        ))}
      </ol>
    </div>
  );
}

/**
 * Mounted only when the report can be edited, so it does not check permission itself.
 */
function Carga({ per }: { per: number }) {
  const [encima, ponerEncima] = useState(false);
  const [subiendo, subir] = useState(false);
  const selector = useRef<HTMLInputElement>(null);
  const agregar = async (archivos: FileList | null) => {
    // One batch at a time: files that arrive while another batch is being processed are dropped,
    // not queued.
    if (!archivos || subiendo) return;
    subir(true);
    // The list is copied into an array before the first wait, because the input's own FileList is
    // emptied as soon as the selector is cleared.
    await agregarFotosInforme([...archivos], per);
    subir(false);
  };
  return (
    // biome-ignore lint/a11y/noStaticElementInteractions: quien no arrastra tiene el botón.
    <div
      className="ir-carga"
      data-encima={encima || undefined}
      onDragOver={evento => {
        // Other drags, such as a card being reordered, pass by untouched. For files,
        // preventDefault is what tells the browser that this area accepts the drop.
        if (!traeArchivos(evento)) return;
        evento.preventDefault();
        ponerEncima(true);
      }}
      onDragLeave={() => ponerEncima(false)}
      onDrop={evento => {
        // A drop does not fire dragleave, so the highlight has to be removed here, whatever was
        // dropped.
        ponerEncima(false);
        if (!traeArchivos(evento)) return;
        // Without this the browser would open the dropped file in place of the application.
        evento.preventDefault();
        void agregar(evento.dataTransfer.files);
      }}
    >
      {subiendo ? (
        "Procesando fotos…"
      ) : (
        <>
          Arrastre las fotos aquí o{" "}
          <Boton chico onClick={() => selector.current!.click()}>
            Agregar fotos
          </Boton>{" "}
          (JPG o PNG; se comprimen a 1600 px)
        </>
      )}
      <input
        ref={selector}
        type="file"
        accept="image/jpeg,image/png"
        multiple
        hidden
        onChange={({ target }) => {
          void agregar(target.files);
          // Clears the selector so that choosing the same file again still fires a change. It goes
          // after agregar, which has already copied the list.
          target.value = "";
        }}
      />
    </div>
  );
}
