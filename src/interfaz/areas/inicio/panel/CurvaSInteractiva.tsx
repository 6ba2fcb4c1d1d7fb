// La curva S con sus controles, el resumen del corte y la tira de desviaciones por período.

import { type DosPlanes, notaDelPlan } from "@marevia/shared/gestion/dos-planes";
import { type ReactNode, useMemo, useState } from "react";
import { Boton } from "../../../kit/Boton";
import { Grafico } from "../../../kit/Grafico";
import { conSigno, formatoNumero } from "../../../nucleo/formato";
import { datosCurvaS, type FilaCalendarioCurva, type FilaCurvaS } from "./curva-s";
import "./curva-s.css";

/**
 * `tablaInicial` and `barrasInicial` are starting values: they are read when the component mounts,
 * and changing them later does not move the switches. `compacto` does take effect on every render.
 */
export interface PropsCurvaS {
  id: string;
  filas: readonly FilaCalendarioCurva[];
  /** 0 si no hay período de corte. */
  corte: number;
  simboloMoneda: string;
  cdVigente: number | null;
  tablaInicial?: boolean;
  barrasInicial?: boolean;
  compacto?: boolean;
  planes?: DosPlanes;
  nota?: ReactNode;
}

/**
 * Null stands for a figure that does not exist, which the texts show as a dash or leave out; 0 is
 * a real value.
 */
type Numero = number | null;
type Escala = "pct" | "monto";

/**
 * With one decimal, anything nearer to zero than this would be printed as 0.0, so it is described
 * as on time instead of being given a sign.
 */
const EN_FECHA_SEMANAS = 0.05;
/**
 * Tolerance for residues of floating-point subtraction. Without it a cell that reads as zero could
 * be coloured as a delay.
 */
const CERO = 1e-6;
/**
 * Applies strictly: 79.9 is highlighted and 80 is not.
 */
const IA_MINIMO = 80;

const pctOGuion = (valor: Numero) => (valor === null ? "—" : `${formatoNumero(valor)} %`);

// ——— Resumen del corte ———

interface PropsDato {
  rotulo: string;
  valor: string;
  clase?: string;
  lado?: string;
}

const Dato = ({ rotulo, valor, clase, lado }: PropsDato) => (
  <div>
    <dt>{rotulo}</dt>
    <dd>
      <b className={clase}>{valor}</b> {lado && <span>{lado}</span>}
    </dd>
  </div>
);

/**
 * Null gives a dash, −0.04 counts as on time, and −1.3 is written in weeks with its sign.
 */
function textoRitmo(semanas: Numero): string {
  if (semanas === null) return "—";
  return Math.abs(semanas) < EN_FECHA_SEMANAS ? "En fecha (0.0 sem)" : `${conSigno(semanas, 1)} sem`;
}

/**
 * Shows the four figures of the cut row. A missing amount returns undefined rather than a dash, so
 * that the side text disappears and the main value alone carries the dash.
 */
function ResumenCorte({ fila, simbolo }: { fila: FilaCurvaS; simbolo: string }) {
  const { etiqueta, progPct, progAcum, valPct, valAcum, desvPtsPct, desvMonto, ritmoSemanas, iaPct } = fila;
  const monto = (valor: Numero) => (valor === null ? undefined : `${simbolo} ${formatoNumero(valor)}`);
  // Zero counts as good and null gets no colour. The class for a bad value is a parameter because
  // a negative deviation is an error, while a negative rhythm uses a milder mark.
  const bueno = (valor: Numero, malo: string) => (valor === null ? undefined : valor >= 0 ? "est-ok" : malo);
  return (
    <dl className="curva-resumen">
      <Dato rotulo={`Corte (${etiqueta}) · Programado`} valor={pctOGuion(progPct)} lado={monto(progAcum)} />
      <Dato rotulo="Valorizado acumulado (EV)" valor={pctOGuion(valPct)} lado={monto(valAcum)} />
      <Dato
        rotulo="Desviación Δ (Real − Prog.)"
        valor={desvPtsPct === null ? "—" : `${conSigno(desvPtsPct)} puntos`}
        clase={bueno(desvPtsPct, "est-err")}
        lado={desvMonto === null ? undefined : `(${simbolo} ${conSigno(desvMonto)})`}
      />
      <Dato
        rotulo="Ritmo equivalente en plazo"
        valor={textoRitmo(ritmoSemanas)}
        clase={bueno(ritmoSemanas, "est-rev")}
        lado={iaPct === null ? undefined : `IA ${formatoNumero(iaPct, 1)} %`}
      />
    </dl>
  );
}

// ——— Tira por período ———

interface Celda {
  texto: string;
  clase?: string;
}

interface FilaTira {
  rotulo: string;
  negrita?: boolean;
  celda: (fila: FilaCurvaS) => Celda;
}

/**
 * Describes the rows of the strip as a label plus a function that turns a period into a cell.
 * Scale, currency symbol and costs are captured here, so Tira just walks rows and periods without
 * knowing which figure it is printing.
 */
function filasTira(escala: Escala, simbolo: string, conCostos: boolean): FilaTira[] {
  const enPct = escala === "pct";
  // Receives the amount field and the percentage field of the same concept and reads one or the
  // other by scale. For "Programado parcial" that is `progParcialPct` in percentages and
  // `progParcial` in money.
  const cifra = (rotulo: string, monto: keyof FilaCurvaS, pct: keyof FilaCurvaS, negrita = false) => ({
    rotulo,
    negrita,
    celda: (fila: FilaCurvaS): Celda => {
      // The cast hides that `keyof FilaCurvaS` also admits text fields such as `etiqueta`; calls
      // to `cifra` must name numeric ones.
      const valor = fila[enPct ? pct : monto] as Numero;
      if (valor === null) return { texto: "—" };
      return { texto: enPct ? `${formatoNumero(valor)} %` : `${simbolo} ${formatoNumero(valor)}` };
    },
  });
  const desviacion = (fila: FilaCurvaS): Celda => {
    const valor = enPct ? fila.desvPtsPct : fila.desvMonto;
    if (valor === null) return { texto: "—" };
    // Within the tolerance there is no class, so 0.0000004 stays neutral. The same limit serves
    // for points and for money.
    const clase = valor < -CERO ? "mal" : valor > CERO ? "bien" : undefined;
    return { texto: enPct ? `${conSigno(valor)} pts` : `${simbolo} ${conSigno(valor)}`, clase };
  };
  // The two figures are independent: with an index of 92.5 and no rhythm the brackets are left
  // out, and with no index a dash can still be followed by the weeks. It reads the same in both
  // scales.
  const indice = ({ iaPct, ritmoSemanas }: FilaCurvaS): Celda => ({
    texto:
      (iaPct === null ? "—" : `${formatoNumero(iaPct, 1)} %`) +
      (ritmoSemanas === null ? "" : ` (${conSigno(ritmoSemanas, 1)}s)`),
    clase: iaPct !== null && iaPct < IA_MINIMO ? "atencion" : undefined,
  });
  // The label is also the row key in the table, so it must be unique. The cost row is spread in
  // conditionally to keep its place after the valued figures.
  return [
    cifra("Programado parcial", "progParcial", "progParcialPct"),
    cifra("Programado acum. (PV)", "progAcum", "progPct", true),
    cifra("Valorizado parcial", "valParcial", "valParcialPct"),
    cifra("Valorizado acum. (EV)", "valAcum", "valPct", true),
    ...(conCostos ? [cifra("Costo real acum. (AC)", "costoAcum", "costoPct")] : []),
    { rotulo: "Desviación Δ (EV − PV)", celda: desviacion },
    { rotulo: "Índice IA (EV ÷ PV) · Ritmo", celda: indice },
  ];
}

interface PropsTira {
  resumen: readonly FilaCurvaS[];
  corte: number;
  escala: Escala;
  simbolo: string;
  conCostos: boolean;
}

/**
 * Draws concepts down and periods across. Header and body go through the same `resumen`, which
 * keeps the columns aligned; the column whose `per` equals the cut gets the star and its own
 * class.
 */
const Tira = ({ resumen, corte, escala, simbolo, conCostos }: PropsTira) => (
  <div className="curva-tira">
    <table className="tabla">
      <thead>
        <tr>
          <th>Concepto ({escala === "pct" ? "% CD vigente" : simbolo})</th>
          {resumen.map(({ per, etiqueta }) => (
            <th key={per} className={per === corte ? "num corte" : "num"}>
              P{per} · {etiqueta}
              {per === corte && " ★"}
            </th>
          ))}
        </tr>
      </thead>
      <tbody>
        {filasTira(escala, simbolo, conCostos).map(({ rotulo, negrita, celda }) => (
          <tr key={rotulo} className={negrita ? "fuerte" : undefined}>
            <th scope="row">{rotulo}</th>
            {resumen.map(fila => {
              const { texto, clase } = celda(fila);
              return (
                <td key={fila.per} className={clase ? `num ${clase}` : "num"}>
                  {texto}
                </td>
              );
            })}
          </tr>
        ))}
      </tbody>
    </table>
  </div>
);

// ——— La curva ———

interface PropsPulsador {
  pulsado: boolean;
  alPulsar: () => void;
  title?: string;
  children: ReactNode;
}

const Pulsador = ({ pulsado, alPulsar, title, children }: PropsPulsador) => (
  <Boton chico presionado={pulsado} title={title} onClick={alPulsar}>
    {children}
  </Boton>
);

/**
 * Keeps the four switches and passes three of them to datosCurvaS, which returns the chart data,
 * the table rows and the cut row together. The chart and the strip therefore share one scale and
 * one calculation.
 */
export function CurvaSInteractiva(props: PropsCurvaS) {
  const { id, filas, corte, cdVigente, simboloMoneda: simbolo, planes } = props;
  const { tablaInicial = true, barrasInicial = true, compacto = false } = props;
  const [escala, fijarEscala] = useState<Escala>("pct");
  const [barras, fijarBarras] = useState(barrasInicial);
  const [costo, fijarCosto] = useState(false);
  // Not an input to the calculation: it just shows or hides the strip, so toggling it does not
  // recompute the curve.
  const [tabla, fijarTabla] = useState(tablaInicial);

  // The dependencies must list everything passed to datosCurvaS, or a switch would change its look
  // without changing the chart. `filas` is compared by reference: a caller that builds a new array
  // on each render makes the calculation run again every time.
  const { grafico, resumen, filaCorte, tieneCostos } = useMemo(
    () => datosCurvaS(filas, corte, cdVigente, { escala, barrasParciales: barras, incluirCostoReal: costo }),
    [filas, corte, cdVigente, escala, barras, costo],
  );

  // Built here but handed to the chart as its `acciones`, so the buttons are drawn by Grafico
  // while their state lives in this component.
  const controles = (
    <>
      <fieldset className="segmentos" aria-label="Escala de la Curva S">
        <Pulsador pulsado={escala === "pct"} alPulsar={() => fijarEscala("pct")}>
          % Avance
        </Pulsador>
        <Pulsador pulsado={escala === "monto"} alPulsar={() => fijarEscala("monto")}>
          {simbolo} Monto
        </Pulsador>
      </fieldset>
      <Pulsador
        pulsado={barras}
        alPulsar={() => fijarBarras(!barras)}
        title="Mostrar u ocultar barras de avance parcial mensual"
      >
        Barras mes
      </Pulsador>
      <Pulsador
        pulsado={costo}
        alPulsar={() => fijarCosto(!costo)}
        title="Superponer curva de Costo Real acumulado devengado al corte (AC)"
      >
        + Costo real
      </Pulsador>
      <Pulsador
        pulsado={tabla}
        alPulsar={() => fijarTabla(!tabla)}
        title="Mostrar u ocultar tira horizontal de seguimiento y desviación debajo del gráfico"
      >
        Tabla Δ
      </Pulsador>
    </>
  );

  // The chart takes the cut as a zero-based position, so cut 3 is passed as 2, and 0 becomes
  // undefined to draw no mark. The compact form drops the summary and lowers the chart from 280 to
  // 220, but keeps the controls. The strip includes the cost row if the switch is on or the data
  // reports costs, even with the cost curve hidden.
  return (
    <div className="curva-s">
      {filaCorte && !compacto && <ResumenCorte fila={filaCorte} simbolo={simbolo} />}
      <Grafico
        id={id}
        tipo="linea"
        datos={grafico}
        unidad={escala === "pct" ? "%" : simbolo}
        corte={corte > 0 ? corte - 1 : undefined}
        acciones={controles}
        altura={compacto ? 220 : 280}
      />
      {planes && (
        <p className="bloque-nota">
          {notaDelPlan("contrato", planes)} {props.nota}
        </p>
      )}
      {tabla && resumen.length > 0 && (
        <Tira
          resumen={resumen}
          corte={corte}
          escala={escala}
          simbolo={simbolo}
          conCostos={costo || tieneCostos}
        />
      )}
    </div>
  );
}
