// Las horas que el presupuesto da para lo producido, frente a las que costó producirlo.
import { agruparPor } from "@marevia/shared/base/agrupar-por";
import type { DocumentoGestion } from "@marevia/shared/gestion/modelo";
import { redondear } from "@marevia/shared/gestion/modelo-lectores";
import { cantidadParte } from "@marevia/shared/gestion/modelo-partes";
import type { ActividadGestion, ParteGestion } from "@marevia/shared/gestion/modelo-tablas";

/**
 * Budgeted hours for one unit of output: hh are compared with the horas of the reports and hm with
 * their horasEquipo.
 */
export interface MetaHoras {
  cod: string;
  hhUnit: number;
  hmUnit: number;
}
export type MetasPartida = Readonly<Record<string, MetaHoras>>;

export type EstadoIsp = "sin_meta" | "eficiente" | "alerta" | "perdida";

export interface FilaProductividad {
  actividadId: string;
  codigo: string;
  nombre: string;
  unidad: string;
  partidaCod: string;
  metradoMeta: number;
  produccionReal: number;
  avancePct: number;
  hhUnitMeta: number;
  hhGanadas: number;
  hhReales: number;
  /**
   * Hours spent per unit produced; null when either of the two is zero.
   */
  ratioRealHh: number | null;
  isp: number | null;
  estadoIsp: EstadoIsp;
  desviacionHh: number;
  hmUnitMeta: number;
  hmGanadas: number;
  hmReales: number;
}

/**
 * The hour totals leave out rows that cannot be compared, so they may be lower than the sum of all
 * filas.
 */
export interface ConsolidadoProductividad {
  filas: readonly FilaProductividad[];
  actividadesConPartes: number;
  hhGanadasTotal: number;
  hhRealesTotal: number;
  desviacionHhTotal: number;
  ispGlobal: number | null;
  hmGanadasTotal: number;
  hmRealesTotal: number;
}

/**
 * The epsilon lifts values that binary fractions leave just under the half: 1.005 with two
 * decimals gives 1.01 instead of 1.
 */
const conDecimales = (valor: number, decimales: number): number => {
  const escala = 10 ** decimales;
  return Math.round((valor + Number.EPSILON) * escala) / escala;
};
const cociente = (a: number, b: number, decimales: number): number | null =>
  a > 0 && b > 0 ? conDecimales(a / b, decimales) : null;

/**
 * The limits apply to an index already rounded to two decimals: 0.996 arrives as 1 and is
 * eficiente, 0.85 is alerta and 0.84 is perdida.
 */
export const estadoIsp = (isp: number | null): EstadoIsp =>
  isp === null ? "sin_meta" : isp >= 1 ? "eficiente" : isp >= 0.85 ? "alerta" : "perdida";

/**
 * Only the activity's codes are normalized, so the keys of metas must already be in capitals and
 * without outer spaces to be found.
 */
const mayusculas = (codigo: string): string => codigo.trim().toUpperCase();

/** Por su partida o, si la actividad se nombró como ella, por su código con o sin la «A» delante. */
export function metaDe(metas: MetasPartida, { partida, codigo }: ActividadGestion): MetaHoras | undefined {
  const suyo = mayusculas(codigo);
  // The first key that exists wins, in this order. An empty partida is skipped, and a code such as
  // "a-101" is tried as "A-101" and then as "101".
  const clave = [mayusculas(partida), suyo, suyo.replace(/^A-?/, "")].find(c => c && Object.hasOwn(metas, c));
  return clave === undefined ? undefined : metas[clave];
}

/**
 * Values that are missing or not numeric add zero, so one bad report does not turn the whole total
 * into NaN. Rounding happens once, at the end.
 */
const sumar = <F>(filas: readonly F[], valor: (fila: F) => unknown): number =>
  redondear(filas.reduce((total, fila) => total + (Number(valor(fila)) || 0), 0));

function filaDe(
  actividad: ActividadGestion,
  partes: readonly ParteGestion[],
  metas: MetasPartida,
): FilaProductividad {
  const { id, codigo, nombre, unidad, partida, cantidad } = actividad;
  const meta = metaDe(metas, actividad);
  // Without a target both rates are zero, which leads to a null isp, the state sin_meta and a
  // deviation of 0 even if hours were spent.
  const { hhUnit = 0, hmUnit = 0 } = meta ?? {};
  const produccionReal = sumar(partes, cantidadParte);
  const hhReales = sumar(partes, ({ horas }) => horas);
  // With 50 units at 0.4 hours each, 20 hours are earned; if 25 were spent, the index is 0.8, the
  // state perdida and the deviation -5.
  const hhGanadas = redondear(produccionReal * hhUnit);
  // Sin producción ganó cero horas: las gastadas son pérdida, no un índice ausente.
  const isp = hhReales > 0 && hhUnit > 0 ? conDecimales(hhGanadas / hhReales, 2) : null;
  // A negative deviation means more hours spent than earned. avancePct keeps one decimal, so 1 of
  // 3 shows 33.3, and stops at 100.
  return {
    ...{ actividadId: id, codigo, nombre, unidad, produccionReal, hhReales, hhGanadas, isp },
    partidaCod: meta?.cod ?? partida,
    metradoMeta: cantidad,
    avancePct: cantidad > 0 ? Math.min(100, Math.round((produccionReal / cantidad) * 1000) / 10) : 0,
    hhUnitMeta: conDecimales(hhUnit, 4),
    ratioRealHh: cociente(hhReales, produccionReal, 3),
    estadoIsp: estadoIsp(isp),
    desviacionHh: hhUnit > 0 ? redondear(hhGanadas - hhReales) : 0,
    hmUnitMeta: hmUnit,
    hmGanadas: redondear(produccionReal * hmUnit),
    hmReales: sumar(partes, ({ horasEquipo }) => horasEquipo),
  };
}

export function consolidadoProductividad(
  g: Pick<DocumentoGestion, "actividades" | "partes">,
  metas: MetasPartida,
): ConsolidadoProductividad {
  // Reports in any other state contribute neither production nor hours.
  const confirmados = agruparPor(
    g.partes.filter(({ estado }) => estado === "Confirmado"),
    ({ actividad }) => actividad,
  );
  // Summary activities are left out, so they neither get a row nor count in actividadesConPartes.
  const tareas = g.actividades.filter(({ resumen }) => !resumen);
  const filas = tareas.map(actividad => filaDe(actividad, confirmados.get(actividad.id) ?? [], metas));
  // Needs both a target and hours spent. Hours of activities without a target would otherwise
  // weigh on the global index with nothing earned against them.
  const conHoras = filas.filter(({ isp }) => isp !== null);
  // Machine hours have their own filter, since an activity may have a target for people and none
  // for equipment, or the reverse.
  const conMaquina = filas.filter(({ hmUnitMeta, hmReales }) => hmUnitMeta > 0 && hmReales > 0);
  // The global index divides these sums instead of averaging the rows: 20 earned over 25 and 90
  // over 60 give 110 / 85, that is 1.29, while the average would be 1.15.
  const hhGanadasTotal = sumar(conHoras, ({ hhGanadas }) => hhGanadas);
  const hhRealesTotal = sumar(conHoras, ({ hhReales }) => hhReales);
  return {
    ...{ filas, hhGanadasTotal, hhRealesTotal },
    actividadesConPartes: tareas.filter(({ id }) => confirmados.has(id)).length,
    desviacionHhTotal: redondear(hhGanadasTotal - hhRealesTotal),
    ispGlobal: hhRealesTotal > 0 ? conDecimales(hhGanadasTotal / hhRealesTotal, 2) : null,
    hmGanadasTotal: sumar(conMaquina, ({ hmGanadas }) => hmGanadas),
    hmRealesTotal: sumar(conMaquina, ({ hmReales }) => hmReales),
  };
}
