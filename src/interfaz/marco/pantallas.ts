// El registro completo: cada área aporta sus componentes en areas/<área>/pantallas.ts.

import type { ComponentType } from "react";
import { FICHAS_PANTALLA, type FichaPantalla } from "./fichas";

export interface EntradaPantalla extends FichaPantalla {
  componente: ComponentType;
}

interface ModuloArea {
  COMPONENTES: Readonly<Record<string, ComponentType>>;
}

/** Une fichas y componentes; un identificador desconocido, repetido o sin componente es un error de programación. */
export function unirPantallas(
  fichas: readonly FichaPantalla[],
  areas: readonly ModuloArea[],
): EntradaPantalla[] {
  const conocidas = new Set(fichas.map(({ id }) => id));
  const componentes = new Map<string, ComponentType>();
  for (const { COMPONENTES } of areas) {
    for (const [id, componente] of Object.entries(COMPONENTES)) {
      if (!conocidas.has(id)) throw new Error(`Pantalla desconocida: ${id}`);
      if (componentes.has(id)) throw new Error(`Pantalla registrada dos veces: ${id}`);
      componentes.set(id, componente);
    }
  }
  return fichas.map(ficha => {
    const componente = componentes.get(ficha.id);
    if (!componente) throw new Error(`Pantalla sin componente: ${ficha.id}`);
    return { ...ficha, componente };
  });
}

export const PANTALLAS: readonly EntradaPantalla[] = unirPantallas(
  FICHAS_PANTALLA,
  Object.values(import.meta.glob<ModuloArea>("../areas/*/pantallas.ts", { eager: true })),
);
