/** Lo mismo que `Map.groupBy`, que no tiene el Node más antiguo que se admite. */
export function agruparPor<F, C>(filas: readonly F[], claveDe: (fila: F) => C): Map<C, F[]> {
  const grupos = new Map<C, F[]>();
  for (const fila of filas) {
    const clave = claveDe(fila);
    const grupo = grupos.get(clave);
    if (grupo) grupo.push(fila);
    else grupos.set(clave, [fila]);
  }
  return grupos;
}
