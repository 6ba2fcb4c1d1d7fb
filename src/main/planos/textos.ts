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
