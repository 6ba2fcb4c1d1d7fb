// Vistas de una obra en construcción, dibujadas pieza por pieza.
const ANCHO = 960;
const ALTO = 720;
/**
 * Foot of the front row of columns. SVG y grows downward, so anything standing on the ground
 * subtracts its height from this; the back row stands at 560 - 64 = 496.
 */
const SUELO = 560;
/**
 * A front column runs from y 560 up to 350, and vigas takes its level from the same subtraction,
 * so changing this moves the beams along with the columns.
 */
const ALTURA = 210;
/** Dónde va cada columna de la fachada; las del fondo, más arriba y a la derecha. */
const EJES = [150, 310, 470, 630, 790];
/**
 * A column at x 150 is repeated at x 210, 64 units higher. The slanted beam sides in vigas write
 * the same 60 and -64 as literals, so both places must change together.
 */
const FONDO = { dx: 60, dy: -64 };

/**
 * resto goes into the tag as it is, for extra attributes such as opacity or stroke. Nothing is
 * escaped, so each argument must already be valid attribute text.
 */
const caja = (x: number, y: number, w: number, h: number, color: string, resto = ""): string =>
  `<rect x="${x}" y="${y}" width="${w}" height="${h}" fill="${color}" ${resto}/>`;
/**
 * The round caps add half of grosor beyond each end: a post 14 wide reaches 7 units past its
 * coordinates.
 */
const linea = (x1: number, y1: number, x2: number, y2: number, color: string, grosor: number): string =>
  `<path d="M${x1} ${y1}L${x2} ${y2}" stroke="${color}" stroke-width="${grosor}" stroke-linecap="round"/>`;
/**
 * Indices start at 0 and the pieces are joined in that order, so later ones paint over earlier
 * ones.
 */
const repetir = (n: number, hacer: (i: number) => string): string =>
  Array.from({ length: n }, (_, i) => hacer(i)).join("");

/** Lo mismo en las dos filas de columnas, primero la del fondo. */
const enColumnas = (pieza: (x: number, y: number) => string): string =>
  EJES.map(x => pieza(x + FONDO.dx, SUELO + FONDO.dy)).join("") + EJES.map(x => pieza(x, SUELO)).join("");
/**
 * A flat patch lying on the ground, with (x, y) as its near left corner. With w = 92, the near
 * edge ends at x + 92 and the far edge runs from x + 22 to x + 114, 24 units higher.
 */
const enPerspectiva = (x: number, y: number, w: number, color: string): string =>
  `<path d="M${x} ${y}h${w}l22 -24h${-w}z" fill="${color}"/>`;

/**
 * Here x is the centre of the front face and y its foot. The face spans x - 14 to x + 14, and the
 * second colour fills a strip 9 wide on the right that also rises 9, which gives the depth.
 */
const prisma = (x: number, y: number, h: number, [cara, lado]: readonly [string, string]): string =>
  `${caja(x - 14, y - h, 28, h, cara)}<path d="M${x + 14} ${y}v${-h}l9 -9v${h}z" fill="${lado}"/>`;

/**
 * The order is front face, then shaded side, as prisma unpacks it. Without `as const` this would
 * be a string[] and prisma would not accept it.
 */
const CONCRETO = ["#b9bab6", "#92948f"] as const;
const MADERA = ["#d3a263", "#a97a3f"] as const;

/**
 * y is the bottom edge. The width of 132 is the gap between two columns: 160 between axes less 28
 * of column face. The pattern travels with each stretch, so a piece that uses it needs nothing
 * from the scene's defs; the repeated definitions are identical.
 */
const tramo = (x: number, y: number, alto: number): string =>
  `<pattern id="l" width="26" height="16" patternUnits="userSpaceOnUse"><path d="M0 0h26v16H0z" fill="#b5593a"/><path d="M0 8h26M0 0h26M6 0v8M19 8v8" stroke="#d9b9a2" stroke-width="1.6"/></pattern>${caja(x, y - alto, 132, alto, "url(#l)")}`;

/**
 * Each value is a finished string, built once when the module loads, so composing a scene is mere
 * concatenation. The keys are the names escenaSvg accepts: adding a piece here is enough to make
 * it usable there.
 */
export const ELEMENTOS = {
  hierba: repetir(60, i => {
    // Multiplying and taking the remainder scatters the tufts without randomness, so the drawing
    // comes out the same on each run. For i = 6, x = 1038 % 960 = 78 and y = 470 + 582 % 230 =
    // 592.
    const [x, y] = [(i * 173) % ANCHO, 470 + ((i * 97) % 230)];
    return `<path d="M${x} ${y}l5 -13l3 13l6 -10l1 10z" fill="#7f9350"/>`;
  }),
  cerco: `${caja(0, 392, ANCHO, 62, "#3f8a5c", 'opacity=".85"')}${repetir(13, i => linea(i * 80, 380, i * 80, 458, "#7a5a38", 6))}`,
  cartel: `${linea(330, 660, 330, 420, "#7a5a38", 14)}${linea(650, 660, 650, 420, "#7a5a38", 14)}${caja(270, 260, 440, 230, "#f7f8fa", 'stroke="#1e3a6e" stroke-width="8"')}${caja(270, 260, 440, 58, "#1e3a6e")}${repetir(4, i => caja(300, 345 + i * 32, [360, 300, 340, 200][i]!, 13, "#8d99ad"))}`,
  estacas: `${repetir(5, i => linea(EJES[i]!, SUELO + 40, EJES[i]! + 120, SUELO - 90, "#f3f0e6", 3))}${linea(110, SUELO + 10, 850, SUELO + 10, "#f3f0e6", 3)}${linea(180, SUELO - 70, 920, SUELO - 70, "#f3f0e6", 3)}${enColumnas((x, y) => linea(x, y + 20, x, y - 30, "#8a5f31", 9))}`,
  desmonte: `<path d="M20 520q70 -120 150 -10q60 -70 130 14z" fill="#8d6440"/><path d="M700 512q80 -100 190 8z" fill="#9b7049"/>`,
  zanjas: enColumnas((x, y) => enPerspectiva(x - 52, y + 26, 92, "#4d3422")),
  parrillas: enColumnas((x, y) =>
    repetir(6, i => linea(x - 44 + i * 15, y + 22, x - 26 + i * 15, y + 5, "#c8773a", 3)),
  ),
  zapatas: enColumnas((x, y) => enPerspectiva(x - 46, y + 22, 84, CONCRETO[0])),
  arranques: enColumnas((x, y) =>
    repetir(4, i => linea(x - 12 + i * 8, y + 10, x - 12 + i * 8, y - 62, "#b0622f", 3)),
  ),
  cimientos: `${caja(130 + FONDO.dx, SUELO + FONDO.dy - 8, 690, 20, CONCRETO[1])}${caja(120, SUELO - 8, 700, 26, CONCRETO[0])}`,
  acero: enColumnas(
    (x, y) =>
      repetir(4, i => linea(x - 12 + i * 8, y, x - 12 + i * 8, y - ALTURA - 30, "#b0622f", 3)) +
      repetir(11, i => linea(x - 13, y - 12 - i * 18, x + 13, y - 12 - i * 18, "#95501f", 2)),
  ),
  encofrado: enColumnas(
    (x, y) =>
      prisma(x, y, ALTURA - 10, MADERA) +
      linea(x - 14, y - 130, x - 56, y, MADERA[1], 6) +
      repetir(4, i => caja(x - 18, y - 40 - i * 48, 36, 7, MADERA[1])),
  ),
  columnas: enColumnas((x, y) => prisma(x, y, ALTURA, CONCRETO)),
  muros: EJES.slice(0, 4)
    .map((x, i) => tramo(x + 14, SUELO - 8, i === 2 ? 60 : 130))
    .join(""),
  vigas: `${caja(136 + FONDO.dx, SUELO + FONDO.dy - ALTURA - 30, 690, 32, CONCRETO[1])}${EJES.map(x => `<path d="M${x - 14} ${SUELO - ALTURA}v-32l60 -64h28v32z" fill="${CONCRETO[1]}"/>`).join("")}${caja(136, SUELO - ALTURA - 32, 682, 34, CONCRETO[0])}`,
  ladrillos: `<g transform="translate(300 0)">${repetir(3, i => tramo(i * 140, 640 - (i % 2) * 12, 120))}</g>`,
  agua: `<path d="M430 640q90 -46 230 -18q130 8 170 44q-90 40 -230 26q-150 4 -170 -52z" fill="#6f9cb5"/><path d="M520 648q70 -16 150 -4" stroke="#c9dde6" stroke-width="5" fill="none"/>`,
  lluvia: `${caja(0, 0, ANCHO, ALTO, "#33445a", 'opacity=".45"')}${repetir(150, i => {
    const [x, y] = [(i * 211) % (ANCHO + 40), (i * 137) % ALTO];
    return linea(x, y, x - 9, y + 34, "#dbe6ef", 2);
  })}`,
  obrero: `<g transform="translate(858 506)"><path d="M-16 150v-62h32v62h-12v-44h-8v44z" fill="#2f4568"/><path d="M-22 92v-58q22 -16 44 0v58z" fill="#ef7d22"/><path d="M-22 62h44" stroke="#f6e27a" stroke-width="8"/><circle cy="14" r="14" fill="#b57b54"/><path d="M-19 10a19 17 0 0 1 38 0z" fill="#f4f5f7"/></g>`,
} as const;

/**
 * SVG paints in document order, so the order of `escena` decides what covers what: the landscape
 * comes first, and lluvia has to go last if its translucent sheet is to darken the other pieces.
 * An empty list leaves just the landscape. The gradient ids "c" and "t" are taken here, and tramo
 * uses "l", so a new piece needs a different id.
 */
export const escenaSvg = (escena: readonly (keyof typeof ELEMENTOS)[]): string =>
  `<svg xmlns="http://www.w3.org/2000/svg" width="${ANCHO}" height="${ALTO}"><defs><linearGradient id="c" x2="0" y2="1"><stop stop-color="#6da3d6"/><stop offset="1" stop-color="#dcebf5"/></linearGradient><linearGradient id="t" x2="0" y2="1"><stop stop-color="#b48a5c"/><stop offset="1" stop-color="#94693f"/></linearGradient></defs>${caja(0, 0, ANCHO, 460, "url(#c)")}<path d="M0 430L140 210L260 330L430 120L610 340L760 190L960 390V460H0z" fill="#7d8fa3"/><path d="M430 120l-52 64l38 -12l24 22l32 -16l18 16z" fill="#f1f5f9"/><path d="M0 460V370Q240 300 470 400T960 350V460z" fill="#7c8f5b"/>${caja(0, 440, ANCHO, 280, "url(#t)")}${escena.map(pieza => ELEMENTOS[pieza]).join("")}</svg>`;
