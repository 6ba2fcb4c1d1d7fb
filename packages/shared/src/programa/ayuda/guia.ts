/** La guía de una pantalla. Entre « » van los textos que el usuario ve en ella, tal como están escritos. */
export interface GuiaFlujo {
  titulo: string;
  /** Pantalla que se lee en lugar de llenarse. */
  consulta?: boolean;
  /** Para qué sirve la pantalla. */
  fin: string;
  antes: readonly string[];
  pasos: readonly string[];
  ejemplo: string;
  /** Dato y significado. */
  campos: readonly (readonly [string, string])[];
  errores: readonly string[];
  revisar: readonly string[];
}

/** Por pantalla. */
export type Guias = Readonly<Record<string, GuiaFlujo>>;
