// Frases que arman varias pantallas del presupuesto.

/** Las partes que traen algo, separadas por un punto medio. */
export const unirPartes = (...partes: readonly unknown[]): string =>
  partes.filter(parte => parte || parte === 0).join(" · ");

/** La obra, en la primera línea de su identificación. */
export const primeraLinea = (identificacion: string): string =>
  (identificacion.split("\n")[0] ?? "").replace(/\s+/g, " ").trim();
