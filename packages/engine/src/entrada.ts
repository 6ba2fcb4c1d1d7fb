// La fotografía de una obra que recibe el motor y la normalización de las filas que leen sus hojas.

import { texto } from "@marevia/shared/base/leer";
import type { ValorFila } from "@marevia/shared/base/tipos";
import { type DefCampo, type Fila, type NombreTabla, type Opcion, TABLES } from "@marevia/shared/catalogo";
import { rehacerTramo, tramoCambiado } from "./util/memoria";
import { type Dato, esSerie, isoToSerial, numText } from "./util/xl";

/** Cada clave de la entrada y la tabla cuyas filas trae. */
export const TABLA_DE_CLAVE = {
  proyecto: "proyecto",
  iu: "iu",
  recursos: "recursos",
  partidas: "partidas",
  apu: "apu",
  metrados: "metrados",
  polinomica: "polinomica",
  contrato: "contrato",
  modificaciones: "modificaciones",
  programa: "programa",
  calendarioManual: "calendario_manual",
  reajusteMonomios: "reajuste_monomio",
  reajusteIndices: "reajuste_indice",
  reajusteTipos: "reajuste_tipo",
  avances: "avances",
  costos: "costos",
  cobros: "cobros",
  bitacora: "bitacora",
  cierres: "cierres",
  cierreDetalle: "cierre_detalle",
  registro: "registro",
  ggDesagregado: "gg_desagregado",
  subpresupuestos: "subpresupuestos",
  polinomicaMono: "polinomica_mono",
  penalidades: "penalidades",
  factoresInei: "factores_inei",
  adelantos: "adelantos",
  regularizaciones: "regularizaciones",
  suspensiones: "suspensiones",
  modifDocs: "modif_docs",
  versionesPrograma: "programa_version",
} as const;

export type ClaveLista = Exclude<keyof typeof TABLA_DE_CLAVE, "proyecto">;

/** Una fila viva de la entrada, que nadie modifica. */
export interface FilaEntrada {
  readonly id: string;
  readonly ord: number;
  readonly [campo: string]: ValorFila | undefined;
}

/** Si la obra eligió esa opción; una que no esté en la lista de su campo no compila. */
export const eligio = <C extends keyof Fila<"proyecto">>(
  proyecto: { readonly [campo: string]: unknown },
  campo: C,
  opcion: Opcion<"proyecto", C>,
): boolean => texto(proyecto[campo]) === opcion;

/** Filas de cada rango contando las que no usa: solo añade blancos a los conteos, nunca limita. */
export const CAP = {
  PART: 600,
  REC: 600,
  APU: 4000,
  MET: 2500,
  CON: 600,
  MOD: 200,
  PRG: 800,
  AV: 2500,
  COS: 1200,
  COB: 400,
  BIT: 400,
  IU: 120,
  CDET: 36 * 600,
} as const;

/** Las que las hojas leen con sus celdas en blanco como tales. */
const NORMALIZADAS = [
  "iu",
  "recursos",
  "partidas",
  "apu",
  "metrados",
  "contrato",
  "modificaciones",
  "programa",
  "avances",
  "costos",
  "cobros",
  "bitacora",
  "cierres",
] as const satisfies readonly ClaveLista[];

export type ClaveNorm = (typeof NORMALIZADAS)[number];

/** Lo que guarda un cierre además de su período. */
export const GUARDADOS = [
  "fecha",
  "version",
  "mes",
  "cd",
  "gg",
  "ut",
  "v",
  "k",
  "reaj",
  "ddir",
  "dmat",
  "adir",
  "amat",
  "rreg",
  "sub",
  "igv",
  "tot",
  "ret",
  "neto",
  "ctrl",
  "resp",
  "obs",
  "tipoidx",
  "cdprog",
  "estado",
] as const;

export type DatoDe<T extends NombreTabla, C, D = Dato> =
  string extends Opcion<T, C> ? D : Opcion<T, C> | null;

export type FilaNorm<K extends ClaveNorm> = { readonly id: string } & {
  readonly [C in Exclude<keyof Fila<(typeof TABLA_DE_CLAVE)[K]>, "id" | "ord">]: DatoDe<
    (typeof TABLA_DE_CLAVE)[K],
    C
  >;
};

export function normText(v: unknown): Dato {
  if (typeof v === "string") return v === "" ? null : v;
  return typeof v === "number" || typeof v === "boolean" ? v : null;
}

/** Lo que no es una fecha queda como texto: la hoja que lo lee lo observa. */
export function normDate(v: unknown): Dato {
  const dato = normText(v);
  if (typeof dato === "number") return esSerie(dato) ? dato : String(dato);
  return typeof dato === "string" ? (isoToSerial(dato) ?? dato) : dato;
}

function normalizar<K extends ClaveNorm>(
  fila: FilaEntrada,
  campos: readonly string[],
  fechas: readonly string[],
): FilaNorm<K> {
  const n: Record<string, Dato> = { id: fila.id };
  for (const campo of campos)
    n[campo] = fechas.includes(campo) ? normDate(fila[campo]) : normText(fila[campo]);
  return n as FilaNorm<K>;
}

const esNormal = (v: unknown): boolean =>
  v === null || typeof v === "number" || (typeof v === "string" && v !== "");

/** Las filas normalizadas de una tabla, que el cálculo lee tras cada edición: solo rehace las que cambiaron. */
class Lector<K extends ClaveNorm> {
  readonly #hechas = new WeakMap<readonly FilaEntrada[], readonly FilaNorm<K>[]>();
  /** La última lista: una edición cambia pocas filas y las demás se reutilizan. */
  #ultima: WeakRef<readonly FilaEntrada[]> | undefined;

  constructor(
    readonly campos: readonly string[],
    readonly fechas: readonly string[],
  ) {}

  #estaNormal(fila: FilaEntrada): boolean {
    if (this.fechas.length > 0) return false;
    for (let i = 0; i < this.campos.length; i++) if (!esNormal(fila[this.campos[i]!])) return false;
    return true;
  }

  fila = (fila: FilaEntrada): FilaNorm<K> => normalizar(fila, this.campos, this.fechas);

  filas(filas: readonly FilaEntrada[]): readonly FilaNorm<K>[] {
    if (!Object.isFrozen(filas)) return filas.map(this.fila);
    const hecha = this.#hechas.get(filas);
    if (hecha) return hecha;
    const previas = this.#ultima?.deref() ?? [];
    const listas = this.#hechas.get(previas) ?? (previas as readonly unknown[] as readonly FilaNorm<K>[]);
    const tramo = tramoCambiado(previas, filas);
    // Una tabla que ya está normal se usa sin copiarla: las hay de decenas de miles de filas.
    let sinCopiar = (listas as readonly unknown[]) === previas;
    for (let i = tramo.inicio; sinCopiar && i < tramo.fin; i++) sinCopiar = this.#estaNormal(filas[i]!);
    const normales = sinCopiar
      ? (filas as readonly unknown[] as readonly FilaNorm<K>[])
      : rehacerTramo(listas, filas, tramo, this.fila);
    this.#hechas.set(filas, normales);
    this.#ultima = new WeakRef(filas);
    return normales;
  }
}

function lectorDe(clave: ClaveNorm): Lector<ClaveNorm> {
  const campos: readonly DefCampo[] = TABLES[TABLA_DE_CLAVE[clave]].fields;
  // Los avances llevan la suya como se escribió: son muchos y caen en pocos días, que se convierten una vez.
  const esFecha = ({ key, kind }: DefCampo) =>
    clave !== "avances" && (kind === "date" || (clave === "cierres" && key === "fecha"));
  return new Lector(
    campos.map(({ key }) => key),
    campos.filter(esFecha).map(({ key }) => key),
  );
}

const LECTORES = Object.fromEntries(NORMALIZADAS.map(clave => [clave, lectorDe(clave)])) as unknown as {
  readonly [K in ClaveNorm]: Lector<K>;
};

export const leerRows = <K extends ClaveNorm>(
  filas: readonly FilaEntrada[],
  clave: K,
): readonly FilaNorm<K>[] => LECTORES[clave].filas(filas);

export type Filas = { readonly [K in ClaveNorm]: readonly FilaNorm<K>[] };
export const leerFilas = (input: { readonly [K in ClaveNorm]: readonly FilaEntrada[] }): Filas =>
  Object.fromEntries(NORMALIZADAS.map(clave => [clave, leerRows(input[clave], clave)])) as unknown as Filas;

const DESDE_TODOS_LOS_PAGOS = "2024-07-03";

/** La garantía de fiel cumplimiento se prorratea en todos los pagos y no solo en la primera mitad. */
export function garantiaTodosLosPagos(proyecto: FilaEntrada | null | undefined): boolean {
  if (proyecto?.regimen !== "Ley 30225" || proyecto.mype !== "Sí") return false;
  const dia = (v: unknown) => (typeof v === "string" ? v.slice(0, 10) : "");
  const fecha = dia(proyecto.fecha_conv) || dia(proyecto.contrato_fecha);
  if (!/^\d{4}-\d{2}-\d{2}$/.test(fecha) || fecha < DESDE_TODOS_LOS_PAGOS) return false;
  return (numero(proyecto.plazo_orig) || numero(proyecto.plazo)) >= 60;
}

function numero(v: unknown): number {
  if (typeof v === "string") return numText(v) ?? 0;
  return typeof v === "number" ? v : 0;
}
