// Cada pedido dice qué versión de la obra veía quien escribió: lo que otra persona puso después se reemplaza a sabiendas.

let enPantalla = 0;
let alEmpezar: number | null = null;

/** La versión de la obra que se ve. */
export const versionVista = (): number => enPantalla;
export const verVersion = (version: number): void => void (enPantalla = version);

/** Guarda lo que se empezó a escribir viendo esa versión. */
export function guardarViendo<R>(version: number, guardar: () => R): R {
  alEmpezar = version;
  try {
    return guardar();
  } finally {
    alEmpezar = null;
  }
}

/** La que acompaña al pedido que se hace ahora. */
export const vistaAlPedir = (): number => alEmpezar ?? enPantalla;

/** Guarda después de leer algo más: lo que veía quien escribió es lo mismo. */
export async function trasLeer<L, R>(leer: Promise<L>, guardar: (leido: L) => R): Promise<Awaited<R>> {
  const version = vistaAlPedir();
  const leido = await leer;
  return await guardarViendo(version, () => guardar(leido));
}
