// Lo que las operaciones comparten: su forma, y cómo cambian un documento sin tocar el anterior.
import type { AuditoriaGestion, DocumentoGestion } from "./modelo";
import { buscar, fijar, heredarIdsUnicas } from "./modelo";
import type { Entrada } from "./modelo-lectores";
import { texto } from "./modelo-lectores";
import type { RegistroG, TablaG } from "./modelo-tablas";

export const ACCIONES_G = [
  "guardar",
  "planificar",
  "configurar",
  "linea_base",
  "revertir_planificacion",
  "corregir_seguimiento",
  "adjuntar_evidencia",
  "liberar",
  "comprometer",
  "causa",
  "cerrar_semana",
  "reabrir_semana",
  "aprobar_requerimiento",
  "aprobar_compra",
  "movimiento",
  "reservar",
  "liberar_reserva",
  "confirmar_parte",
  "corregir_parte",
  "anular_parte",
  "marcar_avance",
  "reconciliar_avance",
  "desvincular_avance",
] as const;
export type AccionGestion = (typeof ACCIONES_G)[number];

export interface OperacionGestion {
  readonly id: string;
  /** La del documento sobre el que se pidió. */
  readonly revision: number;
  /** Su última operación: tras un respaldo del servidor, dos documentos distintos pueden llevar la misma revisión. */
  readonly ultima?: string;
  readonly accion: AccionGestion;
  readonly tabla?: TablaG;
  readonly datos: Entrada;
}

export interface ContextoGestion {
  readonly autor: string;
  /** Fecha y hora en UTC. */
  readonly ahora: string;
  /** La fecha en la obra. */
  readonly hoy: string;
  readonly huella: string;
  /** Sin ellas no se comprueban los vínculos con el contrato. */
  readonly contratos?: readonly { readonly cod?: unknown; readonly und?: unknown }[];
  readonly adelantosMateriales?: readonly string[];
  /** La fila de Avances que se vincula a un parte. */
  readonly avance?: { readonly id: string; readonly datos: Entrada };
  readonly avanceFaltante?: boolean;
  readonly anularAvanceBorrador?: boolean;
}

/** Copia de trabajo de una operación: sus listas son las del documento hasta que se reemplazan. */
export type Borrador = { -readonly [K in keyof DocumentoGestion]: DocumentoGestion[K] };

/** Lo que una operación agrega a su fila del historial. */
export type NotaAuditoria = Pick<AuditoriaGestion, "alerta" | "correccion">;
export type AplicarAccion = (
  g: Borrador,
  operacion: OperacionGestion,
  contexto: ContextoGestion,
) => NotaAuditoria | undefined;

/** El registro que nombran los datos. */
export const pedido = <T extends TablaG>(g: DocumentoGestion, tabla: T, datos: Entrada): RegistroG<T> =>
  buscar(g, tabla, texto(datos, "id")) as RegistroG<T>;

const sinAusentes = (registro: object): object =>
  Object.fromEntries(Object.entries(registro).filter(([, valor]) => valor !== undefined));

function igual(a: object, b: object): boolean {
  const [unos, otros] = [Object.entries(a), Object.entries(b)];
  return unos.length === otros.length && unos.every(([k, v], i) => k === otros[i]![0] && v === otros[i]![1]);
}

/** El registro anterior cuando el nuevo dice lo mismo: quien calculó con él no repite nada. */
export const conservar = <R extends object>(anterior: R | undefined, nuevo: R): R =>
  anterior && igual(anterior, nuevo) ? anterior : nuevo;

type ConId = { readonly id: string };
type ClaveLista = TablaG | "movimientos" | "reservas" | "lineasBase" | "auditoria";

function reemplazar(g: Borrador, clave: ClaveLista, nueva: readonly ConId[]): void {
  (g as Record<ClaveLista, unknown>)[clave] = Object.freeze(nueva);
}

/** Al final. Su id es la de la operación, que no se repite. */
export function agregar<K extends ClaveLista>(
  g: Borrador,
  clave: K,
  registro: DocumentoGestion[K][number],
): void {
  const lista: readonly ConId[] = g[clave];
  const nueva = lista.concat(fijar(registro));
  heredarIdsUnicas(lista, nueva);
  reemplazar(g, clave, nueva);
}

/** En el lugar del que tenía su id, o al final. */
export function poner<K extends ClaveLista>(
  g: Borrador,
  clave: K,
  registro: DocumentoGestion[K][number],
): void {
  const lista: readonly ConId[] = g[clave];
  const lugar = lista.findIndex(({ id }) => id === registro.id);
  if (lugar < 0) {
    agregar(g, clave, registro);
    return;
  }
  const nuevo = fijar(conservar<ConId>(lista[lugar], registro));
  if (nuevo === lista[lugar]) return;
  const nueva = lista.with(lugar, nuevo);
  heredarIdsUnicas(lista, nueva);
  reemplazar(g, clave, nueva);
}

/** Un campo sin valor se quita. */
export function cambiar<T extends TablaG | "reservas">(
  g: Borrador,
  tabla: T,
  registro: DocumentoGestion[T][number],
  cambios: { readonly [K in keyof DocumentoGestion[T][number]]?: DocumentoGestion[T][number][K] | undefined },
): DocumentoGestion[T][number] {
  const nuevo = sinAusentes({ ...registro, ...cambios }) as DocumentoGestion[T][number];
  poner(g, tabla, nuevo);
  return nuevo;
}

/** Un cambio que el historial guarda entero: cómo estaba, cómo quedó y por qué. */
export function corregir<T extends TablaG>(
  g: Borrador,
  tabla: T,
  antes: DocumentoGestion[T][number],
  motivo: string,
  cambios: Parameters<typeof cambiar<T>>[3],
): NotaAuditoria {
  const despues = cambiar(g, tabla, antes, cambios);
  return { correccion: { motivo, registro: antes.id, antes, despues } };
}
