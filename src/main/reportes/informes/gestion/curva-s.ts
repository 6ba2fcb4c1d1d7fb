// La curva S: el costo directo acumulado, programado y valorizado, sobre el del contrato vigente.
import type { ResultadoMotor } from "@marevia/engine/tipos";
import { indicadores80 } from "../../../servicios/contrato/indicadores-80";
import { type Lectura, numero } from "../../../servicios/filas";
import { esc } from "../../pagina";
import { seccion } from "../../piezas";

/**
 * Draws the monthly S curve as an SVG inside a report section: accumulated direct cost against the
 * current contract's direct cost. Amounts become shares of that cost, alturaDe turns shares into
 * vertical positions, and the inner function en turns month indexes into horizontal ones. The
 * accelerated series and its legend entry appear only when some month has an amount for it.
 */
const ANCHO = 720;
const ALTO = 240;
const MARGEN = { izq: 46, der: 24, sup: 10, inf: 26 };
/**
 * The plotting area inside the margins: 720 − 46 − 24 = 650 wide and 240 − 10 − 26 = 204 high.
 */
const [LARGO, CAIDA] = [ANCHO - MARGEN.izq - MARGEN.der, ALTO - MARGEN.sup - MARGEN.inf];
/** La escala llega al 110 %. */
const TECHO = 1.1;

const PROGRAMADO = "#1f4e79";
const ACELERADO = "#b45f06";
const VALORIZADO = "#38761d";

/**
 * SVG y grows downwards, so a larger share gives a smaller y: 0 falls at 214, 1 at about 28.5 and
 * 1.1 at 10. Shares outside 0 to 1.1 are pinned to the edge instead of leaving the plot.
 */
const alturaDe = (parte: number): number =>
  MARGEN.sup + CAIDA * (1 - Math.min(TECHO, Math.max(0, parte)) / TECHO);

/** Con muchos meses no caben todos los nombres. */
const saltoDeMeses = (np: number): number => (np <= 18 ? 1 : np <= 36 ? 2 : 3);

const rotulo = (x: number, y: number, texto: string, extra = ""): string =>
  `<text x="${x}" y="${y}" font-size="8"${extra}>${esc(texto)}</text>`;

export function curvaS(sesion: Lectura, r: ResultadoMotor, np: number): string {
  const vigente = numero(r.presupuesto.vigente.cd);
  // The contract cost divides each amount below, so a null or zero cost yields no section at all.
  if (!vigente || np === 0) return "";
  const periodos = indicadores80(sesion, r).slice(0, np);
  // A single month sits on the left margin, since np − 1 would divide by zero. With 14 months the
  // step is 650 / 13 = 50.
  const en = (i: number): number => MARGEN.izq + (np === 1 ? 0 : (i * LARGO) / (np - 1));

  const reglas = [0, 25, 50, 75, 100].map(porcentaje => {
    const y = alturaDe(porcentaje / 100);
    const linea = `<line x1="${MARGEN.izq}" y1="${y}" x2="${ANCHO - MARGEN.der}" y2="${y}" stroke="#ddd"/>`;
    return linea + rotulo(MARGEN.izq - 4, y + 3, `${porcentaje} %`, ' text-anchor="end"');
  });
  const meses = periodos.flatMap(({ mes }, i) =>
    i % saltoDeMeses(np) === 0
      ? `<text x="${en(i).toFixed(1)}" y="${ALTO - 8}" font-size="7.5" text-anchor="middle">${esc(mes)}</text>`
      : [],
  );
  const serie = (valores: readonly (number | null)[], color: string, extra = ""): string => {
    // Months without an amount are skipped, but the others keep their own index, so they stay over
    // their month and the line runs straight across the gap.
    const puntos = valores.flatMap((valor, i) =>
      valor === null ? [] : `${en(i).toFixed(1)},${alturaDe(valor / vigente).toFixed(1)}`,
    );
    // El primer mes es un solo punto, y una línea de un punto no se ve.
    if (puntos.length === 1) {
      const [x, y] = puntos[0]!.split(",");
      return `<circle cx="${x}" cy="${y}" r="3" fill="${color}"/>`;
    }
    return puntos.length === 0
      ? ""
      : `<polyline fill="none" stroke="${color}" stroke-width="1.8"${extra} points="${puntos.join(" ")}"/>`;
  };
  const acelerado = periodos.map(({ cdProgAcel }) => cdProgAcel);
  const conAcelerado = acelerado.some(monto => monto !== null);
  // Legend texts have fixed x positions. Valorizado takes 166 when there is no accelerated series
  // and moves to 301 when there is.
  const leyenda = (x: number, texto: string, color: string) => rotulo(x, 20, texto, ` fill="${color}"`);
  const partes = [
    ...reglas,
    ...meses,
    serie(
      periodos.map(({ cdProg }) => cdProg),
      PROGRAMADO,
    ),
    conAcelerado ? serie(acelerado, ACELERADO, ' stroke-dasharray="5 3"') : "",
    serie(
      periodos.map(({ cdEjec }) => cdEjec),
      VALORIZADO,
    ),
    leyenda(52, "— Programado vigente", PROGRAMADO),
    conAcelerado ? leyenda(166, "- - Programado acelerado", ACELERADO) : "",
    leyenda(conAcelerado ? 301 : 166, "— Valorizado", VALORIZADO),
  ];
  return seccion(
    "Curva S (costo directo acumulado, % del CD vigente)",
    `<svg xmlns="http://www.w3.org/2000/svg" width="${ANCHO}" height="${ALTO}" viewBox="0 0 ${ANCHO} ${ALTO}">${partes.join("")}</svg>`,
    "salto",
  );
}
