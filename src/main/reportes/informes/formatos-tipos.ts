// Un formato de la liquidación: lo imprimen el informe y el libro.

export interface ColumnaFormato {
  clave: string;
  titulo: string;
  /** Sin tipo, texto. */
  tipo?: "num" | "num3" | "num4" | "int" | "fecha";
  /** En caracteres, para el libro. */
  ancho?: number;
  /** Una de las que se repiten por valorización. */
  porPeriodo?: true;
}

/** Un dato por columna; `_tot` la muestra como total. */
export type FilaFormato = Readonly<Record<string, unknown>> & { readonly _tot?: boolean };

export interface FormatoLiquidacion {
  id: "F-02" | "F-03" | "F-04" | "F-05" | "F-12" | "F-13";
  titulo: string;
  cols: readonly ColumnaFormato[];
  filas: readonly FilaFormato[];
  /** Una fila más, después de todas. */
  total?: FilaFormato;
  nota: string;
}
