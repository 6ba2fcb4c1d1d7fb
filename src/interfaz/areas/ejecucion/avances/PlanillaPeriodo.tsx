// Lo ejecutado en el período de corte, partida por partida: el residente escribe y el supervisor aprueba.

import { esSintetica, type Titulo } from "@marevia/shared/metrados/agrupar";
import { useCallback, useEffect, useMemo, useRef, useState } from "react";
import { Grilla } from "../../../grilla/Grilla";
import type { FilaGrilla, GuardarFilas } from "../../../grilla/tipos";
import { useElegirPeriodo } from "../../../kit/BarraPeriodo";
import { Boton } from "../../../kit/Boton";
import { CabeceraPantalla, SeparadorCabecera } from "../../../kit/CabeceraPantalla";
import { EstadoVacio } from "../../../kit/Insignia";
import { BotonMostrarAyuda, NotaAyuda } from "../../../kit/NotaAyuda";
import { useEstado } from "../../../nucleo/estado";
import { fechaCorta } from "../../../nucleo/formato";
import { usePermisoEdicion } from "../../../nucleo/permisos";
import { exportarPdf, guardarEnTabla, invocarConAviso } from "../../../nucleo/peticiones";
import { useCabeceraVista, useVista } from "../../../nucleo/vistas";
import { AltaFlujo } from "../../../tabla/AltaFlujo";
import { AreaTabla } from "../../../tabla/AreaTabla";
import { EsperaVista } from "../../../tabla/EsperaVista";
import { GrillaVacia } from "../../../tabla/GrillaVacia";
import { useFiltrosColumna } from "../../../tabla/useFiltrosColumna";
import { claseFilaTitulo } from "../../../textos/filas";
import { aprobables, aprobarPeriodo, PARAMETROS_PLANILLA } from "./aprobar";
import type { PeriodoAvances } from "./datos";
import {
  cambiosPlanilla,
  columnasPlanilla,
  contextoPlanilla,
  filasPlanilla,
  textoBorradores,
  textoSinPartida,
} from "./filas-planilla";
import { ModoAvances, type PropsModo } from "./ModoAvances";
import { PanelPartida } from "./PanelPartida";
import "./avances.css";

/**
 * Draws the sheet of the cut-off period, saves what is typed in it and offers its approval. The
 * period and its budget titles come from one view, become grid rows, and edited rows travel back
 * as a single batch of changes per partida. The selected row decides which partida the lower panel
 * shows, and the panel in turn tells the grid which row to reveal. Arriving with a date and a
 * partida in the parameters first moves to that month and preselects that line.
 */
const NOTA =
  "Planilla del período de corte por partida, con los títulos del presupuesto. «Este período» es lo registrado (aprobado y en borrador); solo lo aprobado se valoriza. Escriba la cantidad de una partida sin avances y se crea uno en borrador, o elija la partida y llene abajo su planilla de metrado ejecutado: su total pasa solo a la cantidad.";

/**
 * One shared array: a new empty one on each render would make the row memo below recompute each
 * time, and the save callback with it.
 */
const SIN_TITULOS: readonly Titulo[] = [];

/**
 * Title rows are styled first and never reach the test on the observation, which ignores case and
 * takes a missing one as blank text.
 */
const claseFila = (fila: FilaGrilla): string | undefined =>
  esSintetica(fila)
    ? claseFilaTitulo(fila)
    : /^revisar/i.test(String(fila.est ?? ""))
      ? "ava-revisar"
      : undefined;

export function PlanillaPeriodo(modo: PropsModo) {
  const { datos, error, recargar } = useVista("avances", PARAMETROS_PLANILLA);
  const cabecera = useCabeceraVista(datos);
  const filtros = useFiltrosColumna();
  const [registrando, registrar] = useState(false);
  const supervisor = useEstado(({ obra }) => obra.rol === "supervisor");
  const permitido = usePermisoEdicion("avances");
  const listas = useEstado(e => e.listas);

  // The view can answer with another shape, hence the check on the key. The defaults only replace
  // undefined, so a null period stays null and leads to the empty state.
  const { periodo = null, titulos = SIN_TITULOS } = datos && "periodo" in datos ? datos : {};
  // Keeping the same array between renders matters because the save callback depends on it.
  const filas = useMemo(
    () => (periodo ? filasPlanilla(periodo.lineas, titulos, periodo.cerrado) : []),
    [periodo, titulos],
  );
  // Null until a row is selected; meanwhile the line asked for on arrival takes its place in the
  // panel below.
  const [elegida, elegir] = useState<string | null>(null);
  // Set by the panel when it opens a planilla and cleared when it closes it, after which the grid
  // falls back to the line asked for on arrival.
  const [revelada, revelar] = useState<string | null>(null);
  const alElegirFila = useCallback(({ id }: FilaGrilla) => elegir(id), []);
  const per = periodo?.per;
  const pedida = useLineaPedida(periodo);
  const guardar: GuardarFilas = useCallback(
    async (nuevas, etiqueta) => {
      // Edits are matched against the current rows, and those on titles or unknown ids are
      // dropped.
      const cambios = cambiosPlanilla(nuevas, filas);
      // With nothing left to send, the save counts as done and no request is made.
      if (cambios.length === 0) return true;
      // Only a paste gets a label of its own; for other edits it travels as undefined.
      const pegado = etiqueta === "Pegar" ? "Pegar en la planilla del período" : undefined;
      const pedido = { op: "lote", per, cambios, etiqueta: pegado };
      // A null answer means the save did not go through, and the grid is told so with false.
      return (await invocarConAviso("avances:periodo", pedido)) !== null;
    },
    [filas, per],
  );

  // Both are required: the grid needs the data and the form for a new avance takes its lists from
  // the header.
  if (!datos || !cabecera) return <EsperaVista titulo="Avances" error={error} recargar={recargar} regla />;
  const abierto = periodo ? !periodo.cerrado : false;
  // Decides three things at once: the approve button, the link in the band and whether the grid
  // can be edited. A supervisor gets them without the edit permission, but nobody does in a closed
  // period.
  const aprueba = abierto && (permitido || supervisor);
  const porAprobar = periodo !== null && aprobables(periodo.lineas) > 0;
  return (
    <>
      <CabeceraPantalla titulo="Avances" sub={periodo ? subtitulo(periodo) : <br />} regla>
        <ModoAvances {...modo} />
        <SeparadorCabecera />
        {periodo && aprueba && (
          <span className={porAprobar ? undefined : "ava-sin-borradores"}>
            <Boton variante="primario" disabled={!porAprobar} onClick={aprobarPeriodo}>
              Aprobar todo el período
            </Boton>
          </span>
        )}
        {permitido && !supervisor && (
          <Boton icono="nuevo" onClick={() => registrar(true)}>
            Registrar avance
          </Boton>
        )}
        {filtros.boton}
        <Boton
          icono="pdf"
          title="Planilla de metrados ejecutados del período (sustento de la valorización), con firmas"
          onClick={() => exportarPdf("sustento_avances")}
        >
          PDF de sustento
        </Boton>
        <BotonMostrarAyuda />
      </CabeceraPantalla>
      <NotaAyuda>{NOTA}</NotaAyuda>
      {periodo ? (
        <>
          <BandaPeriodo periodo={periodo} aprueba={aprueba} />
          <AreaTabla error={null} recargar={recargar}>
            <Grilla
              id="avances-periodo"
              tabla="avances"
              columnas={columnasPlanilla(supervisor)}
              filas={filas}
              filasFijas
              editable={aprueba}
              opciones={listas}
              verFiltros={filtros.ver}
              onFiltros={filtros.setN}
              claseFila={claseFila}
              contexto={contextoPlanilla}
              onGuardar={guardar}
              onSeleccionar={alElegirFila}
              seleccion={pedida}
              revelarFila={revelada ?? pedida}
              vacio=""
            />
            {periodo.lineas.length === 0 && <GrillaVacia vista="avances_periodo" />}
          </AreaTabla>
          <PanelPartida
            linea={periodo.lineas.find(({ id }) => id === (elegida ?? pedida))}
            periodo={periodo}
            alAbrir={revelar}
          />
        </>
      ) : (
        <EstadoVacio titulo="Sin período de corte">
          Elija el período de corte en la barra de períodos (y configure la fecha de inicio y el plazo en
          Proyecto).
        </EstadoVacio>
      )}
      {registrando && (
        <AltaFlujo
          tabla="avances"
          opciones={cabecera.listas}
          cerrar={() => registrar(false)}
          guardar={(fila, estaba) => guardarEnTabla("avances", [fila], "Registrar avance", estaba)}
        />
      )}
    </>
  );
}

/** El de la fecha con que se llega; fuera del plazo de la obra no hay ninguno. */
export function usePeriodoPedido(): number | undefined {
  // Dates are compared as text, which follows the calendar only when both sides are written year
  // first with fixed width. For example, 2025-03-10 falls between 2025-03-01 and 2025-03-31, ends
  // included. Periods lacking either end are skipped.
  const { fecha } = useEstado(e => e.params);
  const periodos = useEstado(e => e.cab?.periodos);
  return typeof fecha === "string"
    ? periodos?.find(({ ini, fin }) => ini && fin && ini <= fecha && fecha <= fin)?.per
    : undefined;
}

/** Quien viene de un parte de campo llega a su mes, con su partida elegida. */
function useLineaPedida(periodo: PeriodoAvances | null): string | null {
  const { fecha, par } = useEstado(e => e.params);
  const elegir = useElegirPeriodo();
  const suyo = usePeriodoPedido();
  // Una vez: después se puede mirar otro mes.
  const atendida = useRef<unknown>(null);
  // Waits until the period for the date is known, since the period list can arrive later than the
  // parameters. The date is marked as handled before the change is requested, so the renders that
  // follow do not pull the user back to it. A different date in the parameters triggers it again.
  useEffect(() => {
    if (!suyo || atendida.current === fecha) return;
    atendida.current = fecha;
    if (suyo !== periodo?.per) void elegir(suyo);
  }, [suyo, fecha, periodo, elegir]);
  // The partida is looked up by code in the period now on screen, so the result can change when
  // the month does; it is null if the code is not there.
  return typeof fecha !== "string" ? null : (periodo?.lineas.find(({ cod }) => cod === par)?.id ?? null);
}

/**
 * A month of "#N/A" becomes blank and the filter drops it along with its separator: period 3,
 * closed, reads "Período 3 · Cerrado".
 */
const subtitulo = ({ per, mes, estado }: PeriodoAvances): string =>
  [`Período ${per}`, mes === "#N/A" ? "" : mes, estado].filter(Boolean).join(" · ");

/**
 * The link to approve follows the period's own count of drafts, whereas the header button counts
 * the pending registros line by line, so the two need not agree.
 */
const BandaPeriodo = ({ periodo, aprueba }: { periodo: PeriodoAvances; aprueba: boolean }) => {
  const { per, ini, fin, estado, cerrado, borradores, sinPartida } = periodo;
  return (
    <p className="banda">
      <span>
        <b>Período {per}</b>
        {ini && fin && ` · del ${fechaCorta(ini)} al ${fechaCorta(fin)}`} · {estado}
        {cerrado && ": cifras conservadas en el cierre"}
      </span>
      {borradores > 0 && <span className="est-rev">{textoBorradores(borradores, cerrado)}</span>}
      {borradores > 0 && aprueba && (
        // Junto a la hoja: con el teclado se aprueba el mes sin recorrer la cabecera.
        <button type="button" className="enlace" onClick={aprobarPeriodo}>
          Aprobar todos
        </button>
      )}
      {sinPartida > 0 && <span className="est-rev">{textoSinPartida(sinPartida)}</span>}
    </p>
  );
};
