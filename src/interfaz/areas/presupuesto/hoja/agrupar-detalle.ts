// El detalle del presupuesto bajo sus subpresupuestos, y la búsqueda en él.

import { normaliza } from "@marevia/shared/base/leer";
import type { FilaDetalle, FilaSubpresupuesto } from "./datos";

export interface GrupoDetalle {
  grupo: true;
  id: string;
  cod: string;
  desc: string;
  cd: FilaSubpresupuesto["cd"] | null;
}

export type LineaDetalle = FilaDetalle | GrupoDetalle;

export const esGrupo = (linea: LineaDetalle): linea is GrupoDetalle => "grupo" in linea;

/** Una partida: los títulos y los grupos no se eligen. */
export const esElegible = (linea: LineaDetalle): linea is FilaDetalle =>
  !esGrupo(linea) && linea.tipo !== "Título";

const clave = (cod: string | null): string => (cod ?? "").trim().toLocaleUpperCase("es");

/** `elegido`: el código del único subpresupuesto que se muestra; vacío son todos. */
export function agruparPorSubpresupuesto(
  detalle: readonly FilaDetalle[],
  subpresupuestos: readonly Pick<FilaSubpresupuesto, "cod" | "desc" | "cd">[],
  elegido: string,
): readonly LineaDetalle[] {
  const conItem = detalle.filter(({ item }) => item);
  if (subpresupuestos.length === 0) return conItem;
  const porSubp = new Map<string, FilaDetalle[]>(subpresupuestos.map(({ cod }) => [clave(cod), []]));
  const sueltas: FilaDetalle[] = [];
  for (const fila of conItem) (porSubp.get(clave(fila.subp)) ?? sueltas).push(fila);

  const lineas = subpresupuestos
    .filter(({ cod }) => !elegido || clave(cod) === clave(elegido))
    .flatMap(({ cod, desc, cd }): LineaDetalle[] => [
      { grupo: true, id: `subp-${cod}`, cod, desc, cd },
      ...porSubp.get(clave(cod))!,
    ]);
  if (elegido || sueltas.length === 0) return lineas;
  return [
    ...lineas,
    { grupo: true, id: "subp-", cod: "—", desc: "Sin subpresupuesto", cd: null },
    ...sueltas,
  ];
}

/** Los grupos quedan siempre: dicen dónde está lo hallado. */
export function buscarEnDetalle(lineas: readonly LineaDetalle[], texto: string): readonly LineaDetalle[] {
  const buscado = normaliza(texto);
  if (!buscado) return lineas;
  return lineas.filter(linea => esGrupo(linea) || normaliza(`${linea.item} ${linea.desc}`).includes(buscado));
}
