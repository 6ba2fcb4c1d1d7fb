// La galería de fotos de obra: agregar, elegir y quitar fotos, y vincularlas a los documentos.
import { type DestinoFoto, MAX_BYTES_GALERIA, MAX_ELEGIDAS } from "@marevia/shared/programa/galeria";
import { useMemo, useRef, useState } from "react";
import { Acciones } from "../../kit/Acciones";
import { traeArchivos } from "../../kit/arrastre";
import { Boton } from "../../kit/Boton";
import { CabeceraPantalla } from "../../kit/CabeceraPantalla";
import { pedirConfirmacion } from "../../kit/dialogos";
import { EstadoVacio } from "../../kit/Insignia";
import { BotonMostrarAyuda, NotaAyuda } from "../../kit/NotaAyuda";
import { NotaCompartida } from "../../kit/NotaCompartida";
import { mostrarAviso } from "../../nucleo/avisos";
import { leerEstado, useEstado } from "../../nucleo/estado";
import { textoConteo, textoTamano } from "../../nucleo/formato";
import { invocarConAviso } from "../../nucleo/peticiones";
import { useRecordado } from "../../nucleo/recordado";
import {
  type Foto,
  filtrar,
  type Galeria,
  POR_PAGINA,
  SIN_FILTROS,
  useGaleria,
  usePuedeEditar,
} from "./datos";
import { EditarFotos } from "./EditarFotos";
import { BarraFiltros } from "./Filtros";
import { FotoAmpliada } from "./FotoAmpliada";
import { cargarFotos, useLote } from "./lote";
import { PanelDocumento } from "./PanelDocumento";
import { ProgresoLote } from "./Progreso";
import { RecepcionQr } from "./RecepcionQr";
import { Tarjeta } from "./Tarjeta";
import "./galeria.css";

/**
 * Brings together the photo grid, uploads, selection and the document panel on one screen. The
 * loaded gallery is the common source: filters and page decide which photos are visible, while the
 * selection is checked against the whole gallery and handed to the editing, deleting, linking and
 * exporting tools. Operations that change data end by calling `recargar`, and the lists are then
 * derived again. An upload in progress blocks editing through `libre`, which the document panel
 * also receives.
 */
const TITULO = "Galería de fotos de obra";

/**
 * `Contenido` is mounted only once the gallery has loaded, because its first state is computed
 * from it. Until then the header alone is drawn, with a line break in place of the subtitle.
 */
export function PantallaGaleria() {
  const { galeria, recargar } = useGaleria();
  return galeria ? (
    <Contenido galeria={galeria} recargar={recargar} />
  ) : (
    <CabeceraPantalla titulo={TITULO} sub={<br />} />
  );
}

/** A qué documento van las fotos: el que pidió la pantalla anterior o el informe del mes. */
function destinoInicial({ corte }: Galeria): DestinoFoto {
  // The request may be partial, so it is laid over the defaults. `per` comes last because an
  // undefined one in the request would otherwise remain: `{ documento: "valorizacion" }` with
  // `corte` 5 becomes that document, no entry and period 5.
  const pedido = leerEstado().params.destino as Partial<DestinoFoto> | undefined;
  return { documento: "informe", registro: "", ...pedido, per: pedido?.per ?? corte };
}

/**
 * Holds the screen's state and derives the rest on each render. `marcadas` is the raw list of
 * marks; the code below works with `seleccion`, its checked form.
 */
function Contenido({ galeria, recargar }: { galeria: Galeria; recargar: () => Promise<void> }) {
  const editable = usePuedeEditar();
  const obra = useEstado(e => e.obra.obraId);
  const { subiendo } = useLote(obra);
  // Filters and page are kept under their own keys by `useRecordado`, whereas the marks are plain
  // component state and are lost when the screen unmounts.
  const [filtros, fijarFiltros] = useRecordado("galeria:filtros", SIN_FILTROS);
  const [pagina, irAPagina] = useRecordado("galeria:pagina", 0);
  const [marcadas, elegir] = useState<readonly string[]>([]);
  const [original, conservarOriginal] = useState(false);
  // The function runs on mount only, so a later reload of the gallery does not replace the
  // document the user has chosen.
  const [destino, fijarDestino] = useState(() => destinoInicial(galeria));
  const [ampliada, ampliar] = useState<Foto | null>(null);
  // One value for both windows, so editing and QR reception cannot be open at the same time.
  const [ventana, abrir] = useState<"editar" | "qr" | null>(null);
  const selector = useRef<HTMLInputElement>(null);

  // Drops the marks of photos that no longer exist, for instance after a deletion, so their ids do
  // not reach a request. The check uses the whole gallery and not the filtered photos, so marks
  // survive a change of filter or page. Marking order is kept.
  const seleccion = useMemo(() => {
    const existentes = new Set(galeria.fotos.map(({ id }) => id));
    return marcadas.filter(id => existentes.has(id));
  }, [galeria, marcadas]);
  const halladas = useMemo(() => filtrar(galeria.fotos, filtros), [galeria, filtros]);
  // With no matches there is still one page, which keeps `actual` at 0 and not -1. With 3 pages, a
  // remembered page 5 becomes index 2, shown as "Página 3".
  const paginas = Math.max(1, Math.ceil(halladas.length / POR_PAGINA));
  // Al borrar o filtrar, la página en que se estaba puede dejar de existir.
  const actual = Math.min(pagina, paginas - 1);
  const visibles = halladas.slice(actual * POR_PAGINA, (actual + 1) * POR_PAGINA);
  const idsVisibles = visibles.map(({ id }) => id);

  // Serves both a single card and the whole-page checkbox. Marking [b, c] over [a, b] gives [a, b,
  // c]: the Set removes repeats before the limit is applied, so they do not use up places. Earlier
  // marks come first, so beyond `MAX_ELEGIDAS` the newest ones are left out.
  const marcar = (ids: readonly string[], si: boolean) => {
    const otras = seleccion.filter(id => !ids.includes(id));
    elegir(si ? [...new Set([...seleccion, ...ids])].slice(0, MAX_ELEGIDAS) : otras);
  };
  // Common entry for the file picker and for dropped files. Permission is checked here as well
  // because a drop does not go through the disabled button. Spreading copies the files into an
  // array at once, which the picker relies on when it clears its input; null gives an empty list.
  const cargar = (archivos: FileList | null) => {
    if (editable) void cargarFotos([...(archivos ?? [])], original);
  };
  // Deletes the marked photos after confirmation. Those linked to documents stay, so the answer
  // brings separate counts, and the notice mentions the second only when it is above 0.
  const eliminar = async () => {
    const texto = `¿Quitar ${textoConteo(seleccion.length, "foto", "fotos")} de esta obra? Los archivos originales del equipo se conservan. Las fotos vinculadas a documentos no se eliminarán. Puede deshacer con Ctrl+Z.`;
    if (!(await pedirConfirmacion("Eliminar fotos", texto, "Eliminar", true))) return;
    const hecho = await invocarConAviso("galeria:borrar", { ids: seleccion });
    if (hecho) {
      const { borradas, vinculadas } = hecho;
      const quedan =
        vinculadas > 0
          ? ` ${textoConteo(vinculadas, "vinculada a documentos sigue", "vinculadas a documentos siguen")} en la galería.`
          : "";
      mostrarAviso(
        "ok",
        `Se ${borradas === 1 ? "quitó" : "quitaron"} ${textoConteo(borradas, "foto", "fotos")}.${quedan}`,
      );
    }
    // Outside the `if`, so the gallery is read again even when no result came back. Photos that
    // remain keep their marks, and the deleted ones drop out of `seleccion`.
    await recargar();
  };

  // Uploading suspends the editing actions as well as new uploads started from the buttons.
  const libre = editable && !subiendo;
  const conSeleccion = libre && seleccion.length > 0;
  // The hint appears only when the missing selection is what disables the button, not when
  // permission or an upload does.
  const sinElegir = libre && !conSeleccion ? "Elija primero las fotos." : undefined;
  const { length: total } = galeria.fotos;
  return (
    // biome-ignore lint/a11y/noStaticElementInteractions: quien no arrastra tiene el botón.
    <div
      className="gal-pantalla"
      onDragOver={evento => evento.preventDefault()}
      onDrop={evento => {
        // Without this the browser would open the dropped file in place of the screen. The same
        // call in `onDragOver` is what makes the area accept drops at all.
        evento.preventDefault();
        if (traeArchivos(evento)) cargar(evento.dataTransfer.files);
      }}
    >
      <CabeceraPantalla
        titulo={TITULO}
        sub={`${textoConteo(total, "foto", "fotos")} · ${textoTamano(galeria.bytes)} de ${textoTamano(MAX_BYTES_GALERIA).replace(".0", "")}`}
      >
        <Boton variante="primario" icono="nuevo" disabled={!libre} onClick={() => selector.current?.click()}>
          Agregar fotos
        </Boton>
        <Boton disabled={!libre} onClick={() => abrir("qr")}>
          Cargar por QR
        </Boton>
        <BotonMostrarAyuda />
      </CabeceraPantalla>
      <input
        ref={selector}
        type="file"
        multiple
        hidden
        accept="image/jpeg,image/png,.heic,.heif"
        onChange={({ target }) => {
          cargar(target.files);
          // Clearing the value lets the same file be picked twice in a row, since the browser
          // fires no change event for an identical choice. It must come after `cargar`, which has
          // already copied the list.
          target.value = "";
        }}
      />
      <NotaAyuda>
        Una foto, varios documentos. Cargue las fotos, identifique dónde se tomaron y vincúlelas al período o
        registro correspondiente.
      </NotaAyuda>
      <NotaCompartida que="las fotos de la galería" />
      <div className="gal-partes">
        <div className="gal-fotos">
          <ProgresoLote obra={obra} editable={editable} />
          {total === 0 ? (
            <EstadoVacio titulo="Su registro fotográfico empieza aquí">
              <p>
                Arrastre varias fotos o use Agregar fotos. Después podrá incluirlas en sus documentos sin
                cargar la imagen otra vez.
              </p>
            </EstadoVacio>
          ) : (
            <>
              <BarraFiltros
                galeria={galeria}
                filtros={filtros}
                alCambiar={nuevos => {
                  fijarFiltros(nuevos);
                  // New filters give a different list, so viewing starts again at its first page
                  // instead of somewhere in the middle.
                  irAPagina(0);
                }}
              />
              <div className="banda">
                <label className="marca-casilla">
                  <input
                    type="checkbox"
                    checked={visibles.length > 0 && idsVisibles.every(id => seleccion.includes(id))}
                    onChange={({ target }) => marcar(idsVisibles, target.checked)}
                  />
                  Seleccionar esta página
                </label>
                <span className="gal-cuenta">{seleccion.length} seleccionadas</span>
                <Acciones>
                  <Boton chico disabled={seleccion.length === 0} onClick={() => elegir([])}>
                    Quitar selección
                  </Boton>
                  <Boton chico disabled={!conSeleccion} title={sinElegir} onClick={() => abrir("editar")}>
                    Editar datos
                  </Boton>
                  <Boton chico icono="borrar" disabled={!conSeleccion} title={sinElegir} onClick={eliminar}>
                    Eliminar
                  </Boton>
                </Acciones>
              </div>
              {visibles.length === 0 && (
                <p className="gal-sin-fotos">No hay fotos que coincidan. Pruebe otros filtros.</p>
              )}
              <ul className="gal-tarjetas">
                {visibles.map(foto => (
                  <Tarjeta
                    key={foto.id}
                    foto={foto}
                    elegida={seleccion.includes(foto.id)}
                    alElegir={(id, si) => marcar([id], si)}
                    alAmpliar={ampliar}
                  />
                ))}
              </ul>
              {paginas > 1 && (
                <nav className="banda gal-paginas" aria-label="Páginas">
                  <Boton chico disabled={actual === 0} onClick={() => irAPagina(actual - 1)}>
                    Anterior
                  </Boton>
                  <span>
                    Página {actual + 1} de {paginas} · {halladas.length} fotos
                  </span>
                  <Boton chico disabled={actual + 1 >= paginas} onClick={() => irAPagina(actual + 1)}>
                    Siguiente
                  </Boton>
                </nav>
              )}
            </>
          )}
          {editable && (
            <label className="marca-casilla gal-original">
              <input
                type="checkbox"
                checked={original}
                disabled={subiendo}
                onChange={({ target }) => conservarOriginal(target.checked)}
              />
              <span>
                Conservar también originales dentro de la obra (más espacio; pueden incluir GPS). Los archivos
                de origen no se modifican.
              </span>
            </label>
          )}
        </div>
        <PanelDocumento
          galeria={galeria}
          destino={destino}
          alCambiarDestino={fijarDestino}
          seleccion={seleccion}
          editable={libre}
          recargar={recargar}
        />
      </div>
      {ampliada && <FotoAmpliada foto={ampliada} alCerrar={() => ampliar(null)} />}
      {ventana === "editar" && (
        <EditarFotos
          fotos={galeria.fotos.filter(({ id }) => seleccion.includes(id))}
          partidas={galeria.partidas}
          alGuardar={recargar}
          alCerrar={() => abrir(null)}
        />
      )}
      {ventana === "qr" && (
        <RecepcionQr
          alCerrar={() => {
            // The window closes first and does not wait for the reload, which brings in whatever
            // was added to the gallery while it was open.
            abrir(null);
            void recargar();
          }}
        />
      )}
    </div>
  );
}
