// La selección: un solo rango de celdas, que acompaña a sus filas cuando los datos cambian.

export interface Celda {
  fila: number;
  /** Posición entre las columnas visibles; la del número de fila no cuenta. */
  col: number;
}

/** `ancla` es la celda activa; `foco`, el otro extremo. */
export interface Rango {
  ancla: Celda;
  foco: Celda;
}

export interface Limites {
  arriba: number;
  abajo: number;
  izquierda: number;
  derecha: number;
}

export interface Tamano {
  filas: number;
  columnas: number;
}

export type Direccion = "arriba" | "abajo" | "izquierda" | "derecha" | "inicio" | "fin";

export const limitesDe = ({ ancla, foco }: Rango): Limites => ({
  arriba: Math.min(ancla.fila, foco.fila),
  abajo: Math.max(ancla.fila, foco.fila),
  izquierda: Math.min(ancla.col, foco.col),
  derecha: Math.max(ancla.col, foco.col),
});

export const unaCelda = (celda: Celda): Rango => ({ ancla: celda, foco: celda });

const entre = (n: number, ultimo: number) => Math.max(0, Math.min(n, ultimo));

const dentro = ({ fila, col }: Celda, { filas, columnas }: Tamano): Celda => ({
  fila: entre(fila, filas - 1),
  col: entre(col, columnas - 1),
});

/** La celda a la que lleva un movimiento; en el borde no se mueve. */
export function destino({ fila, col }: Celda, direccion: Direccion, tamano: Tamano, saltos = 1): Celda {
  switch (direccion) {
    case "arriba":
      return dentro({ fila: fila - saltos, col }, tamano);
    case "abajo":
      return dentro({ fila: fila + saltos, col }, tamano);
    case "izquierda":
      return dentro({ fila, col: col - saltos }, tamano);
    case "derecha":
      return dentro({ fila, col: col + saltos }, tamano);
    case "inicio":
      return dentro({ fila, col: 0 }, tamano);
    case "fin":
      return dentro({ fila, col: tamano.columnas - 1 }, tamano);
  }
}

/**
 * El rango tras un cambio de datos. Sus extremos siguen a sus filas; si una se borró queda la
 * otra, y si se borraron las dos, la fila que ocupó su lugar. `posicion` da dónde está hoy la
 * fila de cada extremo: -1 si se borró, null si un filtro la esconde.
 */
export function reubicar(
  { ancla, foco }: Rango,
  posicion: { ancla: number | null; foco: number | null },
  tamano: Tamano,
): Rango | null {
  if (tamano.filas === 0 || tamano.columnas === 0) return null;
  const enAncla = posicion.ancla !== null && posicion.ancla >= 0;
  const enFoco = posicion.foco !== null && posicion.foco >= 0;
  if (enAncla && enFoco) {
    return {
      ancla: dentro({ fila: posicion.ancla!, col: ancla.col }, tamano),
      foco: dentro({ fila: posicion.foco!, col: foco.col }, tamano),
    };
  }
  if (enAncla) return unaCelda(dentro({ fila: posicion.ancla!, col: ancla.col }, tamano));
  if (enFoco) return unaCelda(dentro({ fila: posicion.foco!, col: ancla.col }, tamano));
  return posicion.ancla === null ? null : unaCelda(dentro(ancla, tamano));
}
