// El formulario: filtros, búsqueda y las secciones con sus campos.

import { Boton } from "../../../kit/Boton";
import { Pestanas } from "../../../kit/Pestanas";
import { textoConteo } from "../../../nucleo/formato";
import { FILTROS_SECCIONES } from "../../../textos/proyecto";
import { CampoProyecto } from "./CampoProyecto";
import {
  esVersion2,
  motivoFijo,
  type SeccionVisible,
  type SituacionObra,
  seccionesVisibles,
  type VistaFormulario,
} from "./reglas";

interface PropsFiltros {
  vista: VistaFormulario;
  cambiar: (cambio: Partial<VistaFormulario>) => void;
}

/**
 * The search text is kept as typed, spaces included; the other pieces trim it before use. Typing
 * leaves the chosen filter untouched, so clearing the box returns to it.
 */
export const Buscador = ({ vista: { busqueda, internacional }, cambiar }: PropsFiltros) => (
  <>
    <input
      type="search"
      className="buscar-proyecto"
      aria-label="Buscar parámetro"
      placeholder={
        internacional
          ? "Buscar parámetro (ej. gastos generales, penalidad, plazo)…"
          : "Buscar parámetro (ej. detracción, área IU, penalidad)…"
      }
      value={busqueda}
      onChange={evento => cambiar({ busqueda: evento.target.value })}
    />
    {busqueda && <Boton onClick={() => cambiar({ busqueda: "" })}>Limpiar</Boton>}
  </>
);

/**
 * While there is a search no tab is marked, because the search takes the place of the filter.
 * Choosing a tab clears the search, so its selection takes effect at once. A search made only of
 * spaces counts as none.
 */
export const Filtros = ({ vista: { filtro, busqueda, internacional }, cambiar }: PropsFiltros) => (
  <Pestanas
    className="filtros-proyecto"
    rotulo="Grupos de parámetros"
    pestanas={FILTROS_SECCIONES.map(({ id, etiqueta }) => ({
      id,
      titulo: id === "identificacion" && internacional ? "1. Identificación" : etiqueta,
    }))}
    actual={busqueda.trim() ? null : filtro}
    alElegir={id => cambiar({ filtro: id, busqueda: "" })}
  />
);

/**
 * Ids count from zero while the visible numbers count from one: section 1 is "proyecto-paso-0".
 * The section element and the index both go through this function, so they can't disagree.
 */
const idSeccion = (numero: number) => `proyecto-paso-${numero - 1}`;

/**
 * Scrolls to the section and focuses its first enabled control, skipping the locked ones. In a
 * section with nothing editable it only scrolls.
 */
function irASeccion(numero: number) {
  const seccion = document.getElementById(idSeccion(numero));
  seccion?.scrollIntoView({ behavior: "smooth", block: "start" });
  seccion?.querySelector<HTMLElement>(":is(input, select, textarea):enabled")?.focus({ preventScroll: true });
}

const Indice = ({ secciones }: { secciones: readonly SeccionVisible[] }) => (
  <details className="indice-proyecto">
    <summary>Ir a una sección del proyecto ({secciones.length})</summary>
    <ol>
      {secciones.map(({ numero, titulo }) => (
        <li key={numero}>
          <button type="button" className="enlace" onClick={() => irASeccion(numero)}>
            {numero}. {titulo}
          </button>
        </li>
      ))}
    </ol>
  </details>
);

/**
 * The search is looked at first, so with text typed the guide reports the number of matches
 * whatever filter was chosen before.
 */
function textoGuia({ filtro, busqueda }: VistaFormulario, visibles: number): string {
  const buscado = busqueda.trim();
  if (buscado) {
    return `Mostrando ${textoConteo(visibles, "parámetro", "parámetros")} con «${buscado}» (incluye campos condicionales).`;
  }
  return filtro === "esenciales"
    ? "Modo Inicio rápido activo: viendo únicamente los 19 parámetros esenciales de arranque. Pulse «Ver las 12 secciones completas» para condiciones contractuales avanzadas."
    : "Complete cada paso con los datos de su expediente. Cada campo se registra al salir de él; Ctrl+S guarda el archivo. Los cambios afectan cálculos abiertos, no reemplazan lo conservado en cierres.";
}

export interface PropsSecciones extends PropsFiltros {
  obra: SituacionObra;
  puedeEditar: boolean;
}

/**
 * Everything shown derives from vista and the project; this component keeps no state of its own,
 * and changes go back up through cambiar.
 */
export function Secciones({ vista, cambiar, obra, puedeEditar }: PropsSecciones) {
  const { filtro, busqueda, todas, internacional } = vista;
  const buscando = busqueda.trim() !== "";
  // True only for the full list with no search. Then the index appears, and sections without
  // fields remain with a "No aplica" note so the numbering has no gaps. In any other view the
  // empty sections are dropped.
  const enteras = filtro === "todas" && !buscando;
  const secciones = seccionesVisibles(vista, obra.proyecto);
  // Adds the fields of all the sections: 4, 0 and 3 give 7. During a search, zero brings up the
  // notice that nothing matches.
  const visibles = secciones.reduce((n, { campos }) => n + campos.length, 0);

  // The calculation version is worked out, not read from the row as it is. It uses the same test
  // that decides whether to offer the migration, so the field and that strip agree. The result is
  // text, "1" or "2"; other keys return the stored value.
  const valorDe = (clave: string) =>
    clave === "version_calculo" ? (esVersion2(obra.proyecto) ? "2" : "1") : obra.proyecto[clave];

  return (
    <>
      <p className="guia-proyecto">{textoGuia(vista, visibles)}</p>
      <div className="alcance-proyecto">
        {enteras && <Indice secciones={secciones} />}
        {!buscando && filtro !== "esenciales" && (
          <label className="marca-casilla">
            <input
              type="checkbox"
              checked={todas}
              onChange={evento => cambiar({ todas: evento.target.checked })}
            />{" "}
            Mostrar también las condiciones que no aplican ahora
          </label>
        )}
      </div>
      {buscando && visibles === 0 && (
        <p className="sin-parametros">
          Ningún parámetro coincide con «{busqueda.trim()}». Pruebe otro término o pulse Limpiar.
        </p>
      )}
      {secciones
        .filter(({ campos }) => enteras || campos.length > 0)
        .map(({ numero, titulo, campos }) => (
          <section key={numero} id={idSeccion(numero)} className="seccion-proyecto">
            <h2>
              {numero}. {titulo}
            </h2>
            {campos.length === 0 && <p>No aplica con la configuración actual.</p>}
            <div className="campos en-columnas">
              {campos.map(campo => {
                // One reason does two jobs: it locks the field and takes the place of its help
                // text. Without edit permission but with no reason, the field is locked too and
                // keeps its usual help.
                const motivo = motivoFijo(campo.key, obra);
                return (
                  <CampoProyecto
                    key={campo.key}
                    f={campo}
                    valor={valorDe(campo.key)}
                    obra={obra.proyecto}
                    editable={puedeEditar && !motivo}
                    cerrados={obra.hayCierres}
                    modoIntl={internacional}
                    motivo={motivo}
                  />
                );
              })}
            </div>
          </section>
        ))}
    </>
  );
}
