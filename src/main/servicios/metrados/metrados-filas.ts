// Las filas de la planilla de una partida, como las entiende el motor: una fila, un método, una cantidad.
import { numero, texto, vacio } from "@marevia/shared/base/leer";
import type { FilaObra } from "@marevia/shared/base/tipos";
import {
  type Dimension,
  dimsLlenas,
  esNoNegativo,
  type FilaMetrado,
  type FormaPlanilla,
  formaPartida,
  METODO_FORMA,
  medidasSobrantes,
  metradoClasico,
  NOMBRE_FORMA_CORTO,
} from "@marevia/shared/metrados/metrados-planilla";
import {
  type Adaptada,
  clasica,
  type FilaAdaptada,
  leido,
  type PlanillaAdaptada,
  type PlanillaLeida,
} from "./metrados-adaptada";
import { Barras } from "./metrados-barras";

/**
 * Turns the rows of one sheet into the rows the engine calculates, with one method and one
 * quantity each. The constructor fixes the sheet's form and reads the group multipliers; `adaptar`
 * then sends each row to the branch for its type. Bars are the exception: they yield nothing by
 * themselves and are combined by diameter at the end. An invalid row keeps its message and reaches
 * the engine without measures, so the item cannot pass as complete.
 */
class Planilla {
  readonly forma: FormaPlanilla;
  /**
   * Multiplier by group id. Null marks a group whose multiplier is invalid, which is not the same
   * as an id that is absent.
   */
  readonly #grupos = new Map<unknown, number | null>();
  readonly #barras: Barras;

  constructor(readonly leida: PlanillaLeida) {
    this.forma = formaPartida(leida.partida, leida.filas);
    this.#barras = new Barras(leida);
    // Groups are read before any other row is adapted, so a row may come before its group in the
    // sheet.
    for (const { id, tipo, veces } of leida.filas)
      if (tipo === "Grupo") this.#grupos.set(id, leido(veces, 1));
  }

  adaptar(): PlanillaAdaptada {
    // All rows must be adapted before `reunir` runs, since that is when the bars accumulate;
    // `reunir` then edits this array to insert the combined rows.
    const filas: FilaAdaptada[] = this.leida.filas.map(fila => ({ fila, ...this.#fila(fila) }));
    const acero = this.#barras.reunir(filas);
    return { forma: this.forma, filas, acero };
  }

  #fila(fila: FilaMetrado): Adaptada {
    const { forma } = this;
    if (fila.tipo === "Grupo") {
      const error = this.#grupos.get(fila.id) === null ? { error: "N° de veces del grupo no válido" } : {};
      return { salida: null, derivado: { forma }, ...error };
    }
    // An empty or unknown group counts as 1, while a known group with a null multiplier carries
    // the error to its rows. Testing `has` keeps the two apart.
    const delGrupo = this.#grupos.has(fila.grupo) ? this.#grupos.get(fila.grupo)! : 1;
    const factor = leido(fila.factor, 1);
    const esBarra = fila.tipo === "Barra";
    if (delGrupo === null || factor === null) {
      const motivo = delGrupo === null ? "el grupo tiene un N° de veces no válido" : "factor no válido";
      // A bar reports through `Barras` so that its whole diameter is marked as failed.
      return esBarra ? this.#barras.mal(fila, { forma }, motivo) : this.#mal(fila, motivo);
    }
    // A group of 3 with a row factor of 0.5 gives 1.5.
    const mult = delGrupo * factor;
    // Rows without a type come from the older sheet and keep their own method, so they must leave
    // before the checks of the current form.
    if (vacio(fila.tipo)) return this.#anterior(fila, mult);
    // With no item to set the form, the row goes to the engine as it is; `mult` is only recorded,
    // not applied.
    if (!this.leida.partida) return { salida: fila as FilaObra, derivado: { forma, mult } };
    if (esBarra) return this.#barras.medir(fila, { forma, mult }, mult);
    const veces = leido(fila.veces, 1);
    if (veces === null) return this.#mal(fila, "N° de veces no válido", mult);
    return fila.tipo === "Vínculo"
      ? this.#vinculo(fila, veces * mult, mult)
      : this.#medida(fila, veces * mult, mult);
  }

  /** El motor no la puede calcular: la partida queda por revisar hasta que se corrija. */
  #mal(fila: FilaMetrado, error: string, mult?: number, metodo = "Longitud"): Adaptada {
    const derivado = { forma: this.forma, ...(mult === undefined ? {} : { mult }) };
    // The output row carries a method but no measures; the message travels beside it for the page
    // to show.
    return { salida: clasica(fila, metodo), derivado, error };
  }

  #anterior(fila: FilaMetrado, mult: number): Adaptada {
    const derivado = {
      forma: this.forma,
      mult,
      metodo: texto(fila.metodo) || null,
      legado: true,
    } as const;
    const veces = leido(fila.veces, 1);
    // The original object is passed on when there is nothing to multiply or the count is invalid.
    // Otherwise a count of 2 with `mult` 3 becomes 6, and an empty count becomes 3.
    const igual = mult === 1 || !this.leida.partida || veces === null;
    const salida = igual ? fila : Object.freeze({ ...fila, veces: veces * mult });
    return { salida: salida as FilaObra, derivado };
  }

  #vinculo(fila: FilaMetrado, veces: number, mult: number): Adaptada {
    // A string is the reason why the linked quantity is unavailable, and it becomes this row's
    // error.
    const total = this.leida.vincular(texto(fila.vinc));
    if (typeof total === "string") return this.#mal(fila, total, mult, "Directo");
    const derivado = { forma: this.forma, mult, metodo: "Directo", vinculado: total };
    return { salida: clasica(fila, "Directo", { veces, cdir: total }), derivado };
  }

  #medida(fila: FilaMetrado, veces: number, mult: number): Adaptada {
    const { forma } = this;
    const mal = (error: string, metodo?: string) => this.#mal(fila, error, mult, metodo);
    // Checked first, so a measure left over from another form is reported by name instead of
    // causing a confusing message about missing measures.
    const sobran = medidasSobrantes(fila, forma);
    if (sobran.length > 0) return mal(noUsa(forma, sobran));
    const medidas = dimsLlenas(fila).map(dimension => fila[dimension]);
    if (!medidas.every(esNoNegativo)) return mal("medida no válida");
    const conCantidad = !vacio(fila.cdir);
    if (conCantidad && !esNoNegativo(fila.cdir)) return mal("cantidad no válida", "Directo");
    if (medidas.length > 0) {
      if (conCantidad) return mal("escriba medidas o una cantidad directa, no ambas");
      const falta = faltanMedidas(forma, medidas.length);
      if (falta) return mal(falta);
      const metodo = METODO_FORMA[forma];
      // Assigned by position among the filled measures, not by name: a row with length 4 and
      // height 2.5 reaches the engine as `largo` 4 and `ancho` 2.5, with `alto` null.
      const [largo, ancho, alto] = medidas;
      return {
        salida: clasica(fila, metodo, { veces, largo, ancho, alto }),
        derivado: { forma, mult, metodo },
      };
    }
    const soloCantidad = forma === "cant" || forma === "acero";
    if (conCantidad) {
      const directa = forma === "cant" ? {} : ({ directa: true } as const);
      const derivado = { forma, mult, metodo: "Directo", ...directa };
      return { salida: clasica(fila, "Directo", { veces, cdir: numero(fila.cdir) }), derivado };
    }
    // With no measures, quantity, count or factor, the row is just a note and yields nothing. A
    // count or factor alone shows that a quantity was intended, so it falls through to the error.
    if (vacio(fila.veces) && vacio(fila.factor))
      return { salida: null, derivado: { forma, mult, nota: true } };
    return mal(soloCantidad ? "falta la cantidad" : "faltan las medidas o la cantidad directa");
  }
}

const noUsa = (forma: FormaPlanilla, sobran: readonly Dimension[]): string =>
  `la planilla de esta partida (${NOMBRE_FORMA_CORTO[forma]}) no usa ${sobran.join(" ni ")}: ` +
  "¿cambió la unidad o la planilla? Borre esa medida o elija la planilla que corresponde";

/** Qué le falta a una fila que ya tiene alguna medida. */
function faltanMedidas(forma: FormaPlanilla, medidas: number): string | null {
  // Called with at least one measure. Forms not listed here accept any number that got past the
  // check for unused measures.
  if (forma === "area" && medidas === 1) return "falta una medida (m2 usa dos: largo × ancho o largo × alto)";
  if (forma === "area" && medidas === 3) return "m2 usa dos medidas, no tres";
  if (forma === "secc" && medidas < 3) return "faltan la distancia o las áreas";
  if (forma === "vol" && medidas < 3) return "m3 usa largo, ancho y alto";
  return null;
}

export const adaptarPlanilla = (leida: PlanillaLeida): PlanillaAdaptada => new Planilla(leida).adaptar();

/** El metrado que el motor da a la partida, con la misma regla; null si no tiene o está por revisar. */
export function metradoDe(filas: readonly object[], metd: unknown): number | null {
  // Undefined means the row has no quantity and is skipped; null means it cannot be calculated and
  // turns the whole sum null. So 2 and 3 give 5, but 2, null and 3 give null.
  const cantidades = filas.map(metradoClasico).filter(cantidad => cantidad !== undefined);
  if (cantidades.length === 0) return numero(metd);
  // A direct quantity on the item together with measured rows is ambiguous, so neither is chosen.
  if (!vacio(metd)) return null;
  return cantidades.reduce((suma, c) => (suma === null || c === null ? null : suma + c), 0);
}
