// La edición que arma una importación de metrados: partidas y títulos nuevos, filas nuevas y las que reemplazan.
import { randomUUID } from "node:crypto";
import { ErrorUsuario } from "@marevia/shared/base/errores";
import { clave, esRegistro, numero, texto, vacio } from "@marevia/shared/base/leer";
import {
  type DestinoImportado,
  diametroResumido,
  type FilaImportada,
} from "@marevia/shared/metrados/metrados-importar";
import {
  esPartida,
  type FilaMetrado,
  type FilaPartida,
  type FormaPlanilla,
  filaDeMetradoDirecto,
  formaPartida,
  plantillaAFijar,
  siguienteCodigo,
  siguienteItem,
} from "@marevia/shared/metrados/metrados-planilla";
import type { PasoEdicion } from "../../db/ediciones";
import type { FilaParcial } from "../../db/filas/filas-db";
import type { ObraSesion } from "../../db/sesion";
import { deCodigo } from "../filas";
import type { Pedido } from "../operaciones";
import { delSubp, NOMBRE_FORMA, subpDeImportacion } from "./importar-metrados-revisar";
import { metradoDe } from "./metrados-filas";
import { type Hueco, huecoTrasTitulo, ordEn } from "./metrados-lugar";
import { type AdaptacionMetrados, adaptarMetrados } from "./metrados-motor";
import { referenciasNuevas } from "./metrados-refs";

export interface ResultadoImportacion {
  readonly partidas: number;
  readonly nuevas: number;
  /**
   * Counts measured rows without their groups, whereas borradas counts groups too.
   */
  readonly filas: number;
  readonly borradas: number;
  readonly mensaje: string;
}

export interface ImportacionArmada {
  /**
   * Steps for the caller to apply; arming the import does not write to the database.
   */
  readonly pasos: readonly PasoEdicion[];
  readonly resultado: ResultadoImportacion;
}

/** Un título de la fuente y el de la obra que le corresponde. */
export interface TituloDeFuente {
  readonly clave: string;
  readonly desc: string;
  readonly enObra: string | null;
}

export interface PartidaDeFuente {
  /**
   * Also the key under which the user's decision for this partida is looked up.
   */
  readonly clave: string;
  readonly desc: string;
  readonly und: string;
  readonly plantilla?: unknown;
  readonly forma: FormaPlanilla;
  /** El subpresupuesto que la recibe si es nueva; sin él, el elegido. */
  readonly subp?: string | null;
  /** Alguna de sus filas entra con medidas, que solo valen en una planilla de su misma forma. */
  readonly conMedidas: boolean;
  /** Del más externo al que la contiene. */
  readonly titulos: readonly TituloDeFuente[];
}

export interface Destino {
  /**
   * Code in this obra, to be used as par in the rows written for it.
   */
  readonly cod: string;
  /** El grupo que separa lo importado de las filas que la partida ya tenía. */
  grupo(): string | null;
  /** Al reemplazar, deja las barras que la fila resume si pesan lo mismo. */
  conservaBarras(fila: FilaImportada): boolean;
}

/**
 * Removes readonly so that the working copies can take changes before being saved.
 */
type Editable<F> = { -readonly [C in keyof F]: F[C] };

export const recortar = (dato: string, largo = 200): string => dato.slice(0, largo);
/**
 * Plural by adding an s: 1 gives "1 fila" and 3 gives "3 filas".
 */
const varias = (n: number, uno: string): string => `${n} ${uno}${n === 1 ? "" : "s"}`;

/**
 * Gathers an import in memory. The caller asks destino for the place of each partida, adds its
 * rows with escribir and closes with terminar, which numbers the references and returns the steps.
 * The order of the calls to escribir is the order of the rows.
 */
export class EdicionImportada {
  readonly sp: string;
  /** Las de la obra con lo que la importación ya les cambió. */
  readonly #partidas: Editable<FilaPartida>[];
  /**
   * Shares its objects with #partidas and #porId, so a change made through one is seen through the
   * others.
   */
  readonly #porCodigo: Map<string, Editable<FilaPartida>>;
  readonly #porId: Map<string, FilaPartida>;
  readonly #ambitos = new Map<string, FilaPartida[]>();
  /** Lo último numerado bajo cada título: una planilla trae miles de partidas. */
  readonly #ultimoItem = new Map<string, FilaPartida>();
  /**
   * Lets the next code be worked out from the last one created instead of from the whole list.
   */
  #ultimoCodigo: FilaPartida | null = null;
  /**
   * Last row added, its parent and the gap where it was placed; #huecoTras uses them to continue
   * in the same spot.
   */
  #ultima: { fila: FilaPartida; padre: FilaPartida | null; hueco: Hueco } | null = null;
  readonly #metrados: readonly FilaMetrado[];
  readonly #decisiones: Pedido;
  /** Qué se hace con el metrado que una partida ya tiene; sin decirlo, no se toca. */
  readonly #existentes: unknown;
  readonly #nuevas: FilaParcial[] = [];
  /**
   * One entry per partida id, in which successive changes are merged.
   */
  readonly #cambios = new Map<string, FilaParcial>();
  readonly #filas: FilaParcial[] = [];
  readonly #borrar = new Set<string>();
  /** De la partida que se reemplaza, lo que la fuente trae igual. */
  readonly #conservadas = new Set<string>();
  /** Lo medido antes de importar. */
  #antes: AdaptacionMetrados | null = null;
  /**
   * From the key of a source title to the id of its title in the obra, so partidas under the same
   * title share it.
   */
  readonly #titulos = new Map<string, string>();
  #ord: number;
  #partidasNuevas = 0;
  /**
   * Counts uses and not distinct partidas: two from the source sent to the same code add 2.
   */
  #usadas = 0;

  constructor(
    readonly sesion: ObraSesion,
    readonly nombre: string,
    { subp, decisiones, existentes }: Pedido,
  ) {
    this.sp = subpDeImportacion(sesion, subp);
    // Copies, because #cambiar assigns onto these objects and must not alter the rows held by the
    // session.
    this.#partidas = sesion.db.listado<string>("partidas").map(fila => ({ ...fila }));
    this.#porId = new Map(this.#partidas.map(fila => [fila.id, fila]));
    // Reversed so that, with a repeated code, the first partida in the listing is the one kept.
    this.#porCodigo = new Map(
      this.#partidas
        .filter(esPartida)
        .toReversed()
        .map(fila => [clave(fila.cod), fila]),
    );
    this.#metrados = sesion.db.listado<string>("metrados");
    this.#decisiones = esRegistro(decisiones) ? decisiones : {};
    this.#existentes = existentes;
    this.#ord = this.#metrados.reduce((mayor, { ord }) => Math.max(mayor, ord), 0);
  }

  /** Las partidas de un subpresupuesto, con las que se agregan. */
  #ambito(subp: string): FilaPartida[] {
    let ambito = this.#ambitos.get(subp);
    // The spread makes an own array, to which #agregar can push.
    if (!ambito) this.#ambitos.set(subp, (ambito = [...delSubp(this.#partidas, subp)]));
    return ambito;
  }

  // ——— A qué partida va cada una ———

  /** Nulo cuando el usuario decidió no importarla. */
  destino(partida: PartidaDeFuente, sugerido: DestinoImportado): Destino | null {
    const decision = texto(this.#decisiones[partida.clave]);
    // A mere resemblance is not accepted silently: without a decision the import stops here.
    if (sugerido.tipo === "posible" && decision === "")
      throw new ErrorUsuario(
        `Confirme el destino de «${partida.desc || partida.clave}»: se parece a la partida ${sugerido.cod} de la obra, pero no es igual. Elija esa partida, «Crear como partida nueva» o «No importar».`,
      );
    // The user's decision outranks the suggestion. Without one, a match with code 01.02 becomes
    // usar:01.02 and follows the same path as a manual choice.
    const elegido = decision || (sugerido.tipo === "nueva" ? "nueva" : `usar:${sugerido.cod}`);
    if (elegido === "omitir") return null;
    if (elegido === "nueva") return this.#crear(partida);
    if (!elegido.startsWith("usar:")) throw new ErrorUsuario("Decisión de importación no válida.");
    const cod = elegido.slice("usar:".length);
    // Partidas created earlier in this import are found too, since #agregar registers their codes.
    const existente = this.#porCodigo.get(clave(cod));
    if (!existente || clave(cod) === "") throw new ErrorUsuario(`La partida ${cod} no existe en la obra.`);
    return this.#usar(existente, partida);
  }

  #crear({ desc, und, plantilla, titulos, subp }: PartidaDeFuente): Destino {
    const cod = siguienteCodigo(this.#ultimoCodigo ? [this.#ultimoCodigo] : this.#partidas);
    const suyo = subp ?? this.sp;
    // The titles are resolved while the arguments are evaluated, so the missing ones are added
    // ahead of the partida that hangs from them.
    this.#ultimoCodigo = this.#agregar(suyo, this.#tituloDe(suyo, titulos), {
      tipo: "Partida",
      cod,
      desc: desc || "Partida importada",
      und: und || null,
      plantilla: texto(plantilla) || null,
    });
    this.#partidasNuevas++;
    // A new partida has no earlier rows to separate or conserve.
    return { cod, grupo: () => null, conservaBarras: () => false };
  }

  #usar(partida: Editable<FilaPartida>, { desc, forma, conMedidas }: PartidaDeFuente): Destino {
    const cod = texto(partida.cod);
    // Leaves out what an earlier source partida with this same destination already marked.
    // Otherwise, a second replacement would delete the bars that the first decided to conserve.
    const suyas = deCodigo(this.#metrados, "par", cod).filter(
      ({ id }) => !this.#borrar.has(id) && !this.#conservadas.has(id),
    );
    const reemplazar = this.#existentes === "reemplazar";
    // Both rows and a direct quantity count as existing metrado, and neither is touched without an
    // explicit choice.
    if (!reemplazar && this.#existentes !== "agregar" && (suyas.length > 0 || !vacio(partida.metd)))
      throw new ErrorUsuario(
        `La partida ${cod} ya tiene metrado. Elija si lo importado se agrega a lo que tiene o lo reemplaza.`,
      );
    if (reemplazar) for (const { id } of suyas) this.#borrar.add(id);
    const quedan = reemplazar ? [] : suyas;
    // When replacing, the shape is judged without the old rows, as they will be gone.
    const suForma = formaPartida(partida, quedan);
    if (conMedidas && forma !== suForma)
      throw new ErrorUsuario(
        `«${desc}»: sus filas son ${NOMBRE_FORMA[forma]} y la partida ${cod} de esta obra usa la planilla ${NOMBRE_FORMA[suForma]}. Elija otra partida, «Crear como partida nueva» o cambie la planilla de ${cod}.`,
      );
    this.#usadas++;
    // Obtained before metd is cleared below, with the partida still as it was.
    const plantilla = plantillaAFijar(partida, quedan);
    if (plantilla) this.#cambiar(partida, { plantilla });
    let teniaFilas = quedan.length > 0;
    if (!vacio(partida.metd)) {
      const directo = numero(partida.metd);
      // When adding, the direct quantity becomes a row so that it keeps counting next to the
      // imported ones; when replacing, it is dropped. In both cases metd ends up null.
      if (!reemplazar && directo !== null) {
        this.escribir({ par: cod, ...filaDeMetradoDirecto(directo) });
        teniaFilas = true;
      }
      this.#cambiar(partida, { metd: null });
    }
    let grupo: string | null = null;
    const elem = recortar(`Importado: ${this.nombre}`);
    return {
      cod,
      // The separator is written on the first request and reused afterwards, so it does not appear
      // if the imported rows bring their own groups.
      grupo: () => (teniaFilas ? (grupo ??= this.escribir({ par: cod, tipo: "Grupo", elem })) : null),
      conservaBarras: fila => reemplazar && this.#conservarBarras(cod, fila),
    };
  }

  /**
   * Rescues from deletion the bars that a summary row stands for. True tells the caller not to
   * write that row, since the detail stays in its place.
   */
  #conservarBarras(cod: string, { desc, calc }: FilaImportada): boolean {
    const diametro = diametroResumido(desc);
    if (!diametro) return false;
    // Built once, on first need, from the session's data and not from the working copies, which
    // may already have lost their direct quantity.
    this.#antes ??= adaptarMetrados(
      this.#metrados,
      this.sesion.db.listado("partidas"),
      this.sesion.db.obtener("proyecto", "proyecto"),
    );
    const planilla = this.#antes.planilla(cod);
    const suyo = planilla?.acero.find(({ acumulado }) => acumulado.lbl === diametro);
    const pesada = planilla?.filas.find(({ salida }) => salida?.id === suyo?.id)?.salida;
    // The weight must equal the row's calc exactly; with any difference the bars are replaced.
    if (!suyo || !pesada || metradoDe([pesada], null) !== calc) return false;
    const ids = new Set<unknown>(suyo.acumulado.filas);
    // The groups of those bars are added as well, or the bars would remain pointing to a deleted
    // group.
    for (const { id, grupo } of deCodigo(this.#metrados, "par", cod)) if (ids.has(id)) ids.add(grupo);
    // delete returns true just for ids still marked, so the filter unmarks and selects at once. A
    // second row summarising the same bars finds none, gets false and is written.
    const quedan = [...ids].filter(id => this.#borrar.delete(id as string)) as string[];
    for (const id of quedan) this.#conservadas.add(id);
    return quedan.length > 0;
  }

  #cambiar(partida: Editable<FilaPartida>, campos: Partial<Editable<FilaPartida>>): void {
    Object.assign(partida, campos);
    // Merges with earlier changes: fixing plantilla and then clearing metd leaves a single row
    // with both fields.
    this.#cambios.set(partida.id, { ...this.#cambios.get(partida.id), ...campos, id: partida.id });
  }

  /** Una partida nueva cuelga del título de la obra que le corresponde; los que faltan se crean. */
  #tituloDe(subp: string, titulos: readonly TituloDeFuente[]): FilaPartida | null {
    // Starts from the innermost title that exists in the obra and ignores those above it. If A is
    // missing, B exists and C is missing, C is created under B and A is not created. With no
    // match, it starts from the first.
    const enObra = titulos.findLastIndex(titulo => titulo.enObra !== null);
    let padre: FilaPartida | null = null;
    for (const titulo of titulos.slice(Math.max(0, enObra))) {
      // A title created for an earlier partida is reused through its key instead of being created
      // again.
      const id = titulo.enObra ?? this.#titulos.get(titulo.clave);
      const existente: FilaPartida | undefined = this.#porId.get(id ?? "");
      padre = existente ?? this.#agregar(subp, padre, { tipo: "Título", desc: titulo.desc || "IMPORTADO" });
      this.#titulos.set(titulo.clave, padre.id);
    }
    return padre;
  }

  /** Lo que sigue a la última fila agregada no cambia mientras se agregue tras ella. */
  #huecoTras(subp: string, padre: FilaPartida | null): Hueco {
    const ultima = this.#ultima;
    // Valid for a sibling of the last row or for a child of it, such as the first partida of a
    // title just created; the gap then begins at that row's ord. In other cases it is searched
    // again.
    return ultima && (padre === ultima.padre || padre === ultima.fila)
      ? { ...ultima.hueco, tras: ultima.fila.ord }
      : huecoTrasTitulo(this.#ambito(subp), padre, this.#partidas);
  }

  #agregar(subp: string, padre: FilaPartida | null, campos: Partial<Editable<FilaPartida>>): FilaPartida {
    // Must be taken before the new row enters #partidas: a list first built afterwards would
    // already include it, and the push below would duplicate it.
    const ambito = this.#ambito(subp);
    const hueco = this.#huecoTras(subp, padre);
    const lugar = padre?.id ?? subp;
    const ultima = this.#ultimoItem.get(lugar);
    // With an earlier row in the same place, the next item follows from that one alone; otherwise
    // the whole scope is examined. An empty subpresupuesto is left out of the row.
    const fila = {
      ...campos,
      id: randomUUID(),
      item: siguienteItem(ultima ? [ultima] : ambito, texto(padre?.item)),
      ord: ordEn(hueco),
      ...(subp === "" ? {} : { subp }),
    };
    this.#ultima = { fila, padre, hueco };
    this.#ultimoItem.set(lugar, fila);
    this.#partidas.push(fila);
    ambito.push(fila);
    this.#porId.set(fila.id, fila);
    if (esPartida(fila)) this.#porCodigo.set(clave(fila.cod), fila);
    this.#nuevas.push(fila);
    return fila;
  }

  // ——— Filas de metrado ———

  /** Añade una fila al final y da su id. */
  escribir(fila: FilaParcial): string {
    // An id given by the caller is respected, because armarObra has already used it in the grupo
    // of other rows.
    const id = fila.id ?? randomUUID();
    // Rounding down first leaves whole numbers after the existing rows: from 12.5 it goes to 13
    // and then 14.
    this.#ord = Math.floor(this.#ord) + 1;
    this.#filas.push({ ...fila, id, ord: this.#ord });
    return id;
  }

  terminar(): ImportacionArmada {
    // Conserving bars or creating partidas is enough to count as an import, even with no rows
    // written.
    if (this.#filas.length + this.#conservadas.size === 0 && this.#partidasNuevas === 0)
      throw new ErrorUsuario("No hay filas para importar con las opciones elegidas.");
    const medidas = this.#filas.filter(({ tipo }) => tipo !== "Grupo");
    // References are worked out against the rows that will remain, without those about to be
    // deleted.
    const quedan = this.#metrados.filter(({ id }) => !this.#borrar.has(id));
    const refs = referenciasNuevas(quedan, medidas.length);
    // Keyed by the row object itself, so medidas must hold the same objects as #filas and not
    // copies. Groups are not found in it and get a null ref.
    const conRef = new Map(medidas.map((fila, i) => [fila, refs[i]!]));
    const filas = this.#filas.map(fila => ({ ...fila, ref: conRef.get(fila) ?? null }));
    const pasos = [
      { tabla: "partidas", filas: [...this.#nuevas, ...this.#cambios.values()] },
      { tabla: "metrados", filas, borrar: [...this.#borrar] },
    ];
    return { pasos, resultado: this.#contar(medidas.length) };
  }

  #contar(filas: number): ResultadoImportacion {
    const nuevas = this.#partidasNuevas;
    const partidas = nuevas + this.#usadas;
    const borradas = this.#borrar.size;
    const sinApu = nuevas > 0 ? ` (${varias(nuevas, "nueva")}, sin APU)` : "";
    const reemplazo =
      borradas === 0 ? "" : borradas === 1 ? "; se reemplazó 1 fila" : `; se reemplazaron ${borradas} filas`;
    // For example, 3 partidas with 1 new, 12 rows and 1 deleted read "3 partidas (1 nueva, sin
    // APU) y 12 filas; se reemplazó 1 fila".
    const mensaje = `Importado de ${this.nombre}: ${varias(partidas, "partida")}${sinApu} y ${varias(filas, "fila")}${reemplazo}. Ctrl+Z deshace la importación.`;
    return { partidas, nuevas, filas, borradas, mensaje };
  }
}
