// Guías paso a paso de las pantallas, para leer sin conexión: las muestra la página y las imprime el
// proceso principal.

import { conImpuesto, esModoInternacional } from "../../texto/internacional";
import { CIERRE } from "./cierre";
import { CONSULTA } from "./consulta";
import { CONTRATO } from "./contrato";
import { CONTROL } from "./control";
import { EJECUCION } from "./ejecucion";
import { GESTION } from "./gestion";
import type { GuiaFlujo, Guias } from "./guia";
import { INICIO } from "./inicio";
import { METRADOS } from "./metrados";
import { PRESUPUESTO } from "./presupuesto";
import { SISTEMA } from "./sistema";

export type { GuiaFlujo } from "./guia";

/** Como están escritas; para mostrarlas, `guiaDe`. */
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

/** La guía de una pantalla, con el impuesto del país. */
export function guiaDe(pantalla: string): GuiaFlujo | null {
  const guia = Object.hasOwn(AYUDAS_FLUJO, pantalla) ? AYUDAS_FLUJO[pantalla]! : null;
  if (!guia || !esModoInternacional()) return guia;
  const { titulo, fin, antes, pasos, ejemplo, campos, errores, revisar } = guia;
  return {
    ...guia,
    ...{ titulo: conImpuesto(titulo), fin: conImpuesto(fin), ejemplo: conImpuesto(ejemplo) },
    ...{ antes: antes.map(conImpuesto), pasos: pasos.map(conImpuesto) },
    ...{ errores: errores.map(conImpuesto), revisar: revisar.map(conImpuesto) },
    campos: campos.map(([dato, significado]) => [conImpuesto(dato), conImpuesto(significado)]),
  };
}
