// Los libros de Excel que llegan de fuera, en celdas simples. Todo lector de libros empieza aquí.
import { deserialize } from "node:v8";
import { ErrorUsuario } from "@marevia/shared/base/errores";
import { leerAparte } from "../db/archivo/leer-aparte";
import { enTramos, LARGO } from "../db/filas/en-tramos";
import { tamanoDescomprimido } from "./zip-tamano";

export type ValorCelda = string | number | boolean | Date | null;

export interface HojaLibro {
  readonly nombre: string;
  readonly estado: "visible" | "oculta" | "muy oculta";
  /** `filas[0][0]` es A1. Solo la primera celda de un rango combinado tiene valor; un error no es ninguno. */
  readonly filas: readonly (readonly ValorCelda[])[];
  /** Por "fila,columna" contadas desde 1, sin el "=". Vacía en las celdas que repiten la fórmula de otra. */
  readonly formulas: ReadonlyMap<string, string>;
  /** Las celdas que muestran un error, con la misma clave. */
  readonly errores: ReadonlySet<string>;
  /** Tenía más filas que el límite pedido. */
  readonly cortada: boolean;
  /** Por fila, el número que la abre con los ceros que le pone su formato: 1.10, 01. Solo si se pidieron. */
  readonly numeracion?: ReadonlyMap<number, string>;
}

export interface LimitesLibro {
  /** Por hoja; las que siguen no se leen. */
  filas?: number;
  columnas?: number;
  numeracion?: boolean;
}

const CAUSAS = {
  dañado:
    "el archivo está dañado o incompleto (no es un libro de Excel válido). Abra el libro en Excel, guárdelo de nuevo y vuelva a importarlo.",
  contraseña: "el libro está protegido con contraseña. Quite la contraseña en Excel y vuelva a importarlo.",
  antiguo: "el formato .xls (Excel 97-2003) no se admite. Guárdelo como .xlsm o .xlsx.",
  grande:
    "el libro es demasiado grande para leerlo. Quite las hojas e imágenes que no hacen falta, guárdelo y vuelva a importarlo.",
} as const;

/** Su mensaje empieza en minúscula: va detrás de lo que no se pudo hacer y dos puntos. */
export class ErrorLibro extends ErrorUsuario {
  constructor(
    readonly causa: keyof typeof CAUSAS,
    detalle?: string,
  ) {
    super(CAUSAS[causa], "libro", detalle);
  }
}

const MAX_DESCOMPRIMIDO = 600 * 1024 * 1024;
const MAX_COLUMNAS = 64;
const PLAZO_MS = 90_000;

export async function leerLibro(
  bytes: Uint8Array,
  { filas = Number.POSITIVE_INFINITY, columnas = MAX_COLUMNAS, numeracion = false }: LimitesLibro = {},
): Promise<HojaLibro[]> {
  const causa = causaEvidente(bytes);
  if (causa) throw new ErrorLibro(causa);
  const declarado = Math.max(1, tamanoDescomprimido(bytes)!);
  let leidas: HojaEnTrozos[];
  try {
    leidas = await leerAparte(leerHojas, { bytes, declarado, filas, columnas, numeracion }, PLAZO_MS);
  } catch (error) {
    const { name, code, message } = error as NodeJS.ErrnoException;
    const sinSitio =
      name === "AbortError" ||
      code === "ERR_WORKER_OUT_OF_MEMORY" ||
      /string longer|array length|allocation failed|cells\), over/i.test(message);
    throw new ErrorLibro(sinSitio ? "grande" : "dañado", message);
  }
  return enTramos(juntar(leidas));
}

function* juntar(leidas: readonly HojaEnTrozos[]): Generator<unknown, HojaLibro[]> {
  const hojas: HojaLibro[] = [];
  for (const { trozos, ...hoja } of leidas) {
    const filas: ValorCelda[][] = [];
    for (const trozo of trozos) {
      filas.push(...deserialize(trozo));
      yield LARGO;
    }
    hojas.push({ ...hoja, filas });
  }
  return hojas;
}

/** Lo que impide leerlo y se sabe sin abrirlo. */
function causaEvidente(bytes: Uint8Array): keyof typeof CAUSAS | null {
  const archivo = Buffer.from(bytes.buffer, bytes.byteOffset, bytes.byteLength);
  // El envase de los libros antiguos es también el de los cifrados.
  if (archivo.subarray(0, 4).toString("hex") === "d0cf11e0") {
    return archivo.includes("EncryptedPackage", 0, "utf16le") ? "contraseña" : "antiguo";
  }
  const tamano = tamanoDescomprimido(bytes);
  if (tamano === null) return "dañado";
  return tamano > MAX_DESCOMPRIMIDO ? "grande" : null;
}

/** `declarado`: lo que dice ocupar descomprimido. */
type Entrada = { bytes: Uint8Array; declarado: number } & Required<LimitesLibro>;
/** Recibir de una vez las celdas de un libro grande detendría las ventanas. */
type HojaEnTrozos = Omit<HojaLibro, "filas"> & { trozos: Uint8Array[] };

async function leerHojas(
  { bytes, declarado, filas, columnas, numeracion: conNumeracion }: Entrada,
  cargar: NodeJS.Require,
): Promise<HojaEnTrozos[]> {
  const { readXlsx, colToLetter }: typeof import("hucre/xlsx") = cargar("hucre/xlsx");
  const { serialize }: typeof import("node:v8") = cargar("node:v8");
  const { inflateRawSync }: typeof import("node:zlib") = cargar("node:zlib");
  const POR_TROZO = 1000;
  const CEROS = /^(0+)(?:\.(0+))?(?=_|;|$)/;

  // La de Node entrega el libro de 16 en 16 kB, cada uno desde otro hilo: tarda tanto como leer las celdas.
  class Descompresion extends TransformStream<Uint8Array, Uint8Array> {
    constructor() {
      super({
        transform: (datos, salida) => salida.enqueue(inflateRawSync(datos, { maxOutputLength: declarado })),
      });
    }
  }
  Object.assign(globalThis, { DecompressionStream: Descompresion });

  type Opciones = Parameters<typeof readXlsx>[1];
  const leer = async (ultima: number, opciones?: Opciones) => {
    const range = `A1:${colToLetter(ultima)}1048576`;
    return (await readXlsx(bytes, { range, ...opciones })).sheets;
  };

  /** La columna del número que abre la fila; -1 si la abre otra cosa o no hay nada más. */
  const numeroInicial = (fila: readonly unknown[]): number => {
    const columna = fila.findIndex(celda => celda !== null);
    return typeof fila[columna] === "number" && columna < fila.length - 1 ? columna : -1;
  };

  /** El formato de todas las celdas triplica lo que tarda un libro: se pide solo el de las columnas que numeran. */
  async function numerar(hoja: number, rows: readonly (readonly unknown[])[]): Promise<Map<number, string>> {
    const numeracion = new Map<number, string>();
    const ultima = rows.reduce((mayor, fila) => Math.max(mayor, numeroInicial(fila)), -1);
    if (ultima < 0) return numeracion;
    const [conFormato] = await leer(ultima, { sheets: [hoja], readStyles: true });
    for (const [f, fila] of rows.entries()) {
      const columna = numeroInicial(fila);
      const formato = conFormato?.cells?.get(`${f},${columna}`)?.style?.numFmt ?? "";
      const [, enteros, decimales = ""] = CEROS.exec(formato) ?? [];
      if (!enteros) continue;
      const largo = enteros.length + decimales.length + Math.sign(decimales.length);
      numeracion.set(f + 1, Number(fila[columna]).toFixed(decimales.length).padStart(largo, "0"));
    }
    return numeracion;
  }

  const hojas: HojaEnTrozos[] = [];
  for (const [i, hoja] of (await leer(columnas - 1)).entries()) {
    const { name, hidden, veryHidden, rows, cells = new Map(), merges = [] } = hoja;
    for (const { startRow, startCol, endRow, endCol } of merges) {
      for (let f = startRow; f <= Math.min(endRow, rows.length - 1); f++) {
        rows[f]!.fill(null, f === startRow ? startCol + 1 : startCol, endCol + 1);
      }
    }
    const formulas = new Map<string, string>();
    const errores = new Set<string>();
    for (const [lugar, { formula, type }] of cells) {
      if (formula === undefined && type !== "error") continue;
      const coma = lugar.indexOf(",");
      const f = Number(lugar.slice(0, coma));
      const c = Number(lugar.slice(coma + 1));
      if (f >= filas) continue;
      const clave = `${f + 1},${c + 1}`;
      if (formula !== undefined) formulas.set(clave, formula);
      if (type === "error") {
        errores.add(clave);
        rows[f]![c] = null;
      }
    }
    for (const fila of rows) while (fila.at(-1) === null) fila.pop();
    while (rows.at(-1)?.length === 0) rows.pop();
    const cortada = rows.length > filas;
    if (cortada) rows.length = filas;
    const estado = veryHidden ? "muy oculta" : hidden ? "oculta" : "visible";
    const numeracion = conNumeracion ? await numerar(i, rows) : undefined;
    const trozos: Uint8Array[] = [];
    for (let f = 0; f < rows.length; f += POR_TROZO) trozos.push(serialize(rows.slice(f, f + POR_TROZO)));
    hojas.push({ nombre: name, estado, trozos, formulas, errores, cortada, numeracion });
  }
  return hojas;
}
