// Guías paso a paso de las pantallas, para leer sin conexión: las muestra la página y las imprime el
// proceso principal.

import { CIERRE } from "./cierre";
import { CONTROL } from "./control";
import { EJECUCION } from "./ejecucion";
import type { Guias } from "./guia";
import { INICIO } from "./inicio";
import { PRESUPUESTO } from "./presupuesto";
import { SISTEMA } from "./sistema";

export type { GuiaFlujo } from "./guia";

export const AYUDAS_FLUJO: Guias = {
  ...INICIO,
  ...PRESUPUESTO,
  ...EJECUCION,
  ...CONTROL,
  ...CIERRE,
  ...SISTEMA,
};
