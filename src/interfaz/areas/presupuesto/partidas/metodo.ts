// El método de una línea de análisis: el propio de la unidad de su recurso, y las medidas que usa.

import { estaVacio } from "../../../grilla/celda";
import type { ColumnaGrilla, FilaGrilla, FilaParcial } from "../../../grilla/tipos";
import { invocar } from "../../../nucleo/puente";
import { MEDIDAS_DE_APU, metodoDeUnidad, usaMedidaApu } from "../../../tabla/reglas-alta";

type Recurso = { cod: string | null; und: string | null };

/** De cada recurso. Su cantidad se teclea antes de que la línea vuelva con su método. */
let unidades: ReadonlyMap<unknown, string | null> = new Map();
export async function leerUnidades(): Promise<void> {
  const recursos = await invocar<readonly Recurso[]>("datos:listar", { tabla: "recursos" });
  unidades = new Map(recursos.map(({ cod, und }) => [cod, und]));
}
const metodoPropio = (rec: unknown): string => metodoDeUnidad(unidades.get(String(rec)) ?? null);

export async function conMetodo(
  nuevas: readonly FilaParcial[],
  lineas: readonly FilaGrilla[],
): Promise<FilaParcial[]> {
  const sinMetodo = (nueva: FilaParcial) =>
    Boolean(nueva.rec) && !nueva.met && !lineas.some(({ id, met }) => id === nueva.id && met);
  if (!nuevas.some(sinMetodo)) return [...nuevas];
  await leerUnidades();
  return nuevas.map(nueva => (sinMetodo(nueva) ? { ...nueva, met: metodoPropio(nueva.rec) } : nueva));
}

/** Solo se escribe la medida de su método; la que no le toca, para quitarla. */
export function segunSuMetodo(columna: ColumnaGrilla): ColumnaGrilla {
  const { campo } = columna;
  if (!MEDIDAS_DE_APU.includes(campo)) return columna;
  return {
    ...columna,
    tambienEnNueva: true,
    editableEn({ rec, met, [campo]: valor }) {
      const metodo = met || (unidades.has(rec) && metodoPropio(rec));
      return !metodo || !estaVacio(valor) || usaMedidaApu(metodo, campo);
    },
    origen: ({ met }) => `el método de esta línea es «${met}»`,
  };
}
