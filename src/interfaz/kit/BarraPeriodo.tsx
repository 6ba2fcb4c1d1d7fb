// La regla en que se elige el período de corte y, a su lado, si ya se puede cerrar.

import type { PeriodoCabecera } from "@marevia/shared/programa/tipos-vistas";
import { Fragment, type KeyboardEvent, useEffect, useRef } from "react";
import type { Vistas } from "../../respuestas";
import { navegarA, useEstado } from "../nucleo/estado";
import { fechaCorta, formatoNumero, mesAnio } from "../nucleo/formato";
import { usePermisoEdicion } from "../nucleo/permisos";
import { guardarEnTabla, invocarConAviso } from "../nucleo/peticiones";
import { recuerdoDeObra } from "../nucleo/recuerdo";
import { useVista } from "../nucleo/vistas";
import { Insignia } from "./Insignia";

export interface PeriodoPropio {
  /**
   * With null, the bar falls back to the cut held in cab.
   */
  per: number | null;
  /**
   * When given, it replaces the saving of the cut: elegir calls it and does nothing else.
   */
  onCambiar: (per: number) => void;
}

/**
 * A state that is absent here, such as Programado, adds no class to its button on the ruler.
 */
const CLASE_REGLA: Readonly<Record<string, string>> = {
  Cerrado: "cerrado",
  Abierto: "abierto",
  "Fuera de plazo": "fuera",
};

/** Clase de la insignia de un período; los demás estados son neutros. */
const CLASE_ESTADO_PERIODO: Readonly<Record<string, string>> = {
  Cerrado: "est-cerrado",
  Abierto: "neutra",
  Programado: "neutra",
  "Fuera de plazo": "est-rev",
};

/**
 * The limit is still the short form: 36 periods keep the plain ruler and 37 make it long.
 */
const PERIODOS_A_LA_VISTA = 36;

/**
 * Takes three letters only if the text starts with one: «Marzo» gives «Mar», while null or «#N/A»
 * give an empty string.
 */
export const abreviaturaMes = (mes: string | null): string =>
  mes && /^[a-záéíóú]/i.test(mes) ? mes.slice(0, 3) : "";

/**
 * An empty state and the text «#N/A» both become null, so neither the tooltip nor the badge shows
 * them.
 */
const estadoConocido = (estado: string | null) => (estado && estado !== "#N/A" ? estado : null);

/**
 * The month goes in whole, with abreviaturaMes serving only to tell whether it is a usable name.
 * Period 3, «Marzo», «Abierto» gives «Período 3 · Marzo · Abierto»; with «#N/A» as state, the last
 * piece drops out.
 */
const globoPeriodo = ({ per, mes, estado }: PeriodoCabecera) =>
  [`Período ${per}`, abreviaturaMes(mes) && mes, estadoConocido(estado)].filter(Boolean).join(" · ");

/** El de la obra; quien no puede cambiarla mira el suyo, solo en su ventana. */
export function useElegirPeriodo(): (per: number) => Promise<unknown> {
  // Both functions take the same number and return a promise; elegir in the ruler reads a falsy
  // result as a change that did not happen.
  return usePermisoEdicion("proyecto") ? guardarCorte : mirarPeriodo;
}
export const guardarCorte = (per: number) =>
  guardarEnTabla("proyecto", [{ id: "proyecto", corte: per }], "Período de corte");
const mirarPeriodo = (per: number) => invocarConAviso("calc:periodo", { per });

interface PropsRegla {
  onCambiar?: (per: number) => void;
  actual?: number | null;
}

function ReglaPeriodos({ onCambiar, actual }: PropsRegla) {
  const cab = useEstado(e => e.cab);
  const elegirPeriodo = useElegirPeriodo();
  const grupo = useRef<HTMLDivElement>(null);
  // The screen's own period wins over the saved cut; if both are missing, nothing is marked and
  // the arrows do nothing.
  const elegido = actual ?? cab?.corte ?? null;
  // El corte pedido que la regla aún no muestra: la siguiente tecla o pulsación parte de él.
  const pedido = useRef<number | null>(null);

  // It has no dependency list, so it runs after each render and drops the request as soon as the
  // ruler shows it.
  useEffect(() => {
    if (pedido.current === elegido) pedido.current = null;
  });

  useEffect(() => {
    const celda = grupo.current?.querySelector<HTMLElement>(`[data-per="${elegido}"]`);
    // With nearest, a button already in view causes no scrolling.
    celda?.scrollIntoView({ block: "nearest", inline: "nearest" });
    // Con las flechas, el foco acompaña al período elegido.
    if (grupo.current?.contains(document.activeElement)) celda?.focus();
  }, [elegido]);

  const periodos = cab?.periodos ?? [];
  if (periodos.length === 0) return null;
  const elegir = async (per: number) => {
    // Compares with the pending request before the period shown, so pressing twice on the same one
    // sends it once. With 4 shown and 5 pending, pressing 4 still counts as a change.
    if (per === (pedido.current ?? elegido)) return;
    // On this path nothing is left pending: the next key starts from the value that comes back in
    // actual.
    if (onCambiar) return onCambiar(per);
    pedido.current = per;
    // After a falsy result, the next key starts again from the period shown.
    if (!(await elegirPeriodo(per))) pedido.current = null;
  };

  const alPulsar = (evento: KeyboardEvent) => {
    const paso = evento.key === "ArrowLeft" ? -1 : evento.key === "ArrowRight" ? 1 : 0;
    if (paso === 0 || elegido === null) return;
    evento.preventDefault();
    // With 4 shown and 5 pending, the right arrow asks for 6, so quick presses add up instead of
    // repeating 5.
    const nuevo = (pedido.current ?? elegido) + paso;
    // The ends stop rather than wrap around. Using the length as the upper limit relies on periods
    // being numbered from 1 without gaps.
    if (nuevo >= 1 && nuevo <= periodos.length) void elegir(nuevo);
  };

  return (
    <div
      ref={grupo}
      className={periodos.length > PERIODOS_A_LA_VISTA ? "regla larga" : "regla"}
      role="radiogroup"
      aria-label="Período de corte"
      onKeyDown={alPulsar}
    >
      <span className="regla-rotulo">Corte</span>
      <div className="regla-pista">
        {periodos.map((periodo, i) => {
          const { per, mes, estado } = periodo;
          const corte = per === elegido;
          return (
            // biome-ignore lint/a11y/useSemanticElements: las flechas las atiende el grupo.
            <button
              key={per}
              type="button"
              role="radio"
              aria-checked={corte}
              data-per={per}
              className={["regla-per", CLASE_REGLA[estado ?? ""], corte && "corte"].filter(Boolean).join(" ")}
              title={globoPeriodo(periodo)}
              tabIndex={corte || (elegido === null && i === 0) ? 0 : -1}
              onClick={() => elegir(per)}
            >
              {per}
              <small>{abreviaturaMes(mes)}</small>
            </button>
          );
        })}
      </div>
    </div>
  );
}

/**
 * Without a start date there are no pieces, and TextoPeriodo shows the number alone. Each piece
 * brings its own dot, so the title can join them with plain spaces.
 */
const fechasPeriodo = ({ ini, fin }: PeriodoCabecera): string[] =>
  ini ? [`· ${mesAnio(ini)}`, `· ${fechaCorta(ini)} al ${fechaCorta(fin)}`] : [];

function TextoPeriodo({ periodo, hayPeriodos }: { periodo?: PeriodoCabecera; hayPeriodos: boolean }) {
  if (!periodo) {
    return (
      <span className="periodo-texto">
        {hayPeriodos
          ? "Elija el período de corte en la regla."
          : "Complete el plazo y la fecha de inicio en Proyecto para ver los períodos."}
      </span>
    );
  }
  const fechas = fechasPeriodo(periodo);
  return (
    <span className="periodo-texto" title={["Período", periodo.per, ...fechas].join(" ")}>
      Período <b>{periodo.per}</b>
      {fechas.map(dato => (
        <Fragment key={dato}>
          {" "}
          <span>{dato}</span>
        </Fragment>
      ))}
    </span>
  );
}

/** De la pantalla anterior, hasta que llegue lo de esta: lo que apareciera después correría lo de abajo al ir a pulsarlo. */
const anterior = recuerdoDeObra((): { panel: Vistas["panel"] | undefined } => ({ panel: undefined }));

export function BarraPeriodo({ periodo: propio }: { periodo?: PeriodoPropio }) {
  const cab = useEstado(e => e.cab);
  const datos = useVista("panel").datos ?? anterior().panel;
  // Stores what is in use so the bar mounted by the next screen can start from it. While this
  // screen's view has no data yet, it just writes back what it read.
  useEffect(() => {
    anterior().panel = datos;
  }, [datos]);
  const per = propio?.per ?? cab?.corte ?? null;
  const periodo = cab?.periodos.find(p => p.per === per);
  // The loose comparison covers both null and undefined: without a period of its own, the bar
  // speaks of the cut. The closing and draft buttons appear only in that case.
  const esCorte = propio?.per == null || propio.per === cab?.corte;
  const estado = estadoConocido(periodo?.estado ?? null);
  const bloqueos = datos?.revisionBloqueos;
  const listo = datos?.cierre?.listo === true;
  // Missing data counts as zero drafts and hides that button, whereas bloqueos stays undefined, so
  // «Sin bloqueos» appears only for a real zero and not while data is pending.
  const borradores = datos?.cierre?.borradores ?? 0;

  return (
    <div className="barra-periodo">
      <ReglaPeriodos onCambiar={propio?.onCambiar} actual={propio?.per} />
      <TextoPeriodo periodo={periodo} hayPeriodos={(cab?.periodos.length ?? 0) > 0} />
      {estado && <Insignia texto={estado} clase={CLASE_ESTADO_PERIODO[estado] ?? "neutra"} />}
      <span className="periodo-cierre">
        {datos && esCorte && estado !== "Cerrado" && (
          <button
            type="button"
            className={`insignia ${listo ? "est-ok" : "est-rev"}`}
            title="Ir a Cierre"
            onClick={() => navegarA("cierre")}
          >
            {listo ? "Listo para cerrar" : "Aún no se puede cerrar"}
          </button>
        )}
        {esCorte && borradores > 0 && (
          <button
            type="button"
            className="insignia est-rev"
            title="No entrarán en la valorización de este período. Ir a Avances"
            onClick={() => navegarA("avances")}
          >
            {formatoNumero(borradores, 0)} {borradores === 1 ? "avance" : "avances"} en borrador
          </button>
        )}
        {typeof bloqueos === "number" && (
          <button
            type="button"
            className={`insignia ${bloqueos > 0 ? "est-rev" : "neutra"}`}
            title="Ir a Revisión"
            onClick={() => navegarA("revision", { bloqueos })}
          >
            {bloqueos > 0
              ? `${formatoNumero(bloqueos, 0)} ${bloqueos === 1 ? "bloqueo" : "bloqueos"} en Revisión`
              : "Sin bloqueos"}
          </button>
        )}
      </span>
    </div>
  );
}
