/** La lista anterior cuando la nueva tiene lo mismo: quien calculó con ella no repite nada. */
export function conservarLista<T>(anterior: readonly T[] | undefined, nueva: readonly T[]): readonly T[] {
  const igual = anterior?.length === nueva.length && nueva.every((dato, i) => dato === anterior[i]);
  return igual ? anterior : nueva;
}
