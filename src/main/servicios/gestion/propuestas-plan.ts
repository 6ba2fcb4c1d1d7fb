// Propone el programa valorizado del contrato a partir del cronograma de obra, con las compras que pide. Lo que
// toca un período cerrado se queda como está, y toda incoherencia impide aplicar la propuesta.
import { compute } from "@marevia/engine/compute";
import type { FilaEntrada } from "@marevia/engine/entrada";
import type { FilaCalendario, ObraInput, ResultadoMotor, Salida } from "@marevia/engine/tipos";
import { agruparPor } from "@marevia/shared/base/agrupar-por";
import { addDays } from "@marevia/shared/base/dates";
import { ErrorUsuario } from "@marevia/shared/base/errores";
import { seReprogramaDesde } from "@marevia/shared/cierres/versiones-programa";
import { cronograma } from "@marevia/shared/gestion/cronograma";
import { calendarioPlan } from "@marevia/shared/gestion/cronograma-calendario";
import { type DocumentoGestion, type FilaCronograma, porId } from "@marevia/shared/gestion/modelo";
import { redondear } from "@marevia/shared/gestion/modelo-lectores";
import { fechaPe } from "@marevia/shared/norma/plazos-habiles";
import { esNumeroFinito } from "@marevia/shared/texto/valor-motivo";
import { ACUMULADO_REPROGRAMADO } from "@marevia/shared/valorizacion/titulos-periodo";
import { ajustesDelCalendario } from "../contrato/programa-calculo";
import { numero, texto } from "../filas";

/** Una fila de la tabla del programa. */
interface TramoPropuesto {
  /**
   * Kept tramos bring their existing id; newly proposed ones get `PLAN-<contract row
   * id>-<period>`, so the same row and period give the same id on every run.
   */
  readonly id: string;
  /**
   * Position in the finished program, counted from 1. proponerPlan assigns it once the whole list
   * is known.
   */
  readonly ord: number;
  readonly par: string;
  /**
   * Number of the period where the tramo starts. Proposed tramos have `dur` 1, so they cover that
   * single period.
   */
  readonly ini: number | null;
  readonly dur: number | null;
  /**
   * Share of the partida as a fraction: 0.34 means 34 %. Proposed tramos carry their amount here
   * and leave `monto_fijo` null.
   */
  readonly pct: number | null;
  readonly monto_fijo: number | null;
}
interface PeriodoPropuesto {
  readonly per: number;
  readonly mes: string;
  /**
   * Cost of the period under the program in force, or null when that calculation has no row at
   * this position.
   */
  readonly anterior: Salida;
  readonly propuesto: Salida;
  /** Lo que lleva la suma de los propuestos a su acumulado. */
  readonly ajuste: number;
  readonly acumulado: Salida;
  readonly anteriorAcumulado: Salida;
  /** Lo ejecutado; null después del corte. */
  readonly real: Salida;
  readonly cerrado: boolean;
}
interface AdquisicionPropuesta {
  /** Código de la actividad que lo necesita. */
  readonly actividad: string;
  readonly partida: string;
  readonly recurso: string;
  readonly descripcion: string;
  readonly unidad: string;
  readonly cantidad: number;
  readonly necesario: string;
  readonly solicitar: string;
  /** Días calendario. */
  readonly plazo: number;
}
export interface PropuestaPlan {
  /** La del documento de gestión. */
  readonly revision: number;
  readonly fecha: string;
  readonly programa: readonly TramoPropuesto[];
  readonly periodos: readonly PeriodoPropuesto[];
  readonly adquisiciones: readonly AdquisicionPropuesta[];
  readonly anticipacion: number;
  /**
   * Texts collected in a set, so a repeated reason appears once. They come both from building the
   * program and from checking its recalculation.
   */
  readonly bloqueos: readonly string[];
  readonly avisos: readonly string[];
  /**
   * In currency units. The comparison with `totalContrato` is made earlier, in whole céntimos.
   */
  readonly totalPrograma: number;
  readonly totalContrato: number;
  readonly fuente: string;
}

const FUENTE =
  "Alcances de actividades, días laborables y contrato vigente. Materiales: aporte del APU por cantidad de actividad. Reparto mensual en céntimos, con el mismo cálculo de la obra.";
/**
 * Shared slack for floating-point noise in quantities, fractions of a day, weights and fractions
 * of a céntimo.
 */
const TOLERANCIA = 1e-6;

/**
 * Text, null or a missing amount counts as 0 here, so callers that must tell a bad value from a
 * real zero check it with esNumeroFinito themselves.
 */
const enCentimos = (monto: Salida | undefined): number =>
  esNumeroFinito(monto) ? Math.round(monto * 100) : 0;
const sumar = (montos: Iterable<number>): number => [...montos].reduce((suma, monto) => suma + monto, 0);

/** En céntimos enteros: los que sobran van a las fracciones mayores y, entre iguales, al período anterior. */
export function repartirCentimos(total: number, pesos: ReadonlyMap<number, number>): Map<number, number> {
  // Sorting by period fixes the order of the result, and so the order in which #partida adds its
  // tramos.
  const periodos = [...pesos].sort(([a], [b]) => a - b);
  const partes = periodos.map(([per, peso]) => {
    const exacto = total * peso;
    // The tolerance stops a product that falls just under a whole number from losing a céntimo:
    // 100 × 0.29 gives 28.999999999999996, which must count as 29.
    const entero = Math.floor(exacto + TOLERANCIA);
    return { per, entero, resto: exacto - entero };
  });
  // Expects weights that add up to 1, which #partida checks first. With a total of 100 and three
  // weights of 1/3, each part is 33 and 1 céntimo is left; the fractions tie, so the first period
  // gets it: 34, 33, 33.
  const sobran = total - sumar(partes.map(({ entero }) => entero));
  const favorecidos = new Set(
    partes
      .toSorted((a, b) => (Math.abs(b.resto - a.resto) < TOLERANCIA ? a.per - b.per : b.resto - a.resto))
      .slice(0, sobran),
  );
  // The lookup in `favorecidos` is by object identity. It works because toSorted copies the array
  // but keeps the same part objects.
  return new Map(partes.map(parte => [parte.per, parte.entero + (favorecidos.has(parte) ? 1 : 0)]));
}

/**
 * Gathers the proposal while it is being built. The constructor calculates the current state and
 * its indexes, armar fills the program, purchases and messages, and comprobar and periodos then
 * compare that state with the recalculated result. armar must run once and before the other two.
 */
class Propuesta {
  readonly bloqueos = new Set<string>();
  readonly avisos = new Set<string>();
  readonly programa: Omit<TramoPropuesto, "ord">[] = [];
  readonly adquisiciones: AdquisicionPropuesta[] = [];
  readonly actual: ResultadoMotor;
  readonly aprobados: readonly FilaEntrada[];
  readonly cerrados: ReadonlySet<number>;
  readonly np: number;
  readonly #fechas: readonly string[];
  readonly #tareas: readonly (FilaCronograma & { readonly partida: string })[];
  readonly #porPartida: ReadonlyMap<string, readonly FilaCronograma[]>;
  readonly #tramos: ReadonlyMap<string, readonly FilaEntrada[]>;
  readonly #apu: ReadonlyMap<string, readonly FilaEntrada[]>;
  readonly #recursos: ReadonlyMap<string, FilaEntrada>;

  constructor(
    g: DocumentoGestion,
    readonly input: ObraInput,
    readonly hoy: string,
    readonly anticipacion: number,
  ) {
    // The calculation with the program in force is the baseline for protecting closed periods,
    // reading current contract amounts and showing the previous figures.
    this.actual = compute(input, { hoy });
    this.np = numero(this.actual.config.np) ?? 0;
    this.aprobados = input.contrato.filter(({ estado }) => estado === "Aprobado");
    this.cerrados = new Set(input.cierres.map(({ per }) => Number(per)));
    this.#fechas = calendarioPlan(g);
    const actividades = porId(g.actividades);
    // Rows marked `resumen` are dropped, so their quantities do not enter the sums by partida. The
    // `!` relies on every remaining row having its activity in the document.
    this.#tareas = cronograma(g)
      .filter(({ resumen }) => !resumen)
      .map(fila => ({ ...fila, partida: actividades.get(fila.id)!.partida }));
    this.#porPartida = agruparPor(this.#tareas, ({ partida }) => partida);
    this.#tramos = agruparPor(input.programa, ({ par }) => texto(par));
    this.#apu = agruparPor(input.apu, ({ par }) => texto(par));
    this.#recursos = new Map(input.recursos.map(recurso => [texto(recurso.cod), recurso]));
  }

  armar(): void {
    const conContrato = new Set(this.aprobados.map(({ cod }) => texto(cod)));
    // Tramos without an approved contract go first and are carried over unchanged, because
    // #partida only visits approved rows and would leave them out. Two tramos of one partida give
    // two notices but a single block, since the block text does not include the tramo id.
    for (const tramo of this.input.programa) {
      const par = texto(tramo.par);
      if (conContrato.has(par)) continue;
      this.#conservar([tramo]);
      this.avisos.add(`${par}: se conserva el tramo ${tramo.id}, sin contrato aprobado.`);
      this.bloqueos.add(
        `${par}: revise su programación en borrador o sin vínculo antes de aplicar una propuesta completa. No se borrará.`,
      );
    }
    for (const fila of this.aprobados) this.#partida(fila);
    // Activities whose partida has an approved contract were handled by #partida. Of the rest, a
    // link to an unapproved partida blocks, while having no partida just produces a notice.
    for (const { codigo, partida, duracion } of this.#tareas) {
      if (conContrato.has(partida)) continue;
      if (partida) {
        this.bloqueos.add(`${codigo}: actividad vinculada a una partida sin contrato aprobado (${partida}).`);
      } else if (duracion === 0) {
        this.avisos.add(
          `${codigo}: hito sin partida; se omite de las propuestas económicas y de materiales.`,
        );
      } else {
        this.avisos.add(
          `${codigo}: actividad sin costo asociado (sin partida); sigue en el cronograma y la ruta crítica, pero se omite de las propuestas económicas y de materiales. Si es alcance valorizable, vincúlela a su partida.`,
        );
      }
    }
  }

  #conservar(tramos: readonly FilaEntrada[]): void {
    this.programa.push(
      ...tramos.map(({ id, par, ini, dur, pct, monto_fijo }) => ({
        id,
        par: texto(par),
        ini: numero(ini),
        dur: numero(dur),
        pct: numero(pct),
        monto_fijo: numero(monto_fijo),
      })),
    );
  }

  /** Lo programado de la partida ya cuenta en un período cerrado. */
  #estaProtegida(tramos: readonly FilaEntrada[]): boolean {
    // Amounts by period sit at index `per - 1`. With period 2 closed and amounts 0, 150, 300, the
    // 150 protects the partida. One such tramo is enough to protect all of its tramos, while zero
    // or non-numeric amounts protect nothing.
    const calculados = porId(this.actual.programa);
    return tramos.some(({ id }) =>
      [...this.cerrados].some(per => {
        const monto = calculados.get(id)?.p[per - 1];
        return typeof monto === "number" && monto !== 0;
      }),
    );
  }

  #partida({ id, cod, und }: FilaEntrada): void {
    const par = texto(cod);
    const unidad = texto(und);
    // The current quantity and amount come from the calculated result, not from the input row. If
    // the row is not found both are null and the numeric check below blocks it.
    const { cvig = null, mvig = null } = porId(this.actual.contrato).get(id) ?? {};
    const previos = this.#tramos.get(par) ?? [];
    const protegida = this.#estaProtegida(previos);
    const bloquear = (motivo: string) => this.bloqueos.add(`${par}: ${motivo}`);
    const avisar = (motivo: string) => this.avisos.add(`${par}: ${motivo}`);

    // Both must be exactly zero. Without closed amounts the partida simply drops out of the
    // proposal; with them its tramos stay and a block is raised.
    if (cvig === 0 && mvig === 0) {
      avisar("alcance vigente cero; se omite de la propuesta económica y de adquisiciones.");
      if (!protegida) return;
      this.#conservar(previos);
      bloquear("el deductivo total afecta un programa cerrado; revise su conciliación.");
      return;
    }
    const tareas = this.#porPartida.get(par);
    if (!tareas) {
      bloquear("falta vincular actividades al contrato.");
      this.#conservar(previos);
      return;
    }
    // The quantity must be positive because #pesos divides by it. An amount of zero is accepted
    // and handled when `pct` is worked out.
    if (!esNumeroFinito(cvig) || !esNumeroFinito(mvig) || cvig <= 0 || mvig < 0) {
      bloquear("revise cantidad y monto contractual vigente.");
      return;
    }
    // A unit or quantity mismatch blocks but does not return, so the remaining checks still run
    // and their messages appear together.
    if (tareas.some(tarea => tarea.unidad.trim().toLowerCase() !== unidad.toLowerCase())) {
      bloquear("la unidad de las actividades no coincide con el contrato.");
    }
    if (Math.abs(sumar(tareas.map(({ cantidad }) => cantidad)) - cvig) > TOLERANCIA) {
      bloquear(`el alcance de las actividades no suma ${cvig} ${unidad}.`);
    }
    const pesos = this.#pesos(tareas, cvig);
    // Runs before the protected case returns, so a partida that keeps its program still gets its
    // purchases proposed.
    this.#materiales(par, tareas);
    if (protegida) {
      this.#conservar(previos);
      avisar("se conserva íntegramente su programación porque incluye períodos cerrados.");
      return;
    }
    // This partida has no amount in a closed period today, so any new weight there would change a
    // closed figure. Its current tramos are kept instead.
    if ([...pesos].some(([per, peso]) => peso > 0 && this.cerrados.has(per))) {
      this.#conservar(previos);
      bloquear(
        "la propuesta agregaría trabajo a un período cerrado. Corrija las fechas o revise formalmente el cierre; se conserva su programa actual.",
      );
      return;
    }
    if (pesos.size === 0) return;
    const repartido = sumar(pesos.values());
    // Work that falls outside every period adds no weight. If half of the quantity does, the sum
    // is 0.5 and the message reads 50.0000 %. Sharing out céntimos from such weights would push
    // the missing half into the wrong periods.
    if (Math.abs(repartido - 1) > TOLERANCIA) {
      bloquear(`distribución incompleta (${(repartido * 100).toFixed(4)} %).`);
      return;
    }
    const total = enCentimos(mvig);
    for (const [ini, centimos] of repartirCentimos(total, pesos)) {
      // The share is taken from the rounded céntimos, not from the raw weight, so that multiplying
      // it by the total gives back whole céntimos: 34 of 100 becomes 0.34. With a total of zero
      // there is nothing to divide by and the weight itself is used. Periods that end up with 0
      // céntimos get no tramo.
      const pct = total === 0 ? pesos.get(ini)! : centimos / total;
      if (pct > 0) this.programa.push({ id: `PLAN-${id}-${ini}`, par, ini, dur: 1, pct, monto_fijo: null });
    }
  }

  #periodoDe(fecha: string): number | undefined {
    // Dates are compared as text, which works for year-month-day strings once cut to 10
    // characters. Both ends are included, and rows beyond `np` or without dates are ignored, so
    // the result may be undefined.
    const contiene = ({ per, ini, fin }: FilaCalendario) =>
      per <= this.np && !!ini && !!fin && ini.slice(0, 10) <= fecha && fecha <= fin.slice(0, 10);
    return this.actual.calendario.find(contiene)?.per;
  }

  /** Qué parte de la partida cae en cada período, según los días en que se trabaja. */
  #pesos(tareas: readonly FilaCronograma[], vigente: number): Map<number, number> {
    const pesos = new Map<number, number>();
    const sumarA = (per: number, peso: number) => pesos.set(per, (pesos.get(per) ?? 0) + peso);
    for (const { codigo, cantidad, duracion, temprano, inicio } of tareas) {
      // Fraction of the whole partida that this activity carries: 40 of a current 100 gives 0.4.
      const parte = cantidad / vigente;
      // A milestone puts its whole share on its start date. It also has to leave here because the
      // daily share below divides by the duration.
      if (duracion === 0) {
        const per = this.#periodoDe(inicio);
        if (per) sumarA(per, parte);
        else this.bloqueos.add(`${codigo}: hito fuera del plazo contractual.`);
        continue;
      }
      const fin = temprano + duracion;
      // Day positions may be fractional. With a start of 1.5 and a duration of 2, days 1, 2 and 3
      // hold 0.5, 1 and 0.5 of work; a share of 0.4 then splits into 0.1, 0.2 and 0.1. The
      // tolerance keeps rounding noise at the end from opening one more day.
      for (let dia = Math.floor(temprano); dia < fin - TOLERANCIA; dia++) {
        const trabajo = Math.min(dia + 1, fin) - Math.max(dia, temprano);
        // Drops the sliver left when a start such as 1.9999999 is really day 2. Otherwise that
        // extra day could put weight into the previous period.
        if (trabajo < TOLERANCIA) continue;
        const fecha = this.#fechas[dia]!;
        const per = this.#periodoDe(fecha);
        if (per) sumarA(per, (parte * trabajo) / duracion);
        else this.bloqueos.add(`${codigo}: trabajo fuera del plazo contractual (${fechaPe(fecha)}).`);
      }
    }
    return pesos;
  }

  #materiales(partida: string, tareas: readonly FilaCronograma[]): void {
    const analisis = this.#apu.get(partida) ?? [];
    // With no analysis the inner loop below has nothing to go through, so the notice is the sole
    // outcome for this partida.
    if (analisis.length === 0) {
      this.avisos.add(`${partida}: sin APU de origen; no se puede proponer su adquisición de materiales.`);
    }
    const aportes = porId(this.actual.apu);
    for (const { codigo, cantidad, inicio } of tareas) {
      for (const { id, rec } of analisis) {
        const recurso = this.#recursos.get(texto(rec));
        // Labour, equipment and resources that are not found are skipped without a message.
        if (recurso?.tipo !== "Material") continue;
        const aporte = aportes.get(id)?.aporte;
        if (!esNumeroFinito(aporte) || aporte < 0) {
          this.bloqueos.add(`${partida}/${texto(rec)}: aporte APU inválido.`);
          continue;
        }
        // One row per activity and material, not added up across activities. A contribution of
        // 0.35 for 120 units gives 42. With 7 days of lead, something needed on the 15th is
        // requested on the 8th.
        this.adquisiciones.push({
          actividad: codigo,
          partida,
          recurso: texto(rec),
          descripcion: texto(recurso.desc),
          unidad: texto(recurso.und),
          cantidad: redondear(aporte * cantidad),
          necesario: inicio,
          solicitar: addDays(inicio, -this.anticipacion),
          plazo: this.anticipacion,
        });
      }
    }
  }

  // ——— La comprobación del conjunto ———

  comprobar(nuevo: ResultadoMotor): Pick<PropuestaPlan, "totalPrograma" | "totalContrato"> {
    for (const per of this.cerrados) {
      const [antes, ahora] = [this.actual, nuevo].map(r => r.calendario[per - 1]);
      // Compares the period cost and the running total exactly, without rounding. The running
      // total matters too, because it can move through a change in an earlier period.
      if (antes?.cdp !== ahora?.cdp || antes?.cdpa !== ahora?.cdpa) {
        this.bloqueos.add(`El período cerrado ${per} cambiaría; se bloquea la aplicación.`);
      }
    }
    const { proyecto, versionesPrograma, cierres } = this.input;
    const reprogramada = seReprogramaDesde(proyecto, versionesPrograma);
    for (const { per, cdprog } of cierres) {
      // Closings before the reprogramming period are not compared with their frozen amount.
      if (Number(per) < reprogramada) continue;
      // A tramo with no value in the period counts as 0, but text stays as it is and makes the
      // check fail. The sum is rounded once, after adding, and a closing without a finite `cdprog`
      // does not match either.
      const montos = nuevo.programa.map(({ p }) => p[Number(per) - 1] ?? 0);
      const cuadra =
        esNumeroFinito(cdprog) &&
        montos.every(esNumeroFinito) &&
        Math.round(sumar(montos as number[]) * 100) === enCentimos(cdprog);
      if (!cuadra) {
        this.bloqueos.add(
          `El programa del período ${per} no coincide con el importe congelado del cierre. Revise la programación antes de aplicar.`,
        );
      }
    }
    const vigentes = porId(this.actual.contrato);
    // Each row is rounded before adding, and the program total does the same. Two rows of 10.004
    // give 1000 + 1000 = 2000 céntimos, while rounding their sum would give 2001.
    const totalContrato = sumar(this.aprobados.map(({ id }) => enCentimos(vigentes.get(id)?.mvig)));
    const totalPrograma = sumar(nuevo.programa.map(({ mprog }) => enCentimos(mprog)));
    if (totalPrograma !== totalContrato) {
      this.bloqueos.add("La propuesta no reconcilia al céntimo con el costo directo contractual.");
    }
    const plazo = nuevo.calendario.slice(0, this.np);
    const costos = plazo.map(({ cdp }) => cdp);
    const acumulado = plazo.at(-1)?.cdpa;
    // A function so that it runs after the costs have been checked as finite numbers, which the
    // cast depends on.
    const completa = () =>
      enCentimos(acumulado) === totalContrato &&
      Math.round(sumar(costos as number[]) * 100) === totalContrato;
    // When there is reprogramming, finite values are enough. Otherwise both the last running total
    // and the sum of the period costs must equal the contract.
    const cuadra =
      esNumeroFinito(acumulado) && costos.every(esNumeroFinito) && (reprogramada > 0 || completa());
    if (!cuadra) {
      this.bloqueos.add(
        "El acumulado final de la curva S no coincide con el costo directo contractual. Revise cierres, tramos y plazo.",
      );
    }
    return { totalPrograma: totalPrograma / 100, totalContrato: totalContrato / 100 };
  }

  periodos(nuevo: ResultadoMotor): PeriodoPropuesto[] {
    const corte = numero(this.actual.config.corte) ?? 0;
    // Worked out over the full calendar and cut to `np` afterwards. Index `i` therefore points to
    // the same row in the adjustments, the new calendar and the current one.
    const ajustes = ajustesDelCalendario(nuevo.calendario);
    return nuevo.calendario.slice(0, this.np).map(({ per, mes, cdp, cdpa }, i) => {
      const antes = this.actual.calendario[i];
      return {
        per,
        mes,
        anterior: antes?.cdp ?? null,
        propuesto: cdp,
        ajuste: ajustes[i]!,
        acumulado: cdpa,
        anteriorAcumulado: antes?.cdpa ?? null,
        real: per <= corte ? (antes?.cdea ?? null) : null,
        cerrado: this.cerrados.has(per),
      };
    });
  }
}

export function proponerPlan(
  g: DocumentoGestion,
  input: ObraInput,
  hoy: string,
  anticipacion = 7,
): PropuestaPlan {
  // Zero is valid and makes the request date equal to the date of need. Fractions are rejected
  // along with values out of range.
  if (!Number.isInteger(anticipacion) || anticipacion < 0 || anticipacion > 365) {
    throw new ErrorUsuario("El plazo de suministro debe estar entre 0 y 365 días calendario.");
  }
  const propuesta = new Propuesta(g, input, hoy, anticipacion);
  propuesta.armar();
  const programa = propuesta.programa.map((tramo, i): TramoPropuesto => ({ ...tramo, ord: i + 1 }));
  // The program replaces the one in the input and everything else stays the same, so differences
  // from the baseline come from the tramos. The copies keep the returned list separate from the
  // one being calculated.
  const nuevo = compute({ ...input, programa: programa.map(tramo => ({ ...tramo })) }, { hoy });
  // Must run before the result is put together, because it adds blocks to the same set that is
  // copied into `bloqueos` below.
  const totales = propuesta.comprobar(nuevo);
  return {
    revision: g.revision,
    fecha: hoy,
    programa,
    periodos: propuesta.periodos(nuevo),
    adquisiciones: propuesta.adquisiciones,
    anticipacion,
    bloqueos: [...propuesta.bloqueos],
    avisos: [...propuesta.avisos],
    ...totales,
    fuente:
      seReprogramaDesde(input.proyecto, input.versionesPrograma) > 0
        ? `${FUENTE} ${ACUMULADO_REPROGRAMADO}`
        : FUENTE,
  };
}
