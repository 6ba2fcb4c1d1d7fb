// El texto de un modelo IFC: sus registros, leídos de a pocos, y los valores que traen.
import { isAscii } from "node:buffer";
import { open } from "node:fs/promises";
import { ErrorPlano } from "./error-plano";

const MB = 1024 * 1024;
/** Textos más largos van a memoria nueva, que cuesta más que leerlos. */
const TROZO = 64 * 1024;
const MAX_PENDIENTE = 64 * MB;
const MSG_REGISTRO = "El archivo IFC tiene un registro demasiado largo o está dañado.";

// ——— El archivo ———

/** Un modelo con tildes mal declaradas se lee como windows-1252. */
function codificacion(muestra: Uint8Array): string {
  // With fatal, the decoder throws at the first invalid sequence; without it, bad bytes would turn
  // into U+FFFD and the catch would never run.
  try {
    // Al final puede quedar una letra a medias.
    new TextDecoder("utf-8", { fatal: true }).decode(muestra, { stream: true });
    return "utf-8";
  } catch {
    return "windows-1252";
  }
}

/**
 * Its chunks feed registrosStep. The encoding is chosen from the first MB alone, so invalid UTF-8
 * further on becomes U+FFFD instead of changing the encoding. The finally closes the file even
 * when the consumer stops halfway.
 */
export async function* trozosArchivo(ruta: string): AsyncGenerator<string, void> {
  const archivo = await open(ruta);
  try {
    const bytes = Buffer.allocUnsafe(MB);
    // This read only samples. The loop starts again at position 0, so these bytes are delivered
    // too.
    const muestra = await archivo.read(bytes, 0, MB, 0);
    const decodificador = new TextDecoder(codificacion(bytes.subarray(0, muestra.bytesRead)));
    /** El trozo anterior pudo cortar una letra. */
    let aMedias = false;
    for (let lugar = 0; ; ) {
      const { bytesRead } = await archivo.read(bytes, 0, MB, lugar);
      if (bytesRead === 0) break;
      lugar += bytesRead;
      for (let i = 0; i < bytesRead; i += TROZO) {
        // A view over the shared buffer, cut at bytesRead because a short read leaves older bytes
        // behind it.
        const trozo = bytes.subarray(i, Math.min(i + TROZO, bytesRead));
        // Casi todo modelo es ASCII, que no hay que descifrar.
        const directo = !aMedias && isAscii(trozo);
        // A last byte above 127 may be a letter the decoder is still holding, so the next chunk
        // must pass through it even if it is ASCII. A letter that was complete just costs one
        // extra decode.
        aMedias = trozo.at(-1)! > 127;
        yield directo ? trozo.toString("latin1") : decodificador.decode(trozo, { stream: true });
      }
    }
    // Decoding without stream releases a letter cut off by the end of the file, as U+FFFD.
    const resto = decodificador.decode();
    if (resto) yield resto;
  } finally {
    await archivo.close();
  }
}

// ——— Los registros ———

/** Donde acaba un registro o empieza un texto o un comentario. Cada signo se busca una vez, no a cada paso. */
function buscadorSignos(texto: string): (desde: number) => number {
  const signos = [";", "'", "/"].map(signo => ({ signo, lugar: -1 }));
  return desde => {
    let proximo = texto.length;
    for (const s of signos) {
      // Callers must never move desde backwards: a remembered position at or after it is still the
      // next one. In "a/b;" a call from 0 gives 1; from 2, the slash is sought again and 3 is
      // returned. A missing sign is remembered as the text length and not sought again.
      if (s.lugar < desde) {
        const lugar = texto.indexOf(s.signo, desde);
        s.lugar = lugar < 0 ? texto.length : lugar;
      }
      if (s.lugar < proximo) proximo = s.lugar;
    }
    return proximo;
  };
}

/** Los registros que cierra cada trozo, sin su punto y coma ni sus comentarios. */
export async function* registrosStep(trozos: AsyncIterable<string>): AsyncGenerator<string[], void> {
  /** Lo que el registro abierto ya trajo. No se vuelve a buscar en él: puede ser muy largo. */
  let previo = "";
  /** Un signo de dos letras que quizá siga en el próximo trozo. */
  let aMedias = "";
  let comentado = 0;
  let estado: "normal" | "texto" | "comentario" = "normal";
  for await (const trozo of trozos) {
    const registros: string[] = [];
    const texto = aMedias + trozo;
    aMedias = "";
    const proximoSigno = buscadorSignos(texto);
    let inicio = 0;
    for (let i = 0; i < texto.length; ) {
      if (estado === "texto") {
        const fin = texto.indexOf("'", i);
        // A doubled apostrophe closes the text and the next one reopens it at once, so 'O''B;C'
        // needs no special case and its semicolon does not end the record.
        if (fin >= 0) estado = "normal";
        i = fin < 0 ? texto.length : fin + 1;
        continue;
      }
      if (estado === "comentario") {
        const fin = texto.indexOf("*/", i);
        if (fin < 0) {
          if (texto.endsWith("*")) aMedias = "*";
          comentado += texto.length - i;
          break;
        }
        // The record resumes after the comment; what came before it was already moved to previo.
        inicio = i = fin + 2;
        comentado = 0;
        estado = "normal";
        continue;
      }
      i = proximoSigno(i);
      // When no sign is left, i equals the length and signo is undefined; no branch applies and
      // the loop ends.
      const signo = texto[i];
      if (signo === ";") {
        registros.push((previo + texto.slice(inicio, i)).trim());
        previo = "";
        inicio = i + 1;
      } else if (signo === "'") estado = "texto";
      else if (signo === "/" && i === texto.length - 1) {
        aMedias = "/";
      } else if (signo === "/" && texto[i + 1] === "*") {
        previo += texto.slice(inicio, i);
        i++;
        estado = "comentario";
      }
      i++;
    }
    // Inside a comment the record's text was saved when the comment opened; adding it here would
    // store comment text. The held character is left out because it returns with the next chunk.
    if (estado !== "comentario") previo += texto.slice(inicio, texto.length - aMedias.length);
    yield registros;
    // Checked after the yield, so records already closed in this chunk are delivered before the
    // error.
    if (previo.length + comentado > MAX_PENDIENTE) {
      throw new ErrorPlano(MSG_REGISTRO);
    }
  }
  // A last record without its semicolon is still delivered, unless it is blank.
  const ultimo = (previo + aMedias).trim();
  if (ultimo) yield [ultimo];
}

// ——— Los valores ———

export interface ReferenciaStep {
  readonly ref: number;
}
interface EnumeracionStep {
  /**
   * Kept without its dots: .T. gives "T".
   */
  readonly enumeracion: string;
}
/**
 * A value with its type written in front: IFCLABEL('x') gives tipo "IFCLABEL" and valor "x".
 */
export interface TipadoStep {
  readonly tipo: string;
  readonly valor: ValorStep;
}
/**
 * A "$" is null, as is a number that cannot be read. A "*" stays as the string "*", which textoDe
 * turns into empty text.
 */
export type ValorStep =
  null | string | number | ReferenciaStep | EnumeracionStep | TipadoStep | readonly ValorStep[];

/**
 * One left-to-right pass consumes each escape whole, so a doubled backslash cannot lend its second
 * half to the next escape. \X2\00E9\X0\, \X\E9 and \S\i all give é.
 */
const ESCAPES =
  /''|\\X2\\([\dA-Fa-f]*)\\X0\\|\\X4\\([\dA-Fa-f]*)\\X0\\|\\X\\([\dA-Fa-f]{2})|\\S\\([\s\S])|\\P[A-I]\\|\\\\/g;
/**
 * Takes complete groups and drops leftover digits: "00E900" by 4 gives just 0xE9. Empty input
 * gives an empty list.
 */
const enGrupos = (hex: string, largo: number): number[] =>
  (hex.match(new RegExp(`.{${largo}}`, "g")) ?? []).map(grupo => Number.parseInt(grupo, 16));

/** El texto que va entre los apóstrofos, con sus letras de otros alfabetos. */
export const textoStep = (crudo: string): string =>
  crudo.replace(ESCAPES, (escrito: string, x2?: string, x4?: string, x?: string, s?: string) => {
    if (escrito === "''") return "'";
    if (escrito === "\\\\") return "\\";
    // De una en una: caben más letras en un texto que argumentos en una llamada.
    if (x2 !== undefined)
      return enGrupos(x2, 4)
        .map(c => String.fromCharCode(c))
        .join("");
    // String.fromCodePoint throws above 0x10FFFF, so such values become U+FFFD.
    if (x4 !== undefined)
      return enGrupos(x4, 8)
        .map(c => String.fromCodePoint(c > 0x10ffff ? 0xfffd : c))
        .join("");
    if (x !== undefined) return String.fromCharCode(Number.parseInt(x, 16));
    if (s !== undefined) return String.fromCharCode(s.charCodeAt(0) + 128);
    return "";
  });

/** Ningún modelo anida tanto. */
const MAX_ANIDADOS = 100;

/**
 * Sticky patterns match exactly at lastIndex, with no searching ahead, which lets #tomar read in
 * place without slicing the text.
 */
const BLANCOS = /[ \t\r\n]*/y;
const PALABRA = /[A-Za-z][A-Za-z0-9_]*/y;
const DIGITOS = /\d*/y;
const NUMERO = /[-+.\deE]*/y;

/**
 * A recursive reader with one cursor, #i: each method starts there and leaves it after what it
 * consumed. Lists and typed values call #valor again for their contents.
 */
class LectorStep {
  #i = 0;
  #hondo = 0;
  constructor(readonly texto: string) {}

  /**
   * Reads comma-separated values without outer parentheses: "1,$" gives [1, null]. It stops at the
   * first thing that is not a comma.
   */
  lista(): ValorStep[] {
    const valores: ValorStep[] = [];
    this.#tomar(BLANCOS);
    if (this.#i >= this.texto.length) return valores;
    do {
      valores.push(this.#valor());
      this.#tomar(BLANCOS);
    } while (this.#siSigue(","));
    return valores;
  }

  /**
   * Sets lastIndex on every call because the patterns are shared by all readers. Without a match
   * it returns "" and does not advance.
   */
  #tomar(forma: RegExp): string {
    forma.lastIndex = this.#i;
    const [tomado] = forma.exec(this.texto) ?? [""];
    this.#i += tomado.length;
    return tomado;
  }
  #siSigue(caracter: string): boolean {
    if (this.texto[this.#i] !== caracter) return false;
    this.#i++;
    return true;
  }
  /**
   * Also steps past the closing character; if that is missing, it takes the rest of the text.
   */
  #hasta(caracter: string): string {
    const fin = this.texto.indexOf(caracter, this.#i);
    const tomado = this.texto.slice(this.#i, fin < 0 ? undefined : fin);
    this.#i += tomado.length + 1;
    return tomado;
  }

  /**
   * Bounds the recursion so that a damaged record ends in ErrorPlano and not in a stack overflow:
   * 100 nested values pass, the next one throws.
   */
  #valor(): ValorStep {
    if (this.#hondo === MAX_ANIDADOS) throw new ErrorPlano(MSG_REGISTRO);
    this.#hondo++;
    const valor = this.#unValor();
    this.#hondo--;
    return valor;
  }
  #unValor(): ValorStep {
    this.#tomar(BLANCOS);
    const caracter = this.texto[this.#i] ?? "";
    switch (caracter) {
      case "(":
        this.#i++;
        return this.#anidados();
      case "'":
        this.#i++;
        return this.#cadena();
      case "#":
        this.#i++;
        return { ref: Number(this.#tomar(DIGITOS)) };
      case "$":
        this.#i++;
        return null;
      case "*":
        this.#i++;
        return "*";
      case ".":
        this.#i++;
        return { enumeracion: this.#hasta(".") };
      case '"':
        this.#i++;
        return this.#hasta('"');
    }
    const palabra = this.#tomar(PALABRA).toUpperCase();
    return palabra ? this.#tipado(palabra) : this.#numero();
  }

  #anidados(): ValorStep[] {
    const valores: ValorStep[] = [];
    this.#tomar(BLANCOS);
    if (this.#siSigue(")")) return valores;
    while (this.#i < this.texto.length) {
      valores.push(this.#valor());
      this.#tomar(BLANCOS);
      if (this.#siSigue(")")) break;
      // Normally the comma. Skipping one character whatever it is guarantees progress on damaged
      // text.
      this.#i++;
    }
    return valores;
  }

  #cadena(): string {
    const desde = this.#i;
    let fin = this.texto.indexOf("'", desde);
    // Two apostrophes together are one written inside the text, so the search resumes after the
    // pair.
    while (fin >= 0 && this.texto[fin + 1] === "'") fin = this.texto.indexOf("'", fin + 2);
    const crudo = this.texto.slice(desde, fin < 0 ? undefined : fin);
    this.#i = desde + crudo.length + 1;
    return crudo.includes("\\") || crudo.includes("''") ? textoStep(crudo) : crudo;
  }

  #tipado(tipo: string): ValorStep {
    this.#tomar(BLANCOS);
    if (!this.#siSigue("(")) return tipo;
    const valor = this.#valor();
    this.#tomar(BLANCOS);
    this.#siSigue(")");
    return { tipo, valor };
  }

  #numero(): number | null {
    const escrito = this.#tomar(NUMERO);
    // Moves past a character no rule recognizes, so the reader does not stay on it.
    if (escrito === "") this.#i++;
    const n = Number(escrito);
    return Number.isFinite(n) ? n : null;
  }
}

export const argumentos = (texto: string): readonly ValorStep[] => new LectorStep(texto).lista();

// ——— Cómo se leen ———

type Dado = ValorStep | undefined;
const esObjeto = (v: Dado): v is ReferenciaStep | EnumeracionStep | TipadoStep =>
  typeof v === "object" && v !== null && !Array.isArray(v);

export const textoDe = (v: Dado): string => (typeof v === "string" && v !== "*" ? v : "");
export const tipadoDe = (v: Dado): TipadoStep | null => (esObjeto(v) && "tipo" in v ? v : null);
/**
 * Unwraps nested types down to the number: IFCLENGTHMEASURE(2.5) gives 2.5.
 */
export function numeroDe(v: Dado): number | null {
  let valor = v;
  for (let tipado = tipadoDe(valor); tipado; tipado = tipadoDe(valor)) valor = tipado.valor;
  return typeof valor === "number" ? valor : null;
}
export const refDe = (v: Dado): number | null => (esObjeto(v) && "ref" in v ? v.ref : null);
/**
 * Items that are not references are dropped, so positions may not match those of the original
 * list.
 */
export const refsDe = (v: Dado): number[] =>
  Array.isArray(v) ? v.flatMap((item: ValorStep) => refDe(item) ?? []) : [];
export const enumDe = (v: Dado): string => (esObjeto(v) && "enumeracion" in v ? v.enumeracion : "");
