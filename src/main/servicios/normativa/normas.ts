// La biblioteca de normas del usuario: sus PDF, el texto de cada página y sus apuntes, en una carpeta propia.
import { createHash, randomUUID } from "node:crypto";
import { existsSync, readFileSync } from "node:fs";
import { join } from "node:path";
import { ErrorUsuario } from "@marevia/shared/base/errores";
import { esRegistro } from "@marevia/shared/base/leer";
import { escribirSuelto } from "../../db/archivo/archivos";
import { leerAparte } from "../../db/archivo/leer-aparte";
import { type Hallazgo, IndiceNormas } from "./busqueda";
import { NORMAS_BASE, type NormaBase } from "./catalogo";

interface ArchivoNorma {
  /**
   * Hash of the PDF bytes, and also the name of its two files in the folder: the PDF itself and a
   * .json with the text of its pages.
   */
  sha256: string;
  paginas: number;
  /** Falso en un PDF escaneado: no se puede buscar en él. */
  conTexto: boolean;
}

export interface Norma extends NormaBase {
  archivo: ArchivoNorma | null;
  retirada: boolean;
  /** El servidor de la empresa tiene su PDF, y no es el de este equipo. */
  porDescargar: boolean;
}

/** Una norma que publica el servidor de la empresa. */
export interface NormaPublicada {
  id: string;
  titulo: string;
  sha256: string;
}

/** Qué cambió en lo que publica el servidor, por id. */
export interface CambiosNormas {
  nuevas: string[];
  actualizadas: string[];
  retiradas: string[];
}

export interface Apunte {
  id: string;
  norma: string;
  pagina: number;
  texto: string;
  /** ISO. */
  fecha: string;
}

/**
 * The whole content of normas.json. A published norm moves into agregadas when its PDF is stored,
 * so it remains in the library even if the server stops publishing it.
 */
interface Guardado {
  agregadas: NormaBase[];
  archivos: Record<string, ArchivoNorma>;
  retiradas: string[];
  apuntes: Apunte[];
  publicadas: NormaPublicada[];
}

/**
 * Shared by every service that finds no file, so its lists must not be modified in place; changes
 * build new arrays and objects.
 */
const VACIO: Guardado = { agregadas: [], archivos: {}, retiradas: [], apuntes: [], publicadas: [] };
const DEL_SERVIDOR = "Publicada por su empresa";
const PLAZO_MS = 120_000;
const MAX_APUNTE = 10_000;

export class ServicioNormativa {
  #guardado: Guardado | undefined;
  #indice: IndiceNormas | undefined;

  constructor(private readonly carpeta: string) {}

  /**
   * Reads the file at first use and then works from memory. If reading fails nothing is kept, so
   * the next access tries again.
   */
  get #datos(): Guardado {
    this.#guardado ??= this.#leer();
    return this.#guardado;
  }

  /** Un archivo ilegible no se pisa: sus apuntes pueden ser meses de trabajo. */
  #leer(): Guardado {
    const ruta = join(this.carpeta, "normas.json");
    if (!existsSync(ruta)) return VACIO;
    try {
      const leido: unknown = JSON.parse(readFileSync(ruta, "utf8"));
      // VACIO goes first to fill in any list the file lacks.
      if (esRegistro(leido)) return { ...VACIO, ...leido };
    } catch {
      // Se dice abajo, igual que si no tuviera la forma esperada.
    }
    throw new ErrorUsuario(
      `No se pudo leer la lista de normas. Sus archivos siguen en ${this.carpeta}; mueva de ahí «normas.json» para empezar otra.`,
    );
  }

  /**
   * Replaces the given lists and writes the complete file. It reads the current data first, so an
   * unreadable normas.json throws here before it can be overwritten.
   */
  async #guardar(cambio: Partial<Guardado>): Promise<void> {
    const antes = this.#datos;
    // Otro cambio puede llegar mientras se escribe, y parte de este.
    const nuevo = { ...antes, ...cambio };
    // Memory changes before the wait, so a second change made during the write starts from this
    // one instead of losing it.
    this.#guardado = nuevo;
    try {
      await escribirSuelto(join(this.carpeta, "normas.json"), Buffer.from(JSON.stringify(nuevo, null, 1)));
    } catch (error) {
      // Goes back if nothing came later. When a newer change has already replaced this one,
      // restoring antes would erase that change too.
      if (this.#guardado === nuevo) this.#guardado = antes;
      throw error;
    }
  }

  catalogo(): Norma[] {
    const { archivos, retiradas, publicadas } = this.#datos;
    const huellas = new Map(publicadas.map(({ id, sha256 }) => [id, sha256]));
    const propias = this.#propias();
    // A published norm that is already among the user's own is not listed twice.
    const ajenas = publicadas.filter(({ id }) => !propias.some(norma => norma.id === id));
    // A norm is pending download when the server's hash differs from the stored one. With no local
    // file the stored hash is undefined, so it is pending as well; a norm the server does not
    // publish never is.
    return [...propias, ...ajenas.map(({ id, titulo }) => ({ id, titulo, para: DEL_SERVIDOR }))].map(
      norma => ({
        ...norma,
        archivo: archivos[norma.id] ?? null,
        retirada: retiradas.includes(norma.id),
        porDescargar: huellas.has(norma.id) && huellas.get(norma.id) !== archivos[norma.id]?.sha256,
      }),
    );
  }

  #propias = (): NormaBase[] => [...NORMAS_BASE, ...this.#datos.agregadas];

  norma(id: unknown): Norma {
    const norma = this.catalogo().find(n => n.id === id);
    if (!norma) throw new ErrorUsuario("Esa norma ya no está en su biblioteca.");
    return norma;
  }

  /**
   * Tells apart a norm that does not exist from one still without a PDF, and gives callers a type
   * in which archivo cannot be null.
   */
  #conArchivo(id: unknown): Norma & { archivo: ArchivoNorma } {
    const norma = this.norma(id);
    if (!norma.archivo) throw new ErrorUsuario("Esta norma todavía no tiene su PDF. Agréguelo para leerla.");
    return { ...norma, archivo: norma.archivo };
  }

  rutaPdf = (id: unknown): string => join(this.carpeta, `${this.#conArchivo(id).archivo.sha256}.pdf`);

  #paginas({ sha256 }: ArchivoNorma): string[] {
    return JSON.parse(readFileSync(join(this.carpeta, `${sha256}.json`), "utf8"));
  }

  /** Pone el PDF a una norma de la lista; sin `id`, agrega otra con el título dado. */
  async agregar(bytes: Uint8Array, titulo: string, id?: unknown): Promise<Norma> {
    // With an id, the title received is ignored in favour of the catalogue's, and an unknown id
    // fails before the PDF is read.
    const { id: suId, ...ficha } =
      id === undefined ? { id: randomUUID(), titulo, para: "Agregada por usted" } : this.norma(id);
    // Copies the three stored fields by name, because an existing norm also brings archivo,
    // retirada and porDescargar, which are computed in catalogo and must not be saved with it.
    const destino: NormaBase = { id: suId, titulo: ficha.titulo, para: ficha.para };
    const sha256 = createHash("sha256").update(bytes).digest("hex");
    let paginas: string[];
    try {
      paginas = await leerAparte(leerPaginas, bytes, PLAZO_MS);
    } catch {
      throw new ErrorUsuario(
        "No se pudo leer el PDF: está dañado o tiene contraseña. Su biblioteca no cambió; pruebe con otra copia de la norma.",
        "pdf",
      );
    }
    // Both files are written before the list mentions them. If a write fails, normas.json does not
    // point to files that are missing.
    await escribirSuelto(join(this.carpeta, `${sha256}.pdf`), bytes);
    await escribirSuelto(join(this.carpeta, `${sha256}.json`), Buffer.from(JSON.stringify(paginas)));
    const archivo = { sha256, paginas: paginas.length, conTexto: paginas.some(p => p.trim() !== "") };
    // Read after the waits above, so changes made while the PDF was being processed are included.
    // There must be no await between this line and the call to #guardar.
    const { agregadas, archivos, retiradas } = this.#datos;
    await this.#guardar({
      agregadas: this.#propias().some(norma => norma.id === suId) ? agregadas : [...agregadas, destino],
      archivos: { ...archivos, [destino.id]: archivo },
      retiradas: retiradas.filter(r => r !== destino.id),
    });
    // The index holds the earlier text, so the next search has to build it again.
    this.#olvidarIndice();
    return this.norma(destino.id);
  }

  async marcar(id: unknown, retirada: boolean): Promise<void> {
    const norma = this.norma(id);
    // Removing the id first keeps it from appearing twice when a retired norm is retired again.
    const otras = this.#datos.retiradas.filter(r => r !== norma.id);
    await this.#guardar({ retiradas: retirada ? [...otras, norma.id] : otras });
    this.#olvidarIndice();
  }

  // ——— Lo que publica el servidor de la empresa ———

  async publicar(publicadas: NormaPublicada[]): Promise<CambiosNormas> {
    const antes = new Map(this.#datos.publicadas.map(({ id, sha256 }) => [id, sha256]));
    const ahora = new Set(publicadas.map(({ id }) => id));
    const cambios = {
      nuevas: publicadas.filter(({ id }) => !antes.has(id)).map(({ id }) => id),
      actualizadas: publicadas
        .filter(({ id, sha256 }) => antes.has(id) && antes.get(id) !== sha256)
        .map(({ id }) => id),
      retiradas: [...antes.keys()].filter(id => !ahora.has(id)),
    };
    if (Object.values(cambios).some(ids => ids.length > 0)) await this.#guardar({ publicadas });
    return cambios;
  }

  publicada(id: unknown): NormaPublicada {
    const norma = this.#datos.publicadas.find(n => n.id === id);
    if (!norma) throw new ErrorUsuario("El servidor de su empresa ya no publica esa norma.");
    return norma;
  }

  // ——— Leer y buscar ———

  leer(id: unknown, pagina: unknown): { titulo: string; pagina: number; total: number; texto: string } {
    const { titulo, archivo } = this.#conArchivo(id);
    // Text that is not a number, and 0, become page 1, and 2.7 becomes 2. The next line limits the
    // rest: -3 gives 1, and 9 in a norm of two pages gives 2.
    const pedida = Math.trunc(Number(pagina)) || 1;
    const n = Math.min(Math.max(1, pedida), archivo.paginas);
    return { titulo, pagina: n, total: archivo.paginas, texto: this.#paginas(archivo)[n - 1] ?? "" };
  }

  buscar(texto: string): Hallazgo[] {
    // Built from every norm that has a file and is not retired, reading all their texts, so the
    // first search costs more. It is reused until agregar or marcar discards it.
    this.#indice ??= new IndiceNormas(
      this.catalogo().flatMap(({ id, titulo, archivo, retirada }) =>
        archivo && !retirada ? { id, titulo, paginas: this.#paginas(archivo) } : [],
      ),
    );
    return this.#indice.buscar(texto);
  }

  #olvidarIndice(): void {
    // Closes the in-memory database before letting it go; there is none if nobody has searched
    // yet.
    this.#indice?.cerrar();
    this.#indice = undefined;
  }

  // ——— Apuntes ———

  apuntes(norma?: unknown): Apunte[] {
    const { apuntes } = this.#datos;
    return norma === undefined ? apuntes : apuntes.filter(a => a.norma === norma);
  }

  async guardarApunte(
    { id, norma, pagina, texto }: Readonly<Record<string, unknown>>,
    fecha: string,
  ): Promise<Apunte> {
    const escrito = String(texto ?? "").trim();
    if (!escrito) throw new ErrorUsuario("Escriba el apunte antes de guardarlo.");
    // Measured after trimming, and exactly 10,000 characters are still accepted.
    if (escrito.length > MAX_APUNTE) {
      throw new ErrorUsuario("El apunte es demasiado largo: divídalo en dos.");
    }
    const previo = this.#datos.apuntes.find(a => a.id === id);
    // Editing keeps the id, norm and page of the note and changes its text and date. An id that
    // matches no note creates another with a new id, and in that case the norm must exist.
    const apunte = previo
      ? { ...previo, texto: escrito, fecha }
      : { id: randomUUID(), norma: this.norma(norma).id, pagina: Number(pagina) || 1, texto: escrito, fecha };
    // An edited note moves to the end of the list. For a new one previo is undefined, so the
    // filter removes nothing.
    await this.#guardar({ apuntes: [...this.#datos.apuntes.filter(a => a !== previo), apunte] });
    return apunte;
  }

  async borrarApunte(id: unknown): Promise<void> {
    // An id that is not there causes no error: the same notes are saved again.
    await this.#guardar({ apuntes: this.#datos.apuntes.filter(a => a.id !== id) });
  }
}

/** En el orden del documento: las normas van en columnas, que por su altura en la hoja se mezclarían. */
async function leerPaginas(bytes: Uint8Array, cargar: NodeJS.Require): Promise<string[]> {
  const { getDocumentProxy }: typeof import("unpdf") = cargar("unpdf");
  const documento = await getDocumentProxy(bytes, { useSystemFonts: false, verbosity: 0 });
  const paginas: string[] = [];
  // PDF pages are numbered from 1, while the resulting array starts at 0; leer subtracts one for
  // that reason.
  for (let n = 1; n <= documento.numPages; n++) {
    const { items } = await (await documento.getPage(n)).getTextContent();
    // Some items are marks with no text and contribute nothing. hasEOL restores the line breaks,
    // without which the last word of a line could join the first of the next. A scanned page ends
    // up as an empty string but keeps its place, so page numbers still match.
    paginas.push(items.map(item => ("str" in item ? item.str + (item.hasEOL ? "\n" : "") : "")).join(""));
  }
  return paginas;
}
