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
