// Una línea que solo dice el recurso toma el método propio de su unidad.

import type { FilaGrilla, FilaParcial } from "../../../grilla/tipos";
import { invocar } from "../../../nucleo/puente";
import { metodoDeUnidad } from "../../../tabla/reglas-alta";

type Recurso = { cod: string | null; und: string | null };

export async function conMetodo(
  nuevas: readonly FilaParcial[],
  lineas: readonly FilaGrilla[],
): Promise<FilaParcial[]> {
  const sinMetodo = (nueva: FilaParcial) =>
    Boolean(nueva.rec) && !nueva.met && !lineas.some(({ id, met }) => id === nueva.id && met);
  if (!nuevas.some(sinMetodo)) return [...nuevas];
  const recursos = await invocar<readonly Recurso[]>("datos:listar", { tabla: "recursos" });
  const unidades = new Map(recursos.map(({ cod, und }) => [cod, und]));
  return nuevas.map(nueva =>
    sinMetodo(nueva) ? { ...nueva, met: metodoDeUnidad(unidades.get(String(nueva.rec)) ?? null) } : nueva,
  );
}
