// Recursos de la biblioteca del usuario que se suman a la obra. Los que la obra ya tiene conservan
// su precio.

import { mensajeDe } from "@marevia/shared/base/errores";
import { clave } from "@marevia/shared/base/leer";
import { useEffect, useState } from "react";
import type { Respuestas } from "../../respuestas";
import { Boton } from "../kit/Boton";
import { Modal } from "../kit/Modal";
import { mostrarAviso } from "../nucleo/avisos";
import { formatoNumero, textoConteo } from "../nucleo/formato";
import { guardarEnTabla } from "../nucleo/peticiones";
import { invocar } from "../nucleo/puente";
import "./tabla.css";

type RecursoBiblioteca = Respuestas["bib:buscar"]["recursos"][number];

/**
 * Compared for strict equality with each resource's tipo; a resource of another type shows up only
 * while no type is chosen.
 */
const TIPOS = ["Material", "Mano de obra", "Equipo", "Subcontrato"];
/**
 * Pause after the last keystroke before searching: three letters typed 100 ms apart send one
 * request, 180 ms after the third.
 */
const ESPERA_MS = 180;

/**
 * Codes are normalised with clave, so every lookup in this set must pass its code through clave as
 * well.
 */
const codigosDeObra = async (): Promise<ReadonlySet<string>> => {
  const filas = await invocar<{ cod?: string | null }[]>("datos:listar", { tabla: "recursos" });
  return new Set(filas.map(({ cod }) => clave(cod)));
};

/**
 * The library's own id is left out of the row, and sust records where the price came from, or that
 * the origin is not known.
 */
const filaDe = ({ cod, desc, tipo, und, precio, iu, origen }: RecursoBiblioteca) => ({
  cod,
  desc,
  tipo,
  und,
  precio,
  iu,
  sust: `Biblioteca: ${origen || "origen no informado"}. Verificar precio y cotización para esta obra.`,
});

/**
 * Also used to tell that the list may be cut: when exactly this many arrive, the dialog asks for a
 * narrower text.
 */
const MAX_HALLADOS = 200;

/** Busca al dejar de escribir; una respuesta a un texto anterior no cuenta. */
function useBusqueda(texto: string, alFallar: (texto: string) => void) {
  const [recursos, fijarRecursos] = useState<readonly RecursoBiblioteca[]>([]);
  // Starts as true so that the first render says it is searching instead of claiming there are no
  // matches.
  const [buscando, fijarBuscando] = useState(true);
  useEffect(() => {
    // Belongs to this run of the effect alone; the cleanup turns it off, and the awaits below
    // check it before touching any state.
    let vigente = true;
    fijarBuscando(true);
    const espera = setTimeout(async () => {
      try {
        const hallado = await invocar("bib:buscar", { texto, limite: MAX_HALLADOS });
        if (vigente) fijarRecursos(hallado.recursos);
      } catch (error) {
        if (vigente) alFallar(mensajeDe(error));
      }
      if (vigente) fijarBuscando(false);
    }, ESPERA_MS);
    // The two steps cover different moments: clearTimeout stops a search not yet sent, while
    // vigente discards the answer of one already on its way.
    return () => {
      vigente = false;
      clearTimeout(espera);
    };
  }, [texto, alFallar]);
  return { recursos, buscando };
}

export function CatalogoRecursos({ cerrar }: { cerrar: () => void }) {
  const [texto, fijarTexto] = useState("");
  const [tipo, fijarTipo] = useState("");
  // Empty until the work's codes arrive, so for a moment no row is marked as existing; agregar
  // reads the codes again and does not rely on this set.
  const [enObra, fijarEnObra] = useState<ReadonlySet<string>>(new Set());
  // Holds whole resources and not just codes, because a new search can drop a chosen one from
  // recursos and it must still be there to be saved.
  const [elegidos, fijarElegidos] = useState<ReadonlyMap<string, RecursoBiblioteca>>(new Map());
  const [agregando, fijarAgregando] = useState(false);
  const [error, fijarError] = useState("");
  // The callback is a dependency of the search effect, so it must be stable. The state setter is;
  // an inline arrow would restart the search on every render.
  const { recursos, buscando } = useBusqueda(texto, fijarError);

  // The type filter works on what was already fetched, without a new request, so it narrows the
  // 200 or fewer resources received.
  const visibles = recursos.filter(recurso => !tipo || recurso.tipo === tipo);
  // The resource that Enter toggles in the search box: there must be a single visible row, and the
  // work must not have it yet. With two rows, or one that already exists, Enter does nothing.
  const unico = visibles.length === 1 && !enObra.has(clave(visibles[0]!.cod)) ? visibles[0] : undefined;

  // Runs once on opening. A failure is shown in the dialog, which stays usable.
  useEffect(() => {
    codigosDeObra().then(fijarEnObra, fallo => fijarError(mensajeDe(fallo)));
  }, []);

  // Copies the map because React would not see a change made in place. delete returns true when
  // the code was there, so one call both tests and removes; otherwise the resource is added.
  const alternar = (recurso: RecursoBiblioteca) => {
    const nuevos = new Map(elegidos);
    if (!nuevos.delete(recurso.cod)) nuevos.set(recurso.cod, recurso);
    fijarElegidos(nuevos);
  };

  const agregar = async () => {
    if (agregando || elegidos.size === 0) return;
    fijarAgregando(true);
    fijarError("");
    try {
      // Otra ventana pudo agregar alguno mientras se elegía.
      const yaEstan = await codigosDeObra();
      // Whatever the work already has is dropped here, which is how its existing price stays
      // untouched.
      const filas = [...elegidos.values()].filter(({ cod }) => !yaEstan.has(clave(cod))).map(filaDe);
      // With no rows left, the save is skipped and the flow goes on to the notice. When the save
      // returns false, the dialog stays open with the selection intact for another try.
      if (filas.length > 0 && !(await guardarEnTabla("recursos", filas, "Insertar recursos de biblioteca"))) {
        fijarError("No se guardó la selección; revise el aviso y corrija antes de reintentar.");
      } else {
        // With 5 chosen and 2 already in the work, filas has 3 and repetidos is 2, so the notice
        // reports 3 added and 2 that were there.
        const repetidos = elegidos.size - filas.length;
        const agregados = textoConteo(filas.length, "recurso agregado", "recursos agregados");
        mostrarAviso(
          "ok",
          `${agregados}. ${repetidos} ya ${repetidos === 1 ? "estaba" : "estaban"} en la obra.`,
        );
        cerrar();
      }
    } catch (fallo) {
      fijarError(mensajeDe(fallo));
    }
    // Reached after success, a refused save or an exception, since the catch does not rethrow;
    // without it the buttons would stay disabled after a failure.
    fijarAgregando(false);
  };

  return (
    <Modal
      titulo="Elija recursos de su biblioteca"
      nombre="Biblioteca de recursos"
      className="catalogo"
      alCerrar={() => {
        // Ignored while saving, just as Cancelar is disabled, so the dialog is still there to show
        // the error if the save fails.
        if (!agregando) cerrar();
      }}
    >
      <p>
        Seleccione los que necesita esta obra. Los recursos existentes conservan sus precios. Los registros
        «Ejemplo Dorvani» son didácticos: revise precios, unidad, IU y cotización antes de usarlos.
      </p>
      <div className="catalogo-busqueda">
        <input
          type="search"
          placeholder="Buscar por código o descripción"
          aria-label="Buscar por código o descripción"
          value={texto}
          onChange={evento => fijarTexto(evento.target.value)}
          onKeyDown={({ key }) => key === "Enter" && unico && alternar(unico)}
          data-autofoco=""
        />
        <label>
          Tipo{" "}
          <select value={tipo} onChange={evento => fijarTipo(evento.target.value)}>
            <option value="">Todos</option>
            {TIPOS.map(opcion => (
              <option key={opcion}>{opcion}</option>
            ))}
          </select>
        </label>
      </div>
      <table className="tabla">
        <thead>
          <tr>
            <th>Elegir</th>
            <th>Código y descripción</th>
            <th>Tipo</th>
            <th>Unidad</th>
            <th className="num">Precio sin IGV</th>
            <th>Origen</th>
          </tr>
        </thead>
        <tbody>
          {visibles.map(recurso => {
            const existe = enObra.has(clave(recurso.cod));
            return (
              <tr key={recurso.id}>
                <td className="justa">
                  <label>
                    <input
                      type="checkbox"
                      aria-label={`Elegir ${recurso.cod}`}
                      checked={elegidos.has(recurso.cod)}
                      disabled={agregando || existe}
                      onChange={() => alternar(recurso)}
                    />
                    {existe && " Ya existe"}
                  </label>
                </td>
                <td>
                  <b>{recurso.cod}</b>
                  <br />
                  {recurso.desc}
                </td>
                <td>{recurso.tipo}</td>
                <td>{recurso.und}</td>
                <td className="num">{formatoNumero(recurso.precio) || "Por completar"}</td>
                <td>{recurso.origen || "Sin fuente"}</td>
              </tr>
            );
          })}
        </tbody>
      </table>
      {recursos.length === MAX_HALLADOS && (
        <p>Se muestran los primeros {MAX_HALLADOS}: escriba algo más para acortar la lista.</p>
      )}
      {buscando ? (
        <p role="status">Buscando…</p>
      ) : (
        recursos.length === 0 && (
          <p>No hay coincidencias en la biblioteca. Pruebe otra palabra o agregue su propio recurso.</p>
        )
      )}
      {error && (
        <p className="campo-error" role="alert">
          {error}
        </p>
      )}
      <footer className="alta-pie">
        <span>{textoConteo(elegidos.size, "recurso seleccionado", "recursos seleccionados")}</span>
        <Boton onClick={cerrar} disabled={agregando}>
          Cancelar
        </Boton>
        <Boton variante="primario" onClick={agregar} disabled={agregando || elegidos.size === 0}>
          {agregando ? "Agregando…" : "Agregar selección"}
        </Boton>
      </footer>
    </Modal>
  );
}
