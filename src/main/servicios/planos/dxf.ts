// Lee un dibujo DXF: lo que se puede medir en el espacio modelo y la cuenta de lo que no.

import { type BloqueDxf, explotar, type InsercionDxf, referenciasExternas } from "./dxf-bloques";
import { type EntidadDxf, type Medicion, type MedidaDxf, medir, situar } from "./dxf-medir";
import { pares } from "./dxf-texto";
import { numero, type Registro, type TextoDxf, textoDxf, valor } from "./dxf-valores";
import { ErrorPlano } from "./error-plano";
import { DemasiadoComplejo } from "./geometria";
import { almacenTextos, Resumenes, resumenNumerico } from "./textos";

/**
 * The figures are gathered while reading, except xrefs and noUniformes, which are worked out at
 * the end because they need every block and insertion already read.
 */
export interface LecturaDxf {
  readonly formato: "dxf";
  readonly version: string | null;
  /**
   * Stays 0 when the header has no $INSUNITS.
   */
  readonly insunits: number;
  readonly entidades: readonly EntidadDxf[];
  readonly omitidas: ReadonlyMap<string, number>;
  /** Cuántas entidades de cada capa están dibujadas encima de otra igual. */
  readonly superpuestas: ReadonlyMap<string, number>;
  readonly enPapel: number;
  readonly xrefs: readonly string[];
  /**
   * Comes from explotar, so it is 0 unless explotarBloques was requested.
   */
  readonly noUniformes: number;
  /** Curvas medidas por sus puntos. */
  readonly aproximadas: number;
}
export interface OpcionesDxf {
  readonly explotarBloques?: boolean;
}

/**
 * Reads a drawing held whole in memory: leer runs once with esFinal true, so its return value is
 * not needed.
 */
export const leerDxf = (texto: TextoDxf, opciones?: OpcionesDxf): LecturaDxf => {
  const lector = new LectorDxf();
  lector.leer(texto);
  return lector.terminar(opciones);
};

/** Un dibujo que llega de a pocos. */
export class LectorDxf {
  readonly #recorrido = new Recorrido();

  /** Devuelve desde dónde debe repetirse el texto que quedó a medias, o null si el dibujo terminó. */
  leer(texto: TextoDxf, esFinal = true): number | null {
    const registros = pares(texto, esFinal);
    // The generator is advanced by hand because for...of would discard its return value, which is
    // the point where the caller must resume.
    for (;;) {
      const paso = registros.next();
      if (paso.done) return paso.value;
      this.#recorrido.seguir(paso.value);
    }
  }

  terminar(opciones: OpcionesDxf = {}): LecturaDxf {
    // Must come before reunir: a polyline or insertion still waiting for its children would
    // otherwise be missing from the result.
    this.#recorrido.terminar();
    return reunir(this.#recorrido, opciones);
  }
}

function reunir(recorrido: Recorrido, { explotarBloques = false }: OpcionesDxf): LecturaDxf {
  const { version, insunits, entidades, omitidas, superpuestas, enPapel, bloques, inserciones, aproximadas } =
    recorrido;
  const nombreVisible = (nombre: string) => recorrido.nombreVisible(nombre);
  const xrefs = referenciasExternas(bloques, inserciones, nombreVisible);
  let noUniformes = 0;
  if (explotarBloques) {
    const omitir = (clave: string) => recorrido.omitir(clave);
    // omitir writes to the same map that is returned as omitidas, so anything explotar reports is
    // already in the result.
    noUniformes = explotar({ bloques, inserciones, nombreVisible, entidades, omitir });
  }
  return {
    formato: "dxf",
    version,
    insunits,
    entidades,
    omitidas,
    superpuestas,
    enPapel,
    xrefs,
    noUniformes,
    aproximadas,
  };
}

/** El nombre con que el usuario conoce un bloque: el de un bloque dinámico está en el original. */
function resolver(
  nombre: string,
  anonimos: ReadonlyMap<string, string>,
  registros: ReadonlyMap<string, string>,
): string {
  // Follows two links, anonymous name to original handle and handle to name: "*U7" gives "2F",
  // which gives "DOOR". If either link is missing, the name is returned as written.
  return (nombre.startsWith("*") && registros.get(anonimos.get(nombre) ?? "")) || nombre;
}

interface Compuesto {
  readonly registro: Registro;
  readonly hijos: Registro[];
}

const HIJOS = ["VERTEX", "ATTRIB"];
/**
 * These are dropped before any count. The child types are here for when they turn up with no open
 * parent, and SEQEND because it only closes a sequence.
 */
const SIN_MEDIDA = ["VIEWPORT", "SEQEND", ...HIJOS];
const INSERCIONES = ["INSERT", "MINSERT"];
/**
 * There is no end anchor, so numbered layouts such as *Paper_Space0 match too.
 */
const SIN_GUARDAR = /^\*(model|paper)_space/i;

/** Con más, el programa se quedaría sin memoria y cerraría todas las obras. */
const MAX_ENTIDADES = 3_000_000;
const MSG_ENTIDADES =
  "El plano pasa de 3,000,000 de entidades. Exporte solo las capas que necesita metrar (o divida el plano) y vuelva a intentarlo.";
const MAX_COMPLEJAS = 20;
const MSG_COMPLEJO =
  "El plano tiene demasiadas entidades imposibles de medir. Pida a quien lo hizo que lo exporte de nuevo, sin ellas.";

/**
 * Takes one record at a time and keeps the state between calls: current section, open block and
 * the compound waiting for children. Each entity ends in a block, in the model, or in a count if
 * it cannot be measured there.
 */
class Recorrido {
  version: string | null = null;
  insunits = 0;
  enPapel = 0;
  aproximadas = 0;
  readonly entidades: EntidadDxf[] = [];
  readonly omitidas = new Map<string, number>();
  readonly superpuestas = new Map<string, number>();
  readonly bloques = new Map<string, BloqueDxf>();
  readonly inserciones: InsercionDxf[] = [];

  readonly #propio = almacenTextos();
  readonly #dibujadas = new Map<string, Resumenes>();
  readonly #registrosBloque = new Map<string, string>();
  /**
   * Maps an anonymous block name to the handle of its original; the handle is upper-cased to match
   * the keys of #registrosBloque.
   */
  readonly #anonimos = new Map<string, string>();
  #leidas = 0;
  #complejas = 0;
  #seccion = "";
  /** Una polilínea o una inserción cuyos vértices o atributos vienen después. */
  #compuesto: Compuesto | null = null;
  /**
   * Null outside a block and also inside the model and paper space definitions, whose entities are
   * then ignored.
   */
  #bloque: BloqueDxf | null = null;

  nombreVisible(nombre: string): string {
    return resolver(nombre, this.#anonimos, this.#registrosBloque);
  }
  omitir(clave: string): void {
    this.omitidas.set(clave, (this.omitidas.get(clave) ?? 0) + 1);
  }

  seguir(registro: Registro): void {
    const { tipo } = registro;
    if (tipo === "SECTION") {
      this.#seccion = (valor(registro, 2) ?? "").trim();
      // Header variables do not start records of their own, so they all arrive inside the SECTION
      // record.
      if (this.#seccion === "HEADER") this.#leerCabecera(registro);
      return;
    }
    if (tipo === "ENDSEC") {
      // Flush before clearing the section: #procesar looks at it to choose between block and
      // model, so a last polyline of BLOCKS would otherwise land in the model.
      this.#procesarCompuesto();
      this.#seccion = "";
      return;
    }
    if (this.#seccion === "TABLES") {
      if (tipo === "BLOCK_RECORD") this.#anotarRegistroBloque(registro);
      return;
    }
    if (this.#seccion !== "ENTITIES" && this.#seccion !== "BLOCKS") return;
    if (this.#seccion === "BLOCKS" && (tipo === "BLOCK" || tipo === "ENDBLK")) {
      // The pending compound belongs to the block that was open, so it is processed before #bloque
      // changes.
      this.#procesarCompuesto();
      this.#bloque = tipo === "BLOCK" ? this.#abrirBloque(registro) : null;
      return;
    }
    if (this.#compuesto) {
      if (HIJOS.includes(tipo)) {
        // Copied because the child is kept after this call ends, until its parent is processed.
        this.#compuesto.hijos.push(registro.copia());
        return;
      }
      // Any other type closes the sequence, and the same record then goes on below as an entity in
      // its own right.
      this.#procesarCompuesto();
    }
    // A POLYLINE always waits for its vertices; an insertion waits only if code 66 is 1, meaning
    // that attributes follow.
    const conHijos = tipo === "POLYLINE" || (INSERCIONES.includes(tipo) && numero(registro, 66) === 1);
    if (conHijos) this.#compuesto = { registro: registro.copia(), hijos: [] };
    else this.#procesar({ registro, hijos: [] });
  }

  terminar(): void {
    this.#procesarCompuesto();
  }

  /** Cada variable es un código 9 con su nombre y, detrás, su valor. */
  #leerCabecera(registro: Registro): void {
    let variable = "";
    for (let i = 0; i < registro.largo; i++) {
      const codigo = registro.codigo(i);
      // Remembers the latest name, so a code 1 or 70 counts only under its own variable: 9
      // "$INSUNITS" followed by 70 "4" sets insunits to 4.
      if (codigo === 9) variable = registro.valor(i).trim();
      else if (codigo === 1 && variable === "$ACADVER") this.version = registro.valor(i).trim();
      else if (codigo === 70 && variable === "$INSUNITS") this.insunits = registro.num(i);
    }
  }

  #anotarRegistroBloque(registro: Registro): void {
    const nombre = this.#propio(textoDxf(valor(registro, 2) ?? ""));
    const id = identificador(registro);
    if (!nombre) return;
    if (id) this.#registrosBloque.set(id, nombre);
    let marca = registro.buscar(1001);
    // A record may carry data from several applications, each opened by a 1001. The search
    // continues until the one holding the link to the dynamic block.
    while (marca >= 0 && registro.valor(marca).trim() !== "AcDbBlockRepBTag") {
      marca = registro.buscar(1001, marca + 1);
    }
    // Searching from the mark skips any handle stored by an earlier application.
    const original = marca < 0 ? -1 : registro.buscar(1005, marca);
    if (original >= 0) this.#anonimos.set(nombre, registro.valor(original).trim().toUpperCase());
  }

  #abrirBloque(registro: Registro): BloqueDxf | null {
    const nombre = this.#propio(textoDxf(valor(registro, 2) ?? ""));
    if (SIN_GUARDAR.test(nombre)) return null;
    const bloque: BloqueDxf = { marcas: numero(registro, 70), entidades: [], inserciones: [] };
    // Registered while still empty and filled by reference as its entities arrive. A repeated name
    // replaces the earlier block.
    this.bloques.set(nombre, bloque);
    return bloque;
  }

  #procesarCompuesto(): void {
    const compuesto = this.#compuesto;
    // Cleared before processing, so that a compound is measured once; with none pending the call
    // does nothing, which lets every boundary make it.
    this.#compuesto = null;
    if (compuesto) this.#procesar(compuesto);
  }

  #procesar(entidad: Compuesto): void {
    const { registro } = entidad;
    const { tipo } = registro;
    if (SIN_MEDIDA.includes(tipo)) return;
    // Counts block and paper entities as well as model ones. Exactly 3,000,000 pass and the next
    // one stops the reading.
    if (++this.#leidas > MAX_ENTIDADES) throw new ErrorPlano(MSG_ENTIDADES);
    if (this.#seccion === "BLOCKS") {
      // Un bloque dinámico guarda todos sus estados y oculta los que no se ven.
      if (!this.#bloque || numero(registro, 60) === 1) return;
      const medido = this.#medir(entidad);
      // What cannot be measured inside a block is left out without being added to omitidas.
      if (!("omitida" in medido)) this.#alBloque(this.#bloque, entidad, medido);
      return;
    }
    // Code 67 set to 1 marks paper space: the entity is counted but never measured.
    if (numero(registro, 67) === 1) {
      this.enPapel++;
      return;
    }
    const medido = this.#medir(entidad);
    if ("omitida" in medido) this.omitir(medido.omitida);
    else this.#alModelo(entidad, medido);
  }

  #medir({ registro, hijos }: Compuesto): Medicion {
    const tipo = this.#propio(registro.tipo);
    const nombreBloque = (escrito: string) => this.nombreVisible(this.#propio(escrito));
    try {
      // A type that medir gives no result for is counted under its own name, or "?" if it is
      // empty.
      const medido = medir({ tipo, registro, hijos, nombreBloque }) ?? { omitida: tipo || "?" };
      if ("aproximada" in medido) this.aproximadas++;
      return medido;
    } catch (error) {
      // One unreadable entity does not stop the drawing; only excessive complexity goes on to the
      // limit below.
      if (!(error instanceof DemasiadoComplejo)) return { omitida: `${tipo} (ilegible)` };
    }
    // Thrown outside the try so that the catch cannot turn it into an omission. Twenty complex
    // entities are tolerated and the twenty-first aborts.
    if (++this.#complejas > MAX_COMPLEJAS) throw new ErrorPlano(MSG_COMPLEJO);
    return { omitida: `${tipo} (demasiado grande)` };
  }

  #comparar(capa: string, dibujo: number): void {
    let deCapa = this.#dibujadas.get(capa);
    if (!deCapa) {
      deCapa = new Resumenes();
      this.#dibujadas.set(capa, deCapa);
    }
    // Layers are compared separately, and the first drawing is not counted: three equal lines on
    // one layer add 2.
    if (!deCapa.agregar(dibujo)) this.superpuestas.set(capa, (this.superpuestas.get(capa) ?? 0) + 1);
  }

  #capa(registro: Registro): string {
    return this.#propio(textoDxf(valor(registro, 8) ?? "0"));
  }

  #insercion(id: string, capa: string, registro: Registro, n: number): InsercionDxf {
    const bloque = this.#propio(textoDxf(valor(registro, 2) ?? ""));
    return { id, capa, bloque, sx: numero(registro, 41, 1), sy: numero(registro, 42, 1), n };
  }

  #alBloque(bloque: BloqueDxf, { registro }: Compuesto, medida: MedidaDxf): void {
    const id = identificador(registro);
    const capa = this.#capa(registro);
    // Inside a block, insertions are kept apart from the entities; in the model they go into both
    // lists.
    if (INSERCIONES.includes(medida.tipo)) {
      bloque.inserciones.push(this.#insercion(id, capa, registro, medida.cantidad));
    } else bloque.entidades.push(situar(medida, { id, capa }));
  }

  #alModelo({ registro }: Compuesto, medida: MedidaDxf): void {
    // Computed before the push, so an entity without a handle takes its position: the fifth
    // becomes "E5". It may match a real handle.
    const id = identificador(registro) || `E${this.entidades.length + 1}`;
    const capa = this.#capa(registro);
    this.entidades.push(situar(medida, { id, capa }));
    if (medida.huellaGeom !== undefined) this.#comparar(capa, resumenNumerico(medida.huellaGeom));
    if (INSERCIONES.includes(medida.tipo)) {
      this.inserciones.push(this.#insercion(id, capa, registro, medida.cantidad));
    }
  }
}

/**
 * Trimmed and upper-cased so that handles compare equal however they were written; empty when code
 * 5 is absent.
 */
const identificador = (registro: Registro): string => (valor(registro, 5) ?? "").trim().toUpperCase();
