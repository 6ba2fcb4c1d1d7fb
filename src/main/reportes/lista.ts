// Una tabla de papel: de cada columna, su título y cómo se escribe el dato de cada fila; entre las filas, sus títulos
// y sus totales.
import { conImpuesto } from "@marevia/shared/texto/internacional";
import { esc } from "./pagina";
import { celda, conSigno, deIndices, junto, num, textos } from "./piezas";

/** Cómo se ve una columna: la clase y el estilo de su título, y la celda entera de cada dato. */
export interface Forma {
  readonly clase?: string;
  readonly estilo?: string;
  /** HTML bajo el título. */
  readonly bajo?: string;
  /** Lo que mide en una lista ancha, en puntos o en em; sin ninguno, lo que pidan sus celdas. */
  readonly pt?: number;
  readonly em?: number;
  readonly celda: (dato: unknown) => string;
}

export interface ColumnaLista<F> {
  readonly titulo: string;
  /** El título que comparte con las de su lado, encima del suyo. */
  readonly grupo?: string;
  readonly dato: (fila: F) => unknown;
  readonly forma: Forma;
}

/** Un código no se parte por su guion. */
const SEGUN_LARGO: Forma = {
  celda: dato => (/^\S{1,14}$/.test(String(dato ?? "")) ? junto(dato) : textos(dato)),
};
export const TEXTO: Forma = { celda: dato => textos(dato) };
export const JUNTO: Forma = { celda: junto };
export const CENTRADO: Forma = { clase: "c", celda: dato => `<td class="c">${esc(dato)}</td>` };
export const CIFRA: Forma = { clase: "n", celda: dato => num(dato) };
/** En rojo si es negativa. */
export const CON_SIGNO: Forma = { clase: "n", celda: dato => conSigno(dato) };

/** El dato ya es la celda entera. */
export const CELDA_DE_CIFRA: Forma = { clase: "n", celda: String };

/** La cifra que da el texto, que entra tal cual. */
export const cifraCon = <D>(escribir: (dato: D) => string): Forma => ({
  clase: "n",
  celda: dato => celda(escribir(dato as D)),
});
/** Una cifra que ya es texto. */
export const ESCRITA = cifraCon(dato => String(dato ?? ""));
/** Lo que se calcula con los índices del reajuste. */
export const indiceCon = (decimales: number): Forma => ({
  clase: "n",
  celda: dato => deIndices(dato, decimales),
});
/** Su título puede partirse en líneas. */
export const estrecha = (forma: Forma): Forma => ({ ...forma, clase: "n env" });
export const conAncho = (estilo: string, forma: Forma = TEXTO): Forma => ({ ...forma, estilo });

type Definida<F> = readonly [
  titulo: string,
  dato: (fila: F) => unknown,
  forma?: Forma | ((dato: unknown) => string),
  grupo?: string,
];
/** Una función en lugar de la forma escribe una cifra. */
export const columnas = <F>(...definidas: readonly Definida<F>[]): ColumnaLista<F>[] =>
  definidas.map(([titulo, dato, forma = SEGUN_LARGO, grupo]) => ({
    ...{ titulo, dato, grupo },
    forma: typeof forma === "function" ? cifraCon(forma) : forma,
  }));

/** Lo que falta se ve como una raya. */
export const oRaya = (dato: unknown): string => esc(dato ?? "—");

interface DatosFranja {
  /** HTML. */
  rotulo: string;
  /** Las celdas enteras a cada lado del rótulo. */
  antes?: readonly string[];
  despues?: readonly string[];
  clase?: string;
  estilo?: string;
}

/** Una fila cuyo rótulo ocupa las columnas que dejan sus demás celdas: un título o un total. */
export class Franja {
  constructor(readonly datos: DatosFranja) {}
}

/** Sin contenido, a lo ancho de esas columnas. */
export const vacia = (columnas = 1): string => `<td${abarcar(columnas)}></td>`;
const abarcar = (columnas: number): string => (columnas > 1 ? ` colspan="${columnas}"` : "");

export const pie = (rotulo: string, despues: readonly string[], clase = ""): Franja =>
  new Franja({ rotulo: esc(conImpuesto(rotulo)), despues, clase });
export const total = (rotulo: string, ...despues: readonly string[]): Franja => pie(rotulo, despues, "tot");

interface Aspecto<F> {
  clase?: string;
  estilo?: string;
  /** De las primeras columnas; las demás se reparten lo que queda. */
  anchos?: readonly string[];
  /** La clase de cada fila. */
  deFila?: (fila: F) => string;
}

export const atributos = (clase = "", estilo = ""): string =>
  (clase && ` class="${clase}"`) + (estilo && ` style="${estilo}"`);

export function celdasFranja({ datos }: Franja, columnas: number): string {
  const { rotulo, antes = [], despues = [] } = datos;
  const ocupadas = [...antes, ...despues].map(suya => Number(/^<td colspan="(\d+)"/.exec(suya)?.[1] ?? 1));
  const libres = ocupadas.reduce((quedan, suyas) => quedan - suyas, columnas);
  return `${antes.join("")}<td${abarcar(libres)}>${rotulo}</td>${despues.join("")}`;
}

export const titular = ({ titulo, forma }: Pick<ColumnaLista<never>, "titulo" | "forma">): string =>
  `<th${atributos(forma.clase, forma.estilo)}>${esc(conImpuesto(titulo))}${forma.bajo ?? ""}</th>`;

function cabeza<F>(cuales: readonly ColumnaLista<F>[]): string {
  const abajo = cuales.filter(({ grupo }) => grupo);
  if (abajo.length === 0) return `<tr>${cuales.map(titular).join("")}</tr>`;
  const arriba = cuales.map((columna, i) => {
    const { grupo } = columna;
    if (!grupo) return titular(columna).replace("<th", '<th rowspan="2"');
    const suyas = abajo.filter(otra => otra.grupo === grupo);
    return grupo === cuales[i - 1]?.grupo ? "" : `<th colspan="${suyas.length}">${esc(grupo)}</th>`;
  });
  return `<tr>${arriba.join("")}</tr><tr>${abajo.map(titular).join("")}</tr>`;
}

export const celdasDe = <F>(cuales: readonly ColumnaLista<F>[], fila: F): string[] =>
  cuales.map(({ dato, forma }) => forma.celda(dato(fila)));

export function lista<F>(
  cuales: readonly ColumnaLista<F>[],
  filas: readonly (F | Franja)[],
  { clase, estilo, anchos, deFila = () => "" }: Aspecto<F> = {},
): string {
  const cuerpo = filas.map(fila =>
    fila instanceof Franja
      ? `<tr${atributos(fila.datos.clase, fila.datos.estilo)}>${celdasFranja(fila, cuales.length)}</tr>`
      : `<tr${atributos(deFila(fila))}>${celdasDe(cuales, fila).join("")}</tr>`,
  );
  const medidas =
    anchos && `<colgroup>${anchos.map(ancho => `<col style="width:${ancho}">`).join("")}</colgroup>`;
  return `<table${atributos(clase, estilo)}>${medidas ?? ""}<thead>${cabeza(cuales)}</thead><tbody>${cuerpo.join("")}</tbody></table>`;
}

/** Los datos de un registro, uno por línea. */
export const pares = (filas: readonly (readonly [rotulo: string, valor: unknown])[]): string =>
  `<table class="pares"><tbody>${filas
    .map(([rotulo, valor]) => `<tr><td>${esc(conImpuesto(rotulo))}</td><td>${esc(valor)}</td></tr>`)
    .join("")}</tbody></table>`;

/** Un apartado, si tiene registros. */
export const siHay = <F>(filas: readonly F[], armar: (filas: readonly F[]) => string): string =>
  filas.length > 0 ? armar(filas) : "";
