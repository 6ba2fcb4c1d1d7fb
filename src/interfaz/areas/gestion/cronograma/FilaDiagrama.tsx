// Una fila del cronograma: sus datos a la izquierda, siempre a la vista, y sus barras en el tiempo.
import { addDays } from "@marevia/shared/base/dates";
import { type MouseEvent, memo, type PointerEvent } from "react";
import { fechaCorta } from "../../../nucleo/formato";
import { numeroGestion } from "../rotulos";
import type { Extremo, ModoArrastre, Punta } from "./cambios";
import type { FilaGantt } from "./filas";
import { ALTO_FILA_GANTT, type Eje, izquierdaPunto } from "./geometria";

/** Lo que se puede hacer con una fila. Es siempre el mismo objeto: una fila no se rehace por él. */
export interface Manos {
  elegir: (id: string) => void;
  abrir: (id: string) => void;
  plegar: (id: string) => void;
  enlazar: (extremo: Extremo) => void;
  /**
   * dias is a whole number with sign, negative towards the past, and can be 0 after a short drag.
   */
  soltar: (fila: FilaGantt, modo: ModoArrastre, dias: number) => void;
  /** Se puede cambiar el plan en este momento. */
  libre: () => boolean;
}

export interface PropsFila {
  fila: FilaGantt;
  /** Su posición entre las visibles. */
  lugar: number;
  /**
   * Shared by all rows: a new object makes each of them render again.
   */
  eje: Eje;
  elegida: boolean;
  plegada: boolean;
  editable: boolean;
  /** El extremo de esta fila donde empieza el vínculo que se está creando. */
  pendiente?: Punta;
  manos: Manos;
}

/**
 * A dash means that there is no figure, which is not the same as an advance of zero.
 */
const porCiento = (valor: number | null): string => (valor === null ? "—" : `${numeroGestion(valor)} %`);

/**
 * Deeper levels stop indenting here, so the name keeps some room: level 2 starts at 40 px, and
 * level 6 and beyond at 100.
 */
const MAX_NIVELES = 6;
/** Lo que se mueva menos es un clic. */
const ARRASTRE_MINIMO = 5;

function Datos({ fila, elegida, plegada, manos }: Omit<PropsFila, "eje" | "lugar">) {
  const { id, actividad, plan, responsable, fisico, duracion } = fila;
  const { codigo, nombre, resumen } = actividad;
  const titulo = `${plan.edt} · ${codigo} · ${nombre}`;
  // Used by both the name and the figures. The browser sends the clicks before the double click,
  // so a row is already chosen when it opens.
  const alPulsar = { onClick: () => manos.elegir(id), onDoubleClick: () => manos.abrir(id) };
  const detalle = `${fechaCorta(plan.inicio)} → ${fechaCorta(plan.fin)} · holgura ${numeroGestion(plan.holgura)} d · ${responsable}`;
  return (
    <div className="crono-fija" style={{ paddingLeft: 10 + Math.min(MAX_NIVELES, plan.nivel) * 15 }}>
      {resumen && (
        <button
          type="button"
          className="crono-plegar"
          aria-expanded={!plegada}
          title={`${plegada ? "Expandir" : "Contraer"} ${codigo}`}
          onClick={() => manos.plegar(id)}
        >
          {plegada ? "▸" : "▾"}
        </button>
      )}
      <button
        type="button"
        className="crono-nombre"
        aria-pressed={elegida}
        title={`${titulo}\n${detalle}`}
        {...alPulsar}
      >
        {titulo} <small>{responsable}</small>
      </button>
      <div className="crono-cifras" {...alPulsar}>
        <span>{numeroGestion(plan.duracion)} d</span>
        <span>{porCiento(fisico)}</span>
        <span>{porCiento(duracion)}</span>
      </div>
    </div>
  );
}

/** Mueve solo la barra; lo que resulte se revisa al soltarla. */
function arrastrar(evento: PointerEvent<HTMLButtonElement>, fila: FilaGantt, px: number, manos: Manos) {
  const barra = evento.currentTarget;
  // Clears the mark of the previous drag before any early return; otherwise the click after a
  // plain press would be ignored.
  delete barra.dataset.arrastrada;
  // Finished activities and summaries cannot be dragged, nor anything while the plan is not free
  // to change.
  const puede = manos.libre() && !fila.actividad.finReal && !fila.actividad.resumen;
  if (evento.button !== 0 || !puede) return;
  // The handles at both ends carry data-modo; a press on the rest of the bar finds none and moves
  // it whole.
  const modo = ((evento.target as HTMLElement).dataset.modo ?? "mover") as ModoArrastre;
  const { style, offsetWidth } = barra;
  const { width } = style;
  const marco = barra.closest(".crono-marco")!;
  // Adds the frame's scroll, so scrolling during the drag counts as movement: with the pointer
  // still and 40 px scrolled, dx is 40.
  const posicion = ({ clientX }: { clientX: number }) => clientX + marco.scrollLeft;
  const origen = posicion(evento);
  // One signal for the three listeners, so a single abort removes them all when the gesture ends.
  const fin = new AbortController();
  const oir = (
    nombre: "pointermove" | "pointerup" | "pointercancel",
    hacer: (e: MouseEvent["nativeEvent"]) => void,
  ) => barra.addEventListener(nombre, hacer, { signal: fin.signal });
  const globo = document.createElement("div");
  globo.className = "crono-globo";
  // Puts back by hand the styles changed during the drag. React does not know about them and would
  // not rewrite a style whose value it considers unchanged.
  const terminar = () => {
    fin.abort();
    globo.remove();
    style.translate = "";
    style.width = width;
  };
  // Keeps the pointer's events coming to the bar even when the pointer leaves it, which happens at
  // once when a thin edge is dragged.
  barra.setPointerCapture(evento.pointerId);
  oir("pointermove", e => {
    const dx = posicion(e) - origen;
    if (modo !== "fin") style.translate = `${dx}px`;
    // With a bar of 100 px and dx 30, "fin" widens it to 130. "inicio" narrows it to 70 and also
    // shifts it 30, so its right edge stays put. The width does not go below 1 px.
    if (modo !== "mover") style.width = `${Math.max(1, offsetWidth + (modo === "fin" ? dx : -dx))}px`;
    // px is the width of a day. At 20 px per day, a dx of 29 gives 1 day and one of 30 gives 2.
    const dias = Math.round(dx / px);
    const { inicio, fin: final } = fila.plan;
    // The edge that is not being dragged keeps its planned date. This is a preview in calendar
    // days; the outcome is settled by whoever receives soltar.
    const fechas = [
      modo === "fin" ? inicio : addDays(inicio, dias),
      modo === "inicio" ? final : addDays(final, dias),
    ];
    globo.textContent = fechas.map(fechaCorta).join(" → ");
    const { left, top } = barra.getBoundingClientRect();
    globo.style.left = `${left}px`;
    globo.style.top = `${top}px`;
    // Added on the first movement and not on the press, so a simple click does not flash it.
    if (!globo.isConnected) document.body.append(globo);
  });
  // If the browser interrupts the gesture, the bar goes back and nothing is proposed.
  oir("pointercancel", terminar);
  oir("pointerup", e => {
    // The bar returns to its place before the change is handed over, so it is drawn elsewhere only
    // if the plan really changes.
    terminar();
    const dx = posicion(e) - origen;
    if (Math.abs(dx) < ARRASTRE_MINIMO) return;
    // El clic que sigue no abre la actividad.
    barra.dataset.arrastrada = "";
    manos.soltar(fila, modo, Math.round(dx / px));
  });
}

function Barra({ fila, eje, editable, manos }: Pick<PropsFila, "fila" | "eje" | "editable" | "manos">) {
  const { id, actividad, plan, fisico } = fila;
  const { codigo, nombre, resumen, finReal } = actividad;
  // A summary of zero duration is still a summary, so it is not drawn as a milestone.
  const hito = !resumen && plan.duracion === 0;
  const { izq, ancho } = eje.caja(plan, hito);
  const tipo = resumen ? "resumen" : hito ? "hito" : "tarea";
  const globo = [
    `${codigo} · ${nombre}`,
    `${fechaCorta(plan.inicio)} → ${fechaCorta(plan.fin)} · ${numeroGestion(plan.duracion)} d · holgura ${numeroGestion(plan.holgura)} d`,
    `Predecesoras: ${plan.predecesoras || "ninguna"}`,
  ].join("\n");
  return (
    <button
      type="button"
      className="crono-barra"
      data-id={id}
      data-tipo={tipo}
      data-critica={plan.critica || undefined}
      data-movible={(editable && !resumen && !finReal) || undefined}
      style={{ left: izq, width: ancho }}
      title={globo}
      onPointerDown={evento => arrastrar(evento, fila, eje.px, manos)}
      onClick={({ target, currentTarget }) => {
        // The click also arrives after pressing a handle or finishing a drag. Neither should open
        // the activity, hence the two checks.
        const { modo } = (target as HTMLElement).dataset;
        if (modo === undefined && currentTarget.dataset.arrastrada === undefined) manos.abrir(id);
      }}
    >
      {tipo === "tarea" && (
        <>
          {fisico !== null && fisico > 0 && <i className="crono-fisico" style={{ width: `${fisico}%` }} />}
          <i data-modo="inicio" title="Cambiar inicio" />
          <i data-modo="fin" title="Cambiar fin" />
        </>
      )}
    </button>
  );
}

/** Otro extremo, o la barra misma: se enlaza con su inicio. */
function extremoEn({ clientX, clientY }: { clientX: number; clientY: number }): Extremo | null {
  // Searches by coordinates, because the event's target need not be what lies under the pointer on
  // release. A point is looked for before a bar; a bar has no data-punta and takes "C". With
  // neither of them there is no id and the result is null.
  const bajo = document.elementFromPoint(clientX, clientY);
  const punto = bajo?.closest<HTMLElement>(".crono-punto");
  const { id, punta = "C" } = (punto ?? bajo?.closest<HTMLElement>(".crono-barra"))?.dataset ?? {};
  return id ? { id, punta: punta as Punta } : null;
}

/** Del extremo de una barra se tira hasta otra; con dos clics también se enlaza. */
function tirarVinculo(evento: PointerEvent<HTMLButtonElement>, desde: Extremo, manos: Manos): void {
  const punto = evento.currentTarget;
  // Starts each press without the mark, so a drag that ended earlier does not swallow this click.
  delete punto.dataset.arrastrada;
  if (evento.button !== 0 || !manos.libre()) return;
  const { clientX, clientY } = evento;
  const fin = new AbortController();
  const { signal } = fin;
  // Listens on window because the pointer leaves the small point as soon as it is pulled.
  window.addEventListener(
    "pointermove",
    e => {
      // The mark makes the start of the link happen once per gesture, however many movements
      // follow.
      if (punto.dataset.arrastrada !== undefined) return;
      // Measures the straight distance: 3 px across and 4 down make 5 and start the link, while 3
      // and 3 make about 4.2 and still count as a click.
      if (Math.hypot(e.clientX - clientX, e.clientY - clientY) < ARRASTRE_MINIMO) return;
      punto.dataset.arrastrada = "";
      manos.enlazar(desde);
    },
    { signal },
  );
  window.addEventListener(
    "pointerup",
    e => {
      // Removes both listeners on any release, whether or not there was a drag. After a drag, this
      // second call to enlazar delivers the other end.
      fin.abort();
      // Soltar fuera de toda barra, o en la misma, deja el enlace sin hacer.
      if (punto.dataset.arrastrada !== undefined) manos.enlazar(extremoEn(e) ?? desde);
    },
    { signal },
  );
}

/** Junto a la barra, no sobre ella: sus bordes se arrastran para cambiarla. */
const FUERA = 8;
/**
 * The code goes into the Extremo and the word into the button's title.
 */
const PUNTAS: readonly (readonly [Punta, string])[] = [
  ["C", "inicio"],
  ["F", "fin"],
];

/**
 * The two points of an activity, from which links are made. pendiente marks as pressed the one
 * where a link has already begun.
 */
function Puntos({ fila, eje, editable, pendiente, manos }: Omit<PropsFila, "lugar" | "elegida" | "plegada">) {
  const { id, actividad, plan } = fila;
  const { izq, ancho } = eje.caja(plan, plan.duracion === 0);
  // For a bar that starts at 100 and is 50 wide, the points are asked for at 92 and 158, and
  // izquierdaPunto then has the last word on the position.
  return PUNTAS.map(([punta, extremo]) => (
    <button
      key={punta}
      type="button"
      className="crono-punto"
      aria-pressed={pendiente === punta}
      disabled={!editable}
      title={`Enlazar ${extremo} de ${actividad.codigo}`}
      style={{ left: izquierdaPunto(punta === "C" ? izq - FUERA : izq + ancho + FUERA, eje) }}
      data-id={id}
      data-punta={punta}
      onPointerDown={evento => tirarVinculo(evento, { id, punta }, manos)}
      onClick={({ currentTarget }) => {
        // A drag has already been dealt with on release; calling enlazar again here would add a
        // third end to the gesture.
        if (currentTarget.dataset.arrastrada === undefined) manos.enlazar({ id, punta });
      }}
    />
  ));
}

/**
 * Memoized so that scrolling or choosing another activity redraws just the rows whose properties
 * change. This holds while fila, eje and manos keep their identity, so do not build any of them
 * inline in the diagram.
 */
export const FilaDiagrama = memo(function FilaDiagrama(props: PropsFila) {
  const { fila, lugar, eje, elegida } = props;
  const { actividad, base, real } = fila;
  // Rows without a base line, or without actual dates, skip the box and draw no strip for it.
  const cajaBase = base && eje.caja(base);
  const cajaReal = real && eje.caja(real);
  return (
    <div className="crono-fila" data-elegida={elegida || undefined} style={{ top: lugar * ALTO_FILA_GANTT }}>
      <Datos {...props} />
      <div className="crono-tiempo">
        {cajaBase && <i className="crono-base" style={{ left: cajaBase.izq, width: cajaBase.ancho }} />}
        {cajaReal && (
          <i
            className="crono-real"
            style={{ left: cajaReal.izq, width: cajaReal.ancho }}
            title={`Real: ${fechaCorta(real.inicio)} → ${fechaCorta(real.fin)}${real.enEjecucion ? " (en ejecución al corte)" : ""}`}
          />
        )}
        <Barra {...props} />
        {!actividad.resumen && <Puntos {...props} />}
      </div>
    </div>
  );
});
