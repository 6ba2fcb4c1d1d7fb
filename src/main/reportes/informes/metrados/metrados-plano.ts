// La columna «Plano» de una planilla impresa. Las filas de una partida suelen salir del mismo plano: se nombra una
// vez, junto a la partida, y cada fila dice solo cuál es su elemento.
import { texto } from "@marevia/shared/leer";
import type { FilaVistaPlanilla } from "../../../servicios/metrados/metrados-vista";
import { leerExistente } from "../../../servicios/planos/comparar";
import { esc } from "../../pagina";

export interface PlanoImpreso {
  /** Lo que dicen todas las filas; vacío si no es lo mismo. */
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
  const medidas = filas.filter(({ tipo }) => tipo !== "Grupo");
  const planos = new Set(medidas.map(fila => leer(fila)?.plano ?? ""));
  const comun = planos.size === 1 ? [...planos][0]! : "";
  return {
    comun,
    celda(fila) {
      const leido = leer(fila);
      const escrito = leido
        ? `${leido.plano === comun ? "" : leido.plano} ${leido.elemento}`.trim()
        : texto(fila.sust);
      return `<td class="plano">${esc(escrito)}</td>`;
    },
  };
}
