// El documento de gestión de obra. Nadie lo cambia: una operación da otro, que comparte con él lo que no tocó.
import { ErrorUsuario } from "../base/errores";
import { memorizar } from "../base/memorizar";
import { sha256 } from "./huella";
import { type RegistroG, TABLAS_G, type TablaG } from "./modelo-tablas";

/** El calendario con que se programa el trabajo. */
export interface ConfigGestion {
  readonly inicio: string;
  /** Días de la semana que se trabajan: 0 es domingo. */
  readonly laborables: readonly number[];
  readonly feriados: readonly string[];
  /** Horas por día; 8 si falta. */
  readonly horasDia?: number;
  /** En minutos desde la medianoche; si faltan, uno solo desde las 8:00. */
  readonly turnos?: readonly Turno[];
  /** Fecha de corte del seguimiento; hoy si falta. */
  readonly fechaEstado?: string;
  /** Días tras los que reabrir un plan semanal lleva una advertencia; 30 si falta. */
  readonly alertaReaperturaDias?: number;
}
export interface Turno {
  readonly desde: number;
  readonly hasta: number;
}

export const TIPOS_MOVIMIENTO = [
  "Inicial",
  "Recepción",
  "Salida",
  "Devolución",
  "Traslado",
  "Merma",
  "Reversión",
] as const;
export type TipoMovimiento = (typeof TIPOS_MOVIMIENTO)[number];

export interface MovimientoAlmacen {
  readonly id: string;
  readonly tipo: TipoMovimiento;
  readonly material: string;
  readonly almacen: string;
  readonly destino: string;
  readonly actividad: string;
  /** Negativa solo al revertir una entrada. */
  readonly cantidad: number;
  /** En céntimos, nunca negativo. */
  readonly valor: number;
  readonly fecha: string;
  readonly documento: string;
  /** El movimiento que una devolución o una reversión corrige. */
  readonly referencia: string;
  readonly compra: string;
  readonly reserva: string;
  readonly adelanto?: string;
}

export interface ReservaMaterial {
  readonly id: string;
  readonly material: string;
  readonly almacen: string;
  readonly actividad: string;
  readonly cantidad: number;
  readonly usada: number;
  readonly cancelada: boolean;
}

export interface FilaCronograma {
  readonly id: string;
  readonly codigo: string;
  readonly nombre: string;
  readonly frente: string;
  readonly responsable: string;
  readonly cantidad: number;
  readonly unidad: string;
  /** En días laborables; la de un resumen abarca a sus hijos. */
  readonly duracion: number;
  readonly inicio: string;
  readonly fin: string;
  readonly temprano: number;
  readonly tardio: number;
  readonly holgura: number;
  readonly critica: boolean;
  readonly predecesoras: string;
  /** Minutos trabajados del día en que empieza y en que termina. Un resumen no los lleva. */
  readonly minutoInicio?: number;
  readonly minutoFin?: number;
  readonly resumen: boolean;
  readonly padre: string;
  readonly edt: string;
  readonly nivel: number;
}

export interface ProgramaDeLineaBase {
  readonly id: string;
  readonly cod: string;
  readonly tipo?: string;
  readonly doc?: string;
}
export interface LineaBase {
  readonly id: string;
  readonly fecha: string;
  readonly nombre: string;
  readonly autor: string;
  readonly cronograma: readonly FilaCronograma[];
  /** La versión del programa contractual que regía. */
  readonly programa?: ProgramaDeLineaBase;
}

export interface CorreccionGestion {
  readonly motivo: string;
  readonly registro: string;
  readonly antes: unknown;
  readonly despues: unknown;
}
export interface AuditoriaGestion {
  /** El de la operación. */
  readonly id: string;
  readonly fecha: string;
  readonly autor: string;
  readonly accion: string;
  readonly detalle: string;
  /** Qué registro fue, o qué cambió del plan, como se llamaba entonces. */
  readonly sobre?: string;
  readonly huella: string;
  readonly planAntes?: string;
  readonly planDespues?: string;
  /** Los registros que ya estaban y cambió o quitó. */
  readonly cambiados?: readonly string[];
  readonly alerta?: string;
  readonly correccion?: CorreccionGestion;
  /** Al juntar dos copias, los registros que ambas cambiaron: de ellos quedó la versión de la nube. */
  readonly perdidos?: readonly string[];
  /** De cada uno, las operaciones que lo habían cambiado: quien no conoce ninguna no perdió nada. */
  readonly perdieron?: readonly (readonly string[])[];
}

export type DocumentoGestion = { readonly [T in TablaG]: readonly RegistroG<T>[] } & {
  readonly version: 1;
  readonly revision: number;
  readonly config: ConfigGestion;
  readonly movimientos: readonly MovimientoAlmacen[];
  readonly reservas: readonly ReservaMaterial[];
  readonly lineasBase: readonly LineaBase[];
  readonly auditoria: readonly AuditoriaGestion[];
};

/** Lo que admite un documento. Una obra en uso no deja de crecer: el límite está lejos de lo que junta en años. */
export const LIMITES_G = { caracteres: 100_000_000, registros: 100_000, actividades: 1500 } as const;

export function gestionVacia(inicio = "2026-01-01"): DocumentoGestion {
  const listas = Object.fromEntries(TABLAS_G.map(tabla => [tabla, []]));
  return {
    ...(listas as unknown as { [T in TablaG]: [] }),
    version: 1,
    revision: 0,
    config: { inicio, laborables: [1, 2, 3, 4, 5, 6], feriados: [] },
    movimientos: [],
    reservas: [],
    lineasBase: [],
    auditoria: [],
  };
}

/** Quita lo que versiones anteriores guardaban de más: una copia del plan en cada cambio. */
export function migrarGestion(g: DocumentoGestion): DocumentoGestion {
  const auditoria = g.auditoria as readonly (AuditoriaGestion & { planAnterior?: unknown })[];
  if (!auditoria.some(fila => "planAnterior" in fila)) return g;
  return { ...g, auditoria: auditoria.map(({ planAnterior: _, ...fila }) => fila) };
}

/** Lo congela entero, sin volver a recorrer lo que ya lo estaba. */
export function fijar<T>(valor: T): T {
  if (typeof valor !== "object" || valor === null || Object.isFrozen(valor)) return valor;
  for (const suyo of Object.values(valor)) fijar(suyo);
  return Object.freeze(valor);
}

type ConId = { readonly id: string };

/** Las filas por su id, para buscar muchas. Para una sola cuesta menos recorrer la lista. */
export const porId = memorizar<[readonly ConId[]], ReadonlyMap<string, ConId>>(
  lista => new Map(lista.map(registro => [registro.id, registro])),
) as <R extends ConId>(lista: readonly R[]) => ReadonlyMap<string, R>;

export const deId = <R extends ConId>(lista: readonly R[], id: string): R | undefined =>
  lista.find(registro => registro.id === id);

export function buscar<T extends TablaG>(
  g: Pick<DocumentoGestion, T>,
  tabla: T,
  id: string,
): DocumentoGestion[T][number] {
  const registro = deId<DocumentoGestion[T][number]>(g[tabla], id);
  if (!registro) throw new ErrorUsuario(`No se encontró el registro de ${tabla}.`);
  return registro;
}

// Quien cambia una lista registro por registro no puede repetir una id: no hace falta volver a mirarla entera.
const sinRepetidas = new WeakSet<readonly ConId[]>();
export function exigirIdsUnicas(lista: readonly ConId[]): void {
  if (sinRepetidas.has(lista)) return;
  if (new Set(lista.map(({ id }) => id)).size < lista.length) {
    throw new ErrorUsuario("Identificador duplicado.");
  }
  sinRepetidas.add(lista);
}
export function heredarIdsUnicas(anterior: readonly ConId[], nueva: readonly ConId[]): void {
  if (sinRepetidas.has(anterior)) sinRepetidas.add(nueva);
}

// ——— Las operaciones ya hechas ———

type Auditoria = DocumentoGestion["auditoria"];
const porOperacion = new WeakMap<Auditoria, Map<string, AuditoriaGestion>>();

/** Lo que dejó esa operación. En unos años son cientos de miles: no se recorren por cada una que llega. */
export function operacionHecha(auditoria: Auditoria, id: string): AuditoriaGestion | undefined {
  let hechas = porOperacion.get(auditoria);
  if (!hechas) porOperacion.set(auditoria, (hechas = new Map(auditoria.map(fila => [fila.id, fila]))));
  return hechas.get(id);
}

/** La lista nueva es la anterior con una más: se queda con su índice. */
export function seguirOperaciones(anterior: Auditoria, nueva: Auditoria): void {
  const hechas = porOperacion.get(anterior);
  const ultima = nueva.at(-1);
  if (!hechas || !ultima) return;
  porOperacion.delete(anterior);
  porOperacion.set(nueva, hechas.set(ultima.id, ultima));
}

// ——— El plan: actividades y calendario ———

export type PlanGestion = Pick<DocumentoGestion, "actividades" | "config">;

export const planDe = ({ actividades, config }: PlanGestion): PlanGestion => ({ actividades, config });

const selloPlan = memorizar((actividades: PlanGestion["actividades"], config: ConfigGestion) => {
  const plan = JSON.stringify({ actividades, config });
  return { huella: sha256(plan), caracteres: plan.length };
});
export const huellaPlan = ({ actividades, config }: PlanGestion): string =>
  selloPlan(actividades, config).huella;
export const largoPlan = ({ actividades, config }: PlanGestion): number =>
  selloPlan(actividades, config).caracteres;
