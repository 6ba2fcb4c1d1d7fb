// Lo pegado que trae los ítems de la hoja: cada valor va a la fila que nombra, no a la que le toque por su orden.
import { agruparPor } from "@marevia/shared/base/agrupar-por";
import { columnaEditable } from "./celda";
import type { PedidoPegado, Reparto } from "./pegado";

interface PorCodigo {
  pedido: PedidoPegado;
  reparto: Reparto;
  /** Los que no nombran una sola fila de la hoja. */
  dudosos: readonly string[];
}

const codigo = (valor: unknown): string => String(valor ?? "").trim();

/** Null si la primera columna no son los ítems: es un valor más. */
export function pegadoPorCodigo(pedido: PedidoPegado): PorCodigo | null {
  const { filas, columnas, rango, copiadas } = pedido;
  const celdas = pedido.celdas.filter(([primera]) => codigo(primera));
  if (copiadas || celdas.length === 0 || celdas[0]!.length < 2) return null;
  const codigos = celdas.map(([primera]) => codigo(primera));
  const calculadas = columnas.filter(columna => columna.tipo === "codigo" && !columnaEditable(columna));
  for (const { campo } of calculadas) {
    const suyas = agruparPor([...filas.keys()], i => codigo(filas[i]![campo]));
    if (2 * codigos.filter(suyo => suyas.has(suyo)).length <= codigos.length) continue;
    const reparto = codigos.map(suyo => suyas.get(suyo)?.[0] ?? -1);
    const arriba = reparto[0]!;
    const izquierda = columnas.findIndex((columna, i) => i >= rango.izquierda && columnaEditable(columna));
    return {
      pedido: {
        ...pedido,
        celdas: celdas.map(([, ...valores]) => valores),
        rango: { arriba, abajo: arriba, izquierda, derecha: izquierda },
      },
      reparto,
      dudosos: codigos.filter(suyo => suyas.get(suyo)?.length !== 1),
    };
  }
  return null;
}
