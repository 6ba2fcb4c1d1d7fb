// Lo que hay de cada material en cada almacén, y si es menos de lo que debería.
import { type DocumentoGestion, porId } from "@marevia/shared/gestion/modelo";
import type { SaldoInventario } from "@marevia/shared/gestion/modelo-almacen";

export type Existencia = SaldoInventario & { readonly id: string; readonly bajo: boolean };

const NINGUNO = { almacen: "", cantidad: 0, valor: 0, reservado: 0, disponible: 0, promedio: 0 };

/** Primero lo que ya debería haber y nunca llegó: es lo que más falta. */
export function existencias(
  { materiales }: Pick<DocumentoGestion, "materiales">,
  inventario: readonly SaldoInventario[],
): Existencia[] {
  const hay = new Set(inventario.map(({ material }) => material));
  const faltan = materiales.filter(({ id, minimo }) => minimo > 0 && !hay.has(id));
  return [...faltan.map(({ id }) => ({ ...NINGUNO, material: id })), ...inventario].map(saldo => ({
    ...saldo,
    id: `${saldo.material}/${saldo.almacen}`,
    bajo: saldo.disponible < (porId(materiales).get(saldo.material)?.minimo ?? 0),
  }));
}
