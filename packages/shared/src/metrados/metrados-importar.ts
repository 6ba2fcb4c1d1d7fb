// Qué dice cada fila de una planilla de metrados ajena: títulos, partidas, grupos y medidas.
import { r2 } from "../base/round";
import { leerTabla } from "../texto/leer-tabla";
import { type Celda, estiloDecimal, leerNumero, type Tabla } from "./metrados-importar-numeros";
import {
  concuerdan,
  type MedidasLeidas,
  type RecalculoFila,
  recalcular,
} from "./metrados-importar-recalculo";
import { type FormaPlanilla, formaDeUnidad } from "./metrados-planilla";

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
  readonly clave: string;
  /** Como la numera la hoja de cálculo, desde 1. */
  readonly fila: number;
  readonly item: string;
  readonly desc: string;
  readonly padre: string | null;
  /** La fila que encabeza su subpresupuesto, si la planilla los separa. */
  readonly subp: string | null;
  destino: { readonly id: string; readonly item: string; readonly desc: string } | null;
}
interface GrupoImportado {
  readonly clave: string;
  readonly fila: number;
  readonly desc: string;
  /** Multiplica a sus filas. */
  readonly veces: number;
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
  readonly subp: string | null;
  forma: FormaPlanilla;
  readonly subtitulos: GrupoImportado[];
  filas: FilaImportada[];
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
  ["desc", /descrip|especificac|partida|concepto|elemento|detalle|actividad/iu],
  ["und", /^(?:und\.?|unid\.?|unidad|u|u\.?\s*m\.?)$/iu],
  ["n", /veces|^(?:cant\.?|cantidad|nro\.?|n[°º.]?)$|^n[°º.]?\s*(?:de\s*)?(?:elem|piezas|pzas)/iu],
  // Junto a las veces, es lo medido de una vez.
  ["cantidad", /^cant(?:\.|idad)?$/iu],
  ["l", /^(?:larg|long)|^l$/iu],
  ["a", /^anch|^a$/iu],
  ["h", /^(?:alt|prof|espes)|^[he]$/iu],
  ["factor", /^factor$/iu],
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

const TITULO_PARTIDA = /^(?:n[°º.]?\s*(?:de\s*)?)?partida(?:\s*n[°º.]?)?$/iu;
const TITULO_DESCRIPCION = /^(?:descripci[oó]n|especificaci[oó]n(?:es)?)$/iu;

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
    const { item, desc } = mapeo;
    // Junto a la descripción, «Partida» titula los códigos.
    if (
      item === undefined &&
      desc !== undefined &&
      TITULO_PARTIDA.test(textoDe(fila[desc])) &&
      TITULO_DESCRIPCION.test(titulo)
    ) {
      Object.assign(mapeo, { item: desc, desc: i });
      continue;
    }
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
  if ([item, desc].some(columna => columna !== undefined && textoDe(debajo[columna]) !== "")) return mapeo;
  const { item: _, desc: __, ...subtitulos } = mapear(debajo, { item: -1, desc: -1 });
  const suyas = new Set(Object.values(subtitulos));
  const resto = Object.entries(mapeo).filter(([, columna]) => !suyas.has(columna));
  return { ...Object.fromEntries(resto), ...subtitulos };
}

/** La fila que más columnas nombra, entre las primeras. */
export function detectarEncabezado(tabla: Tabla): EncabezadoDetectado | null {
  let mejor: EncabezadoDetectado | null = null;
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

/** Con las siglas de la norma de metrados, si las trae, y como se escriba su final: "OE.3.2", "1.-", "2)". */
const ES_ITEM = /^(?:(?:OE|HU)[.\s]+)?\d{1,3}(?:\.\d{1,3}){0,6}\.?[-)]?$/i;
/** También "A-2" o "PN-01"; así se escriben además las marcas de los elementos: "C-1". */
const ES_CODIGO = /^(?=.*\d)[a-z\d]{1,5}(?:[.-][a-z\d]{1,4}){0,6}\.?$/i;
/** La fila que separa un subpresupuesto de los demás en la planilla que exporta el programa. */
export const rotuloSubpresupuesto = (cod: string, desc: string): string =>
  `Subpresupuesto ${cod} · ${desc}`.replace(/ · $/, "");
const ES_SUBPRESUPUESTO = /^subpresupuesto\s/i;
const ES_TOTAL = /^(?:(?:sub\s*-?\s*)?total(?:es)?\b|resumen\b|metrado\s+total)/i;
const CIFRAS = ["n", "l", "a", "h", "cantidad", "parcial"] as const;
const MEDIDAS = ["l", "a", "h", "cantidad", "parcial"] as const;

interface FilaLeida extends MedidasLeidas {
  readonly fila: number;
  readonly item: string;
  readonly desc: string;
  readonly und: string;
  readonly conCifras: boolean;
  readonly total: number | null;
  /** De sus cifras, solo trae las veces. */
  readonly soloVeces: boolean;
}

/** Las filas con datos. El encabezado que se repite en cada página impresa no es una. */
function leerFilas(tabla: Tabla, elegida: number, mapeo: MapeoColumnas): FilaLeida[] {
  // Un rango copiado sin sus títulos empieza con un dato.
  const conTitulos = elegida >= 0 && !ES_ITEM.test(textoDe(tabla[elegida]?.[mapeo.item ?? -1]));
  const encabezado = conTitulos ? elegida : Math.max(elegida, 0) - 1;
  const datos = tabla.slice(encabezado + 1);
  const columnas = Object.values(mapeo);
  const titulos = columnas.map(i => textoDe(tabla[encabezado]?.[i]));
  const esEncabezado = (celdas: readonly Celda[]) =>
    conTitulos && columnas.every((columna, i) => textoDe(celdas[columna]) === titulos[i]);
  const numericas = [...CIFRAS, "factor" as const, "total" as const].flatMap(columna => mapeo[columna] ?? []);
  const estilo = estiloDecimal(datos.flatMap(celdas => numericas.map(i => celdas[i] ?? null)));

  return datos.flatMap((celdas, i): FilaLeida[] => {
    if (esEncabezado(celdas)) return [];
    const celda = (columna: ColumnaPlanilla) =>
      mapeo[columna] === undefined ? null : (celdas[mapeo[columna]] ?? null);
    const numero = (columna: ColumnaPlanilla) => leerNumero(celda(columna), estilo);
    const leidas = CIFRAS.map(numero);
    const [n, l, a, h, cantidad, parcialExcel] = leidas as [Cifra, Cifra, Cifra, Cifra, Cifra, Cifra];
    const cifras = leidas.filter(cifra => cifra !== null);
    const [item, desc, und] = [textoDe(celda("item")), textoDe(celda("desc")), textoDe(celda("und"))];
    const total = numero("total");
    const conCifras = cifras.length > 0;
    if (!(item || desc || und || conCifras || total !== null)) return [];
    const descuento = cifras.some(cifra => cifra < 0);
    const fila = encabezado + i + 2;
    const soloVeces =
      n !== null && n > 0 && desc !== "" && MEDIDAS.every(columna => textoDe(celda(columna)) === "");
    const [factor, medidas] = [numero("factor"), { n, l, a, h, cantidad, parcialExcel }];
    return [{ fila, item, desc, und, total, conCifras, soloVeces, factor, ...medidas, descuento }];
  });
}
type Cifra = number | null;

/** `encabezado` es la posición de su fila, o -1 si la tabla no tiene. */
export function clasificar(tabla: Tabla, encabezado: number, mapeo: MapeoColumnas): ClasificacionPlanilla {
  const clasificador = new Clasificador();
  const filas = reconocerItems(leerFilas(tabla, encabezado, mapeo));
  const grupos = gruposConVeces(filas);
  for (const fila of filas) clasificador.leer(fila, grupos.has(fila));
  return clasificador.terminar();
}

interface FilaConItem extends FilaLeida {
  /** Su ítem numera una partida o un título. */
  readonly numerada: boolean;
}
const abrePartida = ({ item, numerada, conCifras }: FilaConItem): boolean =>
  item !== "" && (numerada || !conCifras);

/**
 * Un código con letras y su unidad son de una partida aunque traiga cifras en su fila. No lo son, sino la marca de
 * un elemento, si las partidas se numeran con cifras y sus medidas repiten la unidad.
 */
function reconocerItems(filas: readonly FilaLeida[]): FilaConItem[] {
  const conCifras = filas.some(f => !f.conCifras && f.und !== "" && ES_ITEM.test(f.item));
  const sueltas = filas.filter(f => f.conCifras && f.item === "");
  const repitenUnidad = sueltas.length === 0 || sueltas.some(({ und }) => und !== "");
  const conLetras = !(conCifras && repitenUnidad);
  return filas.map(fila => {
    const { item, und } = fila;
    return { ...fila, numerada: ES_ITEM.test(item) || (conLetras && und !== "" && ES_CODIGO.test(item)) };
  });
}

/** Las filas con solo un texto y sus veces que tienen medidas debajo: las multiplican. */
function gruposConVeces(filas: readonly FilaConItem[]): ReadonlySet<FilaConItem> {
  const grupos = new Set<FilaConItem>();
  let midenDebajo = false;
  for (const fila of filas.toReversed()) {
    if (abrePartida(fila)) midenDebajo = false;
    else if (!fila.soloVeces) midenDebajo ||= fila.conCifras;
    else if (midenDebajo) grupos.add(fila);
  }
  return grupos;
}

/** "A-2" y "A.2" están dentro de "A". */
const estaDentro = (item: string, titulo: string): boolean =>
  item.startsWith(titulo) && /^[.-]/.test(item.slice(titulo.length));

class Clasificador {
  readonly #titulos: TituloImportado[] = [];
  readonly #partidas: PartidaImportada[] = [];
  readonly #omitidas: FilaOmitida[] = [];
  /** Partidas que traen una cifra en su propia fila. */
  readonly #conCifra = new Set<PartidaImportada>();
  #cadena: TituloImportado[] = [];
  #subp: string | null = null;
  #partida: PartidaImportada | null = null;
  #grupo: GrupoImportado | null = null;

  leer(f: FilaConItem, esGrupo: boolean): void {
    if (f.item === "" && !f.conCifras && ES_SUBPRESUPUESTO.test(f.desc)) {
      this.#subp = f.desc;
      this.#partida = null;
      this.#cadena = [];
    } else if (!f.numerada && (ES_TOTAL.test(f.desc) || ES_TOTAL.test(f.item)))
      this.#omitidas.push({ fila: f.fila, desc: f.desc || f.item, motivo: "fila de total" });
    else if (abrePartida(f)) this.#abrir(f);
    else if (!this.#partida)
      this.#omitidas.push({ fila: f.fila, desc: f.desc, motivo: "antes de cualquier partida" });
    else if (f.conCifras && !esGrupo) this.#medir(f, this.#partida);
    else this.#agrupar(f, this.#partida);
  }

  #abrir(f: FilaLeida): void {
    const item = f.item.replace(/[.)-]+$/, "");
    const { fila, desc, und } = f;
    this.#partida = null;
    this.#grupo = null;
    if (und === "") {
      while (this.#cadena.length > 0 && !estaDentro(item, this.#cadena.at(-1)!.item)) this.#cadena.pop();
      const padre = this.#cadena.at(-1)?.clave ?? null;
      const titulo: TituloImportado = {
        clave: `t${fila}`,
        fila,
        item,
        desc,
        padre,
        subp: this.#subp,
        destino: null,
      };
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
      subp: this.#subp,
      forma: formaDeUnidad(und),
      subtitulos: [],
      filas: [],
      totalExcel: f.total,
      totalCalc: null,
      destino: { tipo: "nueva" },
    };
    if (f.conCifras || f.total !== null) this.#conCifra.add(this.#partida);
    this.#partidas.push(this.#partida);
  }

  #agrupar({ fila, desc, total, n }: FilaLeida, partida: PartidaImportada): void {
    partida.totalExcel ??= total;
    if (desc === "") return;
    this.#grupo = { clave: `g${fila}`, fila, desc, veces: n ?? 1 };
    partida.subtitulos.push(this.#grupo);
  }

  #medir(f: FilaLeida, partida: PartidaImportada): void {
    const { fila, n, l, a, h, cantidad, factor, parcialExcel, descuento } = f;
    partida.totalExcel = f.total ?? partida.totalExcel;
    const medidas = { n, l, a, h, cantidad, factor, parcialExcel, descuento };
    const grupo = this.#grupo?.clave ?? null;
    // Un elemento puede traer solo su marca: "C-1".
    const desc = f.desc.replace(ROTULOS, "") || f.item;
    partida.filas.push(medida({ fila, desc, grupo, ...medidas }, partida));
  }

  terminar(): ClasificacionPlanilla {
    for (const partida of this.#partidas) {
      if (midePorSecciones(partida)) {
        partida.forma = "secc";
        partida.filas = partida.filas.map(fila => medida(fila, partida));
      }
      const { filas } = partida;
      partida.totalCalc = sumar(filas.map(({ calc }) => calc));
      partida.totalExcel ??= sumar(
        filas.map(({ parcialExcel, descuento }) =>
          parcialExcel === null ? null : Math.abs(parcialExcel) * (descuento ? -1 : 1),
        ),
      );
      if (filas.some(({ desc }) => diametroResumido(desc)))
        partida.aviso =
          "Trae el peso de cada diámetro sin sus barras. Al reemplazar, la partida conserva las suyas si pesan lo mismo.";
      if (filas.length === 0 && this.#conCifra.has(partida))
        partida.aviso =
          "Su cantidad está en la fila de la partida y no se importa: escríbala en una fila debajo.";
    }
    return { titulos: this.#titulos, partidas: this.#partidas, omitidas: this.#omitidas };
  }
}

/** Lo que la planilla que exporta el programa agrega a la descripción de una fila. */
const ROTULOS = /^descuento:\s*|\s*\((?:cantidad directa|registrado en partidas y apu)\)$/gi;

/** El diámetro cuyas barras resume una fila de la planilla que exporta el programa. */
export const diametroResumido = (desc: string): string | undefined =>
  /^barras Ø (.+?): .*\(detalle en la hoja acero\)$/i.exec(desc)?.[1];

type SinMedir = Omit<FilaImportada, keyof RecalculoFila | "cuadra">;

function medida(
  fila: SinMedir,
  { forma, subtitulos }: Pick<PartidaImportada, "forma" | "subtitulos">,
): FilaImportada {
  const recalculo = recalcular(fila, forma, vecesDe(fila, subtitulos));
  const { calc } = recalculo;
  const { parcialExcel } = fila;
  const cuadra = calc === null || parcialExcel === null ? null : concuerdan(calc, parcialExcel);
  return { ...fila, ...recalculo, cuadra };
}

/** Las veces del grupo de una fila; 1 si no tiene. */
export const vecesDe = (
  { grupo }: Pick<FilaImportada, "grupo">,
  subtitulos: PartidaImportada["subtitulos"],
): number => subtitulos.find(({ clave }) => clave === grupo)?.veces ?? 1;

/** Una distancia y dos áreas: los parciales de la planilla solo salen así. */
const midePorSecciones = ({ forma, filas, subtitulos }: PartidaImportada): boolean =>
  forma === "vol" &&
  filas.some(({ cuadra }) => cuadra === false) &&
  filas.every(fila => medida(fila, { forma: "secc", subtitulos }).cuadra !== false);

/** Nula si falta alguna cantidad o no hay ninguna. */
function sumar(cantidades: readonly (number | null)[]): number | null {
  if (cantidades.length === 0 || cantidades.includes(null)) return null;
  return r2(cantidades.reduce<number>((suma, cantidad) => suma + cantidad!, 0));
}

// ——— Texto delimitado ———

const LINEAS_DE_MUESTRA = 20;
const LETRAS_DE_MUESTRA = 100_000;

function separadorDe(texto: string): "\t" | ";" | "," {
  const muestra = texto
    .slice(0, LETRAS_DE_MUESTRA)
    .split(/\r\n?|\n/, LINEAS_DE_MUESTRA)
    .join("\n");
  if (muestra.includes("\t")) return "\t";
  const cuantos = (separador: string) => muestra.split(separador).length - 1;
  return cuantos(";") > 0 && cuantos(";") >= cuantos(",") / 2 ? ";" : ",";
}

/** Un rango pegado o un archivo CSV, en celdas; lo vacío del final no cuenta. */
export function leerTexto(texto: string, maximo?: number): Celda[][] {
  const filas = leerTabla(texto, separadorDe(texto), maximo).map(celdas =>
    celdas.map(celda => textoDe(celda) || null),
  );
  const ultima = filas.findLastIndex(celdas => celdas.some(celda => celda !== null));
  return filas.slice(0, ultima + 1);
}
