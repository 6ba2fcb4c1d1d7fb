// La curva S semanal, dibujada para el informe de la reunión.
import type { ResultadoCurvaSemanal, SemanaCurva } from "@marevia/shared/gestion/curva-semanal";
import { esc } from "../../pagina";

/**
 * Draws the weekly S curve as a self-contained SVG string in fixed 880 by 260 coordinates. Each
 * week gets one horizontal position, shared by its pair of partial bars, its points on the
 * accumulated lines and its label, so the layers line up. Percentages become heights measured up
 * from SUELO. Later pieces are painted over earlier ones, which is why the lines follow the bars
 * in the final array. The colours are exported so that the cards of the report can match the
 * drawing.
 */
export const COLOR = { real: "#0f766e", plan: "#1d4ed8", base: "#64748b", corte: "#b42318" } as const;

const ANCHO = 880;
const ALTO = 260;
const [IZQUIERDA, DERECHA, TECHO, SUELO] = [58, 850, 24, 216];
const LARGO = DERECHA - IZQUIERDA;
const ALTURA = SUELO - TECHO;
const MAX_ROTULOS = 14;
/** Del nombre de la línea base: el resto de la leyenda va en la misma línea. */
const MAX_NOMBRE = 50;
const ANCHO_LETRA = 5.6;

/**
 * Height in SVG units above the floor, with the percentage held between 0 and 100: 50 gives 192 ×
 * 0.5 = 96, and 120 gives the same 192 as 100.
 */
const altura = (pct: number): number => (ALTURA * Math.min(100, Math.max(0, pct))) / 100;
const px = (n: number): string => n.toFixed(1);

const texto = (x: number, y: number, contenido: string, atributos = ""): string =>
  `<text x="${px(x)}" y="${y}" font-size="10" ${atributos}>${esc(contenido)}</text>`;
const barra = (x: number, ancho: number, pct: number, color: string): string => {
  // A rect is placed by its top edge, so y is the floor minus the height: at 50 %, 216 − 96 = 120.
  const alto = altura(pct);
  return `<rect x="${px(x)}" y="${px(SUELO - alto)}" width="${px(ancho)}" height="${px(alto)}" fill="${color}" fill-opacity=".35"/>`;
};

/**
 * A line of the chart. The same trazo draws the curve and its legend sample, so changing it here
 * changes both.
 */
interface Serie {
  valor: (semana: SemanaCurva) => number | null;
  trazo: string;
}
const BASE: Serie = {
  valor: ({ baseAcumPct }) => baseAcumPct,
  trazo: `stroke="${COLOR.base}" stroke-width="1.8" stroke-dasharray="5 4"`,
};
const PLAN: Serie = {
  valor: ({ metaAcumPct }) => metaAcumPct,
  trazo: `stroke="${COLOR.plan}" stroke-width="2.3" stroke-dasharray="6 3"`,
};
const REAL: Serie = {
  valor: ({ realAcumPct }) => realAcumPct,
  trazo: `stroke="${COLOR.real}" stroke-width="2.8"`,
};

export function svgCurvaSemanal({
  semanas,
  indiceCorte,
  tieneLineaBase,
  nombreLineaBase,
}: ResultadoCurvaSemanal): string {
  const n = semanas.length;
  if (n === 0) {
    return "<p><i>Aún no hay actividades con fechas válidas para trazar la Curva S semanal.</i></p>";
  }
  // A single week goes to the middle of the plot, 58 + 396 = 454, because n − 1 would be zero.
  const en = (i: number): number => (n === 1 ? IZQUIERDA + LARGO / 2 : IZQUIERDA + (LARGO * i) / (n - 1));
  const reglas = [0, 25, 50, 75, 100].map(pct => {
    const y = SUELO - altura(pct);
    return `<line x1="${IZQUIERDA}" y1="${y}" x2="${DERECHA}" y2="${y}" stroke="#dbe1ea"/>${texto(IZQUIERDA - 15, y + 4, `${pct} %`, 'text-anchor="end"')}`;
  });
  // Bars narrow as weeks are added, between 3 and 12 units: 10 weeks give 33, cut to 12; 30 weeks
  // give 11; 200 weeks give 1.65, raised to 3.
  const w = Math.max(3, Math.min(12, LARGO / Math.max(2.4 * n, 8)));
  const barras = semanas.map(
    ({ metaParcialPct, realParcialPct }, i) =>
      barra(en(i) - 0.5 - w, w, metaParcialPct, COLOR.base) +
      (realParcialPct === null ? "" : barra(en(i) + 0.5, w, realParcialPct, COLOR.real)),
  );
  // An index outside the list, such as −1, finds no week, and then the cut line is not drawn.
  const semanaCorte = semanas[indiceCorte];
  const x = en(indiceCorte);
  const corte = semanaCorte
    ? `<line x1="${px(x)}" y1="18" x2="${px(x)}" y2="${SUELO}" stroke="${COLOR.corte}" stroke-width="1.2" stroke-dasharray="4 3"/>${texto(Math.min(814, x + 4), 16, `Corte (${semanaCorte.etiqueta})`, `font-weight="600" fill="${COLOR.corte}"`)}`
    : "";
  const linea = ({ valor, trazo }: Serie): string => {
    // Null weeks add no point, so the path joins their neighbours directly. With no points at all
    // d stays empty and nothing is painted.
    const puntos = semanas.flatMap((semana, i) => {
      const pct = valor(semana);
      return pct === null ? [] : `${px(en(i))},${px(SUELO - altura(pct))}`;
    });
    return `<path fill="none" ${trazo} d="${puntos.length > 0 ? `M${puntos.join("L")}` : ""}"/>`;
  };
  // For 30 weeks the step is 3, and week 27 keeps its label because it is 2 from the last, more
  // than 1.5. For 29 weeks, 27 is only 1 away and gives way to 28.
  const salto = Math.max(1, Math.ceil(n / MAX_ROTULOS));
  const rotulos = semanas.flatMap(({ etiqueta }, i) =>
    // El último siempre va: el anterior le deja sitio.
    i === n - 1 || (i % salto === 0 && n - 1 - i > salto / 2)
      ? texto(en(i), 232, etiqueta, 'text-anchor="middle" style="font-size:9.5px"')
      : [],
  );
  const leyenda = (desde: number, { trazo }: Serie, rotulo: string): string =>
    `<line x1="${desde}" y1="248" x2="${desde + 24}" y2="248" ${trazo}/>${texto(desde + 30, 251.5, rotulo)}`;
  const nombre = nombreLineaBase || "Base";
  const corto = nombre.length > MAX_NOMBRE ? `${nombre.slice(0, MAX_NOMBRE - 1)}…` : nombre;
  const rotuloBase = `Línea base (${corto})`;
  // Where the plan legend starts: after an estimate of the base label's width, at least 210. The
  // 17 characters of "Línea base (Base)" estimate 137.2 and take 210; a 50-character name makes 63
  // and takes 394.8.
  const trasBase = IZQUIERDA + (tieneLineaBase ? Math.max(210, 42 + ANCHO_LETRA * rotuloBase.length) : 0);
  return [
    `<svg viewBox="0 0 ${ANCHO} ${ALTO}" width="100%" style="max-height:265px;border:1px solid #d5dce6;border-radius:4px;background:#fff">`,
    ...reglas,
    ...barras,
    corte,
    tieneLineaBase ? linea(BASE) : "",
    linea(PLAN),
    linea(REAL),
    ...rotulos,
    tieneLineaBase ? leyenda(IZQUIERDA, BASE, rotuloBase) : "",
    leyenda(trasBase, PLAN, "Plan vigente (Meta acum. %)"),
    leyenda(trasBase + 190, REAL, "Producción real al corte (%)"),
    "</svg>",
  ].join("");
}
