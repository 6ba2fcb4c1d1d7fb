// El libro en memoria. Guarda lo justo de cada celda: el detalle de los cierres de una obra grande pasa de dos
// millones. Los nombres son los de la biblioteca que lo escribe.
import type { Style } from "exceljs";

/** Muchas celdas comparten un mismo estilo: no se modifica, se asigna otro. */
export type Estilo = Readonly<Partial<Style>>;

/** Una fórmula en inglés, sin "=", con el resultado que ya calculó el motor. */
export interface CeldaFormula {
  formula: string;
  result?: number | string;
}
export type ValorCelda = string | number | Date | CeldaFormula | null;

const letras: string[] = [];
/** 1 es A; 27, AA. */
export function letraDe(columna: number): string {
  const resto = (columna - 1) % 26;
  const antes = (columna - 1 - resto) / 26;
  return (letras[columna] ??= (antes > 0 ? letraDe(antes) : "") + String.fromCharCode(65 + resto));
}
const columnaDe = (letra: string): number =>
  [...letra].reduce((n, caracter) => n * 26 + caracter.charCodeAt(0) - 64, 0);

/** Una celda de una fila, para leerla o cambiarla. */
export class Celda {
  readonly #fila: Fila;
  readonly #i: number;

  constructor(fila: Fila, columna: number) {
    this.#fila = fila;
    this.#i = columna - 1;
  }

  get value(): ValorCelda {
    return this.#fila.valores[this.#i] ?? null;
  }
  set value(valor: ValorCelda) {
    this.#fila.valores[this.#i] = valor;
  }

  get style(): Estilo {
    return this.#fila.estilos[this.#i] ?? {};
  }
  set style(estilo: Estilo) {
    const estilos = [...this.#fila.estilos];
    estilos[this.#i] = estilo;
    this.#fila.estilos = estilos;
  }
}

export class Fila {
  /** Columnas que se ven como una sola celda. */
  combinadas?: readonly [desde: number, hasta: number];

  constructor(
    readonly valores: ValorCelda[] = [],
    /** Las filas iguales comparten la lista. */
    public estilos: readonly Estilo[] = [],
    /** En puntos. */
    public height?: number,
  ) {}

  getCell(columna: number): Celda {
    return new Celda(this, columna);
  }
}

export interface OpcionesPagina {
  horizontal?: boolean;
  /** Filas que no se desplazan; la última se repite en cada página. */
  fijas?: number;
}

export class Hoja {
  readonly #filas: Fila[] = [];
  #tabla = { primera: 0, ultima: 0, armar: (_n: number) => new Fila() };
  /** El de las celdas vacías de cada columna. */
  estilos: readonly Estilo[] = [];
  /** El rango con filtros. */
  filtro?: string;
  /** Código del pie de página. */
  pie = "";
  /** Dónde empieza el logo, contando columnas desde la A. */
  logoEn?: number;

  constructor(
    readonly workbook: Libro,
    public name: string,
    /** En caracteres, desde la columna A. */
    readonly anchos: readonly number[],
    readonly pagina: OpcionesPagina,
  ) {}

  get rowCount(): number {
    return Math.max(this.#filas.length, this.#tabla.ultima);
  }
  get columnCount(): number {
    return this.anchos.length;
  }

  anchoDe(columna: number): number {
    return this.anchos[columna - 1] ?? 9;
  }

  getRow(n: number): Fila {
    return (this.#filas[n - 1] ??= this.leerFila(n) ?? new Fila());
  }
  setRow(n: number, fila: Fila): void {
    this.#filas[n - 1] = fila;
  }
  /** Una fila de la tabla que nadie cambió se arma cada vez, sin guardarla. */
  leerFila(n: number): Fila | undefined {
    const { primera, ultima, armar } = this.#tabla;
    return this.#filas[n - 1] ?? (n >= primera && n <= ultima ? armar(n) : undefined);
  }

  /** Filas que se arman al escribirlas: pueden ser muchas. */
  ponerTabla(primera: number, cuantas: number, armar: (n: number) => Fila): void {
    this.#tabla = { primera, ultima: primera + cuantas - 1, armar };
  }

  /** Por su dirección: "F12". */
  getCell(direccion: string): Celda {
    const [, letra = "", n] = /^([A-Z]+)(\d+)$/.exec(direccion) ?? [];
    return this.getRow(Number(n)).getCell(columnaDe(letra));
  }
}

const MAX_NOMBRE = 31;

/** Un nombre que la hoja de cálculo admite y que el libro no tiene todavía. */
export function nombreHoja({ worksheets }: Libro, base: string): string {
  // "History" está reservado, y un apóstrofo en los extremos no se admite.
  const usados = new Set(["history", ...worksheets.map(({ name }) => name.toLowerCase())]);
  const limpio = base
    .replace(/[[\]:*?/\\]/g, "-")
    .replaceAll("'", "’")
    .trim();
  for (let n = 1; ; n++) {
    const final = n === 1 ? "" : ` (${n})`;
    const nombre = (limpio || "Hoja").slice(0, MAX_NOMBRE - final.length).trimEnd() + final;
    if (!usados.has(nombre.toLowerCase())) return nombre;
  }
}

export interface Logo {
  bytes: Uint8Array;
  extension: "png" | "jpeg";
  /** Como se muestra, en píxeles. */
  ancho: number;
  alto: number;
}

export class Libro {
  readonly worksheets: Hoja[] = [];
  /** Quién lo emite. */
  company = "Marevia";
  empresaSub = "";
  ocultarMarca = false;
  /** El de todas sus hojas. */
  logo: Logo | null = null;

  /** El nombre de la hoja puede no ser el pedido: véase `nombreHoja`. */
  addWorksheet(nombre: string, anchos: readonly number[], pagina: OpcionesPagina = {}): Hoja {
    const hoja = new Hoja(this, nombreHoja(this, nombre), anchos, pagina);
    this.worksheets.push(hoja);
    return hoja;
  }

  getWorksheet(nombre: string): Hoja | undefined {
    return this.worksheets.find(({ name }) => name === nombre);
  }
}
