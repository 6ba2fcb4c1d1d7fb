// De los datos de una pantalla a lo que dibuja el lienzo: una sola forma de gráfico en todo el programa.

import {
  BarController,
  BarElement,
  CategoryScale,
  Chart,
  type ChartConfiguration,
  type ChartDataset,
  Legend,
  LinearScale,
  LineController,
  LineElement,
  type Plugin,
  PointElement,
  type Tick,
  Tooltip,
  type TooltipItem,
} from "chart.js";
import { formatoNumero } from "../nucleo/formato";
import {
  ajustarTexto,
  colorConAlfa,
  enDosLineas,
  etiquetaCategoria,
  formatoEje,
  numerosONulos,
  variableCss,
} from "./grafico-textos";

// Chart.js knows only the pieces registered here: a configuration naming another controller or
// scale would throw when its chart is created. Registering Legend also fills in
// Chart.defaults.plugins.legend, which generateLabels reads further down. The cut line is not
// listed because each configuration carries its own copy.
Chart.register(
  BarController,
  BarElement,
  CategoryScale,
  Legend,
  LinearScale,
  LineController,
  LineElement,
  PointElement,
  Tooltip,
);

/**
 * "columnas" is treated as a time series like "linea": same palette, a fifth colour, labels
 * skipped when crowded and the cut line. "columna" shows every label, in up to two lines, and
 * "barras" lies horizontal.
 */
type TipoGrafico = "linea" | "columnas" | "columna" | "barras";

export interface SerieGrafico {
  nombre: string;
  valores: readonly unknown[];
  /** Variable del tema ("--g-costo") o un color. */
  color?: string;
  /** `linea` dibuja una línea; cualquier otro, barras. */
  estilo?: string;
  punteada?: boolean;
  /**
   * Chart.js paints lower numbers in front. Without a value lines get 1 and bars 2, so lines stay
   * visible over bars.
   */
  orden?: number;
}

export interface DatosGrafico {
  titulo: string;
  categorias: readonly unknown[];
  series: readonly SerieGrafico[];
}

export interface Dibujo {
  datos: DatosGrafico;
  tipo: TipoGrafico;
  /** "%" o un símbolo de moneda. */
  unidad?: string;
  /** Categoría del período de corte. */
  corte?: number;
}

const FUENTE = { family: "Inter", size: 11 };
const ANCHO_ROTULO = 200;

/**
 * Used when the theme variable is empty. Each key is also the ending of its variable name: costo
 * is looked up as --g-costo.
 */
const DE_RESERVA = {
  programado: "#64748b",
  ejecutado: "#00897b",
  costo: "#c67430",
  contrato: "#1f56c9",
} as const;
type Papel = keyof typeof DE_RESERVA;

const EN_EL_TIEMPO: readonly Papel[] = ["programado", "ejecutado", "costo", "contrato"];
const PALETAS: Readonly<Record<TipoGrafico, readonly Papel[]>> = {
  barras: ["contrato", "ejecutado", "programado", "costo"],
  columna: ["costo", "contrato", "ejecutado", "programado"],
  linea: EN_EL_TIEMPO,
  columnas: EN_EL_TIEMPO,
};
const QUINTO_COLOR = "#7c3aed";

/**
 * A variable the theme does not define reads as an empty string, so the series falls through to
 * the palette instead of being left without colour.
 */
function colorSerie({ color }: SerieGrafico, i: number, tipo: TipoGrafico): string {
  const elegido = color?.startsWith("--") ? variableCss(color) : color;
  if (elegido) return elegido;
  const conQuinto = tipo === "linea" || tipo === "columnas";
  const paleta = PALETAS[tipo];
  // The extra slot in the modulus is left undefined on purpose and becomes the fifth colour. With
  // "linea", series 4 gives 4 % 5 = 4, past the palette, so it takes QUINTO_COLOR, and series 5
  // starts again at programado. With "barras", series 4 gives 4 % 4 = 0 and repeats contrato.
  const papel = paleta[i % (paleta.length + (conQuinto ? 1 : 0))];
  return papel ? variableCss(`--g-${papel}`) || DE_RESERVA[papel] : QUINTO_COLOR;
}

type Conjunto = ChartDataset<"bar" | "line", (number | null)[]>;

const conjuntoLinea = (serie: SerieGrafico, color: string, punteada: boolean): Conjunto => ({
  type: "line",
  label: serie.nombre,
  data: numerosONulos(serie.valores),
  order: serie.orden ?? 1,
  borderColor: color,
  backgroundColor: color,
  borderWidth: punteada ? 2 : 2.5,
  borderDash: punteada ? [6, 4] : [],
  pointRadius: punteada ? 0 : 3,
  pointHoverRadius: 6,
  pointBackgroundColor: color,
  pointHoverBackgroundColor: color,
  pointBorderColor: variableCss("--bg-superficie"),
  pointHoverBorderColor: variableCss("--bg-superficie"),
  pointBorderWidth: 1.5,
  pointHoverBorderWidth: 1.5,
});

// El redondeo solo alcanza a los lados con borde: el de la base queda recto.
const conjuntoBarras = (serie: SerieGrafico, color: string, mixto: boolean): Conjunto => ({
  type: "bar",
  label: serie.nombre,
  data: numerosONulos(serie.valores),
  order: serie.orden ?? 2,
  backgroundColor: mixto ? colorConAlfa(color, 0.24) : color,
  borderColor: mixto ? colorConAlfa(color, 0.55) : color,
  borderWidth: mixto ? 1 : 0,
  borderRadius: 3,
  maxBarThickness: mixto ? 20 : 24,
});

/** Línea vertical con el rótulo "Corte" sobre el período de corte. */
const pluginLineaCorte = (indice: number | undefined, color: string): Plugin => ({
  id: "lineaCorte",
  afterDatasetsDraw({ ctx, chartArea: { left, right, top, bottom }, scales, data }) {
    // The index may be absent or fall outside the categories; nothing is drawn then.
    if (indice === undefined || indice < 0 || indice >= (data.labels?.length ?? 0)) return;
    const x = scales.x?.getPixelForValue(indice);
    if (x === undefined) return;
    // The context is shared with the rest of the chart: without save and restore, the dashes,
    // colour and font would leak into whatever is painted next.
    ctx.save();
    ctx.strokeStyle = color;
    ctx.lineWidth = 1;
    ctx.setLineDash([3, 3]);
    ctx.beginPath();
    ctx.moveTo(x, top);
    ctx.lineTo(x, bottom);
    ctx.stroke();
    ctx.fillStyle = color;
    ctx.font = "500 11px Inter, sans-serif";
    const ancho = ctx.measureText("Corte").width;
    // The word goes to the right of the line if it fits, otherwise to the left. With right at 400
    // and a width of 30, x = 360 ends at 394 and stays right; x = 380 would end at 414, so it
    // starts at 346. It sits above the plot area, in the 18 pixels that the layout padding
    // reserves when there is a cut.
    ctx.fillText("Corte", x + 4 + ancho <= right ? x + 4 : Math.max(left, x - 4 - ancho), top - 5);
    ctx.restore();
  },
});

function textoMarca(valor: string | number, marcas: readonly Tick[], porcentaje: boolean): string {
  const [primera, segunda] = marcas;
  // The first two marks give the step for the whole axis. With a single mark its own value stands
  // in, and a step of 0 becomes 1 below, so formatoEje receives a positive step. Marks 0, 500,
  // 1000 and 1500 have step 500, and the last reads "1.5 mil".
  const paso = primera && segunda ? segunda.value - primera.value : Number(valor);
  return formatoEje(Number(valor), Math.abs(paso) || 1, porcentaje);
}

/**
 * Zeros count as no data, just like nulls: [0, null] is empty, [0, -3] is not.
 */
export const sinDatos = ({ series }: DatosGrafico): boolean =>
  !series.some(({ valores }) => numerosONulos(valores).some(valor => valor));

export function configurarGrafico({
  datos,
  tipo,
  unidad,
  corte,
}: Dibujo): ChartConfiguration<"bar" | "line"> {
  const { series } = datos;
  const categorias = datos.categorias.map(etiquetaCategoria);
  const horizontal = tipo === "barras";
  // One series with its own estilo is enough to make the chart mixed, which turns its bars
  // translucent and thinner.
  const mixto = series.some(({ estilo }) => estilo !== undefined);
  // A series without estilo follows the chart type, so in "columnas" it is a bar even beside a
  // series marked "linea".
  const deLineas = series.map(({ estilo }) => (estilo === undefined ? tipo === "linea" : estilo === "linea"));
  const soloLineas = deLineas.every(Boolean);
  const porcentaje = unidad === "%";
  const moneda = unidad && !porcentaje ? `${unidad} ` : "";
  // Only horizontal bars show a share of the total, and the total is that of the first series,
  // with nulls adding 0. A value of 50 out of 200 shows 25 % in the tooltip; a total of 0 skips
  // the share and avoids the division.
  const total = horizontal
    ? numerosONulos(series[0]?.valores ?? []).reduce<number>((s, v) => s + (v ?? 0), 0)
    : 0;

  const textoGlobo = ({ dataset, dataIndex }: TooltipItem<"bar" | "line">) => {
    const valor = dataset.data[dataIndex] as number | null;
    const parte =
      total !== 0 && !porcentaje && valor !== null ? ` · ${formatoNumero((valor / total) * 100, 1)} %` : "";
    return `${dataset.label}: ${moneda}${formatoNumero(valor)}${porcentaje ? " %" : ""}${parte}`;
  };

  const ejeValores = {
    beginAtZero: true,
    border: { display: false },
    grid: { color: variableCss("--g-rejilla") },
    ticks: {
      display: !sinDatos(datos),
      maxTicksLimit: 6,
      maxRotation: 0,
      autoSkipPadding: 10,
      color: variableCss("--g-eje"),
      font: FUENTE,
      callback: (valor: string | number, _: number, marcas: Tick[]) => textoMarca(valor, marcas, porcentaje),
    },
  };

  const ejeCategorias = {
    border: { color: variableCss("--g-rejilla") },
    grid: { display: false },
    ticks: {
      color: variableCss("--g-eje"),
      font: FUENTE,
      maxRotation: 0,
      autoSkip: tipo === "linea" || tipo === "columnas",
      autoSkipPadding: 10,
      // This must stay a method and not an arrow function: Chart.js passes the axis as `this`, and
      // its width is what sets the room for each label.
      callback(this: { width: number }, _: string | number, i: number) {
        const texto = categorias[i] ?? "";
        const ajustar = (linea: string, ancho: number) => ajustarTexto(linea, ancho, { tamano: FUENTE.size });
        if (horizontal) return ajustar(texto, ANCHO_ROTULO);
        if (tipo !== "columna") return texto;
        // Sin pisar el rótulo de al lado.
        return [enDosLineas(texto)].flat().map(linea => ajustar(linea, this.width / categorias.length - 1));
      },
    },
    ...(horizontal && {
      // Replaces the width Chart.js worked out with a fixed 218 pixels: the 200 to which labels
      // are trimmed, plus 18 to spare. Change the trimming and this width together.
      afterFit: (eje: { width: number }) => {
        eje.width = ANCHO_ROTULO + 18;
      },
    }),
  };

  return {
    type: soloLineas ? "line" : "bar",
    data: {
      labels: categorias,
      datasets: series.map((serie, i) => {
        const color = colorSerie(serie, i, tipo);
        // When no series has an estilo, the first line is dashed and the others solid. In a mixed
        // chart a line is dashed only if its series asks for it.
        return deLineas[i]
          ? conjuntoLinea(serie, color, serie.punteada ?? (!mixto && i === 0))
          : conjuntoBarras(serie, color, mixto);
      }),
    },
    options: {
      indexAxis: horizontal ? "y" : "x",
      animation: false,
      responsive: true,
      maintainAspectRatio: false,
      layout: { padding: { top: corte === undefined ? 0 : 18 } },
      interaction:
        soloLineas || mixto ? { mode: "index", intersect: false } : { mode: "nearest", intersect: true },
      scales: horizontal ? { x: ejeValores, y: ejeCategorias } : { x: ejeCategorias, y: ejeValores },
      plugins: {
        legend: {
          display: series.length > 1,
          position: "bottom",
          labels: {
            boxWidth: soloLineas ? 16 : 12,
            boxHeight: soloLineas ? 3 : 8,
            color: variableCss("--tx-2"),
            font: FUENTE,
            // Un trazo punteado no se lee en una muestra de tres píxeles: va el color entero.
            generateLabels: grafico =>
              Chart.defaults.plugins.legend.labels
                .generateLabels(grafico)
                .map(rotulo => ({ ...rotulo, lineWidth: 0 })),
          },
        },
        tooltip: {
          backgroundColor: variableCss("--bg-elevada"),
          titleColor: variableCss("--tx"),
          titleFont: { family: "Inter", weight: 600 },
          bodyColor: variableCss("--tx-2"),
          bodyFont: { family: "Inter" },
          borderColor: variableCss("--borde"),
          borderWidth: 1,
          padding: 8,
          callbacks: { title: ([punto]) => categorias[punto?.dataIndex ?? -1] ?? "", label: textoGlobo },
        },
      },
    },
    plugins:
      tipo === "linea" || tipo === "columnas" ? [pluginLineaCorte(corte, variableCss("--g-corte"))] : [],
  };
}
