// Las planillas de metrado como las entiende el motor. Corre antes de cada cálculo: solo rehace las partidas
// cuyas filas, plantilla, unidad, tabla de acero o vínculos cambiaron.
import { tramoCambiado } from "@marevia/engine/util/memoria";
import { clave } from "@marevia/shared/base/leer";
import { memorizar } from "@marevia/shared/base/memorizar";
import type { FilaObra } from "@marevia/shared/base/tipos";
import { type TablaAcero, tablaAcero } from "@marevia/shared/metrados/metrados-acero";
import { esPartida, type FilaMetrado, type FilaPartida } from "@marevia/shared/metrados/metrados-planilla";
import type { AcumuladoAcero, DerivadoFila, PlanillaAdaptada } from "./metrados-adaptada";
import { adaptarPlanilla, metradoDe } from "./metrados-filas";

/** De qué salió la planilla de una partida: mientras sea lo mismo, vale la anterior. */
interface Hecha {
  readonly partida: FilaPartida | null;
  readonly filas: readonly FilaMetrado[];
  readonly acero: TablaAcero;
  /** Si alguna de sus filas mide lo que otra partida. */
  readonly vinculada: boolean;
  /**
   * Each code asked for and the answer it got, number or message; the planilla holds while asking
   * again gives the same answers.
   */
  readonly vinculos: readonly (readonly [cod: string, valor: number | string])[];
  readonly planilla: PlanillaAdaptada;
  /**
   * Null when there is no usable metrado; a row that links here then gets a message instead of a
   * number.
   */
  readonly total: number | null;
}

interface Grupo {
  readonly cod: string;
  partida: FilaPartida | null;
  /** El lugar de sus filas en la tabla. */
  readonly lugares: number[];
  filas: readonly FilaMetrado[];
  /**
   * `en curso` lasts from the first row looked at until the partida is computed; reaching a
   * partida in that state through a link means a cycle.
   */
  estado: "por ver" | "en curso" | "vista";
  hecha?: Hecha;
}
type Grupos = ReadonlyMap<string, Grupo>;

/**
 * Holds the result of one adaptation: the list the engine reads and the planilla of each partida
 * that has rows. The maps by row id are built from those planillas the first time they are asked
 * for and then kept, so a calculation that does not look at them does not pay for them.
 */
export class AdaptacionMetrados {
  readonly #planillas: ReadonlyMap<string, PlanillaAdaptada>;
  #errores: ReadonlyMap<string, string> | undefined;
  #derivados: ReadonlyMap<string, DerivadoFila> | undefined;
  #sinteticas: ReadonlyMap<string, AcumuladoAcero> | undefined;

  constructor(
    /** Las filas que lee el motor. */
    readonly filas: readonly FilaObra[],
    planillas: ReadonlyMap<string, PlanillaAdaptada>,
  ) {
    this.#planillas = planillas;
  }

  /** Nula cuando la partida no tiene filas. */
  planilla(cod: unknown): PlanillaAdaptada | null {
    return this.#planillas.get(clave(cod)) ?? null;
  }

  /** Mensaje de cada fila con error. */
  get errores(): ReadonlyMap<string, string> {
    return (this.#errores ??= this.#porId(({ filas }) =>
      filas.flatMap(({ fila, error }) => (error ? [[fila.id, error]] : [])),
    ));
  }

  get derivados(): ReadonlyMap<string, DerivadoFila> {
    return (this.#derivados ??= this.#porId(({ filas }) =>
      filas.map(({ fila, derivado }) => [fila.id, derivado]),
    ));
  }

  /** Acero acumulado, por el id de su fila sintética. */
  get sinteticas(): ReadonlyMap<string, AcumuladoAcero> {
    return (this.#sinteticas ??= this.#porId(({ acero }) =>
      acero.map(({ id, acumulado }) => [id, acumulado]),
    ));
  }

  #porId<T>(leer: (planilla: PlanillaAdaptada) => [id: string, dato: T][]): ReadonlyMap<string, T> {
    return new Map([...this.#planillas.values()].flatMap(leer));
  }
}

/**
 * Only these fields decide whether a partida counts as changed, so a new description leaves its
 * planilla alone. If the adaptation came to depend on another field, it would have to be added
 * here or edits to it would go unnoticed.
 */
const CAMPOS_PARTIDA = ["cod", "und", "plantilla", "metd"] as const;
const mismaPartida = (a: FilaPartida | null, b: FilaPartida | null): boolean =>
  a === b || (a !== null && b !== null && CAMPOS_PARTIDA.every(campo => a[campo] === b[campo]));
/**
 * Items are compared by identity, so an edited row must arrive as a new object; one changed in
 * place would look the same.
 */
const mismaLista = (a: readonly unknown[], b: readonly unknown[]): boolean =>
  a === b || (a.length === b.length && a.every((dato, i) => dato === b[i]));

const sigueIgual = ({ hecha, partida, filas }: Grupo, acero: TablaAcero): boolean =>
  hecha?.acero === acero && mismaPartida(hecha.partida, partida) && mismaLista(hecha.filas, filas);

/** Recuerda lo adaptado de una obra. */
export class AdaptadorMetrados {
  #leidas: readonly FilaMetrado[] = [];
  /** La que el motor lee en lugar de cada una. */
  #salidas: (FilaObra | null)[] = [];
  #grupos = new Map<string, Grupo>();
  /** El grupo de cada fila de la tabla. */
  #suyos: Grupo[] = [];
  /** La última lista que leyó el motor. */
  #filas: readonly FilaObra[] = [];
  #acero: { de: unknown; tabla: TablaAcero } | undefined;
  readonly #porCodigo = memorizar(porCodigo);

  adaptar(
    filas: readonly FilaObra[],
    partidas: readonly FilaObra[],
    proyecto: Readonly<Record<string, unknown>> | null,
  ): AdaptacionMetrados {
    const de = proyecto?.met_acero;
    // The table is read again only when its raw value changes. Keeping the same object matters:
    // `sigueIgual` compares it by identity, and a new one would redo all the partidas.
    if (!this.#acero || this.#acero.de !== de) this.#acero = { de, tabla: tablaAcero(de) };
    const acero = this.#acero.tabla;
    this.#agrupar(filas);
    // The states are all set before any visit, because `#ver` follows links to groups further on.
    // A partida with links goes to `por ver` even if its own data is the same, as its targets may
    // have changed; `#rehacer` then decides.
    for (const grupo of this.#grupos.values()) {
      grupo.partida = this.#porCodigo(partidas).get(grupo.cod) ?? null;
      const vale = sigueIgual(grupo, acero) && !grupo.hecha!.vinculada;
      grupo.estado = vale ? "vista" : "por ver";
    }
    for (const grupo of this.#grupos.values()) if (grupo.estado === "por ver") this.#ver(grupo, acero);
    return this.#reunir(filas);
  }

  #reunir(filas: readonly FilaObra[]): AdaptacionMetrados {
    // Rows with a null output drop out. If the rest matches the list received, that very list is
    // returned; otherwise the last one handed out is tried before a new one is used.
    const leidas = this.#salidas.filter(fila => fila !== null);
    // La misma lista mientras diga lo mismo: el motor no vuelve a medir nada.
    const igual = [filas, this.#filas].find(lista => mismaLista(leidas, lista));
    this.#filas = igual ?? Object.freeze(leidas);
    const planillas = new Map<string, PlanillaAdaptada>();
    // Groups without rows are there only as link targets and are left out, so `planilla` answers
    // null for them.
    for (const { cod, lugares, hecha } of this.#grupos.values())
      if (lugares.length > 0) planillas.set(cod, hecha!.planilla);
    return new AdaptacionMetrados(this.#filas, planillas);
  }

  /**
   * Relies on `planilla.filas` having one entry per row, in the order of `lugares`.
   */
  #poner({ lugares, hecha }: Grupo): void {
    for (const [i, lugar] of lugares.entries()) this.#salidas[lugar] = hecha!.planilla.filas[i]!.salida;
  }

  /** Corregir una fila deja a las demás en su grupo; solo lo demás obliga a agruparlas otra vez. */
  #agrupar(filas: readonly FilaMetrado[]): void {
    const previas = this.#leidas;
    this.#leidas = filas;
    const { inicio, fin, finPrevio } = tramoCambiado(previas, filas);
    const cambiados = new Set<Grupo>();
    // Equal ends mean that the changed stretch has the same length, so positions still hold. A row
    // that changes `par` or link target also forces a regrouping, since it belongs elsewhere or
    // needs another target group.
    let enSuLugar = fin === finPrevio;
    for (let i = inicio; enSuLugar && i < fin; i++) {
      if (filas[i] === previas[i]) continue;
      enSuLugar = filas[i]!.par === previas[i]!.par && destinoDe(filas[i]!) === destinoDe(previas[i]!);
      cambiados.add(this.#suyos[i]!);
    }
    if (enSuLugar) {
      for (const grupo of cambiados) grupo.filas = grupo.lugares.map(i => filas[i]!);
      return;
    }
    const anteriores = this.#grupos;
    this.#grupos = new Map();
    this.#salidas = new Array(filas.length).fill(null);
    this.#suyos = filas.map((fila, i) => {
      const grupo = this.#grupo(clave(fila.par), anteriores);
      grupo.lugares.push(i);
      return grupo;
    });
    for (const grupo of [...this.#grupos.values()]) {
      grupo.filas = grupo.lugares.map(i => filas[i]!);
      // The outputs were just reset to null. A group with the same rows gets them back here;
      // otherwise a linked partida that `#rehacer` finds still valid would leave its places empty.
      if (grupo.hecha && mismaLista(grupo.hecha.filas, grupo.filas)) this.#poner(grupo);
      // The target gets a group even without rows: a partida with only `metd` can be linked too.
      for (const fila of grupo.filas) if (fila.tipo === "Vínculo") this.#grupo(clave(fila.vinc), anteriores);
    }
  }

  #grupo(cod: string, anteriores: Grupos): Grupo {
    let grupo = this.#grupos.get(cod);
    if (!grupo) {
      // Work already done passes to the new group, so inserting a row in one partida does not redo
      // the others.
      const hecha = anteriores.get(cod)?.hecha;
      grupo = { cod, partida: null, lugares: [], filas: [], estado: "por ver", ...(hecha && { hecha }) };
      this.#grupos.set(cod, grupo);
    }
    return grupo;
  }

  /** Antes que una partida van las que mide por vínculo. La pila es propia: una cadena puede tener miles. */
  #ver(primero: Grupo, acero: TablaAcero): void {
    // `siguiente` remembers the row to go on with when the visit comes back. For A → B → C, A and
    // B wait on the stack while C is computed, then B, then A.
    const pila = [{ grupo: primero, siguiente: 0 }];
    for (let actual = pila[0]; actual; actual = pila.at(-1)) {
      const { grupo } = actual;
      const fila = grupo.estado === "vista" ? undefined : grupo.filas[actual.siguiente++];
      if (fila) {
        // Marked before its link is followed, so a partida that links to itself, or back to one on
        // the stack, is not pushed again and the loop ends.
        grupo.estado = "en curso";
        const destino = fila.tipo === "Vínculo" ? this.#grupos.get(clave(fila.vinc)) : undefined;
        if (destino?.estado === "por ver") pila.push({ grupo: destino, siguiente: 0 });
        continue;
      }
      if (grupo.estado !== "vista") this.#rehacer(grupo, acero);
      grupo.estado = "vista";
      pila.pop();
    }
  }

  #rehacer(grupo: Grupo, acero: TablaAcero): void {
    const valorDe = (vinc: string) => this.#vincular(grupo, vinc);
    // If B is redone but its total is still 8, A gets the same answer and keeps its planilla, so
    // the change spreads no further.
    const vale =
      sigueIgual(grupo, acero) && grupo.hecha!.vinculos.every(([vinc, valor]) => valorDe(vinc) === valor);
    if (vale) return;
    grupo.hecha = hacer(grupo, acero, valorDe);
    this.#poner(grupo);
  }

  /**
   * Returns the number to copy or the message for the row. The order of the checks matters: a
   * self-link is also `en curso` and would read as circular if that came first. A total of 0 is a
   * valid value; only null leads to the last message.
   */
  #vincular(desde: Grupo, vinc: string): number | string {
    const cod = clave(vinc);
    if (cod === "") return "elija la partida vinculada";
    const destino = this.#grupos.get(cod);
    if (destino === desde) return "una partida no puede vincularse a sí misma";
    if (!destino?.partida) return `la partida vinculada ${vinc} no existe`;
    if (destino.estado === "en curso") return `vínculo circular con ${vinc}`;
    return destino.hecha?.total ?? `la partida vinculada ${vinc} tiene filas por revisar o no tiene metrado`;
  }
}

const destinoDe = ({ tipo, vinc }: FilaMetrado) => (tipo === "Vínculo" ? vinc : null);

function porCodigo(partidas: readonly FilaObra[]): ReadonlyMap<string, FilaPartida> {
  const indice = new Map<string, FilaPartida>();
  for (const partida of partidas) {
    // The first partida with a given code wins; later ones are ignored.
    const cod = clave(partida.cod);
    if (esPartida(partida) && cod !== "" && !indice.has(cod)) indice.set(cod, partida);
  }
  return indice;
}

function hacer(
  { partida, filas }: Grupo,
  acero: TablaAcero,
  valorDe: (vinc: string) => number | string,
): Hecha {
  const vinculos: [string, number | string][] = [];
  // Notes each answer as it is given, so that `#rehacer` can later repeat the same questions.
  const vincular = (vinc: string) => {
    const valor = valorDe(vinc);
    vinculos.push([vinc, valor]);
    return valor;
  };
  const planilla = adaptarPlanilla({ partida, filas, acero, vincular });
  const leidas = planilla.filas.flatMap(({ salida }) => salida ?? []);
  const vinculada = filas.some(({ tipo }) => tipo === "Vínculo");
  return { partida, filas, acero, vinculada, vinculos, planilla, total: metradoDe(leidas, partida?.metd) };
}

/** Para un cálculo aparte, que no recuerda nada. */
export const adaptarMetrados = (...datos: Parameters<AdaptadorMetrados["adaptar"]>): AdaptacionMetrados =>
  new AdaptadorMetrados().adaptar(...datos);
