// Lo que una pantalla recuerda al volver a ella, mientras la obra siga siendo la misma.

import { leerEstado } from "./estado";

export function recuerdoDeObra<T>(empezar: () => T): () => T {
  let actual: { obra: string | undefined; valor: T } | null = null;
  return () => {
    const obra = leerEstado().obra.obraId;
    if (!actual || actual.obra !== obra) actual = { obra, valor: empezar() };
    return actual.valor;
  };
}
