// El árbol de títulos y partidas de Metrados, con sus filtros por especialidad y subpresupuesto.
import {
  type CSSProperties,
  type KeyboardEvent,
  type MouseEvent,
  useEffect,
  useMemo,
  useRef,
  useState,
} from "react";
import { Boton } from "../../../kit/Boton";
import { Icono } from "../../../kit/Icono";
import { moverFocoConFlechas } from "../../../marco/foco-lista";
import { numeroOGuion } from "../../../nucleo/formato";
import type { NodoMetrados } from "../datos";
import { agregarEnTitulo, nuevoTituloPrincipal } from "./agregar";
import { conSeparadores, esPartida, especialidadesDe, nodosVisibles } from "./nodos";
import { useVentana } from "./useVentana";

/**
 * Height in pixels of every line, separators included. The list height, the position of each line,
 * the drawn window and the page jump are all computed from it, so the styles must draw lines of
 * exactly this height. With 100 lines the list measures 2600 px.
 */
const ALTO_LINEA = 26;
const SANGRIA = 14;

interface PropsArbol {
  nodos: readonly NodoMetrados[];
  elegido: string | null;
  elegir: (id: string) => void;
  visto: boolean;
  mostrar: (visto: boolean) => void;
  editable: boolean;
  /** Códigos de los subpresupuestos de la obra. */
  subps: readonly string[];
}

/**
 * Hiding the tree unmounts Arbol, so its filters, search text and folded titles start afresh when
 * it is shown again. The chosen node survives because it belongs to the parent.
 */
export function ArbolPartidas(props: PropsArbol) {
  const { visto, mostrar } = props;
  return visto ? (
    <Arbol {...props} />
  ) : (
    <div className="met-arbol-oculto">
      <Boton chico icono="menu" onClick={() => mostrar(true)}>
        Mostrar títulos y partidas
      </Boton>
    </div>
  );
}

/**
 * Nodes pass through the filters and folds to become lineas, and only the slice from desde to
 * hasta is drawn. An index among the drawn items is therefore not an index in lineas: add desde to
 * go from the first to the second, and subtract it to come back.
 */
function Arbol({ nodos, elegido, elegir, mostrar, editable, subps }: PropsArbol) {
  const [esp, filtrarEsp] = useState("");
  const [subp, filtrarSubp] = useState("");
  const [texto, buscar] = useState("");
  const [plegados, plegar] = useState<ReadonlySet<string>>(new Set());
  const especialidades = useMemo(() => especialidadesDe(nodos), [nodos]);
  // Separators are requested only while no specialty is chosen and there is more than one to tell
  // apart. They share the array with the nodes and are recognised by having "rotulo", so code that
  // looks for a node must skip them.
  const lineas = useMemo(
    () =>
      conSeparadores(
        nodosVisibles(nodos, { esp, subp, texto, plegados }),
        esp === "" && especialidades.length > 1,
      ),
    [nodos, esp, subp, texto, plegados, especialidades],
  );

  const lista = useRef<HTMLDivElement>(null);
  const { desde, hasta, mostrar: traer } = useVentana(lista, ALTO_LINEA);
  // Lets the effect below read the current lines without depending on them. If lineas were a
  // dependency, each fold or keystroke in the search box would scroll back to the chosen node.
  const vigentes = useRef(lineas);
  vigentes.current = lineas;
  // Al llegar otra vista, la lista queda donde el usuario la dejó.
  useEffect(() => traer(vigentes.current.findIndex(({ id }) => id === elegido)), [elegido, traer]);

  /** La línea a la que va el foco, que quizá aún no está dibujada. */
  const destino = useRef<number>(null);
  // Translates the pending line into a drawn one: with desde 40 and destino 52 it takes the item
  // at position 12. If that item isn't drawn yet, destino stays set and a later render tries
  // again.
  const enfocar = () => {
    const linea =
      destino.current === null ? null : lista.current!.querySelectorAll("li")[destino.current - desde];
    if (!linea) return;
    // Cleared before focusing so that later renders don't pull the focus back to this line.
    destino.current = null;
    linea.querySelector<HTMLElement>(".met-nodo")?.focus({ preventScroll: true });
  };
  // Has no dependency list on purpose: the target may appear only after the window has moved, so
  // each render is a chance to finish the jump. With nothing pending it does nothing.
  useEffect(enfocar);

  /** Sin esto la lista se desplazaría y el foco quedaría fuera de la vista. */
  const saltar = (evento: KeyboardEvent<HTMLElement>) => {
    // Position among the drawn items, or -1 when the focus is on none of them, in which case the
    // jump is abandoned further down.
    const actual = [...evento.currentTarget.querySelectorAll("li")].findIndex(li =>
      li.contains(document.activeElement),
    );
    // One line less than fits, so a line of the previous page stays in view: a height of 520 px
    // holds 20 lines and moves 19.
    const pagina = Math.floor(evento.currentTarget.clientHeight / ALTO_LINEA) - 1;
    // Targets are indexes in lineas, clamped to its ends. With desde 40, the focus on drawn item 5
    // and a page of 19, PageUp gives 26 and PageDown gives 64, or the last line if the list is
    // shorter.
    const saltos: Readonly<Record<string, number>> = {
      Home: 0,
      End: lineas.length - 1,
      PageUp: Math.max(0, desde + actual - pagina),
      PageDown: Math.min(lineas.length - 1, desde + actual + pagina),
    };
    const salto = saltos[evento.key];
    if (salto === undefined || actual < 0) return;
    evento.preventDefault();
    destino.current = lineas.findIndex((linea, i) => i >= salto && !("rotulo" in linea));
    traer(destino.current);
    // Covers a target that is already drawn, where scrolling may cause no new render and the
    // effect wouldn't run.
    enfocar();
  };

  const alternar = (id: string) =>
    plegar(antes => {
      // Copies the set because React ignores a state update that returns the same object. delete
      // returns false when the id was absent, and in that case the id is added.
      const ahora = new Set(antes);
      if (!ahora.delete(id)) ahora.add(id);
      return ahora;
    });
  /** Con el teclado, elegir una partida es ir a llenar su planilla: la que llegue toma el foco de la pantalla. */
  const abrir = (nodo: NodoMetrados, conTeclado: boolean) => {
    elegir(nodo.id);
    if (!conTeclado || !esPartida(nodo)) return;
    const pantalla = lista.current?.closest<HTMLElement>(".pantalla");
    // The grid on screen belongs to this node only if it was already the chosen one. Otherwise the
    // focus goes to the screen container, since the grid found now would be the previous
    // partida's. The container also serves when there is no grid at all.
    const hoja = nodo.id === elegido && pantalla?.querySelector<HTMLElement>(".gr-marco");
    (hoja || pantalla)?.focus({ preventScroll: true });
  };
  const dibujadas = lineas.slice(desde, hasta);
  // Picks the single node that Tab can reach: the chosen one if it is drawn, otherwise the first
  // drawn node. Without that second choice, scrolling the chosen node out of the window would
  // leave no node reachable with Tab.
  const parada = (dibujadas.find(({ id }) => id === elegido) ?? dibujadas.find(linea => !("rotulo" in linea)))
    ?.id;
  const nuevoTitulo = async () => {
    // The current filters travel along as the initial values of the dialog. A null id means
    // nothing was created, and the selection stays as it was.
    const id = await nuevoTituloPrincipal({ subps, subp, esp });
    if (id) elegir(id);
  };

  return (
    <nav className="met-arbol" aria-label="Títulos y partidas">
      <header>
        <h2>Títulos y partidas</h2>
        {editable && (
          <Boton chico icono="nuevo" title="Nuevo título principal" onClick={nuevoTitulo}>
            Título
          </Boton>
        )}
        <Boton
          chico
          variante="fantasma"
          icono="cerrar"
          title="Ocultar el árbol"
          onClick={() => mostrar(false)}
        />
      </header>
      <div className="met-filtros">
        <input
          type="search"
          placeholder="Buscar partida"
          aria-label="Buscar partida"
          value={texto}
          onChange={evento => buscar(evento.target.value)}
        />
        <select
          aria-label="Especialidad"
          title={esp || undefined}
          value={esp}
          onChange={evento => filtrarEsp(evento.target.value)}
        >
          <option value="">Todas las especialidades</option>
          {especialidades.map(opcion => (
            <option key={opcion}>{opcion}</option>
          ))}
        </select>
        {subps.length > 0 && (
          <select
            aria-label="Subpresupuesto"
            value={subp}
            onChange={evento => filtrarSubp(evento.target.value)}
          >
            <option value="">Todos los subpresupuestos</option>
            {subps.map(cod => (
              <option key={cod} value={cod}>
                Subpresupuesto {cod}
              </option>
            ))}
          </select>
        )}
      </div>
      {/* biome-ignore lint/a11y/noStaticElementInteractions: las flechas mueven el foco entre los botones. */}
      <div
        ref={lista}
        className="met-nodos"
        onKeyDown={evento => {
          moverFocoConFlechas(evento, ".met-nodo");
          saltar(evento);
        }}
      >
        <ul style={{ height: lineas.length * ALTO_LINEA }}>
          {dibujadas.map((linea, i) => {
            // Lines are placed by their index in the whole list, not in the slice: with desde 40,
            // the fourth drawn line sits at 43 × 26 = 1118 px.
            const lugar = { top: (desde + i) * ALTO_LINEA };
            return "rotulo" in linea ? (
              <li key={linea.id} className="met-separador" style={lugar} title={linea.rotulo}>
                {linea.rotulo}
              </li>
            ) : (
              <Nodo
                key={linea.id}
                nodo={linea}
                lugar={lugar}
                elegido={linea.id === elegido}
                parada={linea.id === parada}
                abrir={abrir}
                elegir={elegir}
                plegado={plegados.has(linea.id)}
                alternar={alternar}
                editable={editable}
              />
            );
          })}
        </ul>
        {lineas.length === 0 && (
          <p className="bloque-nota">{nodos.length > 0 ? "Nada coincide con el filtro." : "Sin títulos."}</p>
        )}
      </div>
    </nav>
  );
}

interface PropsNodo {
  nodo: NodoMetrados;
  lugar: CSSProperties;
  elegido: boolean;
  /** El árbol es una sola parada del tabulador. */
  parada: boolean;
  abrir: (nodo: NodoMetrados, conTeclado: boolean) => void;
  elegir: (id: string) => void;
  plegado: boolean;
  alternar: (id: string) => void;
  editable: boolean;
}

/** Un clic del teclado no cuenta pulsaciones del ratón. */
const conTeclado = ({ detail }: MouseEvent) => detail === 0;

function Nodo({ nodo, lugar, elegido, parada, abrir, elegir, plegado, alternar, editable }: PropsNodo) {
  const { id, item, desc, nivel, und, met, est } = nodo;
  // Level 1 starts at the edge and each deeper level adds 14 px, so level 3 is indented 28 px.
  const estilo = { ...lugar, paddingLeft: (nivel - 1) * SANGRIA };
  const nombre = (
    <>
      <span className="met-item">{item}</span>
      <span className="met-nombre">{desc}</span>
    </>
  );
  if (!esPartida(nodo)) {
    const plegarConFlechas = ({ key }: KeyboardEvent) => {
      // Only the arrow that changes the current state acts: right on a folded title, left on an
      // open one. This is also how the keyboard folds, because the small fold button is left out
      // of the tab order.
      if (key === (plegado ? "ArrowRight" : "ArrowLeft")) alternar(id);
    };
    return (
      <li className="met-nodo-titulo" data-elegido={elegido || undefined} style={estilo}>
        <button
          type="button"
          className="met-plegar"
          tabIndex={-1}
          aria-expanded={!plegado}
          aria-label={`${plegado ? "Desplegar" : "Plegar"} ${item}`}
          onClick={() => alternar(id)}
        >
          <Icono n={plegado ? "flecha" : "chevron"} t={11} />
        </button>
        <button
          type="button"
          className="met-nodo"
          title={desc}
          tabIndex={parada ? 0 : -1}
          onClick={evento => abrir(nodo, conTeclado(evento))}
          onKeyDown={plegarConFlechas}
        >
          {nombre}
        </button>
        {editable && (
          <Boton
            chico
            variante="fantasma"
            icono="mas"
            tabIndex={parada ? 0 : -1}
            title={`Agregar partida en ${item}`}
            onClick={() => agregarEnTitulo(nodo, elegir)}
          />
        )}
      </li>
    );
  }
  // An empty or null state isn't flagged. When this is true est is known to have text, which is
  // what allows the non-null assertion in the tooltip, where the state replaces the description.
  const porRevisar = Boolean(est) && est !== "OK";
  return (
    <li data-elegido={elegido || undefined} style={estilo}>
      <button
        type="button"
        className="met-nodo met-hoja-arbol"
        aria-current={elegido || undefined}
        title={porRevisar ? est! : desc}
        tabIndex={parada ? 0 : -1}
        onClick={evento => abrir(nodo, conTeclado(evento))}
      >
        {nombre}
        <span className={porRevisar ? "num est-rev" : "num"}>
          {porRevisar && <Icono n="alerta" t={11} />} {numeroOGuion(met)} {und}
        </span>
      </button>
    </li>
  );
}
