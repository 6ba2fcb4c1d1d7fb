// La columna «Plano» de una planilla impresa. Las filas de una partida suelen salir del mismo plano: se nombra una
// vez, junto a la partida, y cada fila dice solo cuál es su elemento.
import { texto } from "@marevia/shared/base/leer";
import type { FilaVistaPlanilla } from "../../../servicios/metrados/metrados-vista";
import { leerExistente } from "../../../servicios/planos/comparar";
import { esc } from "../../pagina";

export interface PlanoImpreso {
  /** El de todas las que salen de un plano; vacío si son varios. */
  readonly comun: string;
  celda(fila: FilaVistaPlanilla): string;
}

/** El número que un modelo da a sus elementos, o el programa a un grupo: en el papel los nombra su descripción. */
const SOLO_DEL_PROGRAMA = /^(?:[0-3][\w$]{21}|G-[\dA-F]{6})(?:~\d+)?$/;

function leer(fila: FilaVistaPlanilla): { plano: string; elemento: string } | null {
  const { origen, marcas } = leerExistente(fila);
  if (!origen) return null;
  const { archivo, id } = origen;
  return { plano: archivo + marcas, elemento: SOLO_DEL_PROGRAMA.test(id) ? "" : `#${id}` };
}

export function planoImpreso(filas: readonly FilaVistaPlanilla[]): PlanoImpreso {
  const leidas = filas.filter(({ tipo }) => tipo !== "Grupo").map(leer);
  const planos = new Set(leidas.flatMap(leida => leida?.plano ?? []));
  const comun = planos.size === 1 ? [...planos][0]! : "";
  // Junto a otras que no salen del plano, una celda vacía no diría de dónde sale la fila.
  const sinNumero = leidas.includes(null) ? "ídem" : "";
  return {
    comun,
    celda(fila) {
      const leida = leer(fila);
      const escrito = !leida
        ? texto(fila.sust)
        : leida.plano === comun
          ? leida.elemento || sinNumero
          : `${leida.plano} ${leida.elemento}`.trim();
      return `<td class="plano">${esc(escrito)}</td>`;
    },
  };
}
