// El orden en que se lee el presupuesto: el de sus ítems, como el contrato, los metrados y los calendarios. En la
// lista, la partida que cambia de ítem o de subpresupuesto se queda donde se escribió.
import { agruparPor } from "@marevia/shared/agrupar-por";
import { clave, texto } from "@marevia/shared/leer";
import { memorizar } from "@marevia/shared/memorizar";
import type { FilaObra } from "@marevia/shared/tipos";
import { compararItem } from "../../../common/agrupar";
import type { Lectura } from "../filas";

const NUMERADO = /^\d+(\.\d+)*$/;

/** Como están, si algún ítem se repite o no es solo números: no dicen cuál va antes. */
function porItem(filas: readonly FilaObra[]): readonly FilaObra[] {
  const [conItem, sinItem] = [true, false].map(con =>
    filas.filter(({ item }) => (texto(item) !== "") === con),
  );
  if (!conItem!.every(({ item }) => NUMERADO.test(texto(item)))) return filas;
  const ordenadas = conItem!.toSorted((a, b) => compararItem(a.item, b.item));
  const seRepite = ordenadas.some(
    (fila, i) => i > 0 && compararItem(ordenadas[i - 1]!.item, fila.item) === 0,
  );
  return seRepite ? filas : [...ordenadas, ...sinItem!];
}

const ordenar = memorizar((partidas: readonly FilaObra[], subpresupuestos: readonly FilaObra[]) => {
  const porSubp = agruparPor(partidas, ({ subp }) => clave(subp));
  const subps = new Set([...subpresupuestos.map(({ cod }) => clave(cod)), ...porSubp.keys()]);
  return [...subps].flatMap(subp => porItem(porSubp.get(subp) ?? []));
});

/** Las partidas y los títulos, por subpresupuesto. */
export const partidasEnOrden = ({ db }: Lectura): readonly FilaObra[] =>
  ordenar(db.listado("partidas"), db.listado("subpresupuestos"));

/** Lo calculado de cada partida, en su orden. */
export function enOrdenDePartidas<F extends { readonly id: string }>(
  lectura: Lectura,
  filas: readonly F[],
): F[] {
  const lugares = new Map(partidasEnOrden(lectura).map(({ id }, i) => [id, i]));
  const lugar = ({ id }: F) => lugares.get(id) ?? lugares.size;
  return filas.toSorted((a, b) => lugar(a) - lugar(b));
}
