// Qué haría la tecla Suprimir: vaciar celdas o borrar filas.

import { esSintetica } from "@marevia/shared/metrados/agrupar";
import { campoGuardado, celdaEditable, columnaEditable, esCampoClave, estaVacio } from "./celda";
import type { Limites } from "./seleccion";
import type { ColumnaGrilla, FilaGrilla, FilaParcial } from "./tipos";

export interface PedidoVaciado {
  rango: Limites;
  filas: readonly FilaGrilla[];
  columnas: readonly ColumnaGrilla[];
  tabla: string;
  filasEnteras: boolean;
  puedeBorrar: boolean;
}

/** Sin los campos dados, a la fila no le queda ningún dato escrito. */
const quedaVacia = (
  fila: FilaGrilla,
  columnas: readonly ColumnaGrilla[],
  sin: Readonly<Record<string, unknown>>,
): boolean =>
  columnas.every(columna => {
    const campo = campoGuardado(columna);
    return (
      !columnaEditable(columna) || campo in sin || !celdaEditable(columna, fila) || estaVacio(fila[campo])
    );
  });

type PlanVaciado = { borrar: FilaGrilla[] } | { vaciar: FilaParcial[] };

/**
 * Se borra una fila si se eligió entera, si pierde su clave o si quedaría sin ningún dato escrito.
 * Si hay filas que borrar, las demás no se tocan: el usuario confirma solo lo que se le pregunta.
 */
export function planVaciado(pedido: PedidoVaciado): PlanVaciado {
  const { rango, filas, columnas, tabla, filasEnteras, puedeBorrar } = pedido;
  const elegidas = columnas.slice(rango.izquierda, rango.derecha + 1).filter(columnaEditable);
  const borrar: FilaGrilla[] = [];
  const vaciar: FilaParcial[] = [];

  for (const fila of filas.slice(rango.arriba, rango.abajo + 1)) {
    if (esSintetica(fila)) continue;
    const parcial: FilaParcial = { id: fila.id };
    let pierdeClave = false;
    for (const columna of elegidas) {
      const campo = campoGuardado(columna);
      if (!celdaEditable(columna, fila) || estaVacio(fila[campo])) continue;
      parcial[campo] = null;
      pierdeClave ||= esCampoClave(tabla, campo, fila);
    }
    const cambia = Object.keys(parcial).length > 1;
    const sobra = filasEnteras || pierdeClave || (cambia && quedaVacia(fila, columnas, parcial));
    if (puedeBorrar && sobra) borrar.push(fila);
    else if (cambia) vaciar.push(parcial);
  }
  return borrar.length > 0 ? { borrar } : { vaciar };
}
