// Los datos de la liquidación del contrato y lo único que el supervisor puede editar en ella.
import type { Vistas } from "../../../../respuestas";
import type { ColumnaGrilla } from "../../../grilla/tipos";
import { useEstado } from "../../../nucleo/estado";

export type DatosLiquidacion = Vistas["liq_contrato"];

/** El supervisor solo anota su saldo, en las filas que ya están. */
export const useEsSupervisor = (): boolean => useEstado(({ obra }) => obra.rol === "supervisor");

export const soloCampo = (columnas: readonly ColumnaGrilla[], campo: string): readonly ColumnaGrilla[] =>
  columnas.map(columna => (columna.campo === campo ? columna : { ...columna, entrada: false }));
