// Lo que el contratista entrega con la liquidación: sin ello no se le paga el saldo.

import type { Fila } from "@marevia/shared/catalogo";
import type { ConRegimen } from "@marevia/shared/norma/regimen";
import { esPublico } from "@marevia/shared/norma/regimen";
import { PLANO_POST } from "./recepcion-planos";

type Tipo = Fila<"entregables">["tipo"];

/**
 * Each requirement pairs the name shown to the user with the types that satisfy it; any one of
 * them is enough.
 */
const EXIGIDOS: readonly (readonly [nombre: string, tipos: readonly Tipo[]])[] = [
  ["planos post construcción", [PLANO_POST]],
  [
    "minuta de declaratoria de fábrica o memoria descriptiva valorizada",
    ["Minuta de declaratoria de fábrica", "Memoria descriptiva valorizada"],
  ],
];

/**
 * Returns the names of the requirements still unmet, or an empty list outside the public regimes.
 * Handing in only the memoria descriptiva leaves just the planos pending.
 */
export const entregablesFaltantes = (
  entregados: readonly { readonly tipo: Tipo }[],
  regimen: ConRegimen,
): string[] =>
  esPublico(regimen)
    ? EXIGIDOS.filter(([, tipos]) => !entregados.some(({ tipo }) => tipos.includes(tipo))).map(
        ([nombre]) => nombre,
      )
    : [];
