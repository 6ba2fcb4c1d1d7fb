// Tras cada edición se reenvían todas las vistas abiertas, y casi todas sus filas son las mismas:
// solo viaja lo que cambió, y la página conserva los objetos que ya tenía.

/** Diferencia con el último valor enviado; 0 es «igual». */
export type Cambio =
  | 0
  | { entero: unknown }
  /** Mismo registro: solo los campos que cambian; null en los que ya no tiene. */
  | { campos: Record<string, Cambio | null> }
  /** Lista armada con tramos de la anterior y filas nuevas. */
  | { tramos: Tramo[] };

type Tramo = [desde: number, filas: number] | [fila: unknown];

export function aplicarCambio(anterior: unknown, cambio: Cambio): unknown {
  if (cambio === 0) return anterior;
  if ("entero" in cambio) return cambio.entero;
  if ("campos" in cambio) {
    const registro = { ...(anterior as Record<string, unknown>) };
    for (const [campo, suyo] of Object.entries(cambio.campos)) {
      if (suyo === null) delete registro[campo];
      else registro[campo] = aplicarCambio(registro[campo], suyo);
    }
    return registro;
  }
  const antes = anterior as unknown[];
  return cambio.tramos.flatMap(tramo =>
    tramo.length === 1 ? tramo : antes.slice(tramo[0], tramo[0] + tramo[1]),
  );
}
