// La lista de índices unificados de la obra: se completa con el catálogo, sin tocar lo que puso el usuario.

import { texto } from "@marevia/shared/base/leer";
import type { FilaObra } from "@marevia/shared/base/tipos";
import { type BaseIu, NOMBRES_IU, reagrupadoEn2025 } from "@marevia/shared/indices/iu";

interface FilaCatalogoIu {
  cod: string;
  desc: string;
  base: BaseIu;
  reagrupa: string | null;
}
/** Sin `id`, una fila nueva; con él, los campos que le faltan a una existente. */
type FilaIuPorEscribir = FilaCatalogoIu | { id: string; base?: BaseIu; reagrupa?: string };

const EN_1992 = NOMBRES_IU["1992"];
const EN_2025 = NOMBRES_IU["2025"];

export const filasCatalogoIu = (base: BaseIu): FilaCatalogoIu[] =>
  Array.from(NOMBRES_IU[base], ([cod, desc]) => ({
    cod,
    desc,
    base,
    reagrupa: reagrupadoEn2025(cod) ?? null,
  }));

/** Lo que hay que escribir para que la tabla tenga el catálogo entero de esa base. */
export function completarCatalogoIu(existentes: readonly FilaObra[], base: BaseIu): FilaIuPorEscribir[] {
  const porCodigo = new Map(existentes.map(fila => [texto(fila.cod), fila]));
  return filasCatalogoIu(base).flatMap((fila): FilaIuPorEscribir[] => {
    const existente = porCodigo.get(fila.cod);
    if (!existente) return [fila];
    const faltan = {
      ...(texto(existente.base) ? {} : { base }),
      ...(fila.reagrupa && !texto(existente.reagrupa) ? { reagrupa: fila.reagrupa } : {}),
    };
    return Object.keys(faltan).length > 0 ? [{ id: existente.id, ...faltan }] : [];
  });
}

/** Qué decir de un código según la base de índices de la obra; vacío cuando está al día. */
export function estadoIu(fila: { cod?: unknown; reagrupa?: unknown }, baseObra: unknown): string {
  const cod = texto(fila.cod);
  if (!cod) return "";
  const reagrupado = texto(fila.reagrupa) || reagrupadoEn2025(cod);
  if (!EN_1992.has(cod) && !EN_2025.has(cod)) {
    return reagrupado ? `Reagrupado → ${reagrupado}` : "Fuera del catálogo del INEI";
  }
  if (texto(baseObra) === "2025") {
    if (reagrupado) {
      return `Reagrupado → ${reagrupado} (base dic. 2025): use ${reagrupado} en recursos y fórmula`;
    }
    return EN_2025.has(cod) ? "" : "No existe en la base dic. 2025";
  }
  if (!EN_1992.has(cod)) return "Solo en la base dic. 2025";
  return reagrupado ? `Desde enero de 2026 se publica como ${reagrupado}` : "";
}
