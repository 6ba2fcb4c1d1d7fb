// Lo que el usuario eligió en la grilla, por filas y campos: las posiciones cambian con los datos.

import { type Celda, type Rango, reubicar } from "./seleccion";
import type { ColumnaGrilla, FilaGrilla } from "./tipos";

interface Hoja {
  filas: readonly FilaGrilla[];
  columnas: readonly ColumnaGrilla[];
}

interface Extremo {
  id: string;
  campo: string;
}

const extremoDe = ({ filas, columnas }: Hoja, { fila, col }: Celda): Extremo => ({
  id: filas[fila]!.id,
  campo: columnas[col]!.campo,
});

export class Eleccion {
  /** Lo elegido que está a la vista: lo único sobre lo que actúan las teclas y los botones. */
  rango: Rango | null = null;
  /** Se eligió por el número de fila. */
  filasEnteras = false;
  /** Lo último elegido, aunque un filtro lo esconda. */
  private ultima: { rango: Rango; ancla: Extremo; foco: Extremo } | null = null;

  fijar(rango: Rango, hoja: Hoja, filasEnteras: boolean): void {
    this.filasEnteras = filasEnteras;
    this.anotar(rango, hoja);
  }

  olvidar(): void {
    this.rango = null;
    this.ultima = null;
  }

  /**
   * Busca lo elegido en los datos nuevos; `escondida` dice si una fila que no está a la vista sigue en la
   * obra: entonces nada queda elegido, para que lo que se escriba no caiga en la fila de al lado.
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
    if (nuevo) this.anotar(nuevo, hoja);
    else this.rango = null;
  }

  private anotar(rango: Rango, hoja: Hoja): void {
    this.rango = rango;
    this.ultima = { rango, ancla: extremoDe(hoja, rango.ancla), foco: extremoDe(hoja, rango.foco) };
  }
}
