// Lo programado frente a lo valorizado en el período de corte, y los capítulos que explican la diferencia.

import { Progreso } from "../../../kit/Progreso";
import { navegarA } from "../../../nucleo/estado";
import { conSigno, formatoMoneda, formatoNumero } from "../../../nucleo/formato";
import type { FilaCurvaS } from "./curva-s";
import type { HojaPanel, ImpactoCapitulo } from "./datos";
import { KpiMotor } from "./Tarjetas";

/**
 * A null percentage is written as a dash while the bar is drawn at 0. The dash is what tells "no
 * data" from a real 0 %.
 */
const Barra = ({ rotulo, pct, ejecutado }: { rotulo: string; pct: number | null; ejecutado?: boolean }) => (
  <div className="corte-barra">
    <span>{rotulo}</span>
    <b>{pct === null ? "—" : `${formatoNumero(pct)} %`}</b>
    <Progreso rotulo={rotulo} valor={pct ?? 0} tono={ejecutado ? "ejecutado" : undefined} />
  </div>
);

/**
 * Negative points mean behind plan. The sign is turned into words and the figure shown without it:
 * −2.5 reads as 2.5 points below, in the error style.
 */
function Desviacion({ puntos, capitulo }: { puntos: number; capitulo: ImpactoCapitulo | undefined }) {
  if (puntos === 0) return <p className="est-ok">Avance conforme al plan</p>;
  // The chapter is named only when the obra is behind. Ahead of plan `capitulo` is ignored, since
  // it stands for the largest delay.
  const atrasado = puntos < 0;
  return (
    <>
      <p className={atrasado ? "est-err" : "est-ok"}>
        {formatoNumero(Math.abs(puntos))} puntos {atrasado ? "por debajo" : "por encima"} del plan
      </p>
      {atrasado && capitulo && (
        <p>
          Mayor atraso en {capitulo.titulo} ({formatoNumero(capitulo.impactoGlobalPts)} puntos).
        </p>
      )}
    </>
  );
}

export const SIN_PROGRAMA = "Sin programa para comparar";

export interface PropsAvance {
  /**
   * Null when there is no row for the cut: both bars show a dash and the deviation is left out.
   */
  fila: FilaCurvaS | null;
  /** El capítulo que más atrasa la obra. */
  capitulo: ImpactoCapitulo | undefined;
  /** Con cuál se compara lo valorizado. */
  programa: string | null;
  kpis: HojaPanel["kpis"];
  moneda: string;
}

/**
 * Puts the programmed and valued percentages one above the other and then explains their
 * difference. The "no programme" text depends on a row whose `progPct` is exactly null; with no
 * row at all the optional access gives undefined and `programa` is shown. The `typeof` test before
 * Desviacion rules out null and undefined together, while letting 0 through, which has its own
 * message.
 */
export const AvanceAlCorte = ({ fila, capitulo, programa, kpis, moneda }: PropsAvance) => (
  <section className="avance-corte">
    <h3>
      Avance al corte <span>{fila?.etiqueta}</span>
    </h3>
    <Barra rotulo="Programado" pct={fila?.progPct ?? null} />
    <Barra rotulo="Valorizado" pct={fila?.valPct ?? null} ejecutado />
    <p className="tenue">{fila?.progPct === null ? SIN_PROGRAMA : programa}</p>
    {typeof fila?.desvPtsPct === "number" && <Desviacion puntos={fila.desvPtsPct} capitulo={capitulo} />}
    <KpiMotor id="cpi" etq="Índice de costo (CPI)" formato="indice" kpis={kpis} moneda={moneda} />
    <button type="button" className="enlace" onClick={() => navegarA("calendario")}>
      Ver calendario y curva S →
    </button>
  </section>
);

/**
 * Null becomes a dash so that a missing figure is not mistaken for 0 %.
 */
const pct1 = (valor: number | null) => (valor === null ? "—" : `${formatoNumero(valor, 1)} %`);
/**
 * Half-width of the neutral band, in points. With strict comparisons, −0.05 and 0.05 themselves
 * stay uncoloured; −0.2 is marked as a delay and 0.2 as an advance.
 */
const SIN_IMPACTO = 0.05;
const claseImpacto = (puntos: number) =>
  puntos < -SIN_IMPACTO ? "num est-err" : puntos > SIN_IMPACTO ? "num est-ok" : "num";

/**
 * Yields `false` for an empty list, which React renders as nothing, heading included. The figures
 * arrive already calculated and are just formatted here. By the formula in the text, a chapter
 * weighing 20 % with a deviation of −10 % would contribute −2 points.
 */
export const ImpactoCapitulos = ({
  capitulos,
  moneda,
}: {
  /**
   * Rows keep the order received, so any sorting by impact has to be done before. `clave` must not
   * repeat, because it is the row key.
   */
  capitulos: readonly ImpactoCapitulo[];
  moneda: string;
}) =>
  capitulos.length > 0 && (
    <section>
      <h2>Impacto ponderado por capítulo en la Curva S al corte</h2>
      <p className="tenue">
        Peso (%) × Desviación capítulo (%) = Puntos de atraso o adelanto sobre el CD vigente
      </p>
      <div className="panel-tabla">
        <table className="tabla">
          <thead>
            <tr>
              <th>Capítulo</th>
              <th className="num">CD vigente</th>
              <th className="num">Peso (%)</th>
              <th className="num">Prog. corte (%)</th>
              <th className="num">Valoriz. corte (%)</th>
              <th className="num">Desv. capítulo</th>
              <th className="num">Impacto en Curva S</th>
            </tr>
          </thead>
          <tbody>
            {capitulos.map(capitulo => (
              <tr key={capitulo.clave}>
                <th scope="row">{capitulo.titulo}</th>
                <td className="num justa">{formatoMoneda(capitulo.cdVigente, moneda)}</td>
                <td className="num">{pct1(capitulo.pesoPct)}</td>
                <td className="num">{pct1(capitulo.progPct)}</td>
                <td className="num">{pct1(capitulo.valPct)}</td>
                <td className="num">
                  {capitulo.desvCapPct === null ? "—" : `${conSigno(capitulo.desvCapPct, 1)} %`}
                </td>
                <td className={claseImpacto(capitulo.impactoGlobalPts)}>
                  <b>{conSigno(capitulo.impactoGlobalPts)} puntos</b>
                </td>
              </tr>
            ))}
          </tbody>
        </table>
      </div>
    </section>
  );
