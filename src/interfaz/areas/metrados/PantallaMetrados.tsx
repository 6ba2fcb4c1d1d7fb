// La pantalla de Metrados: el árbol de partidas y la planilla de la elegida.
import { useEffect, useRef, useState } from "react";
import { CabeceraPantalla } from "../../kit/CabeceraPantalla";
import { hayDialogo } from "../../kit/foco";
import { EstadoVacio } from "../../kit/Insignia";
import { BotonMostrarAyuda, NotaAyuda } from "../../kit/NotaAyuda";
import { NotasAviso } from "../../kit/NotasAviso";
import { leerEstado, useEstado } from "../../nucleo/estado";
import { formatoNumero, textoConteo } from "../../nucleo/formato";
import { usePermisoEdicion } from "../../nucleo/permisos";
import { recuerdoDeObra } from "../../nucleo/recuerdo";
import { useCabeceraVista } from "../../nucleo/vistas";
import { EsperaVista } from "../../tabla/EsperaVista";
import { AccionesMetrados, type ModoMetrados } from "./AccionesMetrados";
import { ArbolPartidas } from "./arbol/ArbolPartidas";
import { EditorTitulo } from "./arbol/EditorTitulo";
import { esPartida, vecina } from "./arbol/nodos";
import type { DatosMetrados, NodoMetrados } from "./datos";
import { AsistenteImportarMetrados } from "./importar/AsistenteImportarMetrados";
import { PlanillaContinua } from "./PlanillaContinua";
import { EditorPartida } from "./planilla/EditorPartida";
import { type PartidaPedida, useMetrados } from "./useMetrados";
import "./metrados.css";

/**
 * Shared by the waiting view and the final header, so the title does not change when the data
 * arrives.
 */
const TITULO = "Metrados";
const NOTA =
  "Elija una partida a la izquierda y llene su planilla: las columnas salen de la unidad. Grupos (piso, eje, elemento) con N° de veces que multiplica a sus filas; descuentos en rojo; el total va en la unidad de la partida (no se suman unidades distintas). Alt+↓ y Alt+↑ pasan a la partida siguiente o anterior.";
const CON_CONTRATO =
  "Esta obra ya tiene base contractual: cambiar metrados cambia el presupuesto estimado, no el contrato. Los cambios contractuales (mayores metrados, deductivos) van en Modificaciones.";

/** Dónde se estaba en la obra. */
const recuerdo = recuerdoDeObra(() => ({ id: null as string | null }));

/**
 * Titles are skipped even if their code matches, and a null code finds nothing, so a link without
 * a code cannot land on a partida that has none.
 */
const conCodigo = (arbol: readonly NodoMetrados[], cod: unknown) =>
  arbol.find(nodo => esPartida(nodo) && nodo.cod !== null && nodo.cod === cod);

/** El título o la partida elegida; sigue en la obra aunque llegue otra vista. */
function useElegido(arbol: readonly NodoMetrados[] | null, par: unknown) {
  // Starts from the last node visited in this project, which may no longer exist; the effect below
  // corrects it once there is a tree.
  const [id, fijar] = useState(() => recuerdo().id);
  // The last link already followed. Without it, every new tree would take the user back to the
  // linked partida after they had moved to another.
  const pedida = useRef<unknown>(null);
  // Writes both places: the state redraws the screen, and the memory lets the next visit start
  // from the same node.
  const elegir = (nuevo: string) => {
    recuerdo().id = nuevo;
    fijar(nuevo);
  };
  // Gives the effect the latest function without listing it as a dependency; it is new on each
  // render and would run the effect every time.
  const vigente = useRef(elegir);
  vigente.current = elegir;
  // A link not yet followed wins. Otherwise the current node stays if the tree still has it, and
  // if not, the first partida is chosen, or the first title when there are no partidas. A link
  // whose code is not found is not marked as followed, so it is tried again with the next tree.
  useEffect(() => {
    if (!arbol) return;
    const enlazada = par && pedida.current !== par ? conCodigo(arbol, par) : undefined;
    if (enlazada) {
      pedida.current = par;
      vigente.current(enlazada.id);
    } else if (!arbol.some(nodo => nodo.id === id)) {
      const primera = arbol.find(esPartida) ?? arbol[0];
      if (primera) vigente.current(primera.id);
    }
  }, [arbol, par, id]);
  // Looked up in the current tree on each render, so the node carries fresh data, and it is null
  // if its id has gone.
  return [arbol?.find(nodo => nodo.id === id) ?? null, elegir] as const;
}

/** Quien pasa a otra partida sigue escribiendo: la planilla que llegue toma el foco de la pantalla. */
const seguirEnPlanilla = () =>
  document.querySelector<HTMLElement>(".pantalla")?.focus({ preventScroll: true });

function useVecinas(arbol: readonly NodoMetrados[], id: string | null, elegir: (id: string) => void) {
  const mover = ({ altKey, key }: KeyboardEvent): boolean => {
    const paso = ({ ArrowDown: 1, ArrowUp: -1 } as const)[key];
    // With a dialog open, or with no neighbour to move to, nothing is handled and the key keeps
    // its usual effect.
    const nodo = altKey && paso && !hayDialogo() ? vecina(arbol, id, paso) : undefined;
    if (!nodo) return false;
    // Focus leaves the old sheet before the selection changes, since that sheet is about to be
    // removed. Someone moving through the tree keeps the focus there.
    if (!document.activeElement?.closest(".met-arbol")) seguirEnPlanilla();
    elegir(nodo.id);
    return true;
  };
  // The listener is registered once, so it reads the tree, the selection and elegir of the last
  // render through this reference.
  const vigente = useRef(mover);
  vigente.current = mover;
  useEffect(() => {
    const alTeclear = (evento: KeyboardEvent) => {
      if (!vigente.current(evento)) return;
      // Reached only after a move. Stopping the event here keeps the grid from also acting on the
      // same arrow.
      evento.preventDefault();
      evento.stopPropagation();
    };
    // En captura: dentro de la grilla también pasa a la partida vecina.
    window.addEventListener("keydown", alTeclear, true);
    return () => window.removeEventListener("keydown", alTeclear, true);
  }, []);
}

/**
 * Used until the data arrives, because the hook that needs a tree must be called on every render,
 * before the waiting view is returned.
 */
const SIN_ARBOL: readonly NodoMetrados[] = [];

/**
 * Handles two different things: the chosen node, which the tree highlights, and the requested
 * partida, whose sheet is loaded. Choosing a partida updates the request, useMetrados brings the
 * new view, and Elegido shows the sheet when both ids match.
 */
export function PantallaMetrados() {
  const par = useEstado(e => e.params.par);
  const [modo, cambiarModo] = useState<ModoMetrados>("partida");
  const [verArbol, mostrarArbol] = useState(true);
  const [importando, importar] = useState(false);
  // Un título no necesita otra vista: se queda la de la última partida.
  const [pedida, pedir] = useState<PartidaPedida>(() => {
    // The first request goes out before there is a tree: it uses the link if there is one, then
    // the remembered node, and finally the first partida in the lists.
    if (typeof par === "string") return { par };
    const { id } = recuerdo();
    return id ? { partida: id } : { par: leerEstado().listas?.partidas[0] };
  });
  const { datos, error, recargar } = useMetrados(modo === "continua", pedida);
  const cabecera = useCabeceraVista(datos);
  const [elegido, elegir] = useElegido(datos?.arbol ?? null, par);
  useVecinas(datos?.arbol ?? SIN_ARBOL, elegido?.id ?? null, elegir);
  const partida = elegido && esPartida(elegido) ? elegido.id : null;
  // Depends on the id and not on the node, so a new tree with the same partida chosen does not
  // repeat the request.
  useEffect(() => {
    if (partida) pedir({ partida });
  }, [partida]);
  const editable = usePermisoEdicion("metrados");
  // The tree edits titles and partidas, which has a permission separate from that of the sheets.
  const editablePar = usePermisoEdicion("partidas");

  // Must stay below all the hooks: React needs them called in the same order on every render.
  if (!datos || !cabecera) return <EsperaVista titulo={TITULO} error={error} recargar={recargar} />;
  const { arbol, continua, contrato } = datos;
  return (
    <>
      <CabeceraPantalla titulo={TITULO} sub={resumen(arbol)}>
        <AccionesMetrados
          datos={datos}
          modo={modo}
          alCambiarModo={cambiarModo}
          alImportar={() => importar(true)}
          editable={editable}
        />
        <BotonMostrarAyuda />
      </CabeceraPantalla>
      <NotaAyuda>{NOTA}</NotaAyuda>
      {contrato && <NotasAviso avisos={[CON_CONTRATO]} />}
      {importando ? (
        <AsistenteImportarMetrados arbol={arbol} cerrar={() => importar(false)} />
      ) : modo === "continua" ? (
        continua && (
          <PlanillaContinua
            continua={continua}
            editable={editable}
            irA={abierto => {
              const nodo = conCodigo(arbol, abierto);
              // If the code is no longer in the tree, the screen still returns to the single
              // partida view with the previous selection.
              if (nodo) elegir(nodo.id);
              seguirEnPlanilla();
              cambiarModo("partida");
            }}
          />
        )
      ) : (
        <div className="met-cuerpo" data-sin-arbol={verArbol ? undefined : ""}>
          <ArbolPartidas
            nodos={arbol}
            elegido={elegido?.id ?? null}
            elegir={elegir}
            visto={verArbol}
            mostrar={mostrarArbol}
            editable={editablePar}
            subps={cabecera.listas.subpresupuestos}
          />
          <Elegido nodo={elegido} datos={datos} elegir={elegir} />
        </div>
      )}
    </>
  );
}

function resumen(arbol: readonly NodoMetrados[]): string {
  const partidas = arbol.filter(esPartida);
  // A partida with an empty est is not counted: among "OK", empty and one other value, only the
  // last is left to review.
  const porRevisar = partidas.filter(({ est }) => est && est !== "OK").length;
  const cuantas = textoConteo(partidas.length, "partida", "partidas");
  return porRevisar > 0 ? `${cuantas} · ${formatoNumero(porRevisar, 0)} por revisar` : cuantas;
}

interface PropsElegido {
  nodo: NodoMetrados | null;
  datos: DatosMetrados;
  elegir: (id: string) => void;
}

function Elegido({ nodo, datos, elegir }: PropsElegido) {
  // Checked before the node, because an empty tree also leaves nothing chosen and here the user
  // needs to know how to begin.
  if (datos.arbol.length === 0) {
    return (
      <EstadoVacio titulo="Todavía no hay títulos ni partidas">
        <p>
          Use «+ Título» a la izquierda para crear el primer título (por ejemplo, OBRAS PROVISIONALES) y luego
          sus partidas. También puede importar una planilla de Excel.
        </p>
      </EstadoVacio>
    );
  }
  if (!nodo) return null;
  // The key makes React start a new editor for each title, so nothing typed for one carries over
  // to the next.
  if (!esPartida(nodo)) return <EditorTitulo key={nodo.id} titulo={nodo} datos={datos} elegir={elegir} />;
  // Comes with the view and lags behind the selection: after a change it still belongs to the
  // previous partida until the new one arrives.
  const { planilla } = datos;
  // La de otra partida no se muestra: se escribiría en ella.
  return planilla?.partida.id === nodo.id ? (
    <EditorPartida key={nodo.id} planilla={planilla} datos={datos} />
  ) : null;
}
