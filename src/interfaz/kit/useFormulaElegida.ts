// Qué fórmula polinómica se ve: la que nombró el enlace que trajo aquí, hasta que se elige otra.

import { useState } from "react";
import { useEstado } from "../nucleo/estado";

/** Cada fórmula, con los demás nombres que le dan los textos. */
type Formulas = readonly (readonly [clave: string, ...otros: string[]])[];

const palabras = (texto: string): string => ` ${texto.replace(/[^\p{L}\d./-]+|\.(?=\s|$)/gu, " ").trim()} `;

/** La primera que se nombra. */
export function formulaNombrada(texto: string, formulas: Formulas): string | undefined {
  const dicho = palabras(texto);
  const nombradas = formulas.flatMap(nombres =>
    nombres.flatMap(nombre => {
      const lugar = nombre ? dicho.indexOf(palabras(nombre)) : -1;
      return lugar < 0 ? [] : { clave: nombres[0], lugar };
    }),
  );
  return nombradas.sort((a, b) => a.lugar - b.lugar)[0]?.clave;
}

export function useFormulaElegida(
  formulas: Formulas,
  principal: string,
): [formula: string, elegir: (formula: string) => void] {
  const dicho = useEstado(e => (typeof e.params.dicho === "string" ? e.params.dicho : ""));
  const [elegida, elegir] = useState<{ dicho: string; formula: string } | null>(null);
  // La de un adicional puede quitarse en otra ventana.
  const sigue = elegida?.dicho === dicho && formulas.some(([clave]) => clave === elegida.formula);
  const formula = sigue ? elegida.formula : (formulaNombrada(dicho, formulas) ?? principal);
  return [formula, nueva => elegir({ dicho, formula: nueva })];
}
