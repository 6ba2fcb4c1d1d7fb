// El cronograma de obra en barras: hojas A3 o A4 que se cortan por fechas y por grupos de actividades.
import { addDays, diffDays } from "@marevia/shared/base/dates";
import { ErrorUsuario } from "@marevia/shared/base/errores";
import { cronograma, ordenEDT } from "@marevia/shared/gestion/cronograma";
import { jornada } from "@marevia/shared/gestion/cronograma-calendario";
import { type EnlacePredecesora, enlacesActividad } from "@marevia/shared/gestion/cronograma-enlaces";
import { type DocumentoGestion, type FilaCronograma, porId } from "@marevia/shared/gestion/modelo";
import { esFecha } from "@marevia/shared/gestion/modelo-lectores";
import type { ActividadGestion } from "@marevia/shared/gestion/modelo-tablas";
import { fechaPe } from "@marevia/shared/norma/plazos-habiles";
import { cifra } from "@marevia/shared/texto/formato-num";
import type { IdentidadReporte } from "@marevia/shared/texto/membrete";
import { esc } from "../../pagina";

/**
 * The strings arrive unchecked at run time, so exigirOpciones tests them before they serve as keys
 * of the size tables. Both dates are included in the print, and they are compared as text, which
 * works because year-month-day strings sort in date order.
 */
export interface OpcionesCronograma {
  readonly papel: "A3" | "A4";
  readonly orientacion: "horizontal" | "vertical";
  readonly escala: "semana" | "mes";
  readonly desde: string;
  readonly hasta: string;
  /** La línea base con que se compara. */
  readonly base?: string;
}

/** Ancho del gráfico y alto de las filas que caben en una hoja. */
const HOJAS = {
  A4: { vertical: { ancho: 660, alto: 700 }, horizontal: { ancho: 960, alto: 410 } },
  A3: { vertical: { ancho: 960, alto: 1120 }, horizontal: { ancho: 1100, alto: 560 } },
} as const;
/**
 * Share of the sheet width kept for the text column. A vertical A4 sheet is 660 wide: 660 × 0.47
 * rounds to 310, which leaves 350 for the bars, 12.5 per day in a 28-day band.
 */
const PARTE_DE_TEXTO = { vertical: 0.47, horizontal: 0.36 } as const;
/** Días que abarca una hoja y cada cuántos hay una línea. */
const BANDAS = { semana: { dias: 28, paso: 7 }, mes: { dias: 84, paso: 28 } } as const;
/**
 * Compared with the difference between the two dates, so a range may hold 1827 days when both ends
 * are counted.
 */
const MAX_DIAS = 1826;
const MAX_PAGINAS = 200;

const COLOR = {
  critica: "#bc5647",
  normal: "#18838b",
  resumen: "#223c56",
  hito: "#183d60",
  base: "#abb6c4",
  real: "#315cb7",
  estado: "#9b7325",
} as const;

/**
 * Height of the strip with the date labels. It comes on top of the row heights in HOJAS, which
 * agrupar fills with rows alone.
 */
const CABEZA = 35;
const LINEA = 12;
/** Lo que una fila agrega a su nombre: la línea de sus fechas. */
const FECHAS = 16;
/** Bajo el borde de su fila: el centro de la barra, la línea base y lo real. */
const EJE = 10;
/**
 * The thin bars are 3 high, so the baseline takes 18 to 21 and the real dates 23 to 26. The lowest
 * possible row is 12 + 16 = 28, so both fit even under a one-line name.
 */
const BASE = 18;
const REAL = 23;
/**
 * Estimated width of a character. Nothing measures the text, so line breaks and cuts depend on
 * these two estimates and on the font sizes in the styles: 10px for names and 8px for the dates
 * line.
 */
const ANCHO_LETRA = 5.5;
const ANCHO_LETRA_PIE = 4.5;
const MAX_PREDECESORAS = 55;

const px = (n: number): string => String(Math.round(n * 10) / 10);

/**
 * Must run before any lookup by paper, orientation or scale. Object.hasOwn accepts just the keys
 * written in each table, so an inherited name such as "toString" is rejected too.
 */
function exigirOpciones({ papel, orientacion, escala, desde, hasta }: OpcionesCronograma): void {
  const validas =
    Object.hasOwn(HOJAS, papel) &&
    Object.hasOwn(PARTE_DE_TEXTO, orientacion) &&
    Object.hasOwn(BANDAS, escala) &&
    [desde, hasta].every(esFecha) &&
    desde <= hasta;
  if (!validas) throw new ErrorUsuario("Revise el papel, la escala y las fechas de impresión.");
  // Comes after the first check because diffDays needs two valid dates in order.
  if (diffDays(hasta, desde) > MAX_DIAS)
    throw new ErrorUsuario("Imprima como máximo cinco años por reporte.");
}

/** En líneas de ese largo, sin partir palabras que quepan enteras. */
export function enLineas(texto: string, largo: number): string[] {
  // Starting with one empty line means there is always a last line to extend, and an empty text
  // still gives one line, so its row keeps a height.
  const lineas = [""];
  // A word longer than the limit is cut into pieces first. With a limit of 5, "ab cdefghi" becomes
  // "ab", "cdefg" and "hi".
  for (const palabra of texto.split(/\s+/).flatMap(p => p.match(new RegExp(`.{1,${largo}}`, "gu")) ?? [])) {
    const junta = `${lineas.at(-1)} ${palabra}`.trim();
    if (junta.length <= largo) lineas[lineas.length - 1] = junta;
    else lineas.push(palabra);
  }
  return lineas;
}

/**
 * A calculated schedule row joined to its activity, with the name already wrapped. The height
 * follows from the number of lines, so changing one means recalculating the other.
 */
interface Fila extends FilaCronograma {
  readonly a: ActividadGestion;
  readonly lineas: readonly string[];
  readonly alto: number;
}

/**
 * Fills each group in order until the next row would not fit. With a maximum of 410 and rows of
 * 28, fourteen rows take 392 and the fifteenth opens another group. A row taller than the maximum
 * gets a group to itself.
 */
function agrupar(filas: readonly Fila[], maximo: number): Fila[][] {
  const grupos: Fila[][] = [];
  // Infinity forces the first row to open a group, so no group is ever empty and an empty list
  // gives no groups.
  let alto = Number.POSITIVE_INFINITY;
  for (const fila of filas) {
    if (alto + fila.alto > maximo) {
      grupos.push([]);
      alto = 0;
    }
    grupos.at(-1)!.push(fila);
    alto += fila.alto;
  }
  return grupos;
}

/** Entre qué fechas se dibuja algo de una actividad. */
function lapsos(
  { id, a, inicio, fin, resumen }: Fila,
  { config }: DocumentoGestion,
  base: ReadonlyMap<string, FilaCronograma>,
): readonly { readonly inicio: string; readonly fin: string }[] {
  const prevista = base.get(id);
  // Work that has started but not finished is drawn up to the status date. With neither date there
  // is no real span.
  const hasta = a.finReal || config.fechaEstado;
  return [
    // El resumen abarca todo su grupo: por sí solo no justifica una hoja.
    ...(resumen ? [] : [{ inicio, fin }]),
    ...(prevista && !resumen ? [prevista] : []),
    ...(!resumen && a.inicioReal && hasta ? [{ inicio: a.inicioReal, fin: hasta }] : []),
  ];
}

// ——— El gráfico ———

interface Lamina {
  readonly g: DocumentoGestion;
  readonly ancho: number;
  readonly texto: number;
  readonly desde: string;
  readonly hasta: string;
  /** Los de una hoja completa: un día mide lo mismo en todas. */
  readonly dias: number;
  readonly paso: number;
  readonly base: ReadonlyMap<string, FilaCronograma>;
  readonly minutosDia: number;
}

class Grafico {
  /**
   * Divides by the days of a full band, not by those of this sheet, so a shorter last band leaves
   * blank space instead of stretching its days.
   */
  readonly #anchoDia: number;

  constructor(readonly l: Lamina) {
    this.#anchoDia = (l.ancho - l.texto) / l.dias;
  }

  x(fecha: string): number {
    const { texto, ancho, desde, hasta } = this.l;
    // A later date stops at the end of the last day, which is why one day is added. In a band cut
    // short by the end of the range, bars end there and don't run into the blank part.
    const dias = Math.min(diffDays(fecha, desde), diffDays(hasta, desde) + 1);
    // Dates before the band stick to the edge of the text column. The 2 units kept on the right
    // leave room for the narrowest bar.
    return Math.min(ancho - 2, Math.max(texto, texto + dias * this.#anchoDia));
  }

  seVe(inicio: string, fin: string): boolean {
    return inicio <= this.l.hasta && fin >= this.l.desde;
  }

  /** Hasta el final del último día. */
  barra(inicio: string, fin: string, y: number, alto: number, color: string, ayuda = ""): string {
    // Needed because x clamps: without it, a bar from another band would appear as a 2-unit stub
    // at the edge.
    if (!this.seVe(inicio, fin)) return "";
    const x = this.x(inicio);
    // The end date is a worked day, so the bar reaches the start of the next one. A one-day
    // activity is one day wide, not zero.
    const ancho = Math.max(2, this.x(addDays(fin, 1)) - x);
    const titulo = ayuda && `<title>${esc(ayuda)}</title>`;
    return `<rect x="${px(x)}" y="${px(y)}" width="${px(ancho)}" height="${alto}" rx="1" fill="${color}">${titulo}</rect>`;
  }

  /** Un hito al cierre de un día va donde ese día termina. */
  extremo(fila: Fila, alFinal: boolean): string {
    // A milestone has a single point, so alFinal makes no difference to it. With an 8-hour day,
    // minute 480 is the close of the day and is placed at the start of the next date.
    if (fila.duracion === 0) {
      return fila.minutoInicio === this.l.minutosDia ? addDays(fila.inicio, 1) : fila.inicio;
    }
    return alFinal ? addDays(fila.fin, 1) : fila.inicio;
  }

  rotulo({ a, lineas, nivel, inicio, fin, duracion, resumen, alto }: Fila, y: number): string {
    // Indents 8 units per level, up to five levels: level 2 starts at 22 and anything from level 5
    // down starts at 46.
    const x = 6 + 8 * Math.min(5, nivel);
    const textos = lineas.map(
      (linea, i) =>
        `<text x="${x}" y="${px(y + 11 + i * LINEA)}"${resumen && i === 0 ? ' font-weight="700"' : ""}>${esc(linea)}</text>`,
    );
    const datos = `${fechaPe(inicio)} → ${fechaPe(fin)} · ${cifra(duracion, 0, 2)} d`;
    // Characters left for the predecessors after the dates, with 3 taken by the separator. With a
    // text column of 310 and x at 6, 66 characters fit; dates of 32 leave 31, so a longer list
    // shows 30 and an ellipsis.
    const caben = Math.floor((this.l.texto - x - 6) / ANCHO_LETRA_PIE) - datos.length - 3;
    const enlaces = a.predecesoras ?? "";
    const largo = Math.max(1, Math.min(MAX_PREDECESORAS, caben));
    const cortos = enlaces.length > largo ? `${enlaces.slice(0, largo - 1)}…` : enlaces;
    // Escaping comes after the cut, so an entity is never split. The filter drops an empty
    // predecessor list together with its separator.
    return `${textos.join("")}<text class="pie" x="${x}" y="${px(y + alto - 6)}">${esc([datos, cortos].filter(Boolean).join(" · "))}</text>`;
  }

  actividad(fila: Fila, y: number): string {
    const { a, inicio, fin, duracion, resumen, critica } = fila;
    const { base, g } = this.l;
    const prevista = base.get(fila.id);
    const partes = [prevista ? this.barra(prevista.inicio, prevista.fin, y + BASE, 3, COLOR.base) : ""];
    const hasta = a.finReal || g.config.fechaEstado;
    // A start later than the status date, with no real end, would give a reversed bar, so it is
    // not drawn.
    if (!resumen && a.inicioReal && hasta && a.inicioReal <= hasta) {
      const ayuda = `Real: ${fechaPe(a.inicioReal)} → ${fechaPe(hasta)}`;
      partes.push(this.barra(a.inicioReal, hasta, y + REAL, 3, COLOR.real, ayuda));
    }
    // Leaves only now because the baseline or the real dates may fall in this band even when the
    // planned dates don't.
    if (!this.seVe(inicio, fin)) return partes.join("");
    if (resumen) partes.push(this.barra(inicio, fin, y + EJE - 3, 6, COLOR.resumen));
    else if (duracion > 0) {
      partes.push(this.barra(inicio, fin, y + EJE - 5.5, 11, critica ? COLOR.critica : COLOR.normal));
    } else {
      // The diamond reaches 6 units to each side of x, so stopping at 8 from the edge keeps its
      // right corner inside the drawing.
      const x = Math.min(this.l.ancho - 8, this.x(this.extremo(fila, false)));
      partes.push(`<path fill="${COLOR.hito}" d="M${px(x)} ${y + EJE - 6}l6 6l-6 6l-6-6z"/>`);
    }
    return partes.join("");
  }

  /**
   * The first letter of tipo picks the end of the predecessor where the line leaves, and the
   * second the end of this row where it arrives: F is the finish, anything else the start.
   */
  enlace({ tipo }: EnlacePredecesora, previa: Fila, yPrevia: number, fila: Fila, y: number): string {
    const { desde, hasta } = this.l;
    const [sale, llega] = [this.extremo(previa, tipo[0] === "F"), this.extremo(fila, tipo[1] === "F")];
    // x would clamp an outside date and the arrow would point to a false one, so the link is
    // omitted. The day after the band is allowed because a finish on the last day is drawn there.
    const fuera = [sale, llega].some(fecha => fecha < desde || fecha > addDays(hasta, 1));
    if (fuera) return "";
    const eje = y + EJE;
    // Goes 6 to the right, runs vertically to 2 below the top of the target row, crosses to 6
    // before the target, drops to the bar's axis and ends 1 short of it.
    return `<path class="enlace" d="M${px(this.x(sale))} ${yPrevia + EJE}h6V${eje - EJE + 2}H${px(this.x(llega) - 6)}V${eje}h5" marker-end="url(#punta)"/>`;
  }

  dibujar(filas: readonly Fila[]): string {
    const { g, ancho, texto, desde, hasta, paso } = this.l;
    const alto = CABEZA + filas.reduce((suma, fila) => suma + fila.alto, 0);
    let y = CABEZA;
    // All positions are settled before any link is drawn, since a predecessor may be above or
    // below its successor. The map keeps row order, and y advances as it is built.
    const lugares = new Map(
      filas.map(fila => {
        const lugar = { fila, y };
        y += fila.alto;
        return [fila.id, lugar];
      }),
    );
    const reglas: string[] = [];
    for (let dia = desde; dia <= hasta; dia = addDays(dia, paso)) {
      const x = px(this.x(dia));
      reglas.push(
        `<line x1="${x}" y1="0" x2="${x}" y2="${alto}" stroke="#d5dce6"/><text x="${px(this.x(dia) + 4)}" y="21">${fechaPe(dia)}</text>`,
      );
    }
    const cuerpo = [...lugares.values()].map(
      ({ fila, y }) =>
        `<line x1="0" y1="${y}" x2="${ancho}" y2="${y}" stroke="#d5dce6"/>${this.rotulo(fila, y)}${this.actividad(fila, y)}`,
    );
    const enlaces = [...lugares.values()].flatMap(({ fila, y }) =>
      enlacesActividad(fila.a, g.actividades).map(enlace => {
        // A predecessor in another group has no place on this sheet, so its link is skipped; its
        // reference still appears in the row's text.
        const previa = lugares.get(enlace.id);
        return previa ? this.enlace(enlace, previa.fila, previa.y, fila, y) : "";
      }),
    );
    const { fechaEstado } = g.config;
    const x = fechaEstado && fechaEstado >= desde && fechaEstado <= hasta ? px(this.x(fechaEstado)) : "";
    const estado =
      x &&
      `<line x1="${x}" y1="${CABEZA}" x2="${x}" y2="${alto}" stroke="${COLOR.estado}" stroke-width="1.5" stroke-dasharray="4 3"/>`;
    // Later elements cover earlier ones: date labels go over the heading strip, links over the
    // bars, and the status line over both.
    return `<svg xmlns="http://www.w3.org/2000/svg" viewBox="0 0 ${ancho} ${alto}"><defs><marker id="punta" viewBox="0 0 6 6" refX="5" refY="3" markerWidth="5" markerHeight="5" orient="auto"><path d="M0 0L6 3L0 6z" fill="#5b6b7f"/></marker></defs><rect width="${ancho}" height="${CABEZA}" fill="#e9eef6"/><text x="6" y="21" font-weight="700">EDT · Actividad / fechas / predecesoras</text>${reglas.join("")}${cuerpo.join("")}${enlaces.join("")}${estado}<line x1="${texto}" y1="0" x2="${texto}" y2="${alto}" stroke="#8795a8"/></svg>`;
  }
}

// ——— El documento ———

const estilos = ({ papel, orientacion }: OpcionesCronograma): string => `
@page { size: ${papel} ${orientacion === "horizontal" ? "landscape" : "portrait"}; margin: 12mm; }
* { box-sizing: border-box; }
body { margin: 0; font: 9pt Inter, "Segoe UI", Arial, sans-serif; color: #0f172a;
  -webkit-print-color-adjust: exact; print-color-adjust: exact; }
/* Una tilde que asomara por encima de la hoja se imprimiría al pie de la anterior. */
.pagina { padding-top: 3px; break-after: page; }
.pagina:last-child { break-after: auto; }
header { display: flex; gap: 10px; align-items: center; margin-bottom: 5px; }
header img { max-width: 110px; max-height: 28px; object-fit: contain; }
.emisor { font-size: 7.5pt; font-weight: 600; color: #526075; text-transform: uppercase; }
h1 { margin: 1px 0; font-size: 11.5pt; }
.banda, .leyenda { font-size: 7.5pt; color: #526075; }
svg { display: block; width: 100%; border: 1px solid #8795a8; }
svg text { font-size: 10px; fill: #0f172a; }
svg .pie { font-size: 8px; fill: #526075; }
.enlace { fill: none; stroke: #5b6b7f; stroke-width: .8; }
.contractual { margin: 0 0 6px; font-size: 8pt; line-height: 1.35; }
.leyenda { margin-top: 4px; line-height: 1.35; }
.firmas { display: flex; justify-content: space-between; margin: 20px 0 5px; font-size: 8.5pt; }
small { font-size: 7pt; color: #526075; }`;

/**
 * Rows are cut into groups by height and dates into bands by scale; each sheet is one group in one
 * band. The schedule is calculated once and shared by all the sheets. Problems the user can
 * correct are thrown as ErrorUsuario.
 */
export function htmlCronograma(
  g: DocumentoGestion,
  obra: string,
  opciones: OpcionesCronograma & IdentidadReporte,
  /** HTML que va antes de la primera hoja. */
  encabezado = "",
): string {
  exigirOpciones(opciones);
  const { papel, orientacion, escala, desde, hasta, logoDataUri } = opciones;
  if (g.actividades.length === 0) throw new ErrorUsuario("Agregue actividades antes de imprimir.");
  const { ancho, alto } = HOJAS[papel][orientacion];
  const texto = Math.round(ancho * PARTE_DE_TEXTO[orientacion]);
  const { dias, paso } = BANDAS[escala];

  const calculadas = porId(cronograma(g));
  const largo = Math.floor((texto - 40) / ANCHO_LETRA);
  const filas = ordenEDT(g.actividades).map((a): Fila => {
    // Relies on cronograma returning a row for each activity of the document.
    const fila = calculadas.get(a.id)!;
    const lineas = enLineas(`${fila.edt} · ${a.codigo} · ${a.nombre}`, largo);
    return { ...fila, a, lineas, alto: LINEA * lineas.length + FECHAS };
  });
  const grupos = agrupar(filas, alto);
  // With no baseline chosen, or an id that isn't found, the map is empty and no baseline bars are
  // drawn.
  const linea = g.lineasBase.find(({ id }) => id === opciones.base);
  const base = porId(linea?.cronograma ?? []);
  // Adds one because both ends count: 1 to 28 March is 28 days and one weekly-scale band, while 1
  // to 29 March needs two.
  const bandas = Math.ceil((diffDays(hasta, desde) + 1) / dias);
  const todas = Array.from({ length: bandas }, (_, b) => {
    const inicio = addDays(desde, b * dias);
    // Sorting the two date strings yields the earlier one, which trims the last band to the
    // requested end.
    const fin = [addDays(inicio, dias - 1), hasta].sort()[0]!;
    return grupos.map(grupo => ({ b, inicio, fin, grupo }));
  }).flat();
  // Una hoja sin ninguna barra solo repite nombres.
  const conBarras = todas.filter(({ grupo, inicio, fin }) =>
    grupo.some(fila => lapsos(fila, g, base).some(lapso => lapso.inicio <= fin && lapso.fin >= inicio)),
  );
  // If no sheet has a bar, the first band is printed for every group, so the activities are still
  // listed. The slice works because todas holds all the groups of one band before those of the
  // next.
  const laminas = conBarras.length > 0 ? conBarras : todas.slice(0, grupos.length);
  const paginas = laminas.length;
  // Counted after the empty sheets are dropped, so a long range with little work in it can still
  // be printed.
  if (paginas > MAX_PAGINAS) {
    throw new ErrorUsuario(`El reporte excede ${MAX_PAGINAS} páginas. Acote las fechas o cambie la escala.`);
  }

  const empresa =
    opciones.membrete.trim() || (opciones.ocultarMarcaSoftware ? "EXPEDIENTE TÉCNICO" : "Marevia");
  const emisor = [empresa, opciones.empresaSub.trim(), "PROGRAMACIÓN DE OBRA"].filter(Boolean).join(" · ");
  const logo = logoDataUri ? `<img alt="" src="${esc(logoDataUri)}">` : "";
  const horas = jornada(g);
  const leyenda = [
    `Rojo: crítica · Verde: holgura · Barra gris: línea base · Azul: fechas reales al corte · Línea oscura: resumen · Rombo: hito · Línea discontinua: fecha de estado ${fechaPe(g.config.fechaEstado ?? "") || "sin definir"}`,
    `Base: ${esc(linea?.nombre ?? "sin comparación")}. Enlaces fuera de la banda o página: consulte la predecesora indicada junto a la actividad. Jornada: ${horas} h; duraciones laborables.`,
  ];
  const firmas = ["Elaborado", "Revisado", "Aprobado"].map(f => `<span>${f}: __________________</span>`);

  // Keyed by the group array itself, which the sheets of different bands share. If the first group
  // has 14 rows, the second starts at 15 in every band.
  const primeras = new Map<Fila[], number>();
  let siguiente = 1;
  for (const grupo of grupos) {
    primeras.set(grupo, siguiente);
    siguiente += grupo.length;
  }
  const hojas = laminas.map(({ b, inicio, fin, grupo }, i) => {
    const grafico = new Grafico({
      ...{ g, ancho, texto, dias, paso, base },
      ...{ desde: inicio, hasta: fin, minutosDia: horas * 60 },
    });
    const primera = primeras.get(grupo)!;
    const ultima = primera + grupo.length - 1;
    // The band number comes from the date range and the page number from the printed sheets, so
    // bands can skip numbers while pages run on without gaps.
    return `<section class="pagina"><header>${logo}<div><div class="emisor">${esc(emisor)}</div><h1>${esc(obra)}</h1><div class="banda">Banda ${b + 1}/${bandas} · ${fechaPe(inicio)} — ${fechaPe(fin)} · actividades ${primera}–${ultima} de ${filas.length} · revisión ${g.revision}</div></div></header>${i === 0 ? encabezado : ""}${grafico.dibujar(grupo)}<div class="leyenda">${leyenda.join("<br>")}</div><div class="firmas">${firmas.join("")}</div><small>${esc(empresa)} · Página ${i + 1} de ${paginas} · Planificación operativa · Revisar antes de uso contractual</small></section>`;
  });
  // The policy in the head blocks scripts and remote resources; only inline styles and data:
  // images load, so a logo has to be a data URI to appear.
  return `<!DOCTYPE html><html lang="es"><head><meta charset="UTF-8"><meta http-equiv="Content-Security-Policy" content="default-src 'none'; style-src 'unsafe-inline'; img-src data:; base-uri 'none'"><title>Cronograma de obra</title><style>${estilos(opciones)}</style></head><body>${hojas.join("")}</body></html>`;
}
