// La obra al período de corte, en una pantalla; y, mientras no esté lista para valorizarse, qué le falta.

import { simboloMoneda } from "@marevia/shared/texto/moneda";
import { type ReactNode, useMemo, useState } from "react";
import { Boton } from "../../../kit/Boton";
import { BotonIa } from "../../../kit/BotonIa";
import { CabeceraPantalla } from "../../../kit/CabeceraPantalla";
import { Grafico } from "../../../kit/Grafico";
import { Icono } from "../../../kit/Icono";
import { navegarA, pedirIa, useEstado } from "../../../nucleo/estado";
import { fechaCorta, formatoNumero, textoConteo } from "../../../nucleo/formato";
import { textoPantalla } from "../../../nucleo/palabras";
import { exportarPdf } from "../../../nucleo/peticiones";
import { useCabeceraVista, useVista } from "../../../nucleo/vistas";
import { EsperaVista } from "../../../tabla/EsperaVista";
import { AvanceAlCorte, ImpactoCapitulos, SIN_PROGRAMA } from "./AvanceAlCorte";
import { CurvaSInteractiva } from "./CurvaSInteractiva";
import { datosCurvaS } from "./curva-s";
import type { DatosPanel, ImpactoCapitulo } from "./datos";
import { PrimerosPasos } from "./PrimerosPasos";
import { KpisContractuales, TarjetasPrincipales, TarjetasSubpresupuesto } from "./Tarjetas";
import "./panel.css";

/**
 * Option value that stands for no filter. PantallaPanel compares against it and asks the view with
 * empty parameters, so the asterisk itself is not sent as a subp code.
 */
const TODA_LA_OBRA = "*";

/**
 * A button rather than an anchor, because the move to another screen goes through navegarA and
 * there is no URL to put in an href.
 */
const Enlace = ({ pantalla, children }: { pantalla: string; children: ReactNode }) => (
  <button type="button" className="enlace" onClick={() => navegarA(pantalla)}>
    {children}
  </button>
);

const Alerta = ({ children }: { children: ReactNode }) => (
  <p className="panel-alerta">
    <Icono n="alerta" />
    <span>{children}</span>
  </p>
);

/**
 * The first two notices exclude each other: while the configuration is incomplete, the blocking
 * checks are not mentioned even if there are some. The delay notice is decided separately and can
 * appear beside either one; it goes away once the contract data mark the work as received.
 */
function Alertas({ datos }: { datos: DatosPanel }) {
  const { _cab, config, contractual, revisionBloqueos } = datos;
  // The count may arrive as something other than a number. It then counts as 0, which hides the
  // notice instead of printing a non-numeric value in the sentence.
  const bloqueos = typeof revisionBloqueos === "number" ? revisionBloqueos : 0;
  // Both the delay flag and a numeric day count are needed; with either one absent the result is 0
  // and the delay notice is not shown.
  const diasAtraso = config.atraso && typeof config.diasAtraso === "number" ? config.diasAtraso : 0;
  return (
    <>
      {!_cab.configOk ? (
        <Alerta>
          Falta completar la configuración del proyecto. <Enlace pantalla="proyecto">Abrir Proyecto</Enlace>
        </Alerta>
      ) : (
        bloqueos > 0 && (
          <Alerta>
            {formatoNumero(bloqueos, 0)} {bloqueos === 1 ? "comprobación bloquea" : "comprobaciones bloquean"}{" "}
            el cierre del período. <Enlace pantalla="revision">Abrir Revisión</Enlace>
          </Alerta>
        )
      )}
      {diasAtraso > 0 && !contractual?.recibida && (
        <Alerta>
          Obra atrasada: {textoConteo(diasAtraso, "día", "días")} después del término vigente
          {config.fin && ` (${fechaCorta(config.fin)})`}. Solo una ampliación aprobada cambia el plazo.{" "}
          <Enlace pantalla="ampliaciones">Ampliaciones de plazo</Enlace>
        </Alerta>
      )}
    </>
  );
}

/**
 * The choice lives in PantallaPanel because it changes the view request; the filter just shows it
 * and reports the new code.
 */
interface PropsFiltro {
  subpresupuestos: DatosPanel["subpresupuestos"];
  elegido: string;
  elegir: (cod: string) => void;
}

const FiltroSubpresupuesto = ({ subpresupuestos, elegido, elegir }: PropsFiltro) => (
  <label className="panel-filtro">
    Subpresupuesto
    <select value={elegido} onChange={evento => elegir(evento.target.value)}>
      <option value={TODA_LA_OBRA}>Toda la obra</option>
      {subpresupuestos.map(({ cod, desc, doc }) => (
        <option key={cod} value={cod}>
          {cod} · {desc}
          {doc && ` (${doc})`}
        </option>
      ))}
    </select>
  </label>
);

const PEDIDO_IA =
  "Revise el avance al corte e identifique las partidas con mayor desfase. Indique la fuente y los datos pendientes.";

/**
 * Receives the most delayed chapter, or undefined when none is behind, and that changes the advice
 * on screen. The request sent by the button is the same fixed text in both cases.
 */
function Asistente({ atrasado }: { atrasado: ImpactoCapitulo | undefined }) {
  // Just an explicit false hides the assistant; a project whose setting is undefined still shows
  // it.
  const activo = useEstado(({ obra }) => obra.iaActiva !== false);
  return (
    activo && (
      <section className="panel-ia">
        <Icono n="ia" t={18} />
        <div>
          <h3>Asistente IA</h3>
          <p>
            {atrasado
              ? `Revise las partidas de ${atrasado.titulo} y contraste el avance con la programación del período.`
              : "Revise los indicadores y los controles del período antes de cerrar."}
          </p>
        </div>
        <BotonIa onClick={() => pedirIa(PEDIDO_IA)}>Revisar avance</BotonIa>
      </section>
    )
  );
}

/**
 * Takes the cutoff row from datosCurvaS and derives from it the programmed caption, the chapter
 * order and the delayed chapter, so the cards, the cutoff summary and the assistant agree. With a
 * subpresupuesto chosen, its own cards and chapters come first and the figures for the whole work
 * follow under their own heading; without one, the chapter table goes below the curve.
 */
function Indicadores({ datos }: { datos: DatosPanel }) {
  const {
    _cab,
    panel,
    calendarioCurva,
    cdVigente,
    subpPanel,
    impactoCapitulos,
    contractual,
    kpiGg,
    programa,
  } = datos;
  const { moneda } = _cab;
  const simbolo = simboloMoneda({ moneda });
  // A missing cutoff becomes 0, the value datosCurvaS reads as no cutoff at all.
  const corte = _cab.corte ?? 0;
  // Periods count from 1 and chart positions from 0: cutoff 3 marks position 2. With cutoff 0 the
  // position is undefined, which avoids handing the charts a -1.
  const posicionCorte = corte > 0 ? corte - 1 : undefined;
  // Just the cutoff row is used here; CurvaSInteractiva receives the calendar rows and the cutoff
  // directly. The memo avoids summarising the calendar again on renders that leave these three
  // inputs unchanged.
  const { filaCorte } = useMemo(
    () => datosCurvaS(calendarioCurva, corte, cdVigente),
    [calendarioCurva, corte, cdVigente],
  );
  // The strict comparison matters: with no cutoff row the left side is undefined, not null, so a
  // project without a cutoff is not reported as lacking a programme.
  const sinPrograma = filaCorte?.progPct === null;
  // Ascending order puts the largest delay first: impacts of 0.4, -1.2 and -0.3 become -1.2, -0.3,
  // 0.4. toSorted returns a new array, so the view data keep their order. Without a programme the
  // list is empty, as there is nothing to be behind of.
  const capitulos = useMemo(
    () => (sinPrograma ? [] : impactoCapitulos.toSorted((a, b) => a.impactoGlobalPts - b.impactoGlobalPts)),
    [sinPrograma, impactoCapitulos],
  );
  // El motor la redondea más que la curva de al lado.
  const programado = filaCorte?.progPct;
  // Three cases in order: no programme gives the fixed notice, a numeric percentage is written
  // from the cutoff row, and with no row the caption that came with the KPIs stays.
  const avanceSub = sinPrograma
    ? SIN_PROGRAMA
    : typeof programado === "number"
      ? `Programado al corte: ${formatoNumero(programado)}%`
      : panel.kpis.avanceSub;
  // A copy with one caption replaced, so the view data are not altered. TarjetasPrincipales gets
  // this copy, while AvanceAlCorte below still receives the original KPIs.
  const kpis = { ...panel.kpis, avanceSub };
  // Relies on the ascending order above: if the first chapter is not negative, none is. An empty
  // list falls to 0 and gives undefined, as does a work with each chapter on time or ahead.
  const atrasado = (capitulos[0]?.impactoGlobalPts ?? 0) < 0 ? capitulos[0] : undefined;
  // The chart's chapters are renamed because capitulos already names the sorted impact list in
  // this scope.
  const { avance, cdPeriodo, capitulos: porCapitulo, costoTipo } = panel.graficos;

  return (
    <>
      {subpPanel && (
        <>
          <TarjetasSubpresupuesto subp={subpPanel} moneda={moneda} />
          <ImpactoCapitulos
            capitulos={capitulos.filter(({ subp }) => subp === subpPanel.cod)}
            moneda={moneda}
          />
          <h2>Toda la obra</h2>
        </>
      )}
      <TarjetasPrincipales kpis={kpis} moneda={moneda} />
      <div className="panel-curva">
        {calendarioCurva.length > 0 ? (
          <CurvaSInteractiva
            id="avance"
            filas={calendarioCurva}
            corte={corte}
            simboloMoneda={simbolo}
            cdVigente={cdVigente}
            tablaInicial={false}
            barrasInicial={false}
            planes={datos.planes}
            nota={
              <>
                {datos.planes.cronograma && datos.planes.cronograma.puntos < 0 && (
                  <button
                    type="button"
                    className="enlace"
                    onClick={() => navegarA("calendario", { vista: "curva", bloque: "Impacto ponderado" })}
                  >
                    Ver qué frentes se atrasan.
                  </button>
                )}{" "}
                {datos.notaCurva}
              </>
            }
            compacto
          />
        ) : (
          <Grafico id="avance" tipo="linea" datos={avance} unidad={simbolo} corte={posicionCorte} />
        )}
        <AvanceAlCorte
          fila={filaCorte}
          capitulo={atrasado}
          programa={programa}
          kpis={panel.kpis}
          moneda={moneda}
        />
      </div>
      {!subpPanel && <ImpactoCapitulos capitulos={capitulos} moneda={moneda} />}
      <Asistente atrasado={atrasado} />
      <h2>Seguimiento del contrato</h2>
      {contractual && <KpisContractuales contractual={contractual} gastos={kpiGg} moneda={moneda} />}
      <div className="panel-graficos">
        <Grafico id="cd" tipo="columnas" datos={cdPeriodo} unidad={simbolo} corte={posicionCorte} />
        <Grafico id="capitulos" tipo="barras" datos={porCapitulo} unidad={simbolo} />
        <Grafico id="costos" tipo="columna" datos={costoTipo} unidad={simbolo} />
      </div>
    </>
  );
}

/**
 * Loads the view for the chosen subpresupuesto, then shows either the first steps or the
 * indicators under the same heading and notices. The hooks come before the waiting return so that
 * they run in the same order on each render, with or without data.
 */
export function PantallaPanel() {
  const [subp, elegirSubp] = useState(TODA_LA_OBRA);
  // Matters just for a configured work, where the user can go back and forth between steps and
  // indicators. An unconfigured one shows the steps whatever this holds.
  const [verPasos, fijarVerPasos] = useState(false);
  // The parameters follow the selector, so choosing a subpresupuesto changes what is asked of the
  // view instead of filtering data already received.
  const { datos, error, recargar } = useVista("panel", subp === TODA_LA_OBRA ? {} : { subp });
  useCabeceraVista(datos);
  if (!datos) return <EsperaVista titulo="Panel de obra" error={error} recargar={recargar} />;

  const { _cab, panel, pasos, subpresupuestos } = datos;
  // An empty contract list counts as unconfigured even when configOk is true. In that state the
  // steps replace the indicators and no link back is offered.
  const sinConfigurar = !_cab.configOk || _cab.listas.contrato.length === 0;
  return (
    <>
      <CabeceraPantalla titulo="Panel de obra" sub={textoPantalla(panel.titulo)} regla>
        <Boton
          icono="pdf"
          title="Informe del período de corte en PDF (Ctrl+P)"
          onClick={() => exportarPdf("informe")}
        >
          PDF del informe
        </Boton>
      </CabeceraPantalla>
      <div className="panel">
        <Alertas datos={datos} />
        {sinConfigurar || verPasos ? (
          <>
            <PrimerosPasos pasos={pasos} />
            {!sinConfigurar && (
              <button type="button" className="enlace" onClick={() => fijarVerPasos(false)}>
                Volver a los indicadores
              </button>
            )}
          </>
        ) : (
          <>
            {subpresupuestos.length > 0 && (
              <FiltroSubpresupuesto subpresupuestos={subpresupuestos} elegido={subp} elegir={elegirSubp} />
            )}
            <Indicadores datos={datos} />
            {pasos.some(({ hecho }) => !hecho) && (
              <button type="button" className="enlace" onClick={() => fijarVerPasos(true)}>
                Ver primeros pasos
              </button>
            )}
          </>
        )}
      </div>
    </>
  );
}
