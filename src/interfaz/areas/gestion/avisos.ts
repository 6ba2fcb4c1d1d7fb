// Lo que conviene corregir de los datos heredados.
import { predecesorasAmbiguas } from "@marevia/shared/gestion/cronograma-enlaces";
import type { DocumentoGestion } from "@marevia/shared/gestion/modelo";
import { colisionesCodigos } from "@marevia/shared/gestion/modelo-codigos";
import { NOMBRES_G } from "@marevia/shared/gestion/modelo-tablas";

export function avisoAmbiguas(g: DocumentoGestion): string {
  let n = 0;
  try {
    n = predecesorasAmbiguas(g).length;
  } catch {
    // Un plan que no se puede leer ya lo dice el cronograma.
  }
  if (n === 0) return "";
  const cuales = n === 1 ? "predecesora heredada ambigua" : "predecesoras heredadas ambiguas";
  return `Hay ${n} ${cuales} (por ejemplo, «A-1» cuando existen A y A-1). Revíselas en Planificación → Cronograma operativo; las fechas no cambian hasta que elija la relación y confirme.`;
}

/** Una línea por grupo de códigos que se confunden. */
export const lineasColisiones = (g: DocumentoGestion): readonly string[] =>
  colisionesCodigos(g).map(({ tabla, registros, sugerencias }) => {
    const nombres = registros.map(({ codigo, nombre }) => `«${codigo}»${nombre ? ` (${nombre})` : ""}`);
    const sugeridos = registros.flatMap(({ id, codigo }) =>
      sugerencias[id] ? `«${codigo}» como «${sugerencias[id]}»` : [],
    );
    return `${NOMBRES_G[tabla].pantalla}: ${nombres.join(" y ")} → ${sugeridos.join(", ")}`;
  });
