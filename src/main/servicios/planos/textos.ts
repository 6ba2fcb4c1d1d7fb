// Lo que se guarda de un archivo grande. Un trozo de texto mantiene en memoria el texto entero del que
// salió: por eso se copia.

export const copiar = (texto: string): string => (" " + texto).slice(1);

/** Una sola copia de cada texto que se repite: capas, tipos, niveles. */
export function almacenTextos(): (texto: string) => string {
  const guardados = new Map<string, string>();
  return texto => {
    let guardado = guardados.get(texto);
    if (guardado === undefined) {
      guardado = copiar(texto);
      guardados.set(guardado, guardado);
    }
    return guardado;
  };
}

/** 53 bits que distinguen a un texto de otro: guardar un millón de textos para compararlos cuesta segundos. */
export function resumenNumerico(texto: string): number {
  let [a, b] = [0x811c9dc5, 0x1b873593];
  for (let i = 0; i < texto.length; i++) {
    const letra = texto.charCodeAt(i);
    a = Math.imul(a ^ letra, 0x01000193);
    b = Math.imul(b ^ letra, 0x85ebca6b) ^ (b >>> 13);
  }
  return (a >>> 0) * 2 ** 21 + (b >>> 11);
}

/** Un conjunto que no pide memoria por cada número. */
export class Resumenes {
  /** Cada uno en su lugar o en el primero libre que le siga; cero, ninguno. */
  #tabla = new Float64Array(256);
  #cuantos = 0;

  /** Falso si ya estaba. */
  agregar(resumen: number): boolean {
    if (this.#cuantos * 2 >= this.#tabla.length) this.#crecer();
    const nuevo = this.#poner(resumen || 1);
    if (nuevo) this.#cuantos++;
    return nuevo;
  }

  #poner(resumen: number): boolean {
    const tabla = this.#tabla;
    let i = (resumen / 2 ** 21) & (tabla.length - 1);
    while (tabla[i] !== 0 && tabla[i] !== resumen) i = (i + 1) & (tabla.length - 1);
    const libre = tabla[i] === 0;
    tabla[i] = resumen;
    return libre;
  }

  #crecer(): void {
    const antes = this.#tabla;
    this.#tabla = new Float64Array(4 * antes.length);
    for (const resumen of antes) if (resumen !== 0) this.#poner(resumen);
  }
}
