// El análisis de una partida de S10, línea por línea, hasta que su precio es el que S10 imprimió.
import { type CatalogoS10, PORCENTAJE_MO, type RecursoS10 } from "./s10-catalogo";
import { R2, R4 } from "./s10-celdas";
import type { TipoRecurso } from "./s10-codigos";
import { cantidadDe, cantidadS10, medirLinea, porCuadrilla, type Rendimiento } from "./s10-lineas";
import { acumular, type SubpartidasS10 } from "./s10-subpartidas";
import type { LineaApuS10 } from "./s10-tipos";

/**
 * Turns the lines of one partida's analysis into resources, each held as a fixed quantity, a crew
 * or a percentage of labour. The constructor does the work: ordinary lines go straight into the
 * map of lines, while subpartidas that resolve to inputs are held apart with their tool amount.
 * Once every line is read, those inputs are merged and the tools are paid as one line. Costs are
 * derived from the map on demand, so later additions change the next result.
 */
export type LineaEnCurso =
  { met: "Cantidad"; cant: number } | { met: "Cuadrilla"; cuad: number } | { met: "% MO"; pct: number };

/** S10 imprime la cantidad a 4 decimales: más cerca que esto, sale de la cuadrilla. */
const MISMA_CANTIDAD = 1.5e-4;

const HERRAMIENTAS = { clasico: "379901", prefijado: "0337990001", sin_indice: "0337990001" } as const;

export class AnalisisEnCurso {
  /** Una por recurso, en el orden en que aparecen. */
  readonly lineas = new Map<RecursoS10, LineaEnCurso>();
  readonly catalogo: CatalogoS10;
  /** Lo que más pesa en la primera subpartida disuelta. */
  iuDom: string | null = null;
  tipoDom: TipoRecurso = "Material";
  /**
   * Inputs of dissolved subpartidas per unit of the partida, left unrounded until the merge so
   * that small shares from several subpartidas can add up.
   */
  readonly #hojas = new Map<RecursoS10, number>();
  #montoHerramientas = 0;
  #herramientas: RecursoS10 | null = null;

  constructor(
    readonly subpartidas: SubpartidasS10,
    readonly rendimiento: Rendimiento,
    lineas: readonly LineaApuS10[],
  ) {
    this.catalogo = subpartidas.catalogo;
    for (const linea of lineas) {
      if (subpartidas.es(linea)) this.#agregarSubpartida(linea);
      else this.#agregar(linea);
    }
    // Runs after the loop because tool percentages need the labour of all the partida's own lines,
    // whatever their order.
    if (this.conSubpartidas) this.#disolver();
  }

  get conSubpartidas(): boolean {
    return this.#hojas.size > 0;
  }

  // ——— Costos ———

  /** Cuánto pide del recurso por unidad; un porcentaje no pide ninguna cantidad. */
  aporte(recurso: RecursoS10, linea: LineaEnCurso): number {
    if (linea.met === "Cantidad") return linea.cant;
    return linea.met === "Cuadrilla" ? (porCuadrilla(linea.cuad, this.rendimiento, recurso.und) ?? 0) : 0;
  }

  /** El precio unitario, redondeado línea por línea como lo hace S10. */
  costo(): { pu: number; manoDeObra: number } {
    let pu = 0;
    let manoDeObra = 0;
    for (const [recurso, linea] of this.lineas) {
      const parcial = R2(this.aporte(recurso, linea) * (recurso.precio ?? 0));
      pu = R2(pu + parcial);
      if (recurso.tipo === "Mano de obra") manoDeObra = R2(manoDeObra + parcial);
    }
    // A second pass, since labour has to be complete before a percentage is applied: 0.03 of 50.00
    // adds 1.50.
    for (const linea of this.lineas.values()) {
      if (linea.met === "% MO") pu = R2(pu + R2(linea.pct * manoDeObra));
    }
    return { pu, manoDeObra };
  }

  sumar(recurso: RecursoS10, cantidad: number): void {
    const previa = this.lineas.get(recurso);
    // A crew already stored is turned into its quantity first: crew 1, a jor of 8 and a yield of
    // 20 give 0.4, so adding 0.1 stores 0.5.
    const cant = R4((previa ? this.aporte(recurso, previa) : 0) + cantidad);
    this.lineas.set(recurso, { met: "Cantidad", cant });
  }

  // ——— Líneas ———

  #agregar(linea: LineaApuS10): void {
    const { catalogo, rendimiento } = this;
    const { recurso, cantidad } = medirLinea(catalogo, linea, rendimiento);
    const previa = this.lineas.get(recurso);
    if (recurso.und === PORCENTAJE_MO) {
      // A printed 3 becomes 0.03 and repeats add up, capped at 1; a sum of zero or less stores
      // nothing.
      const pct = R4((linea.cant ?? 0) / 100 + (previa?.met === "% MO" ? previa.pct : 0));
      if (pct > 0) this.lineas.set(recurso, { met: "% MO", pct: Math.min(pct, 1) });
      return;
    }
    const seMide = recurso.und === "hh" || recurso.und === "hm";
    const deCuadrilla = seMide ? porCuadrilla(linea.cuad, rendimiento, recurso.und) : null;
    const impresa = cantidadS10(linea) ?? deCuadrilla;
    // A crew of 0.1 with a jor of 8 and a yield of 25 gives 0.032: a printed 0.0321 keeps the
    // crew, 0.0322 is stored as a quantity.
    const coincide = deCuadrilla !== null && Math.abs(impresa! - deCuadrilla) <= MISMA_CANTIDAD;
    // A resource already held as a quantity stays one, because a single entry cannot mix both
    // forms.
    if (!coincide || previa?.met === "Cantidad") this.sumar(recurso, cantidad);
    else {
      const cuad = previa?.met === "Cuadrilla" ? R4(previa.cuad + linea.cuad!) : linea.cuad!;
      this.lineas.set(recurso, { met: "Cuadrilla", cuad });
    }
  }

  #agregarSubpartida(linea: LineaApuS10): void {
    this.subpartidas.usadas.add(linea.cod);
    const cantidad = cantidadDe(linea, this.rendimiento);
    const resuelta = this.subpartidas.resolver(linea.cod);
    // Without inputs to spread, or with quantity 0, the subpartida stays as one resource, so its
    // line is still recorded.
    if (!resuelta?.hojas.size || cantidad === 0) {
      const entera = this.subpartidas.entera(linea, "Subpartida S10 sin desagregado", null);
      this.sumar(entera, cantidad);
      return;
    }
    if (this.iuDom === null && resuelta.iuDom !== null) {
      this.iuDom = resuelta.iuDom;
      this.tipoDom = resuelta.tipoDom;
    }
    for (const [recurso, n] of resuelta.hojas) acumular(this.#hojas, recurso, cantidad * n);
    if (resuelta.montoHerramientas <= 0) return;
    this.#montoHerramientas += cantidad * resuelta.montoHerramientas;
    this.#herramientas ??= resuelta.herramientas;
  }

  /** Los insumos de las subpartidas pasan a ser de la partida, con unas solas herramientas manuales. */
  #disolver(): void {
    // Taken before the inputs are merged, so the partida's own percentages are not applied to
    // labour that came from subpartidas.
    const { manoDeObra: propia } = this.costo();
    let monto = this.#montoHerramientas;
    let herramientas: RecursoS10 | null = null;
    for (const [recurso, linea] of this.lineas) {
      if (linea.met !== "% MO") continue;
      monto += R2(linea.pct * propia);
      herramientas ??= recurso;
      this.lineas.delete(recurso);
    }
    for (const [recurso, cantidad] of this.#hojas) if (R4(cantidad) > 0) this.sumar(recurso, cantidad);
    monto = R2(monto);
    if (monto > 0) this.#pagarHerramientas(herramientas ?? this.#herramientas, monto);
  }

  #pagarHerramientas(recurso: RecursoS10 | null, monto: number): void {
    const { manoDeObra } = this.costo();
    const pct = manoDeObra > 0 ? R4(monto / manoDeObra) : 0;
    // A percentage can carry the amount only if there is labour and the amount does not exceed it:
    // 1.50 over 50.00 gives 0.03. Otherwise it is kept as cents.
    if (recurso?.und === PORCENTAJE_MO && pct > 0 && pct <= 1) {
      this.lineas.set(recurso, { met: "% MO", pct });
      return;
    }
    this.sumarCentimos(monto, {
      cod: HERRAMIENTAS[this.catalogo.esquema],
      desc: "Herramientas manuales (subpartida)",
      tipo: "Equipo",
      sust: "Herramientas manuales desagregadas de subpartida S10",
      iu: "37",
    });
  }

  /** Un importe como cantidad de un recurso que cuesta un céntimo. */
  sumarCentimos(monto: number, recurso: Pick<RecursoS10, "cod" | "desc" | "tipo" | "sust" | "iu">): void {
    // An amount of 1.50 becomes 150 units at 0.01, which needs no labour to be expressed.
    const centimo = this.catalogo.registrar({ ...recurso, und: "glb", precio: 0.01 });
    this.sumar(centimo, Math.round(monto * 100));
  }
}
