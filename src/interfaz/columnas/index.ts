// Las distribuciones de columnas de todas las tablas, por nombre.

import { COLUMNAS_CIERRE } from "./cierre";
import { COLUMNAS_CONTRATO } from "./contrato";
import { COLUMNAS_EJECUCION } from "./ejecucion";
import { COLUMNAS_PRESUPUESTO } from "./presupuesto";

export const COLUMNAS_GRILLA = {
  ...COLUMNAS_PRESUPUESTO,
  ...COLUMNAS_CONTRATO,
  ...COLUMNAS_EJECUCION,
  ...COLUMNAS_CIERRE,
};
