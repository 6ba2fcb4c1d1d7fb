// Los ítems de un libro de S10, como los escriben su presupuesto y sus análisis.

const ES_ITEM = /^\d+(\.\d+)*$/;
export const esItem = (item: string): boolean => ES_ITEM.test(item);

/** Lo que sobra en uno escrito a mano: espacios, el punto o el guion final y las siglas de la norma de metrados. */
const SOBRA = /^(?:OE|HU)[.\s]+(?=\d)|\s+|[.)-]+$/gi;
export function limpiarItem(escrito: string): string {
  const limpio = escrito.replace(SOBRA, "");
  return esItem(limpio) ? limpio : escrito;
}

const CEROS = /(\.0+)+$/;
/** Los reportes antiguos completan con ceros el número de un título: 01.00.00. */
export const terminaEnCeros = (item: string): boolean => CEROS.test(item);
export const sinCeros = (item: string): string => item.replace(CEROS, "");

/** Igual para "01.02" y "1.2". */
export const claveDeItem = (escrito: string): string =>
  sinCeros(limpiarItem(escrito)).replace(/(^|\.)0+(?=\d)/g, "$1");

const UN_DECIMAL = /^\d+\.[1-9]$/;
const ultimoNumero = (item: string): number => Number(item.slice(item.lastIndexOf(".") + 1));

/** Los que van seguidos bajo un mismo título, por su posición; un título que vuelve a salir empieza otros. */
function hermanos(items: readonly string[]): number[][] {
  const abiertos = new Map<string, number[]>();
  const todos: number[][] = [];
  for (const [i, item] of items.entries()) {
    abiertos.delete(item);
    const padre = item.slice(0, Math.max(0, item.lastIndexOf(".")));
    let suyos = abiertos.get(padre);
    if (!suyos) {
      abiertos.set(padre, (suyos = []));
      todos.push(suyos);
    }
    suyos.push(i);
  }
  return todos;
}

/** Una celda numérica pierde el cero final de 1.10. Lo devuelve el orden: 1.9, 1.1, 1.11. */
export function conCeroFinal(items: readonly string[]): string[] {
  const leidos = [...items];
  for (const suyos of hermanos(items)) {
    for (const [k, i] of suyos.entries()) {
      const item = items[i]!;
      const completo = ultimoNumero(item) * 10;
      const [antes, despues] = [leidos[suyos[k - 1]!], leidos[suyos[k + 1]!]].map(otro =>
        otro === undefined ? null : ultimoNumero(otro),
      );
      const sigue = antes === completo - 1;
      const continua = despues === completo + 1;
      const enOrden = antes != null && antes > completo / 10 && antes < completo;
      if (UN_DECIMAL.test(item) && enOrden && (continua || (sigue && despues === null))) leidos[i] += "0";
    }
  }
  return leidos;
}
