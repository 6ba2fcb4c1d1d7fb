// Lo que comparten todas las reglas del calendario: sus datos, las filas ya calculadas y la lectura de los cierres.
import type {
  CalcAvances,
  CalcPrograma,
  Celda,
  ColumnaCal,
  FilaCal,
  FilaCierre,
  FilaEntrada,
  FormulaAdicional,
  ManualPeriodo,
  ResultadoReajuste,
} from "../../tipos";
import { eq, iferror, isnum, num2, ROUND, SUM, siNumero } from "../../util/xl";
import { esCerradoExacto, perDe } from "../cerrados";
import { type AdelantoMateriales, type Ctx, conReajuste } from "../ctx";
import type { GgFijoEnPeriodo } from "../gg-fijos";
import { Suma } from "../presupuesto";
import { baseEsCostoDirecto, type ProgramaValorizado } from "../reglas-v2";

export interface CostoPeriodo {
  importe: Celda;
  per: Celda;
  est: Celda;
}

type PorPeriodo = (n: number) => number;

/** Lo que el cálculo entrega al calendario. Los campos opcionales son de la versión 2. */
export interface DatosCalendario {
  /** En el orden de la tabla `programa`. */
  prgC: readonly CalcPrograma[];
  /** En el orden de la tabla `avances`, con lo que pone al día a cada partida. */
  avRows: CalcAvances;
  cieByPer: ReadonlyMap<number, FilaCierre>;
  /** Integridad del cierre de cada período, desde el 1. */
  integ: readonly Celda[];
  rj: ResultadoReajuste;
  costos: readonly CostoPeriodo[];
  /** Subtotal del contrato original. */
  xVori: Celda;
  /** Costo directo vigente. */
  xCDvig: Celda;
  manual: ReadonlyMap<number, ManualPeriodo>;
  /** La fila de un período cerrado, recalculada con los parámetros que regían al cerrarlo. */
  historico?: ((n: number) => FilaCal | null) | undefined;
  ajusteGg?: PorPeriodo;
  ajusteUt?: PorPeriodo;
  /** Totales con IGV del contrato original y del vigente, y subtotal del vigente. */
  xTotOri?: Celda;
  xTotVig?: Celda;
  xVvig?: Celda;
  /** Gastos generales vigentes, cuando topan lo valorizado. */
  ggTope?: Celda | undefined;
  ggFijo?: GgFijoEnPeriodo | null;
  formulasAd?: readonly FormulaAdicional[];
  progValor?: ProgramaValorizado;
  /** Valorización de la obra principal, cuando sobre ella se amortizan los adelantos. */
  valorPrincipal?: PorPeriodo | undefined;
}

/** Una parte de la amortización de materiales, con el adelanto que la recibe. */
export interface Asignacion {
  adelanto: AdelantoMateriales;
  monto: number;
}
/** Por período. */
export type Reparto = Map<number, Asignacion[]>;

/** Lo que una fórmula adicional reajusta en un período. */
export interface BaseAdicional {
  formula: FormulaAdicional;
  base: number;
  k: Celda;
}

interface CierreCrudo {
  primero: FilaEntrada;
  cerrado?: FilaEntrada;
}

/** La fórmula de una columna para una fila; el error lanzado dentro de ella pasa a ser su valor. */
export type Regla = (c: Cal, f: FilaCal) => Celda;

export class Cal {
  readonly filas: FilaCal[] = [];
  readonly v2: boolean;
  readonly conReajuste: boolean;
  readonly baseCd: boolean;
  readonly formulas: readonly FormulaAdicional[];
  /** Amortización de materiales por adelanto, y la del método del texto. */
  readonly repartos: { readonly amat: Reparto; readonly dmatA: Reparto } = {
    amat: new Map(),
    dmatA: new Map(),
  };
  readonly #programa: readonly Celda[];
  readonly #crudos = new Map<number, CierreCrudo>();
  readonly #bases = new Map<number, readonly BaseAdicional[]>();
  readonly #preparados = new Map<unknown, unknown>();

  constructor(
    readonly ctx: Ctx,
    readonly d: DatosCalendario,
  ) {
    this.v2 = ctx.v2;
    this.conReajuste = conReajuste(ctx);
    this.baseCd = baseEsCostoDirecto(ctx);
    this.formulas = this.v2 ? (d.formulasAd ?? []) : [];
    this.#programa = ctx.memoria.etapa("programa.sumas", [d.prgC, ctx.np], () => {
      const sumas = ctx.periodos.map(() => new Suma());
      for (const { ini, p } of d.prgC) for (let i = 0; i < p.length; i++) sumas[ini - 1 + i]?.add(p[i]);
      return sumas.map(s => s.value);
    });
    for (const cierre of ctx.input.cierres) {
      const per = perDe(cierre);
      if (per === null) continue;
      let crudo = this.#crudos.get(per);
      if (!crudo) this.#crudos.set(per, (crudo = { primero: cierre }));
      if (esCerradoExacto(cierre)) crudo.cerrado ??= cierre;
    }
  }

  /** Lo que un archivo de reglas prepara una sola vez por cálculo. */
  preparar<T>(hacer: (c: Cal) => T): T {
    if (!this.#preparados.has(hacer)) this.#preparados.set(hacer, hacer(this));
    return this.#preparados.get(hacer) as T;
  }

  /** La versión 1 no redondea los montos que solo suman otros. */
  cent = (x: number): number => (this.v2 ? ROUND(x, 2) : x);

  /** Costo directo programado de un período, sumado del programa. */
  programa = (n: number): Celda => this.#programa[n - 1] ?? 0;

  /** Al medir el período `n`, lo cerrado antes de que la obra se reprogramara cuenta como se ejecutó. */
  cuentaLoEjecutado = (per: number, n: number): boolean =>
    per < this.ctx.reprogramadoDesde(n) && this.cerrado(per);

  /**
   * Hasta dónde llega lo programado acumulado al medir el período `n`. En una obra reprogramada, lo que se adelantó
   * antes sigue en el programa: sin este tope se contaría dos veces.
   */
  topeProgramado = (n: number, programa: () => number): number =>
    this.ctx.reprogramadoDesde(n) > 0 ? programa() : Number.POSITIVE_INFINITY;

  /** Lo que suma el programa entero, también en los períodos cerrados. */
  programaEntero = (): number =>
    iferror(
      () => num2(SUM(this.#programa.filter((_, i) => !this.ctx.atrasoPer(i + 1)))),
      Number.POSITIVE_INFINITY,
    );

  /** Suma de una columna antes del período `n`, o hasta él. */
  sumPrev(col: ColumnaCal, n: number, hastaEl = false): number {
    return SUM(this.filas.slice(0, hastaEl ? n : n - 1).map(f => f[col]));
  }

  cerrado = (n: number): boolean => eq(this.d.cieByPer.get(n)?.estado, "Cerrado");

  /** Valor del cierre normalizado. */
  guardado = (n: number, campo: Exclude<keyof FilaCierre, "id">): Celda =>
    this.d.cieByPer.get(n)?.[campo] ?? null;

  /** Monto del primer registro de cierre del período, cualquiera sea su estado; 0 si no es un número. */
  crudo(n: number, campo: string): number {
    const v = this.#crudos.get(n)?.primero[campo];
    return siNumero(v);
  }

  /** El registro de cierre en estado Cerrado. */
  cierre = (n: number): FilaEntrada | undefined => this.#crudos.get(n)?.cerrado;

  /** Monto del pago guardado al cerrar; null si ese cierre no lo guardó. */
  pago(n: number, campo: "detr" | "rigv" | "abono"): number | null {
    const v = this.cierre(n)?.[campo];
    return isnum(v) && Number.isFinite(v) ? v : null;
  }

  /** El monto al que se aplica K. */
  baseK = (f: FilaCal): number => num2(this.baseCd ? f.cde : f.v);

  /** Parte de la valorización que se reajusta. */
  fac(f: FilaCal): number {
    const v = this.baseCd ? num2(f.v) : 0;
    return v === 0 ? 1 : num2(f.cde) / v;
  }

  /** La valorización que completa la obra. */
  esUltima = ({ per }: FilaCal): boolean =>
    this.ctx.esUltima(per, this.sumPrev("cde", per, true), num2(this.d.xCDvig));

  /** K vigente de un período: un número, un texto o el error. */
  kDe = (n: number): Celda => this.d.rj.kP[n - 1] ?? null;

  /** Las fórmulas adicionales que reajustan algo en el período. */
  adicionales(n: number): readonly BaseAdicional[] {
    let bases = this.#bases.get(n);
    if (!bases) {
      bases = this.formulas
        .map(formula => ({ formula, base: formula.base(n), k: formula.rj.kP[n - 1] ?? null }))
        .filter(b => b.base !== 0);
      this.#bases.set(n, bases);
    }
    return bases;
  }

  /** El período termina antes de que se pague un adelanto. */
  antesDe = (f: FilaCal, fecha: Celda): boolean => isnum(f.fin) && isnum(fecha) && f.fin < fecha;
}

export const cerrados = (c: Cal): number[] =>
  [...c.d.cieByPer.keys()].filter(n => c.cerrado(n)).sort((a, b) => a - b);
