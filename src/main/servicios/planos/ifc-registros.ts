// Los registros de un modelo IFC que hacen falta para medirlo; los demás se descartan al pasar.
import { ErrorPlano } from "./error-plano";
import { conservarTipo, PROPIEDAD } from "./ifc-clases";
import { RelacionesIfc } from "./ifc-relaciones";
import { argumentos, numeroDe, refDe, refsDe, registrosStep, textoDe, type ValorStep } from "./step";
import { copiar } from "./textos";

interface RegistroIfc {
  readonly tipo: string;
  /** Tal como está en el archivo: ya descifrado ocupa varias veces más. */
  readonly texto: string;
}

/** Un registro con sus argumentos, que se cuentan desde cero. */
export class Ficha {
  constructor(
    readonly id: number,
    readonly tipo: string,
    readonly valores: readonly ValorStep[],
  ) {}
  texto(i: number): string {
    return textoDe(this.valores[i]);
  }
  numero(i: number): number | null {
    return numeroDe(this.valores[i]);
  }
  ref(i: number): number | null {
    return refDe(this.valores[i]);
  }
  refs(i: number): number[] {
    return refsDe(this.valores[i]);
  }
}

/** Las propiedades sueltas que traen medidas, tal como están escritas en el archivo. */
const PROPIEDAD_CON_MEDIDA =
  /^\s*'(?:volume|volumen|area|área|\\X2\\00C1\\X0\\rea|length|longitud|largo|perimeter|perímetro|per\\X2\\00ED\\X0\\metro|total weight)'/i;
const INSTANCIA = /^#(\d+)\s*=\s*\w+\s*\(/;
const CUERPO_REPETIDO = /^[^,]*,\s*'Body'\s*,\s*'MappedRepresentation'/i;

export class ModeloIfc {
  esquema = "";
  aplicacion: string | null = null;
  readonly #registros = new Map<number, RegistroIfc>();
  readonly #tipos = new Map<string, string | null>();
  /** Cuántas copias dibuja una representación hecha de piezas repetidas. */
  readonly #copias = new Map<number, number>();
  readonly #formas = new Map<number, readonly number[]>();
  /** Las cantidades o las propiedades de cada conjunto. */
  readonly #conjuntos = new Map<number, readonly number[]>();
  readonly relaciones = new RelacionesIfc();

  get vacio(): boolean {
    return this.esquema === "" && this.#registros.size === 0;
  }

  ficha(id: number | null): Ficha | null {
    const registro = id === null ? undefined : this.#registros.get(id);
    if (!registro) return null;
    return new Ficha(id!, registro.tipo, argumentos(registro.texto));
  }

  conjunto(id: number): Ficha[] {
    return (this.#conjuntos.get(id) ?? []).flatMap(suya => this.ficha(suya) ?? []);
  }

  /** En el orden del archivo. */
  *fichas(esDelTipo: (tipo: string) => boolean): Generator<Ficha, void> {
    for (const [id, { tipo }] of this.#registros) if (esDelTipo(tipo)) yield this.ficha(id)!;
  }

  /** Cuántas piezas iguales representa un elemento que se escribió una sola vez. */
  copiasDe(forma: number | null): number {
    const cuerpos = (forma === null ? undefined : this.#formas.get(forma)) ?? [];
    return Math.max(1, ...cuerpos.map(cuerpo => this.#copias.get(cuerpo) ?? 1));
  }

  anotarCabecera(registro: string): void {
    if (registro.startsWith("FILE_SCHEMA")) {
      this.esquema = copiar((/'([^']+)'/.exec(registro)?.[1] ?? "").toUpperCase());
    } else if (registro.startsWith("FILE_NAME")) {
      const datos = argumentos(registro.slice(registro.indexOf("(") + 1, registro.lastIndexOf(")")));
      this.aplicacion = copiar(textoDe(datos[5]) || textoDe(datos[4])) || null;
    }
  }

  anotar(registro: string): void {
    // La mayoría es geometría: se descarta con solo ver su tipo.
    const igual = registro.indexOf("=");
    const tipo = this.#tipo(registro.slice(igual + 1, registro.indexOf("(", igual)).trim());
    const instancia = tipo === null ? null : INSTANCIA.exec(registro);
    if (tipo === null || !instancia) return;
    const [inicio, id] = instancia as unknown as [string, string];
    const texto = registro.slice(inicio.length, registro.lastIndexOf(")"));
    const refs = (argumento: number) => refsDe(argumentos(texto)[argumento]);
    if (tipo === "IFCSHAPEREPRESENTATION") {
      if (CUERPO_REPETIDO.test(texto)) this.#copias.set(Number(id), refs(3).length);
    } else if (tipo === "IFCPRODUCTDEFINITIONSHAPE") this.#formas.set(Number(id), refs(2));
    else if (tipo === "IFCPROPERTYSET") this.#conjuntos.set(Number(id), refs(4));
    else if (tipo === "IFCELEMENTQUANTITY") this.#conjuntos.set(Number(id), refs(5));
    else if (this.relaciones.anotar(tipo, texto)) return;
    else if (tipo !== PROPIEDAD || PROPIEDAD_CON_MEDIDA.test(texto)) {
      this.#registros.set(Number(id), { tipo, texto: copiar(texto) });
    }
  }

  /** El nombre del tipo, o null si no se conserva. */
  #tipo(escrito: string): string | null {
    let tipo = this.#tipos.get(escrito);
    if (tipo === undefined) {
      const nombre = copiar(escrito.toUpperCase());
      tipo = conservarTipo(nombre) || FORMAS.includes(nombre) ? nombre : null;
      this.#tipos.set(copiar(escrito), tipo);
    }
    return tipo;
  }
}
const FORMAS = ["IFCSHAPEREPRESENTATION", "IFCPRODUCTDEFINITIONSHAPE"];

export async function leerRegistros(trozos: AsyncIterable<string>): Promise<ModeloIfc> {
  const modelo = new ModeloIfc();
  let primero = true;
  let enDatos = false;
  for await (const registros of registrosStep(trozos))
    for (const registro of registros) {
      if (primero && !registro.startsWith("ISO-10303-21")) {
        throw new ErrorPlano(
          "El archivo no es un IFC (STEP) válido. Exporte el modelo a IFC desde Revit (Archivo → Exportar → IFC).",
        );
      }
      primero = false;
      if (registro === "DATA") enDatos = true;
      else if (registro === "ENDSEC") enDatos = false;
      else if (enDatos) modelo.anotar(registro);
      else modelo.anotarCabecera(registro);
    }
  if (modelo.vacio) throw new ErrorPlano("El archivo IFC no tiene datos.");
  return modelo;
}
