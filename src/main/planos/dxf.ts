// Lee un dibujo DXF: lo que se puede medir en el espacio modelo y la cuenta de lo que no.

import { deCorrido } from "../en-tramos";
import { type BloqueDxf, explotar, type InsercionDxf, referenciasExternas } from "./dxf-bloques";
import { type EntidadDxf, type Medicion, type MedidaDxf, medir, situar } from "./dxf-medir";
import { pares } from "./dxf-texto";
import { num, numero, type Par, textoDxf, valor } from "./dxf-valores";
import { almacenTextos, copiar } from "./textos";

export interface LecturaDxf {
  readonly formato: "dxf";
  readonly version: string | null;
  readonly insunits: number;
  readonly entidades: readonly EntidadDxf[];
  readonly omitidas: ReadonlyMap<string, number>;
  readonly enPapel: number;
  readonly xrefs: readonly string[];
  readonly noUniformes: number;
}
export interface OpcionesDxf {
  readonly explotarBloques?: boolean;
}

export const leerDxf = (trozos: Iterable<string>, opciones?: OpcionesDxf): LecturaDxf =>
  deCorrido(recorrerDxf(trozos, opciones));

/** Se detiene después de cada registro, para quien no pueda esperar hasta el final. */
export function* recorrerDxf(
  trozos: Iterable<string>,
  { explotarBloques = false }: OpcionesDxf = {},
): Generator<undefined, LecturaDxf> {
  const recorrido = new Recorrido();
  for (const par of pares(trozos)) {
    if (par.codigo !== 0) recorrido.seguir(par);
    else if (recorrido.empezar(par.valor.trim())) yield;
    else break;
  }
  recorrido.terminar();
  const { version, insunits, entidades, omitidas, enPapel, bloques, inserciones } = recorrido;
  const nombreVisible = (nombre: string) => recorrido.nombreVisible(nombre);
  const xrefs = referenciasExternas(bloques, inserciones, nombreVisible);
  let noUniformes = 0;
  if (explotarBloques) {
    const omitir = (clave: string) => recorrido.omitir(clave);
    noUniformes = yield* explotar({ bloques, inserciones, nombreVisible, entidades, omitir });
  }
  return { formato: "dxf", version, insunits, entidades, omitidas, enPapel, xrefs, noUniformes };
}

/** El nombre con que el usuario conoce un bloque: el de un bloque dinámico está en el original. */
function resolver(
  nombre: string,
  anonimos: ReadonlyMap<string, string>,
  registros: ReadonlyMap<string, string>,
): string {
  return (nombre.startsWith("*") && registros.get(anonimos.get(nombre) ?? "")) || nombre;
}

interface Abierto {
  readonly tipo: string;
  readonly registro: Par[];
}
interface Compuesto extends Abierto {
  readonly hijos: Par[][];
}

const SECCIONES = ["ENTITIES", "TABLES", "BLOCKS"];
const HIJOS = ["VERTEX", "ATTRIB"];
const SIN_MEDIDA = ["VIEWPORT", "SEQEND", ...HIJOS];
const INSERCIONES = ["INSERT", "MINSERT"];
const SIN_GUARDAR = /^\*(model|paper)_space/i;

class Recorrido {
  version: string | null = null;
  insunits = 0;
  enPapel = 0;
  readonly entidades: EntidadDxf[] = [];
  readonly omitidas = new Map<string, number>();
  readonly bloques = new Map<string, BloqueDxf>();
  readonly inserciones: InsercionDxf[] = [];

  readonly #propio = almacenTextos();
  readonly #registrosBloque = new Map<string, string>();
  readonly #anonimos = new Map<string, string>();
  #seccion = "";
  #esperaSeccion = false;
  #variable = "";
  #abierto: Abierto | null = null;
  /** Una polilínea o una inserción cuyos vértices o atributos vienen después. */
  #compuesto: Compuesto | null = null;
  #bloque: BloqueDxf | null = null;

  nombreVisible(nombre: string): string {
    return resolver(nombre, this.#anonimos, this.#registrosBloque);
  }
  omitir(clave: string): void {
    this.omitidas.set(clave, (this.omitidas.get(clave) ?? 0) + 1);
  }

  /** Empieza un registro; falso al llegar al final del archivo. */
  empezar(tipo: string): boolean {
    this.#cerrar();
    if (tipo === "EOF") return false;
    if (tipo === "SECTION") this.#esperaSeccion = true;
    else if (tipo === "ENDSEC") {
      this.#procesarCompuesto();
      this.#seccion = "";
    } else if (SECCIONES.includes(this.#seccion)) {
      this.#abierto = { tipo: this.#propio(tipo), registro: [] };
    }
    return true;
  }

  seguir(par: Par): void {
    if (this.#abierto) this.#abierto.registro.push(par);
    else if (this.#esperaSeccion && par.codigo === 2) {
      this.#seccion = par.valor.trim();
      this.#esperaSeccion = false;
    } else if (this.#seccion === "HEADER") this.#leerVariable(par);
  }

  terminar(): void {
    this.#cerrar();
    this.#procesarCompuesto();
  }

  #leerVariable({ codigo, valor }: Par): void {
    if (codigo === 9) this.#variable = valor.trim();
    else if (codigo === 1 && this.#variable === "$ACADVER") this.version = copiar(valor.trim());
    else if (codigo === 70 && this.#variable === "$INSUNITS") this.insunits = num(valor);
  }

  #cerrar(): void {
    const abierto = this.#abierto;
    this.#abierto = null;
    if (!abierto) return;
    const { tipo, registro } = abierto;
    if (this.#seccion === "TABLES") {
      if (tipo === "BLOCK_RECORD") this.#anotarRegistroBloque(registro);
      return;
    }
    if (this.#seccion === "BLOCKS" && (tipo === "BLOCK" || tipo === "ENDBLK")) {
      this.#procesarCompuesto();
      this.#bloque = tipo === "BLOCK" ? this.#abrirBloque(registro) : null;
      return;
    }
    if (this.#compuesto) {
      if (HIJOS.includes(tipo)) {
        this.#compuesto.hijos.push(registro);
        return;
      }
      this.#procesarCompuesto();
    }
    const conHijos = tipo === "POLYLINE" || (INSERCIONES.includes(tipo) && numero(registro, 66) === 1);
    if (conHijos) this.#compuesto = { tipo, registro, hijos: [] };
    else this.#procesar({ tipo, registro, hijos: [] });
  }

  #anotarRegistroBloque(registro: readonly Par[]): void {
    const nombre = this.#propio(textoDxf(valor(registro, 2) ?? ""));
    const id = identificador(registro);
    if (!nombre) return;
    if (id) this.#registrosBloque.set(id, nombre);
    const marca = registro.findIndex(p => p.codigo === 1001 && p.valor.trim() === "AcDbBlockRepBTag");
    const original = marca < 0 ? undefined : valor(registro.slice(marca), 1005);
    if (original !== undefined) this.#anonimos.set(nombre, copiar(original.trim().toUpperCase()));
  }

  #abrirBloque(registro: readonly Par[]): BloqueDxf | null {
    const nombre = this.#propio(textoDxf(valor(registro, 2) ?? ""));
    if (SIN_GUARDAR.test(nombre)) return null;
    const bloque: BloqueDxf = { marcas: numero(registro, 70), entidades: [], inserciones: [] };
    this.bloques.set(nombre, bloque);
    return bloque;
  }

  #procesarCompuesto(): void {
    const compuesto = this.#compuesto;
    this.#compuesto = null;
    if (compuesto) this.#procesar(compuesto);
  }

  #procesar(entidad: Compuesto): void {
    const { tipo, registro } = entidad;
    if (SIN_MEDIDA.includes(tipo)) return;
    if (this.#seccion === "BLOCKS") {
      // Un bloque dinámico guarda todos sus estados y oculta los que no se ven.
      if (!this.#bloque || numero(registro, 60) === 1) return;
      const medido = this.#medir(entidad);
      if (!("omitida" in medido)) this.#alBloque(this.#bloque, entidad, medido);
      return;
    }
    if (numero(registro, 67) === 1) {
      this.enPapel++;
      return;
    }
    const medido = this.#medir(entidad);
    if ("omitida" in medido) this.omitir(medido.omitida);
    else this.#alModelo(entidad, medido);
  }

  #medir({ tipo, registro, hijos }: Compuesto): Medicion {
    const nombreBloque = (escrito: string) => this.nombreVisible(this.#propio(escrito));
    try {
      return medir({ tipo, registro, hijos, nombreBloque }) ?? { omitida: tipo || "?" };
    } catch {
      return { omitida: `${tipo} (ilegible)` };
    }
  }

  #capa(registro: readonly Par[]): string {
    return this.#propio(textoDxf(valor(registro, 8) ?? "0"));
  }

  #insercion(id: string, capa: string, registro: readonly Par[], n: number): InsercionDxf {
    const bloque = this.#propio(textoDxf(valor(registro, 2) ?? ""));
    return { id, capa, bloque, sx: numero(registro, 41, 1), sy: numero(registro, 42, 1), n };
  }

  #alBloque(bloque: BloqueDxf, { tipo, registro }: Compuesto, medida: MedidaDxf): void {
    const id = identificador(registro);
    const capa = this.#capa(registro);
    if (INSERCIONES.includes(tipo)) {
      bloque.inserciones.push(this.#insercion(id, capa, registro, medida.cantidad));
    } else bloque.entidades.push({ id, capa, medida });
  }

  #alModelo({ tipo, registro }: Compuesto, medida: MedidaDxf): void {
    const id = identificador(registro) || `E${this.entidades.length + 1}`;
    const capa = this.#capa(registro);
    this.entidades.push(situar(medida, { id, capa }));
    if (INSERCIONES.includes(tipo)) {
      this.inserciones.push(this.#insercion(id, capa, registro, medida.cantidad));
    }
  }
}

const identificador = (registro: readonly Par[]): string =>
  copiar((valor(registro, 5) ?? "").trim().toUpperCase());
