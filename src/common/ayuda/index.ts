// Guías paso a paso de las pantallas, para leer sin conexión: las muestra la página y las imprime el
// proceso principal.

import { CIERRE } from "./cierre";
import { CONSULTA } from "./consulta";
import { CONTRATO } from "./contrato";
import { CONTROL } from "./control";
import { EJECUCION } from "./ejecucion";
import { GESTION } from "./gestion";
import type { Guias } from "./guia";
import { INICIO } from "./inicio";
import { METRADOS } from "./metrados";
import { PRESUPUESTO } from "./presupuesto";
import { SISTEMA } from "./sistema";

export type { GuiaFlujo } from "./guia";

export const AYUDAS_FLUJO: Guias = {
  ...INICIO,
  ...PRESUPUESTO,
  ...METRADOS,
  ...EJECUCION,
  ...CONTRATO,
  ...CONTROL,
  ...GESTION,
  ...CIERRE,
  ...CONSULTA,
  ...SISTEMA,
};
