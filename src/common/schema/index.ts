// El catálogo de la base de datos de la obra, como lo usan los dos procesos.
import { type DefTabla, marcasDe, type NombreTabla, TABLE_NAMES, TABLES } from "@marevia/shared/catalogo";

export * from "@marevia/shared/catalogo";
export { NP_MAX as NP, NP_MAX as PERIODOS_MAX } from "@marevia/shared/periodos";
/** Contenido más grande de un adjunto. */
export { MAX_BYTES_ADJUNTO as MAX_ADJUNTO } from "@marevia/shared/sync/tablas";

/** Las tablas que escribe el usuario: ni los cierres ni el registro. */
export const TABLAS_EDITABLES: readonly NombreTabla[] = TABLE_NAMES.filter(nombre => {
  const { soloOperaciones, soloAgregar }: DefTabla = TABLES[nombre];
  return !soloOperaciones && !soloAgregar;
});

const editables: ReadonlySet<string> = new Set(TABLAS_EDITABLES);
export const esEditable = (tabla: string): tabla is NombreTabla => editables.has(tabla);

export const admiteSustentos = (tabla: string): boolean => marcasDe(tabla).sustentos === true;

/** Planilla que sustenta cada registro; sus filas lo señalan con el campo `reg`. */
export const TABLA_SUSTENTO = { avances: "planilla_avance", modificaciones: "planilla_modif" } as const;
export const tablaSustentoDe = (tabla: string): NombreTabla | null =>
  Object.hasOwn(TABLA_SUSTENTO, tabla) ? TABLA_SUSTENTO[tabla as keyof typeof TABLA_SUSTENTO] : null;
/** La tabla de lo que sustenta una planilla. */
export const sustentadaPor = (planilla: string): string | undefined =>
  Object.entries(TABLA_SUSTENTO).find(([, suya]) => suya === planilla)?.[0];
