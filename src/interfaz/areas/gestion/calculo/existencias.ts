// Lo que hay de cada material en cada almacén, y si es menos de lo que debería.
import { agruparPor } from "@marevia/shared/base/agrupar-por";
import type { DocumentoGestion } from "@marevia/shared/gestion/modelo";
import type { SaldoInventario } from "@marevia/shared/gestion/modelo-almacen";

export type Existencia = SaldoInventario & { readonly id: string; readonly bajo: boolean };

const NINGUNO = { almacen: "", cantidad: 0, valor: 0, reservado: 0, disponible: 0, promedio: 0 };

/** Primero lo que ya debería haber y nunca llegó. El mínimo es del material, esté en el almacén que esté. */
export function existencias(
  { materiales }: Pick<DocumentoGestion, "materiales">,
  inventario: readonly SaldoInventario[],
): Existencia[] {
  const suyos = agruparPor(inventario, ({ material }) => material);
  const bajos = new Set(
    materiales.flatMap(({ id, minimo }) => {
      const disponible = (suyos.get(id) ?? []).reduce((suma, saldo) => suma + saldo.disponible, 0);
      return disponible < minimo ? [id] : [];
    }),
  );
  const faltan = [...bajos].filter(id => !suyos.has(id)).map(material => ({ ...NINGUNO, material }));
  return [...faltan, ...inventario].map(saldo => ({
    ...saldo,
    id: `${saldo.material}/${saldo.almacen}`,
    bajo: bajos.has(saldo.material),
  }));
}
