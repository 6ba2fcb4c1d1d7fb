// Una fila se escribe celda por celda, y a veces una no se admite hasta que la fila tenga otro dato, que está más allá:
// al llegar este entran juntas, sin escribir nada dos veces.
import { ErrorPeriodoCerrado } from "../filas/errores";
import type { FilaParcial } from "../filas/filas-db";

interface Espera {
  tabla: string;
  /** Lo escrito que no se admitió. */
  fila: FilaParcial;
  /** El campo que lo hará entrar. */
  falta: string;
}

export class PorCompletar {
  #espera: Espera | null = null;

  /** Solo espera mientras se escribe esa fila: quien pasó a otra cosa no lo vería entrar después. */
  olvidar(): void {
    this.#espera = null;
  }

  guardar<R>(
    tabla: string,
    filas: readonly FilaParcial[],
    escribir: (filas: readonly FilaParcial[]) => R,
  ): R {
    const fila = Array.isArray(filas) && filas.length === 1 ? (filas[0] as FilaParcial | null) : null;
    if (this.#espera?.tabla !== tabla || this.#espera.fila.id !== fila?.id) this.olvidar();
    if (!fila?.id) return escribir(filas);
    const espera = this.#espera;
    if (espera && fila[espera.falta])
      try {
        const hecho = escribir([{ ...espera.fila, ...fila }]);
        this.olvidar();
        return hecho;
      } catch {
        // Lo que esperaba sigue sin entrar; lo de ahora se admite o no por sí solo.
      }
    try {
      const hecho = escribir(filas);
      if (espera) espera.fila = { ...sinCampos(espera.fila, fila), id: fila.id };
      return hecho;
    } catch (error) {
      if (error instanceof ErrorPeriodoCerrado && error.falta)
        this.#espera = { tabla, fila: { ...espera?.fila, ...fila }, falta: error.falta };
      throw error;
    }
  }
}

/** Lo que después se escribió y sí se admitió ya no espera. */
const sinCampos = (fila: FilaParcial, escritos: FilaParcial): FilaParcial =>
  Object.fromEntries(Object.entries(fila).filter(([campo]) => !Object.hasOwn(escritos, campo)));
