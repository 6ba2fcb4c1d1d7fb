/**
 * Un registro con cada campo calculado al leerlo por primera vez: las hojas de una obra suman decenas de miles de
 * filas y una pantalla lee una o dos.
 */
export function alLeer<T extends object>(campos: { readonly [C in keyof T]: () => T[C] }): T {
  const registro = {} as T;
  for (const [campo, calcular] of Object.entries<() => unknown>(campos)) {
    Object.defineProperty(registro, campo, {
      enumerable: true,
      configurable: true,
      get() {
        const value = calcular();
        Object.defineProperty(registro, campo, { value });
        return value;
      },
    });
  }
  return registro;
}
