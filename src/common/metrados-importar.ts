// Qué dice cada fila de una planilla de metrados ajena: títulos, partidas, grupos y medidas.
import { r2 } from "@marevia/shared/round";
import { leerTabla } from "./leer-tabla";
import { type Celda, estiloDecimal, leerNumero, type Tabla } from "./metrados-importar-numeros";
import {
  concuerdan,
  type MedidasLeidas,
  type RecalculoFila,
  recalcular,
} from "./metrados-importar-recalculo";
import { type FormaPlanilla, formaDeUnidad } from "./metrados-planilla";

/**
 * Turns the cells of a measurement sheet into titles, work items, groups and measurement rows. The
 * column mapping, found by pattern in the header rows or supplied by the caller, decides which
 * cell feeds each field. Rows are then read into a uniform shape and fed in sheet order to a
 * stateful classifier, which remembers the open title chain, work item and group, so a row's
 * meaning depends on those before it. Totals and warnings exist only after the closing step, once
 * every row has been read. Pasted or CSV text is first split into the same kind of cell table.
 */
export type DestinoImportado =
  | { readonly tipo: "nueva" }
  | {
      readonly tipo: "existe" | "posible";
      readonly cod: string;
      readonly item: string;
      readonly desc: string;
      /** Cuánto se parece. */
      readonly puntaje?: number;
    };

export interface TituloImportado {
  /**
   * A letter plus the sheet row: `t` for titles, `p` for work items, `g` for groups. A title in
   * row 7 is `t7`, so keys of different kinds cannot collide.
   */
  readonly clave: string;
  /** Como la numera la hoja de cálculo, desde 1. */
  readonly fila: number;
  readonly item: string;
  readonly desc: string;
  readonly padre: string | null;
  destino: { readonly id: string; readonly item: string; readonly desc: string } | null;
}
interface GrupoImportado {
  readonly clave: string;
  readonly fila: number;
  readonly desc: string;
}
export interface FilaImportada extends MedidasLeidas, RecalculoFila {
  readonly fila: number;
  readonly desc: string;
  /** Si la cantidad concuerda con el parcial de la planilla; null si falta una de las dos. */
  readonly cuadra: boolean | null;
  readonly grupo: string | null;
}
export interface PartidaImportada {
  readonly clave: string;
  readonly fila: number;
  readonly item: string;
  readonly desc: string;
  readonly und: string;
  readonly titulo: string | null;
  readonly forma: FormaPlanilla;
  readonly subtitulos: GrupoImportado[];
  readonly filas: FilaImportada[];
  /**
   * Writable because it is settled in stages: the item's own row, then later rows, then the sum of
   * partials at the end.
   */
  totalExcel: number | null;
  totalCalc: number | null;
  destino: DestinoImportado;
  aviso?: string;
}
interface FilaOmitida {
  readonly fila: number;
  readonly desc: string;
  readonly motivo: "fila de total" | "antes de cualquier partida";
}
export interface ClasificacionPlanilla {
  readonly titulos: TituloImportado[];
  readonly partidas: PartidaImportada[];
  readonly omitidas: FilaOmitida[];
}

// ——— Encabezado ———

const ENCABEZADOS = [
  ["item", /^(?:[ií]tem|it\.?|c[oó]digo|cod\.?|n[°º.]?\s*(?:de\s*)?[ií]tem)$/iu],
  ["desc", /descrip|partida|concepto|elemento|detalle|actividad/iu],
  ["und", /^(?:und\.?|unid\.?|unidad|u|u\.?\s*m\.?)$/iu],
  ["n", /veces|^(?:cant\.?|cantidad|nro\.?|n[°º.]?)$|^n[°º.]?\s*(?:de\s*)?(?:elem|piezas|pzas)/iu],
  ["l", /^(?:larg|long)|^l$/iu],
  ["a", /^anch|^a$/iu],
  ["h", /^(?:alt|prof|espes)|^[he]$/iu],
  ["parcial", /^parc|^(?:metrado|[áa]rea|volumen)$/iu],
  ["total", /^total/iu],
] as const;
export type ColumnaPlanilla = (typeof ENCABEZADOS)[number][0];
export const COLUMNAS_PLANILLA: readonly ColumnaPlanilla[] = ENCABEZADOS.map(([columna]) => columna);
/** El lugar de cada columna, desde 0. */
export type MapeoColumnas = { readonly [C in ColumnaPlanilla]?: number };

export interface EncabezadoDetectado {
  readonly fila: number;
  readonly mapeo: MapeoColumnas;
}

const FILAS_DE_ENCABEZADO = 40;
const LARGO_DE_ENCABEZADO = 40;

/** En una línea: una celda puede traer saltos. */
function textoDe(celda: Celda | undefined): string {
  const escrito = String(celda ?? "").trim();
  return /[\r\n]/.test(escrito) ? escrito.replace(/\s*[\r\n]+\s*/g, " ") : escrito;
}

function mapear(fila: readonly Celda[], conocidas: MapeoColumnas = {}): MapeoColumnas {
  const mapeo: { [C in ColumnaPlanilla]?: number } = { ...conocidas };
  for (const [i, celda] of fila.entries()) {
    const titulo = textoDe(celda).replace(/\s+/g, " ");
    if (titulo === "" || titulo.length > LARGO_DE_ENCABEZADO) continue;
    // The first rule whose column is still free wins, so the order of the rules matters and a
    // repeated heading does not displace the earlier column.
    const regla = ENCABEZADOS.find(
      ([columna, esSuya]) => mapeo[columna] === undefined && esSuya.test(titulo),
    );
    if (regla) mapeo[regla[0]] = i;
  }
  return mapeo;
}

/** Bajo un título combinado, como «DIMENSIONES», la fila siguiente nombra cada una de sus columnas. */
function conSubtitulos(mapeo: MapeoColumnas, debajo: readonly Celda[] = []): MapeoColumnas {
  const { item, desc } = mapeo;
  // Text under the item or description column means the next row is already data, so the mapping
  // stays as it was.
  if ([item, desc].some(columna => columna !== undefined && textoDe(debajo[columna]) !== "")) return mapeo;
  // The -1 marks both columns as taken, so no cell of the lower row can claim them; the markers
  // are dropped again in the destructuring.
  const { item: _, desc: __, ...subtitulos } = mapear(debajo, { item: -1, desc: -1 });
  const suyas = new Set(Object.values(subtitulos));
  // A position named by the lower row loses its upper name. If «Metrado» sits at 5 and «Largo»
  // below it, `parcial` is removed and `l` becomes 5.
  const resto = Object.entries(mapeo).filter(([, columna]) => !suyas.has(columna));
  return { ...Object.fromEntries(resto), ...subtitulos };
}

/** La fila que más columnas nombra, entre las primeras. */
export function detectarEncabezado(tabla: Tabla): EncabezadoDetectado | null {
  let mejor: EncabezadoDetectado | null = null;
  // Starting at 2 demands at least three recognised columns; since only a higher count replaces
  // the best, a tie keeps the earlier row.
  let columnas = 2;
  for (const [fila, celdas] of tabla.slice(0, FILAS_DE_ENCABEZADO).entries()) {
    const mapeo = mapear(celdas);
    const n = Object.keys(mapeo).length;
    const mide = mapeo.l !== undefined || mapeo.parcial !== undefined || mapeo.und !== undefined;
    if (mapeo.desc === undefined || !mide || n <= columnas) continue;
    mejor = { fila, mapeo };
    columnas = n;
  }
  return mejor && { ...mejor, mapeo: conSubtitulos(mejor.mapeo, tabla[mejor.fila + 1]) };
}

// ——— Filas ———

const ES_ITEM = /^\d{1,3}(?:\.\d{1,3}){0,6}\.?$/;
const ES_TOTAL = /^(?:(?:sub\s*-?\s*)?total(?:es)?\b|resumen\b|metrado\s+total)/i;
/**
 * The order matters: `leerFilas` unpacks the parsed values by position.
 */
const CIFRAS = ["n", "l", "a", "h", "parcial"] as const;

interface FilaLeida extends MedidasLeidas {
  readonly fila: number;
  readonly item: string;
  readonly desc: string;
  readonly und: string;
  readonly conCifras: boolean;
  readonly total: number | null;
}

/** Las filas con datos. El encabezado que se repite en cada página impresa no es una. */
function leerFilas(tabla: Tabla, elegida: number, mapeo: MapeoColumnas): FilaLeida[] {
  // Un rango copiado sin sus títulos empieza con un dato.
  const conTitulos = elegida >= 0 && !ES_ITEM.test(textoDe(tabla[elegida]?.[mapeo.item ?? -1]));
  // Points to the row just before the data. If row 3 was chosen but holds an item number, this
  // gives 2 and row 3 is read as data; with -1 it stays -1 and reading starts at 0.
  const encabezado = conTitulos ? elegida : Math.max(elegida, 0) - 1;
  const datos = tabla.slice(encabezado + 1);
  const columnas = Object.values(mapeo);
  const titulos = columnas.map(i => textoDe(tabla[encabezado]?.[i]));
  const esEncabezado = (celdas: readonly Celda[]) =>
    conTitulos && columnas.every((columna, i) => textoDe(celdas[columna]) === titulos[i]);
  const numericas = [...CIFRAS, "total" as const].flatMap(columna => mapeo[columna] ?? []);
  // The decimal style is worked out once from the numeric columns of all data rows, so every cell
  // is read under the same convention.
  const estilo = estiloDecimal(datos.flatMap(celdas => numericas.map(i => celdas[i] ?? null)));

  return datos.flatMap((celdas, i): FilaLeida[] => {
    if (esEncabezado(celdas)) return [];
    const celda = (columna: ColumnaPlanilla) =>
      mapeo[columna] === undefined ? null : (celdas[mapeo[columna]] ?? null);
    const numero = (columna: ColumnaPlanilla) => leerNumero(celda(columna), estilo);
    const [n, l, a, h, parcialExcel] = CIFRAS.map(numero) as [Cifra, Cifra, Cifra, Cifra, Cifra];
    // Only null is discarded: a written zero still counts as a figure.
    const cifras = [n, l, a, h, parcialExcel].filter(cifra => cifra !== null);
    const [item, desc, und] = [textoDe(celda("item")), textoDe(celda("desc")), textoDe(celda("und"))];
    const total = numero("total");
    const conCifras = cifras.length > 0;
    if (!(item || desc || und || conCifras || total !== null)) return [];
    const descuento = cifras.some(cifra => cifra < 0);
    // `i` counts skipped rows too, so numbering follows the sheet. With the header at position 4,
    // the first data row is position 5, which is sheet row 6.
    const fila = encabezado + i + 2;
    return [{ fila, item, desc, und, total, conCifras, n, l, a, h, parcialExcel, descuento }];
  });
}
type Cifra = number | null;

/** `encabezado` es la posición de su fila, o -1 si la tabla no tiene. */
export function clasificar(tabla: Tabla, encabezado: number, mapeo: MapeoColumnas): ClasificacionPlanilla {
  const clasificador = new Clasificador();
  for (const fila of leerFilas(tabla, encabezado, mapeo)) clasificador.leer(fila);
  return clasificador.terminar();
}

class Clasificador {
  readonly #titulos: TituloImportado[] = [];
  readonly #partidas: PartidaImportada[] = [];
  readonly #omitidas: FilaOmitida[] = [];
  /** Partidas que traen una cifra en su propia fila. */
  readonly #conCifra = new Set<PartidaImportada>();
  #cadena: TituloImportado[] = [];
  #partida: PartidaImportada | null = null;
  #grupo: GrupoImportado | null = null;

  leer(f: FilaLeida): void {
    const conItem = ES_ITEM.test(f.item);
    // Totals are tested first, but a valid item number exempts the row: «1.02 Total de muros» is
    // still opened as a title or work item.
    if (!conItem && (ES_TOTAL.test(f.desc) || ES_TOTAL.test(f.item)))
      this.#omitidas.push({ fila: f.fila, desc: f.desc || f.item, motivo: "fila de total" });
    else if (f.item !== "" && (conItem || !f.conCifras)) this.#abrir(f);
    else if (!this.#partida)
      this.#omitidas.push({ fila: f.fila, desc: f.desc, motivo: "antes de cualquier partida" });
    else if (f.conCifras) this.#medir(f, this.#partida);
    else this.#agrupar(f, this.#partida);
  }

  #abrir(f: FilaLeida): void {
    const item = f.item.replace(/\.$/, "");
    const { fila, desc, und } = f;
    // Opening a title also closes the current work item, so measurements that follow a title
    // directly are omitted instead of being added to the previous item.
    this.#partida = null;
    this.#grupo = null;
    if (und === "") {
      // Drops titles that are not ancestors. With 1, 1.01 and 1.01.03 open, 1.02 removes the last
      // two and hangs from 1. The added dot keeps 10 from passing as a child of 1.
      while (this.#cadena.length > 0 && !item.startsWith(`${this.#cadena.at(-1)!.item}.`)) this.#cadena.pop();
      const padre = this.#cadena.at(-1)?.clave ?? null;
      const titulo: TituloImportado = { clave: `t${fila}`, fila, item, desc, padre, destino: null };
      this.#cadena.push(titulo);
      this.#titulos.push(titulo);
      return;
    }
    this.#partida = {
      clave: `p${fila}`,
      fila,
      item,
      desc,
      und,
      titulo: this.#cadena.at(-1)?.clave ?? null,
      forma: formaDeUnidad(und),
      subtitulos: [],
      filas: [],
      totalExcel: f.total,
      totalCalc: null,
      destino: { tipo: "nueva" },
    };
    // Figures on the item's own row are not stored as a measurement; this remembers them so that
    // `terminar` can warn.
    if (f.conCifras || f.total !== null) this.#conCifra.add(this.#partida);
    this.#partidas.push(this.#partida);
  }

  #agrupar({ fila, desc, total }: FilaLeida, partida: PartidaImportada): void {
    // A group row only fills a missing total, whereas in `#medir` a later total replaces the
    // earlier one.
    partida.totalExcel ??= total;
    // Without a description no group is created, and the one already open continues.
    if (desc === "") return;
    this.#grupo = { clave: `g${fila}`, fila, desc };
    partida.subtitulos.push(this.#grupo);
  }

  #medir(f: FilaLeida, partida: PartidaImportada): void {
    const { fila, desc, n, l, a, h, parcialExcel, descuento } = f;
    partida.totalExcel = f.total ?? partida.totalExcel;
    const recalculo = recalcular(f, partida.forma);
    const { calc } = recalculo;
    const cuadra = calc === null || parcialExcel === null ? null : concuerdan(calc, parcialExcel);
    const grupo = this.#grupo?.clave ?? null;
    partida.filas.push({ fila, desc, n, l, a, h, parcialExcel, descuento, ...recalculo, cuadra, grupo });
  }

  terminar(): ClasificacionPlanilla {
    for (const partida of this.#partidas) {
      const { filas } = partida;
      partida.totalCalc = sumar(filas.map(({ calc }) => calc));
      // Used only when the sheet gave no total. The sign comes from `descuento`, so partials 12.5
      // and 3, the latter a deduction, give 9.5, and a partial already written as -3 is not
      // negated twice.
      partida.totalExcel ??= sumar(
        filas.map(({ parcialExcel, descuento }) =>
          parcialExcel === null ? null : Math.abs(parcialExcel) * (descuento ? -1 : 1),
        ),
      );
      if (filas.length === 0 && this.#conCifra.has(partida))
        partida.aviso =
          "Su cantidad está en la fila de la partida y no se importa: escríbala en una fila debajo.";
    }
    return { titulos: this.#titulos, partidas: this.#partidas, omitidas: this.#omitidas };
  }
}

/** Nula si falta alguna cantidad o no hay ninguna. */
function sumar(cantidades: readonly (number | null)[]): number | null {
  // One missing quantity voids the whole sum, so a partial sum is never presented as the total.
  if (cantidades.length === 0 || cantidades.includes(null)) return null;
  return r2(cantidades.reduce<number>((suma, cantidad) => suma + cantidad!, 0));
}

// ——— Texto delimitado ———

const LINEAS_DE_MUESTRA = 20;

function separadorDe(texto: string): "\t" | ";" | "," {
  const muestra = texto.split(/\r\n?|\n/, LINEAS_DE_MUESTRA).join("\n");
  if (muestra.includes("\t")) return "\t";
  const cuantos = (separador: string) => muestra.split(separador).length - 1;
  // Decimal commas inflate the comma count, hence the half. «Muro;2,50;3,00;1,20» has three of
  // each, and 3 ≥ 1.5 selects the semicolon. Requiring at least one semicolon keeps text with
  // neither from choosing it.
  return cuantos(";") > 0 && cuantos(";") >= cuantos(",") / 2 ? ";" : ",";
}

/** Un rango pegado o un archivo CSV, en celdas; lo vacío del final no cuenta. */
export function leerTexto(texto: string, maximo?: number): Celda[][] {
  const filas = leerTabla(texto, separadorDe(texto), maximo).map(celdas =>
    celdas.map(celda => textoDe(celda) || null),
  );
  // Blank rows in between are kept, so row numbers still match the source. If everything is empty
  // the index is -1 and the result is an empty list.
  const ultima = filas.findLastIndex(celdas => celdas.some(celda => celda !== null));
  return filas.slice(0, ultima + 1);
}
