// Lo programado de cada partida, mes a mes.

import { simboloMoneda } from "@marevia/shared/texto/moneda";
import { esNumeroFinito } from "@marevia/shared/texto/valor-motivo";
import { AJUSTE_REPROGRAMADO } from "@marevia/shared/valorizacion/titulos-periodo";
import { useEffect, useMemo, useState } from "react";
import { Bloque } from "../../../kit/Bloque";
import { type ColumnaTramos, TablaTramos } from "../../../kit/TablaTramos";
import { formatoNumero, formatoPorcentaje } from "../../../nucleo/formato";
import { claseFilaTitulo } from "../../../textos/filas";
import { type DatosPrograma, type FilaGantt, filasGanttMensual, nivelIntensidad } from "./gantt";

/**
 * The first level starts at 0 px; a partida on level 3 is moved in by (3 − 1) × 12 = 24 px.
 */
const SANGRIA_PX = 12;
/** Lo que pide la cifra más larga del pie. */
const anchoMes = (cifras: readonly string[]): number =>
  Math.max(72, 20 + 7.2 * cifras.reduce((largo, cifra) => Math.max(largo, cifra.length), 0));

/** Una fila del pie lleva sus textos ya escritos. */
type FilaPie = { pie: string; textos: readonly string[]; globo: string; avance?: readonly number[] };
/**
 * Budget rows and footer rows go through the same columns. A footer row brings `pie` and `textos`,
 * and the cells use the presence of those fields to tell the two kinds apart.
 */
type Fila = FilaGantt & Partial<FilaPie>;

/**
 * A footer row shows its label and skips the rest. In the others `_tipo` marks a title, whose code
 * goes in bold.
 */
const Partida = ({ _tipo, _nivel, cod, desc, pie }: Fila) =>
  pie ?? (
    <div className="prog-partida" style={{ paddingLeft: (_nivel - 1) * SANGRIA_PX }} title={desc}>
      {_tipo ? <b>{cod}</b> : <span className="prog-cod">{cod}</span>} {desc}
    </div>
  );

/**
 * `i` counts months from 0, while the tooltips show `i + 1`. `escala` is the amount that stands
 * for full intensity.
 */
interface PropsMes {
  fila: Fila;
  i: number;
  escala: number;
  simbolo: string;
}

/**
 * Footer cells come first because they have no `montos` to read: their texts are already
 * formatted, and `avance`, a fraction from 0 to 1, sets the width of the bar behind the text,
 * capped at 100 %.
 */
function Mes({ fila, i, escala, simbolo }: PropsMes) {
  const { textos, globo, avance, montos, activo, cod, _tipo } = fila;
  if (textos) {
    return (
      <span className="prog-pie" title={`${globo}${i + 1}`}>
        {avance && textos[i] && <i style={{ width: `${Math.min(100, avance[i]! * 100)}%` }} />}
        {textos[i]}
      </span>
    );
  }
  // `montos` may be shorter than the months on screen, and a missing month counts as 0.
  const monto = montos[i] ?? 0;
  const texto = monto > 0 ? formatoNumero(monto, 0) : "";
  // Titles carry an empty `activo`, so they must be let through here or their sums would vanish. A
  // partida that is active with amount 0 still gets its bar, without text.
  if (!_tipo && !activo[i]) return null;
  const detalle = `${cod} · P${i + 1}: ${simbolo} ${formatoNumero(monto)}`;
  return _tipo ? (
    <span title={detalle}>{texto}</span>
  ) : (
    <span className="prog-barra" data-nivel={nivelIntensidad(monto / escala)} title={detalle}>
      {texto}
    </span>
  );
}

/** El pie: lo de cada mes, lo acumulado y qué parte del total es. */
function pieDe(meses: DatosPrograma["calendario"]): FilaPie[] {
  // A month without a finite accumulated value counts as 0. The last month shown acts as the
  // total: accumulated 25, 50 and 100 give 0.25, 0.5 and 1.
  const acumulados = meses.map(({ cdpa }) => (esNumeroFinito(cdpa) ? cdpa : 0));
  // With no months or a total of 0, the fractions stay at 0 and the percentage texts are left
  // blank, which avoids dividing by zero.
  const acumulado = acumulados.at(-1) ?? 0;
  const avance = acumulados.map(monto => (acumulado > 0 ? monto / acumulado : 0));
  return [
    {
      pie: "CD programado",
      textos: meses.map(({ cdp }) => (esNumeroFinito(cdp) ? formatoNumero(cdp) : "")),
      globo: "Período ",
    },
    ...(meses.some(({ ajuste }) => ajuste !== 0)
      ? [
          {
            pie: AJUSTE_REPROGRAMADO,
            textos: meses.map(({ ajuste }) => formatoNumero(ajuste)),
            globo: "Ajuste del período ",
          },
        ]
      : []),
    {
      pie: "Acumulado",
      textos: acumulados.map(monto => formatoNumero(monto)),
      globo: "Acumulado al período ",
    },
    {
      pie: "% acumulado",
      textos: avance.map(parte => (acumulado > 0 ? formatoPorcentaje(parte, 1) : "")),
      globo: "Avance programado acumulado al período ",
      avance,
    },
  ];
}

/** Va bajo la grilla: espera a que ella se vea. */
export function GanttMensual({ datos }: { datos: DatosPrograma }) {
  const [visible, mostrar] = useState(false);
  // The frame callback runs before the browser paints, and the timeout set inside it lets that
  // paint go first; only then is the heavier table mounted.
  useEffect(() => {
    let espera: ReturnType<typeof setTimeout> | undefined;
    const cuadro = requestAnimationFrame(() => {
      espera = setTimeout(() => mostrar(true));
    });
    // Either wait may be pending when the component goes away, so both are cancelled. Clearing an
    // undefined timeout does nothing.
    return () => {
      cancelAnimationFrame(cuadro);
      clearTimeout(espera);
    };
  }, []);
  return visible && <Gantt datos={datos} />;
}

function Gantt({ datos }: { datos: DatosPrograma }) {
  const { filas: tramos, titulos, calendario, _cab } = datos;
  const { np, horizonte, corte, periodos, moneda } = _cab;
  // Without `np` no month is shown, and there are never more than `horizonte`.
  const n = Math.min(np ?? 0, horizonte);
  const simbolo = simboloMoneda({ moneda });

  const filas = useMemo(() => filasGanttMensual(tramos, titulos), [tramos, titulos]);
  // Titles are left out because they add up their partidas and would make each bar look pale.
  // Starting at 1 keeps the divisor above zero when nothing is programmed.
  const escala = useMemo(
    () => filas.reduce((mayor, { _tipo, montos }) => (_tipo ? mayor : Math.max(mayor, ...montos)), 1),
    [filas],
  );
  const meses = useMemo(() => calendario.slice(0, n), [calendario, n]);
  const pie = useMemo(() => pieDe(meses), [meses]);
  // One width for all months, taken from the longest footer text: 12 characters ask for 20 + 7.2 ×
  // 12 = 106.4, rounded to 106 px, while 7 characters stay at the minimum of 72.
  const ancho = Math.round(anchoMes(pie.flatMap(({ textos }) => textos)));
  // Con el texto, un recálculo que no cambia los meses deja las mismas columnas y no rehace las filas.
  const cabeza = JSON.stringify(
    meses.map(({ per, mes }) => [mes && mes !== "#N/A" ? mes : `P${per}`, periodos[per - 1]?.estado]),
  );
  // Months are read back from `cabeza` and not from `meses`, so that the memo depends on a string
  // compared by value. The cut-off style wins over the closed one when a period is both.
  const columnas = useMemo(
    (): readonly ColumnaTramos<Fila>[] => [
      { titulo: "Partida", ancho: 260, crecer: true, celda: Partida, clase: "prog-fija" },
      ...(JSON.parse(cabeza) as [string, string | undefined][]).map(([titulo, estado], i) => ({
        titulo,
        ancho,
        num: true,
        ayuda: `Período ${i + 1}${estado === "Cerrado" ? " · cerrado" : ""}`,
        clase: i + 1 === corte ? "prog-corte" : estado === "Cerrado" ? "prog-cerrado" : undefined,
        celda: (fila: Fila) => <Mes fila={fila} i={i} escala={escala} simbolo={simbolo} />,
      })),
    ],
    [cabeza, ancho, corte, escala, simbolo],
  );

  // Placed after the hooks, since their number must not change between renders with and without
  // rows.
  if (filas.length === 0) return null;
  return (
    <Bloque titulo="Programa por meses" simbolo={simbolo}>
      <TablaTramos
        rotulo="Programa por meses"
        columnas={columnas}
        filas={filas}
        fijas={1}
        claseFila={claseFilaTitulo}
        total={pie as Partial<Fila>[]}
      />
      {datos.notaAcumulado && <p className="bloque-nota">{datos.notaAcumulado}</p>}
    </Bloque>
  );
}
