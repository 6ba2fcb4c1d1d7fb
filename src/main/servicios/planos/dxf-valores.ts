// Cómo se leen los valores de un registro DXF y cómo se escriben los números de las huellas.
import type { Punto3 } from "./geometria";

export interface TextoDxf {
  readonly bytes: Buffer;
  readonly codificacion: "utf8" | "latin1";
}

/** Los pares de una entidad. De cada valor se guarda dónde está escrito: la mayoría no se usa nunca. */
export class Registro {
  tipo = "";
  largo = 0;
  #codigos: number[] = [];
  /** Dónde empieza y termina cada valor. */
  #lugares: number[] = [];
  readonly #texto: TextoDxf;

  constructor(texto: TextoDxf) {
    this.#texto = texto;
  }

  /** Con el par que le da su tipo; olvida los anteriores. */
  empezar(desde: number, hasta: number): void {
    this.largo = 0;
    this.agregar(0, desde, hasta);
    this.tipo = this.valor(0).trim();
  }
  agregar(codigo: number, desde: number, hasta: number): void {
    this.#codigos[this.largo] = codigo;
    this.#lugares[2 * this.largo] = desde;
    this.#lugares[2 * this.largo + 1] = hasta;
    this.largo++;
  }
  /** Con sus propios bytes: los del archivo se pisan con lo que sigue. */
  copia(): Registro {
    const { bytes, codificacion } = this.#texto;
    const desde = this.#lugares[0]!;
    const suyos = Buffer.from(bytes.subarray(desde, this.#lugares[2 * this.largo - 1]));
    const copia = new Registro({ bytes: suyos, codificacion });
    copia.tipo = this.tipo;
    copia.largo = this.largo;
    copia.#codigos = this.#codigos.slice(0, this.largo);
    copia.#lugares = this.#lugares.slice(0, 2 * this.largo).map(lugar => lugar - desde);
    return copia;
  }

  codigo(i: number): number | undefined {
    return i < this.largo ? this.#codigos[i] : undefined;
  }
  /** El lugar del primer par con ese código; -1 si no hay. */
  buscar(codigo: number, desde = 0): number {
    for (let i = desde; i < this.largo; i++) if (this.#codigos[i] === codigo) return i;
    return -1;
  }
  valor(i: number): string {
    const { bytes, codificacion } = this.#texto;
    const hasta = this.#lugares[2 * i + 1]!;
    const conRetorno = bytes[hasta - 1] === RETORNO;
    return bytes.toString(codificacion, this.#lugares[2 * i], conRetorno ? hasta - 1 : hasta);
  }
  num(i: number, defecto = 0): number {
    return (
      numeroEscrito(this.#texto.bytes, this.#lugares[2 * i]!, this.#lugares[2 * i + 1]!) ??
      num(this.valor(i), defecto)
    );
  }
}

const CERO = 48;
const PUNTO = 46;
const MENOS = 45;
const ESPACIO = 32;
const RETORNO = 13;
const POTENCIAS = Array.from({ length: 23 }, (_, i) => 10 ** i);

/**
 * El número, leído de sus bytes: crear un texto por cada coordenada cuesta más que medir el dibujo. Null si no
 * está escrito de la forma común o si tiene más cifras de las que caben exactas.
 */
function numeroEscrito(bytes: Buffer, desde: number, hasta: number): number | null {
  let i = desde;
  while (bytes[i] === ESPACIO) i++;
  const negativo = bytes[i] === MENOS;
  if (negativo) i++;
  let cifras = 0;
  let entero = 0;
  let punto = -1;
  for (; i < hasta; i++) {
    const byte = bytes[i]!;
    if (byte === PUNTO && punto < 0) punto = cifras;
    else if (byte >= CERO && byte <= CERO + 9) {
      entero = entero * 10 + byte - CERO;
      cifras++;
    } else if (byte === RETORNO && i === hasta - 1) break;
    else return null;
  }
  const decimales = punto < 0 ? 0 : cifras - punto;
  if (cifras === 0 || entero > Number.MAX_SAFE_INTEGER || decimales >= POTENCIAS.length) return null;
  const n = entero / POTENCIAS[decimales]!;
  return negativo ? -n : n;
}

export function valor(registro: Registro, codigo: number): string | undefined {
  const i = registro.buscar(codigo);
  return i < 0 ? undefined : registro.valor(i);
}

function num(escrito: string, defecto = 0): number {
  const n = Number(escrito);
  return Number.isFinite(n) ? n : defecto;
}

export function numero(registro: Registro, codigo: number, defecto = 0): number {
  const i = registro.buscar(codigo);
  return i < 0 ? defecto : registro.num(i, defecto);
}

export const textoDxf = (escrito: string): string =>
  (escrito.includes("\\")
    ? escrito.replace(/\\U\+([0-9a-f]{4})/gi, (_, hex: string) =>
        String.fromCharCode(Number.parseInt(hex, 16)),
      )
    : escrito
  ).trim();

/** En diezmilésimas enteras: así dos dibujos de lo mismo dan el mismo texto. */
export const f4g = (x: number): string => String(Math.round(x * 10000) || 0);
export const pt3g = ([x, y, z]: Punto3): string => `${f4g(x)},${f4g(y)},${f4g(z)}`;
export const menor = (a: string, b: string): string => (a < b ? a : b);
