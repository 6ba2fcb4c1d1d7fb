// La selección: un solo rango de celdas, que acompaña a sus filas cuando los datos cambian.

import { type ColumnaGrilla, type FilaGrilla, ID_FILA_NUEVA } from "./tipos";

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

export type Paso = "arriba" | "abajo" | "izquierda" | "derecha";
export type Direccion = Paso | "inicio" | "fin";

export const limitesDe = ({ ancla, foco }: Rango): Limites => ({
  arriba: Math.min(ancla.fila, foco.fila),
  abajo: Math.max(ancla.fila, foco.fila),
  izquierda: Math.min(ancla.col, foco.col),
  derecha: Math.max(ancla.col, foco.col),
});

export const unaCelda = (celda: Celda): Rango => ({ ancla: celda, foco: celda });

const entre = (n: number, ultimo: number) => Math.max(0, Math.min(n, ultimo));

export const dentro = ({ fila, col }: Celda, { filas, columnas }: Tamano): Celda => ({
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

interface Hoja {
  filas: readonly FilaGrilla[];
  columnas: readonly ColumnaGrilla[];
}

interface Extremo {
  id: string;
  campo: string;
}

export interface Elegido {
  rango: Rango;
  ancla: Extremo;
  foco: Extremo;
}

const extremoDe = ({ filas, columnas }: Hoja, { fila, col }: Celda): Extremo => ({
  id: filas[fila]!.id,
  campo: columnas[col]!.campo,
});

/** Lo que el usuario eligió, por filas y campos: las posiciones cambian con los datos. */
export class Eleccion {
  /** Lo elegido que está a la vista: lo único sobre lo que actúan las teclas y los botones. */
  rango: Rango | null = null;
  /** Se eligió por el número de fila. */
  filasEnteras = false;
  /** Lo último elegido, aunque un filtro lo esconda. */
  ultima: Elegido | null = null;

  fijar(rango: Rango, hoja: Hoja, filasEnteras: boolean): void {
    this.filasEnteras = filasEnteras;
    this.anotar(rango, hoja);
  }

  olvidar(): void {
    this.rango = null;
    this.ultima = null;
  }

  /** Lo elegido en la línea nueva era de esa fila, que ya no está. */
  eraDe(id: string): void {
    if (this.ultima?.ancla.id !== ID_FILA_NUEVA) return;
    const { rango, ancla, foco } = this.ultima;
    this.ultima = { rango, ancla: { ...ancla, id }, foco: { ...foco, id } };
  }

  /**
   * Busca lo elegido en los datos nuevos; `escondida` dice si una fila se fue de la vista sin que se borrara
   * aquí: entonces nada queda elegido, para que lo que se escriba no caiga en la fila de al lado.
   */
  seguir(hoja: Hoja, escondida: (id: string) => boolean): void {
    if (!this.ultima) return;
    const { rango, ancla, foco } = this.ultima;
    const posicion = ({ id }: Extremo) => {
      const fila = hoja.filas.findIndex(f => f.id === id);
      return fila < 0 && escondida(id) ? null : fila;
    };
    const enSuColumna = ({ fila, col }: Celda, { campo }: Extremo): Celda => {
      const hoy = hoja.columnas.findIndex(columna => columna.campo === campo);
      return { fila, col: hoy < 0 ? col : hoy };
    };
    const nuevo = reubicar(
      { ancla: enSuColumna(rango.ancla, ancla), foco: enSuColumna(rango.foco, foco) },
      { ancla: posicion(ancla), foco: posicion(foco) },
      { filas: hoja.filas.length, columnas: hoja.columnas.length },
    );
    if (!nuevo) {
      this.rango = null;
      return;
    }
    // De la fila que ocupa el lugar de una borrada solo queda elegida una celda.
    if (hoja.columnas.length > 1 && nuevo.ancla.col === nuevo.foco.col) this.filasEnteras = false;
    this.anotar(nuevo, hoja);
  }

  private anotar(rango: Rango, hoja: Hoja): void {
    this.rango = rango;
    this.ultima = { rango, ancla: extremoDe(hoja, rango.ancla), foco: extremoDe(hoja, rango.foco) };
  }
}
