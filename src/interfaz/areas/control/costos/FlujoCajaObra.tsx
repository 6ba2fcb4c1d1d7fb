// El dinero que entra y sale de la obra, mes a mes: lo previsto y lo real hasta el corte.

import { useMemo } from "react";
import type { Vistas } from "../../../../respuestas";
import { Grafico } from "../../../kit/Grafico";
import { type ColumnaTramos, TablaTramos } from "../../../kit/TablaTramos";
import { TarjetaKpi } from "../../../kit/TarjetaKpi";
import { conSigno, numeroOGuion } from "../../../nucleo/formato";
import "./costos.css";

type Flujo = Vistas["costos"]["flujoCaja"];
type Periodo = Flujo["periodos"][number];

/**
 * Zero takes the favourable colour, since the test is strictly below zero.
 */
const claseSigno = (valor: number) => (valor < 0 ? "neg" : "costos-favor");

/** Un saldo o una variación: con su signo y su color. */
function ConSigno({ valor, moneda }: { valor: number | null; moneda?: string }) {
  // Null means there is no figure, so it shows a plain dash without colour; a real 0 goes on and
  // is formatted as an amount.
  if (valor === null) return <>—</>;
  const signo = conSigno(valor);
  // El signo va delante del símbolo: +S/ 10.00.
  const texto = moneda ? signo.replace(/^([+-]?)/, `$1${moneda} `) : signo;
  return <span className={claseSigno(valor)}>{texto}</span>;
}

interface Fila {
  id: string;
  rotulo: string;
  /**
   * The type admits every key of a period, including the month name. FILAS must name amount
   * fields, because the cell renderer casts whatever it reads to a number or null.
   */
  campo: keyof Periodo;
  conSigno?: boolean;
}

const FILAS: readonly Fila[] = [
  { id: "ip", rotulo: "Ingresos previstos", campo: "ingPrevisto" },
  { id: "ir", rotulo: "Ingresos reales cobrados", campo: "ingReal" },
  { id: "ep", rotulo: "Egresos previstos (CD+GG)", campo: "egrPrevisto" },
  { id: "er", rotulo: "Egresos reales (Costos)", campo: "egrReal" },
  { id: "ap", rotulo: "Saldo acum. previsto", campo: "acumPrevisto" },
  { id: "ar", rotulo: "Saldo acum. real", campo: "acumReal", conSigno: true },
  { id: "va", rotulo: "Variación acum. (Real − Ppto)", campo: "variacionAcum", conSigno: true },
];

/**
 * The table is turned on its side: concepts are rows and periods are columns. Each period column
 * keeps its own period, and the row tells it which field to read. In the column for period 3, the
 * row "ar" reads that period's acumReal and shows it with sign and colour.
 */
const columnasDe = (periodos: readonly Periodo[]): ColumnaTramos<Fila>[] => [
  { titulo: "Concepto", campo: "rotulo", ancho: 210, crecer: true },
  ...periodos.map(periodo => ({
    titulo: `P${periodo.per} · ${periodo.mes}`,
    num: true,
    ancho: 112,
    celda: ({ campo, conSigno: signo }: Fila) => {
      const valor = periodo[campo] as number | null;
      return signo ? <ConSigno valor={valor} /> : numeroOGuion(valor);
    },
  })),
];

/**
 * Shows the totals at the cut-off as they come in the data; it does not add up the periods. Totals
 * of income and expense use the plain amount, while balances and variations use the signed form.
 */
function Tarjetas({ flujo, moneda }: PropsFlujo) {
  const monto = (valor: number) => `${moneda} ${numeroOGuion(valor)}`;
  const previsto = (valor: number) => `Previsto: ${monto(valor)}`;
  // Repeats the symbol placement of ConSigno as plain text, because this value goes inside a
  // template string, where a React element would not render.
  const saldoPrevisto = conSigno(flujo.saldoAcumPrevistoAlCorte).replace(/^([+-]?)/, `$1${moneda} `);
  return (
    <div className="costos-tarjetas">
      <TarjetaKpi
        etq="Ingresos al corte (Real / Previsto)"
        valor={monto(flujo.totalIngRealAlCorte)}
        sub={previsto(flujo.totalIngPrevistoAlCorte)}
      />
      <TarjetaKpi
        etq="Egresos al corte (Real / Previsto)"
        valor={monto(flujo.totalEgrRealAlCorte)}
        sub={previsto(flujo.totalEgrPrevistoAlCorte)}
      />
      <TarjetaKpi
        etq="Saldo de caja acumulado real"
        valor={<ConSigno valor={flujo.saldoAcumRealAlCorte} moneda={moneda} />}
        sub={`Previsto: ${saldoPrevisto}`}
      />
      <TarjetaKpi
        etq="Variación acumulada (Real − Ppto)"
        valor={<ConSigno valor={flujo.variacionAcumAlCorte} moneda={moneda} />}
        sub={`Corte en P${flujo.corte || 1}`}
      />
    </div>
  );
}

interface PropsFlujo {
  flujo: Flujo;
  /** Símbolo de la moneda de la obra. */
  moneda: string;
}

export function FlujoCajaObra({ flujo, moneda }: PropsFlujo) {
  // The chart receives corte minus one, held at zero, to turn a period number into a position:
  // period 3 gives 2, and both 1 and 0 give 0.
  const { periodos, corte } = flujo;
  // The hook comes before the empty-list return so that it runs on every render. Keying it on
  // periodos keeps the same column array until the periods change.
  const columnas = useMemo(() => columnasDe(periodos), [periodos]);
  // Without periods there is nothing to project, so a note on what to configure replaces the
  // cards, the chart and the table.
  if (periodos.length === 0)
    return (
      <p className="bloque-nota">
        Configure fecha de inicio, plazo y presupuesto para proyectar el flujo de caja de la obra.
      </p>
    );
  // Gives one value per period in list order. The categories and the four series are built with
  // it, which keeps each point under its month.
  const valores = (campo: keyof Periodo) => periodos.map(periodo => periodo[campo]);
  return (
    <section className="bloque costos-flujo">
      <Tarjetas flujo={flujo} moneda={moneda} />
      <Grafico
        id="flujo-caja"
        tipo="linea"
        altura={200}
        unidad={moneda}
        corte={Math.max(0, corte - 1)}
        datos={{
          titulo: "Flujo de caja de obra · Presupuestado vs. Ejecutado",
          categorias: valores("mes"),
          series: [
            {
              nombre: "Ingreso real mes",
              valores: valores("ingReal"),
              color: "--g-ejecutado",
              estilo: "barra",
            },
            { nombre: "Egreso real mes", valores: valores("egrReal"), color: "--g-costo", estilo: "barra" },
            {
              nombre: "Saldo acum. previsto",
              valores: valores("acumPrevisto"),
              color: "--g-programado",
              estilo: "linea",
              punteada: true,
            },
            {
              nombre: "Saldo acum. real",
              valores: valores("acumReal"),
              color: "--g-ejecutado",
              estilo: "linea",
            },
          ],
        }}
      />
      <h3 className="costos-titulo">Flujo de caja ({moneda})</h3>
      <TablaTramos rotulo={`Flujo de caja (${moneda})`} columnas={columnas} filas={FILAS} fijas={1} />
    </section>
  );
}
