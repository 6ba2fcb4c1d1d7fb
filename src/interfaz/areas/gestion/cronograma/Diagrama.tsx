// El cronograma dibujado: solo las filas, marcas y flechas que se ven, sea cual sea su largo.
import {
  type CSSProperties,
  type KeyboardEvent,
  type ReactNode,
  useEffect,
  useLayoutEffect,
  useMemo,
  useRef,
  useState,
} from "react";
import { Tirador } from "../../../kit/Tirador";
import { fechaCorta } from "../../../nucleo/formato";
import { useRecordado } from "../../../nucleo/recordado";
import type { Extremo } from "./cambios";
import { FilaDiagrama, type Manos } from "./FilaDiagrama";
import type { FilaGantt, Vinculo } from "./filas";
import {
  ALTO_CABECERA_GANTT,
  ALTO_FILA_GANTT,
  ANCHO_NOMBRES,
  type Caja,
  crearEje,
  type Eje,
  type Escala,
  recorridoFlecha,
  type Tramo,
  ventana,
} from "./geometria";

const VENTANA_ANGOSTA = 1200;
/**
 * Reads the window width when called, so the names column starts narrow below 1200 px and at its
 * normal width from there up.
 */
const anchoInicial = (): number =>
  window.innerWidth < VENTANA_ANGOSTA ? ANCHO_NOMBRES.angosto : ANCHO_NOMBRES.inicial;
/**
 * Lower limit for the time area, in pixels, so a narrow frame scrolls sideways instead of
 * squeezing the axis.
 */
const AREA_MINIMA = 400;
/**
 * Pixels left free before a bar when the diagram scrolls to it, so that it does not end up stuck
 * to the names column.
 */
const MARGEN_BARRA = 60;
/**
 * Extra rows and marks asked of ventana. The recorded scroll position can lag the real one by
 * almost three rows or 120 px, and this slack has to cover that lag or blank strips would show
 * while scrolling.
 */
const HOLGURA = { filas: 6, marcas: 4 } as const;

interface PropsDiagrama {
  filas: readonly FilaGantt[];
  vinculos: readonly Vinculo[];
  /** Todo lo que el eje abarca. */
  tramos: readonly Tramo[];
  /**
   * Passed on to crearEje along with the spans.
   */
  inicioCalendario: string;
  escala: Escala;
  corte: string;
  elegida: string | null;
  plegadas: ReadonlySet<string>;
  pendiente: Extremo | null;
  editable: boolean;
  /**
   * Must keep its identity between renders, or every memoized row would be redrawn.
   */
  manos: Manos;
  quitarVinculo: (vinculo: Vinculo) => void;
}

/**
 * What is known of the frame's size and scroll. It decides which rows and marks exist in the page.
 */
interface Vista {
  alto: number;
  /** Del área de tiempo a la vista. */
  area: number;
  /** Filas y píxeles ya pasados, por tramos: desplazarse un poco no redibuja nada. */
  arriba: number;
  izquierda: number;
}
const TRAMO = { alto: 3 * ALTO_FILA_GANTT, ancho: 120 } as const;
/**
 * Rounds down to the start of a step: with a step of 120, a scroll of 250 gives 240, and so does
 * anything from 240 to 359.
 */
const porTramos = (px: number, tramo: number) => Math.floor(px / tramo) * tramo;

/**
 * Measures the scrolling frame and keeps its size and stepped position as state. fijo is the width
 * of the names column, which is taken off the frame's width to get the time area.
 */
function useVista(fijo: number) {
  const marco = useRef<HTMLDivElement>(null);
  // Provisional figures for the first render; the layout effect replaces them before the browser
  // paints.
  const [vista, fijar] = useState<Vista>({ alto: 600, area: 700, arriba: 0, izquierda: 0 });
  const medir = () => {
    const { clientHeight, clientWidth, scrollTop, scrollLeft } = marco.current!;
    // The time area is what the names column leaves free. With a frame of 900 px and 320 px of
    // names it is 580; with a frame of 600 it would be 280, so it is raised to 400.
    const nueva = {
      alto: clientHeight,
      area: Math.max(AREA_MINIMA, clientWidth - fijo),
      arriba: porTramos(scrollTop, TRAMO.alto),
      izquierda: porTramos(scrollLeft, TRAMO.ancho),
    };
    // Returning the same object when nothing changed lets React skip the redraw. Without it, every
    // scroll event would render the diagram again, since nueva is a new object each time.
    fijar(antes =>
      (Object.keys(nueva) as (keyof Vista)[]).every(c => antes[c] === nueva[c]) ? antes : nueva,
    );
  };
  // biome-ignore lint/correctness/useExhaustiveDependencies: se observa una vez por ancho.
  useLayoutEffect(() => {
    medir();
    // Follows changes in the frame's size that no scroll event reports. The effect runs again with
    // fijo because medir keeps the width it was created with.
    const observador = new ResizeObserver(medir);
    observador.observe(marco.current!);
    return () => observador.disconnect();
  }, [fijo]);
  return { marco, vista, medir };
}

interface PropsCabecera {
  eje: Eje;
  desde: number;
  hasta: number;
  children: ReactNode;
}

/**
 * Draws just the marks from desde up to, but not including, hasta. Each one is placed by its
 * absolute number, so it sits in the same spot whichever range is drawn.
 */
function Cabecera({ eje, desde, hasta, children }: PropsCabecera) {
  return (
    <div className="crono-cabecera">
      <div className="crono-fija">
        <span>EDT · Actividad / responsable</span>
        <span className="crono-cifras">
          <span>Duración</span>
          <span title="Avance físico: partes confirmados">Físico</span>
          <span title="Avance de la duración">Dur. %</span>
        </span>
        {children}
      </div>
      <div className="crono-tiempo">
        {Array.from({ length: Math.max(0, hasta - desde) }, (_, i) => {
          // The first five characters form the label and those from the seventh on go in small
          // type, dropping the one between. It depends on the fixed layout that fechaCorta gives.
          const fecha = fechaCorta(eje.fechaMarca(desde + i));
          return (
            <time key={fecha} title={fecha} style={{ left: (desde + i) * eje.paso * eje.px }}>
              {fecha.slice(0, 5)}
              <small>{fecha.slice(6)}</small>
            </time>
          );
        })}
      </div>
    </div>
  );
}

interface PropsFlechas extends Pick<PropsDiagrama, "filas" | "editable" | "quitarVinculo"> {
  vinculos: readonly Vinculo[];
  eje: Eje;
}

/** Las zonas que se pulsan van bajo las barras, para no estorbar a quien las mueve; las líneas, encima. */
function Flechas({ vinculos, filas, eje, editable, quitarVinculo }: PropsFlechas) {
  // Turns a row position into the box of its bar. Zero duration is passed as the milestone flag,
  // as the bar itself does, so arrows meet the drawn shape.
  const caja = (lugar: number): Caja & { fila: number } => {
    const { plan } = filas[lugar]!;
    return { ...eje.caja(plan, plan.duracion === 0), fila: lugar };
  };
  // Worked out once for both drawings, so the zone that is clicked and the visible line follow the
  // same path. A link is critical only if both of its activities are.
  const trazos = vinculos.map(vinculo => ({
    vinculo,
    d: recorridoFlecha(vinculo.enlace.tipo, caja(vinculo.previa), caja(vinculo.sucesora)),
    critica: filas[vinculo.previa]!.plan.critica && filas[vinculo.sucesora]!.plan.critica,
  }));
  return (
    <>
      {/* biome-ignore lint/a11y/useSemanticElements: un dibujo no admite un grupo de campos. */}
      <svg className="crono-zonas" role="group" aria-label="Vínculos">
        {trazos.map(({ vinculo, d }) => {
          const { tipo, demora, unidad } = vinculo.enlace;
          const previa = filas[vinculo.previa]!.actividad.codigo;
          const sucesora = filas[vinculo.sucesora]!.actividad.codigo;
          // Only the plus sign is added by hand, as a negative number brings its own: 0 gives
          // nothing, 3 with unit "d" gives " +3d" and -2 gives " -2d".
          const desfase = demora === 0 ? "" : ` ${demora > 0 ? "+" : ""}${demora}${unidad}`;
          // Undefined while the plan cannot be edited, which disables click and keyboard alike.
          const quitar = editable ? () => quitarVinculo(vinculo) : undefined;
          return (
            // biome-ignore lint/a11y/useSemanticElements: un dibujo no admite un botón.
            <path
              key={vinculo.clave}
              d={d}
              role="button"
              tabIndex={editable ? 0 : -1}
              aria-disabled={!editable}
              aria-label={`Quitar vínculo ${previa} ${tipo} ${sucesora}`}
              onClick={quitar}
              onKeyDown={({ key }: KeyboardEvent) => {
                // An SVG path has no keyboard behaviour of its own, so Enter has to be handled
                // here.
                if (key === "Enter") quitar?.();
              }}
            >
              <title>{`${previa} → ${sucesora} · ${tipo}${desfase}${editable ? ". Clic para quitar con revisión." : ""}`}</title>
            </path>
          );
        })}
      </svg>
      <svg className="crono-flechas" aria-hidden="true">
        <defs>
          {["", "-critica"].map(sufijo => (
            <marker
              key={sufijo}
              id={`crono-punta${sufijo}`}
              viewBox="0 0 6 6"
              refX="6"
              refY="3"
              markerWidth="6"
              markerHeight="6"
              markerUnits="userSpaceOnUse"
            >
              <path d="M0 0 6 3 0 6z" />
            </marker>
          ))}
        </defs>
        {trazos.map(({ vinculo, d, critica }) => (
          <path key={vinculo.clave} d={d} data-critica={critica || undefined} />
        ))}
      </svg>
    </>
  );
}

export function Diagrama(props: PropsDiagrama) {
  const { filas, vinculos, tramos, inicioCalendario, escala, corte, elegida, plegadas, pendiente } = props;
  const { editable, manos, quitarVinculo } = props;
  // The width chosen with the handle is remembered; anchoInicial supplies it when there is none
  // yet.
  const [fijo, ensanchar] = useRecordado<number>("crono:nombres", anchoInicial);
  const { marco, vista, medir } = useVista(fijo);
  const { area } = vista;
  // Every horizontal position comes from this axis. It is rebuilt only when the spans, the scale
  // or the measured width change, because a new object redraws every row on screen.
  const eje = useMemo(
    () => crearEje(tramos, inicioCalendario, escala, area),
    [tramos, inicioCalendario, escala, area],
  );
  // Can fall outside the axis, in which case the line of the status date is not drawn.
  const xCorte = eje.posicion(corte);

  // En otra escala, o al elegir una actividad, su barra queda a la vista.
  const alDia = useRef({ filas, eje });
  // The scale at the last adjustment, to tell a change of scale from a change of selection.
  const escalaVista = useRef(escala);
  // Runs after every render, and is declared before the next effect because React runs them in
  // order: that one then finds the current axis, not the previous one.
  useLayoutEffect(() => {
    alDia.current = { filas, eje };
  });
  // biome-ignore lint/correctness/useExhaustiveDependencies: quien se desplaza después decide qué mira.
  useLayoutEffect(() => {
    const caja = marco.current!;
    const { filas, eje } = alDia.current;
    // The row nearest the top edge. It serves as the reference when nothing is chosen or the
    // chosen activity is hidden in a folded summary.
    const primera = filas[Math.round(caja.scrollTop / ALTO_FILA_GANTT)];
    const fila = filas.find(({ id }) => id === elegida) ?? primera;
    if (!fila) return;
    const { izq, ancho } = eje.caja(fila.plan);
    // Any overlap with the visible strip is enough. The width of the names is subtracted because
    // that column covers part of the frame. With scrollLeft 200, a frame of 900 and names of 300,
    // the strip runs from 200 to 800, so a bar from 150 to 210 counts as in view.
    const aLaVista = izq + ancho > caja.scrollLeft && izq < caja.scrollLeft + caja.clientWidth - fijo;
    // A change of scale moves the view even if the bar is visible, because the old scroll offset
    // stands for other dates on the new axis.
    if (!aLaVista || escalaVista.current !== escala) caja.scrollLeft = izq - MARGEN_BARRA;
    const arriba = filas.indexOf(fila) * ALTO_FILA_GANTT;
    // Height left for rows under the header. The vertical jump applies just to the chosen row, and
    // only when it is wholly out of view; it then lands around the middle.
    const cabe = caja.clientHeight - ALTO_CABECERA_GANTT;
    // La que asoma se queda quieta: quien hace doble clic en ella la abre.
    if (
      fila.id === elegida &&
      (arriba <= caja.scrollTop - ALTO_FILA_GANTT || arriba >= caja.scrollTop + cabe)
    )
      caja.scrollTop = arriba - cabe / 2;
    // Updated last, since the comparison above needs the earlier scale.
    escalaVista.current = escala;
  }, [escala, elegida]);

  // Quien llega con el teclado ya está en el plan.
  useEffect(() => {
    // Takes the focus only if no control holds it, so it does not interrupt someone who is typing.
    // preventScroll keeps the page from jumping.
    if (document.activeElement?.matches("body, .pantalla")) marco.current!.focus({ preventScroll: true });
  }, [marco]);
  const alTeclear = (evento: KeyboardEvent) => {
    // Keys pressed on a button or handle inside bubble up to here as well; they keep their own
    // meaning.
    if (evento.target !== marco.current) return;
    // Undefined for any key other than the two arrows, which sends it to the final return.
    const pasos = { ArrowDown: 1, ArrowUp: -1 }[evento.key];
    // Is -1 when nothing is chosen or the chosen row is folded away. Down then goes to row 0, and
    // Up gives -2, which the limit below also turns into 0.
    const lugar = filas.findIndex(({ id }) => id === elegida);
    if (evento.key === "Enter" && lugar >= 0) manos.abrir(elegida!);
    else if (pasos && filas.length > 0) {
      const siguiente = Math.max(0, Math.min(filas.length - 1, lugar + pasos));
      const caja = marco.current!;
      const arriba = siguiente * ALTO_FILA_GANTT;
      // The smallest scroll that still shows the whole row. With rows of 30, a header of 50 and a
      // frame of 400, row 20 has arriba 600 and abajo 280: a scroll of 100 becomes 280, one of 700
      // becomes 600, and one of 400 stays.
      const abajo = arriba + ALTO_FILA_GANTT + ALTO_CABECERA_GANTT - caja.clientHeight;
      caja.scrollTop = Math.min(arriba, Math.max(abajo, caja.scrollTop));
      manos.elegir(filas[siguiente]!.id);
    } else return;
    // Reached only by keys that were handled, so the browser does not scroll on top of the move;
    // the rest keep their default effect.
    evento.preventDefault();
  };

  // Range of rows to draw, with hasta excluded. The canvas keeps its full height, so the scroll
  // bar still matches the whole list.
  const { desde, hasta } = ventana(vista.arriba, vista.alto, ALTO_FILA_GANTT, filas.length, HOLGURA.filas);
  const marcas = ventana(vista.izquierda, area, eje.paso * eje.px, eje.marcas, HOLGURA.marcas);
  // A link is drawn if either end is within the range, so an arrow that leaves the screen does not
  // vanish. One that merely crosses it, with both ends outside, is skipped.
  const visto = (lugar: number) => lugar >= desde && lugar < hasta;
  return (
    <section
      ref={marco}
      className="crono-marco"
      aria-label="Cronograma avanzado de obra"
      // biome-ignore lint/a11y/noNoninteractiveTabindex: las flechas eligen la actividad.
      tabIndex={0}
      onKeyDown={alTeclear}
      style={{ "--crono-fija": `${fijo}px` } as CSSProperties}
      onScroll={medir}
      data-enlazando={pendiente !== null || undefined}
    >
      <div
        className="crono-lienzo"
        style={{
          width: fijo + eje.ancho,
          height: ALTO_CABECERA_GANTT + filas.length * ALTO_FILA_GANTT,
        }}
      >
        <Cabecera eje={eje} {...marcas}>
          <Tirador
            nombre="Ancho de los nombres"
            lado="derecho"
            ancho={fijo}
            minimo={ANCHO_NOMBRES.minimo}
            maximo={ANCHO_NOMBRES.maximo}
            alCambiar={ensanchar}
          />
        </Cabecera>
        <div className="crono-cuerpo">
          <div className="crono-rejilla">
            {Array.from({ length: Math.max(0, marcas.hasta - marcas.desde) }, (_, i) => {
              // The same formula as the header marks, so the grid lines fall right under their
              // dates.
              const izq = (marcas.desde + i) * eje.paso * eje.px;
              return <i key={izq} style={{ left: izq }} />;
            })}
            {xCorte >= 0 && xCorte <= eje.ancho && (
              <i
                className="crono-corte"
                style={{ left: xCorte }}
                title={`Fecha de estado: ${fechaCorta(corte)}`}
              />
            )}
          </div>
          {filas.slice(desde, hasta).map((fila, i) => (
            <FilaDiagrama
              key={fila.id}
              fila={fila}
              lugar={desde + i}
              eje={eje}
              elegida={fila.id === elegida}
              plegada={plegadas.has(fila.id)}
              editable={editable}
              pendiente={pendiente?.id === fila.id ? pendiente.punta : undefined}
              manos={manos}
            />
          ))}
          <Flechas
            vinculos={vinculos.filter(({ previa, sucesora }) => visto(previa) || visto(sucesora))}
            filas={filas}
            eje={eje}
            editable={editable}
            quitarVinculo={quitarVinculo}
          />
        </div>
      </div>
    </section>
  );
}
