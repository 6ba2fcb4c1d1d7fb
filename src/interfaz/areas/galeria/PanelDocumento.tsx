// Las fotos de un documento del mes: cuáles son, en qué orden y con qué leyenda.

import {
  type DestinoFoto,
  DOCUMENTOS,
  mismoDocumento,
  type TipoDocumento,
} from "@marevia/shared/programa/galeria";
import { useEffect, useState } from "react";
import { Bloque } from "../../kit/Bloque";
import { Boton } from "../../kit/Boton";
import { pedirConfirmacion } from "../../kit/dialogos";
import { mostrarAviso } from "../../nucleo/avisos";
import { navegarA, useEstado } from "../../nucleo/estado";
import { fechaCorta, textoConteo, unirPuntos } from "../../nucleo/formato";
import { invocarConAviso, mostrarError } from "../../nucleo/peticiones";
import { invocar } from "../../nucleo/puente";
import type { Galeria, Uso } from "./datos";
import { Exportar } from "./Exportar";
import { LeyendaUso } from "./LeyendaUso";

/**
 * Manages the photos linked to one monthly document or logbook entry. The parent owns the
 * destination and the gallery data; this panel filters the links that belong to that destination
 * and derives from them what may be edited. Changes go out as requests and are followed by a full
 * reload, so the list is redrawn from stored data and not patched locally. The same destination,
 * or null when it has no links, feeds the export block.
 */
interface Asiento {
  id: string;
  ref?: string | null;
  fecha?: string | null;
  hechos?: string | null;
}

/**
 * Reads the logbook entries once on mount, whichever document is chosen, so the selector can be
 * filled as soon as "bitacora" is picked. The list is empty until the answer arrives, and stays
 * empty if the request fails, after showing the error.
 */
function useAsientos(): readonly Asiento[] {
  const [asientos, fijarAsientos] = useState<readonly Asiento[]>([]);
  useEffect(() => {
    invocar<Asiento[]>("datos:listar", { tabla: "bitacora" }).then(fijarAsientos, mostrarError);
  }, []);
  return asientos;
}

/**
 * `destino` is controlled by the parent, so a selector changes it solely through
 * `alCambiarDestino`. `recargar` must refresh `galeria`, since the links shown here are derived
 * from it.
 */
interface PropsPanel {
  galeria: Galeria;
  destino: DestinoFoto;
  alCambiarDestino: (destino: DestinoFoto) => void;
  seleccion: readonly string[];
  editable: boolean;
  recargar: () => Promise<void>;
}

export function PanelDocumento(props: PropsPanel) {
  const { galeria, destino, alCambiarDestino, seleccion, editable, recargar } = props;
  const asientos = useAsientos();
  const internacional = useEstado(e => e.modoInternacional);
  // The link whose caption is being edited; null keeps the window closed.
  const [leyendaDe, editarLeyenda] = useState<Uso | null>(null);
  const { documento, per, registro } = destino;
  // Filtering keeps the order of `galeria.usos`, which gives the photos their visible numbers and
  // is the starting point for `subir`.
  const usos = galeria.usos.filter(uso => mismoDocumento(uso as DestinoFoto, destino));
  // A logbook entry has no period selector, so its period is taken from its first linked photo.
  // With no links it is undefined, and the next line looks up 0, which lies below the first period
  // offered.
  const periodo = documento === "bitacora" ? usos[0]?.per : per;
  const cerrado = galeria.cerrados.includes(periodo ?? 0);
  // Both conditions are needed: the user may edit, and the period is not closed. Linking,
  // captions, order and removal depend on this value, while exporting does not.
  const abierto = editable && !cerrado;
  // Governs both the checkbox beside each photo and the export block under the list, so the two
  // appear and disappear together.
  const conSeace = !internacional && documento === "valorizacion" && usos.length > 0;

  /** Toda la galería se vuelve a leer: un vínculo también cuenta en su foto. */
  const cambiar = async (
    canal: "galeria:editarUso" | "galeria:ordenar" | "galeria:quitarUso",
    datos: object,
  ) => {
    // The request must finish before the reload, or the old links could be read back. The reload
    // does not depend on the result, so a checkbox returns to its stored value if the change was
    // not kept.
    await invocarConAviso(canal, datos);
    await recargar();
  };
  // Links the marked photos to the current destination. The marks are left as they are, so the
  // same selection can then be linked to another document.
  const vincular = async () => {
    const nuevas = await invocarConAviso("galeria:vincular", { ids: seleccion, destino });
    // Compared with null and not tested for truthiness, because 0 is a valid count: it still gets
    // its notice and reload. Null ends here with neither.
    if (nuevas === null) return;
    const vinculadas = textoConteo(nuevas, "foto vinculada", "fotos vinculadas");
    mostrarAviso("ok", `${vinculadas}; las ya presentes se conservaron.`);
    await recargar();
  };
  // Moves a photo one place up by swapping two ids and sending the whole list in its new order.
  // With ids [a, b, c] and `i` = 2, the request carries [a, c, b]. `i` must be at least 1, which
  // is why the button is disabled on the first photo. `map` builds a new array, so the swap does
  // not touch `galeria`.
  const subir = (i: number) => {
    const ids = usos.map(({ id }) => id);
    [ids[i - 1], ids[i]] = [ids[i]!, ids[i - 1]!];
    return cambiar("galeria:ordenar", { ids });
  };
  // Nothing is sent unless the user confirms. What is removed is the link, identified by its own
  // id and not by the photo's.
  const quitar = async ({ id }: Uso) => {
    const texto = "La foto seguirá en la galería y en los demás documentos.";
    if (await pedirConfirmacion("Quitar vínculo", texto, "Quitar"))
      await cambiar("galeria:quitarUso", { id });
  };

  // Switching document copies `destino`, so the period and entry chosen earlier are still there on
  // switching back. The period list runs to the larger of `galeria.periodos` and `per`: with 6
  // periods and `per` = 8 it offers 1 to 8, so the chosen value has an option to match.
  return (
    <aside className="gal-documento">
      <Bloque titulo="Usar fotos en un documento">
        <div className="campos">
          <div className="campo">
            <label htmlFor="gal-doc">Documento</label>
            <select
              id="gal-doc"
              value={documento}
              onChange={({ target }) =>
                alCambiarDestino({ ...destino, documento: target.value as TipoDocumento })
              }
            >
              {Object.entries(DOCUMENTOS).map(([clave, rotulo]) => (
                <option key={clave} value={clave}>
                  {rotulo}
                </option>
              ))}
            </select>
          </div>
          {documento === "bitacora" ? (
            <div className="campo">
              <label htmlFor="gal-registro">Registro</label>
              <select
                id="gal-registro"
                value={registro}
                onChange={({ target }) => alCambiarDestino({ ...destino, registro: target.value })}
              >
                <option value="">Elija un registro guardado</option>
                {asientos.map(({ id, ref, fecha, hechos }) => (
                  <option key={id} value={id}>
                    {unirPuntos(ref, fechaCorta(fecha), hechos?.slice(0, 80))}
                  </option>
                ))}
              </select>
            </div>
          ) : (
            <div className="campo">
              <label htmlFor="gal-per">Período</label>
              <select
                id="gal-per"
                value={per}
                onChange={({ target }) => alCambiarDestino({ ...destino, per: Number(target.value) })}
              >
                {Array.from({ length: Math.max(galeria.periodos, per) }, (_, i) => i + 1).map(n => (
                  <option key={n} value={n}>
                    Período {n}
                    {galeria.cerrados.includes(n) && " · cerrado"}
                  </option>
                ))}
              </select>
            </div>
          )}
        </div>
        <div className="banda">
          <Boton
            variante="primario"
            disabled={!abierto || seleccion.length === 0 || (documento === "bitacora" && !registro)}
            title={seleccion.length === 0 ? "Marque primero las fotos en la galería" : undefined}
            onClick={vincular}
          >
            Vincular selección
          </Boton>
          {documento === "informe" && (
            <Boton onClick={() => navegarA("informe_residente", { per })}>Abrir informe</Boton>
          )}
        </div>
        <p className="bloque-nota">
          {cerrado
            ? "Período cerrado: se conservan sus imágenes y leyendas."
            : "Los vínculos guardan su propia leyenda. Cambiar los datos generales de la foto no cambia lo ya incorporado al documento."}
        </p>
        {usos.length === 0 && <p className="gal-sin-fotos">No hay fotos vinculadas a este documento.</p>}
        <ol className="gal-usos">
          {usos.map((uso, i) => (
            <li key={uso.id}>
              <p>
                <b>{i + 1}.</b> {uso.leyenda || "Sin leyenda"}
              </p>
              <small>{unirPuntos(fechaCorta(uso.fecha) || "Sin fecha", uso.frente, uso.par)}</small>
              <div className="gal-uso-acciones">
                {conSeace && (
                  <label className="marca-casilla">
                    <input
                      type="checkbox"
                      checked={uso.seace === 1}
                      disabled={!abierto}
                      onChange={({ target }) =>
                        void cambiar("galeria:editarUso", { id: uso.id, cambios: { seace: target.checked } })
                      }
                    />
                    SEACE
                  </label>
                )}
                <Boton chico variante="fantasma" disabled={!abierto} onClick={() => editarLeyenda(uso)}>
                  Leyenda
                </Boton>
                <Boton chico variante="fantasma" disabled={!abierto || i === 0} onClick={() => subir(i)}>
                  Subir
                </Boton>
                <Boton chico variante="fantasma" disabled={!abierto} onClick={() => quitar(uso)}>
                  Quitar
                </Boton>
              </div>
            </li>
          ))}
        </ol>
        {conSeace && (
          <div className="gal-seace">
            <p className="bloque-nota">
              SEACE: marque hasta 2 fotos de la valorización (JPG de hasta 10 MB; el panel completo va en el
              PDF del expediente).
            </p>
            <Boton
              chico
              disabled={!usos.some(({ seace }) => seace === 1)}
              onClick={() =>
                invocarConAviso("galeria:exportarSeace", { per }, ({ ruta }) => `Fotos guardadas: ${ruta}`)
              }
            >
              Exportar fotos del SEACE
            </Boton>
          </div>
        )}
      </Bloque>
      <Exportar seleccion={seleccion} destino={usos.length > 0 ? destino : null} />
      {leyendaDe && <LeyendaUso uso={leyendaDe} alCerrar={() => editarLeyenda(null)} alGuardar={recargar} />}
    </aside>
  );
}
