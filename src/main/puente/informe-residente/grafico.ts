// La curva S del informe: lo programado y lo valorizado hasta cada período.
import { escaparHtml } from "@marevia/shared/texto/html";

/**
 * The three lists share positions: index i is the same period in the labels and in both curves.
 * Null means no value, which breaks the curve, while 0 is drawn as a point on the axis.
 */
export interface DatosCurva {
  /** El rótulo de cada período. */
  categorias: readonly string[];
  /** Posición del período informado. */
  corte: number;
  /** Fracciones acumuladas: 1 es el 100 %. */
  programado: readonly (number | null)[];
  ejecutado: readonly (number | null)[];
}

const COLOR = {
  programado: "#5B6478",
  ejecutado: "#00A08A",
  regla: "#E1E6EE",
  texto: "#1B2333",
  corte: "#1F56C9",
} as const;
/**
 * With the default 680 by 270, these margins leave a plot of 620 by 188 whose floor is at y = 218.
 */
const MARGEN = { izq: 46, der: 14, sup: 30, inf: 52 } as const;
const MAX_ROTULOS = 12;
const TIPOGRAFIA = "Inter, 'Segoe UI', Arial, sans-serif";
const PROGRAMADO = `stroke="${COLOR.programado}" stroke-width="2.2" stroke-dasharray="6 4"`;
const EJECUTADO = `stroke="${COLOR.ejecutado}" stroke-width="2.2"`;

const px = (n: number): string => n.toFixed(1);
const linea = (x1: number, y1: number, x2: number, y2: number, trazo: string): string =>
  `<line x1="${px(x1)}" y1="${px(y1)}" x2="${px(x2)}" y2="${px(y2)}" ${trazo}/>`;
/**
 * The content is escaped but the attributes are inserted as they come, so text from data must go
 * in the content. To change the colour, callers pass a fill in style, which takes precedence over
 * the fill attribute.
 */
const texto = (x: number, y: number, tamano: number, contenido: string, atributos = ""): string =>
  `<text x="${px(x)}" y="${px(y)}" font-size="${tamano}" fill="${COLOR.programado}" ${atributos}>${escaparHtml(contenido)}</text>`;
const punto = (x: number, y: number): string =>
  `<circle cx="${px(x)}" cy="${px(y)}" r="3" fill="${COLOR.ejecutado}" stroke="#FFFFFF" stroke-width="1.2"/>`;

type Punto = readonly [x: number, y: number];

/** Los puntos seguidos, cortados donde falta un valor. */
function tramos(valores: readonly (number | null)[], en: (i: number, v: number) => Punto): Punto[][] {
  // Each null opens a new stretch: [0.1, null, 0.3] gives two of one point. Empty stretches, left
  // by nulls in a row or at the ends, are filtered out.
  const hechos: Punto[][] = [[]];
  valores.forEach((v, i) => {
    if (v === null) hechos.push([]);
    else hechos.at(-1)!.push(en(i, v));
  });
  return hechos.filter(tramo => tramo.length > 0);
}

const trazar = (lineas: readonly Punto[][], trazo: string): string =>
  lineas
    .map(
      puntos => `<polyline fill="none" ${trazo} points="${puntos.map(p => p.map(px).join(",")).join(" ")}"/>`,
    )
    .join("");

/** El 100 % o, si algo lo pasa, la decena siguiente. */
function tope(valores: readonly (number | null)[]): number {
  const mayor = Math.max(1, ...valores.map(v => v ?? 0));
  // A maximum of 1.04 raises the top to 1.1. The small subtraction keeps floating-point excess
  // from lifting an exact ten to the next one.
  return mayor > 1 ? Math.ceil(mayor * 10 - 1e-9) / 10 : 1;
}

export function curvaS(datos: DatosCurva, ancho = 680, alto = 270): string {
  const { categorias, corte, programado, ejecutado } = datos;
  // At least 1, so the last index is not negative when there are no categories.
  const n = Math.max(1, categorias.length);
  const [w, h] = [ancho - MARGEN.izq - MARGEN.der, alto - MARGEN.sup - MARGEN.inf];
  const suelo = MARGEN.sup + h;
  const maximo = tope([...programado, ...ejecutado]);
  // A single period is centred, which also avoids dividing by zero in n - 1.
  const x = (i: number): number => MARGEN.izq + (n === 1 ? w / 2 : (i * w) / (n - 1));
  // SVG y grows downwards, so the value is subtracted from the floor: 0 falls on the floor and the
  // maximum on the upper margin.
  const y = (v: number): number => suelo - (v / maximo) * h;
  const en = (i: number, v: number): Punto => [x(i), y(v)];

  // Six rules divide the scale in fifths; with a top of 1.1 they read 0, 22, 44, 66, 88 and 110 %.
  const reglas = [0, 1, 2, 3, 4, 5].map(k => {
    const v = (maximo * k) / 5;
    const rotulo = texto(MARGEN.izq - 6, y(v) + 3.5, 10, `${Math.round(v * 100)}%`, 'text-anchor="end"');
    return linea(MARGEN.izq, y(v), ancho - MARGEN.der, y(v), `stroke="${COLOR.regla}"`) + rotulo;
  });

  // With 30 periods the step is 3. If the informed one is at index 10, label 9 is dropped for
  // being closer than 1.5, while 12 stays.
  const salto = Math.max(1, Math.ceil(n / MAX_ROTULOS));
  const fijos = [corte, n - 1];
  const rotulos = categorias.flatMap((categoria, i) => {
    // El del corte y el último van siempre: uno de paso les deja su sitio.
    const cabe = i % salto === 0 && fijos.every(fijo => i === fijo || Math.abs(fijo - i) >= salto / 2);
    if (!cabe && !fijos.includes(i)) return [];
    const informado = i === corte ? `style="fill:${COLOR.corte};font-weight:600"` : "";
    // The last label is centred on its point but held 18 units from the edge: by default it moves
    // from 666 to 662 so that it is less likely to be cut off.
    return texto(Math.min(x(i), ancho - 18), suelo + 14, 9.5, categoria, `text-anchor="middle" ${informado}`);
  });

  // In the right half the label is written to the left of its line, so it does not run out of the
  // drawing.
  const enMitadDerecha = x(corte) > MARGEN.izq + w / 2;
  const informado =
    corte >= 0 && corte < categorias.length
      ? linea(x(corte), MARGEN.sup, x(corte), suelo, `stroke="${COLOR.corte}" stroke-dasharray="3 3"`) +
        texto(
          x(corte) + (enMitadDerecha ? -4 : 4),
          MARGEN.sup - 6,
          9.5,
          "Período informado",
          `style="fill:${COLOR.corte}" text-anchor="${enMitadDerecha ? "end" : "start"}"`,
        )
      : "";

  // Kept apart because it is used twice: for the line and for the dots. A stretch of one point has
  // no line to show, so its dot is what makes it visible.
  const valorizado = tramos(ejecutado, en);
  const pie = alto - 14;
  const leyenda = (desde: number, trazo: string, rotulo: string): string =>
    linea(desde, pie, desde + 26, pie, trazo) +
    texto(desde + 32, pie + 3.5, 10, rotulo, `style="fill:${COLOR.texto}"`);

  // The order is the painting order: background and rules first, then the curves, with the dots
  // above them. The legend dot at 183 is the middle of its sample, which starts at 170 and is 26
  // wide.
  return [
    `<svg xmlns="http://www.w3.org/2000/svg" viewBox="0 0 ${ancho} ${alto}" width="${ancho}" height="${alto}" role="img" aria-label="Curva S: avance acumulado programado y ejecutado" font-family="${TIPOGRAFIA}">`,
    `<rect width="${ancho}" height="${alto}" fill="#FFFFFF"/>`,
    ...reglas,
    ...rotulos,
    informado,
    linea(MARGEN.izq, suelo, ancho - MARGEN.der, suelo, `stroke="${COLOR.programado}"`),
    trazar(tramos(programado, en), PROGRAMADO),
    trazar(valorizado, EJECUTADO),
    ...valorizado.flat().map(([cx, cy]) => punto(cx, cy)),
    leyenda(MARGEN.izq, PROGRAMADO, "Programado acumulado"),
    leyenda(MARGEN.izq + 170, EJECUTADO, "Ejecutado (valorizado) acumulado"),
    punto(MARGEN.izq + 183, pie),
    "</svg>",
  ].join("");
}
