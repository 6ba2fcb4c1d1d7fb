// Del texto XML a un árbol de elementos, con límites: el archivo puede venir de cualquiera.
import { ErrorUsuario } from "@marevia/shared/base/errores";
import { SaxesParser } from "saxes";
import { ESPACIO_XML } from "./project-xml-formatos";

/**
 * One node of the parsed tree. The list of children is built while the parser runs, and texto is
 * writable because a single element's text can arrive in several pieces that are appended.
 */
export interface Elemento {
  readonly nombre: string;
  texto: string;
  readonly hijos: Elemento[];
}

const MAX_XML = 8 * 1024 * 1024;
const MAX_ELEMENTOS = 200_000;
const MAX_NIVEL = 40;
/**
 * An element is accepted by the namespace it resolves to, whatever its prefix, and one foreign
 * element is enough to reject the whole document.
 */
const ESPACIOS: ReadonlySet<string> = new Set([ESPACIO_XML, `${ESPACIO_XML}/2007`]);
/** Se anota que traen algo, no qué: son la mayor parte del archivo y el cronograma no los usa. */
const SIN_DETALLE: ReadonlySet<string> = new Set(["Resources", "Assignments"]);

export function leerArbolXML(texto: string): Elemento {
  // The limit is on UTF-8 bytes, not characters, so accented text reaches it sooner than its
  // length suggests.
  if (Buffer.byteLength(texto) > MAX_XML) throw new ErrorUsuario("El XML supera 8 MB.");
  // This looks at the raw text before any parsing, so the words are refused even inside a comment
  // or a CDATA section.
  if (/<!(DOCTYPE|ENTITY)/i.test(texto)) {
    throw new ErrorUsuario("El XML contiene DTD o entidades no permitidas.");
  }
  // A nameless holder sits at the bottom of the stack, so the length before a push is the depth of
  // the element being opened: 1 for the document's root, 2 for its direct children.
  const abiertos: Elemento[] = [{ nombre: "", texto: "", hijos: [] }];
  let elementos = 0;
  /** A qué profundidad empezó lo que no se detalla. */
  let omitidoDesde = Number.POSITIVE_INFINITY;
  const lector = new SaxesParser({ xmlns: true });
  lector.on("opentag", ({ local, uri }) => {
    if (!ESPACIOS.has(uri)) throw new ErrorUsuario("Espacio de nombres XML no admitido.");
    const padre = abiertos.at(-1)!;
    // Example: Resources opens at length 2 and sets omitidoDesde to 2. Its children open at length
    // 3, which is greater, so they are omitted and not counted. The nesting limit still applies to
    // them.
    const omitido = abiertos.length > omitidoDesde;
    if (!omitido) elementos++;
    if (elementos > MAX_ELEMENTOS || abiertos.length > MAX_NIVEL) {
      throw new ErrorUsuario("El XML excede los límites de estructura.");
    }
    const elemento: Elemento = { nombre: local, texto: "", hijos: [] };
    // An omitted element is attached only as the first child of its parent. That is enough to tell
    // a filled section from an empty one without keeping thousands of nodes.
    if (!omitido || padre.hijos.length === 0) padre.hijos.push(elemento);
    if (!omitido && abiertos.length === 2 && SIN_DETALLE.has(local)) omitidoDesde = abiertos.length;
    abiertos.push(elemento);
  });
  const juntar = (trozo: string): void => {
    // Once Resources is pushed the stack is longer than omitidoDesde, so neither its own text nor
    // that of its descendants is kept.
    if (abiertos.length <= omitidoDesde) abiertos.at(-1)!.texto += trozo;
  };
  lector.on("text", juntar);
  lector.on("cdata", juntar);
  lector.on("closetag", () => {
    abiertos.pop();
    // The comparison comes after the pop: closing a child of Resources leaves length 3 and changes
    // nothing, while closing Resources itself leaves 2 and restores normal reading.
    if (abiertos.length <= omitidoDesde) omitidoDesde = Number.POSITIVE_INFINITY;
  });
  try {
    lector.write(texto).close();
  } catch (error) {
    // Errors thrown by the handlers above travel through the parser and keep their own message;
    // the parser's syntax errors are replaced by a general one.
    if (error instanceof ErrorUsuario) throw error;
    throw new ErrorUsuario("El XML está incompleto o no tiene una estructura válida.");
  }
  const raiz = abiertos[0]!.hijos[0]!;
  if (raiz.nombre !== "Project") throw new ErrorUsuario("Seleccione un archivo XML de Microsoft Project.");
  return raiz;
}

export const hijo = (e: Elemento | undefined, nombre: string): Elemento | undefined =>
  e?.hijos.find(suyo => suyo.nombre === nombre);
export const hijosDe = (e: Elemento | undefined, nombre: string): Elemento[] =>
  e?.hijos.filter(suyo => suyo.nombre === nombre) ?? [];

/** El texto del primer hijo de ese nombre. */
export const valor = (e: Elemento | undefined, nombre: string, ausente = ""): string =>
  hijo(e, nombre)?.texto.trim() ?? ausente;
/**
 * Only the exact texts "1" and "true" count, after trimming. A missing element reads as an empty
 * string and so is false.
 */
export const marcado = (e: Elemento | undefined, nombre: string): boolean =>
  ["1", "true"].includes(valor(e, nombre));
