// El orden en que se lee el presupuesto: el de sus ítems, como el contrato, los metrados y los calendarios. En la
// lista, la partida que cambia de ítem o de subpresupuesto se queda donde se escribió.
import { agruparPor } from "@marevia/shared/base/agrupar-por";
import { clave, texto } from "@marevia/shared/base/leer";
import { memorizar } from "@marevia/shared/base/memorizar";
import type { FilaObra } from "@marevia/shared/base/tipos";
import { compararItem } from "@marevia/shared/metrados/agrupar";
import type { Lectura } from "../filas";

/** Solo números, o con las siglas de la norma de metrados. */
const NUMERADOS = [/^\d+(\.\d+)*$/, /^OE(\.\d+)+$/];

/** Como están, si algún ítem se repite o no es un número: no dicen cuál va antes. */
function porItem(filas: readonly FilaObra[]): readonly FilaObra[] {
  // La que no tiene ítem sigue a la que tiene delante.
  const grupos: FilaObra[][] = [];
  for (const fila of filas) {
    if (texto(fila.item) !== "" || grupos.length === 0) grupos.push([fila]);
    else grupos.at(-1)!.push(fila);
  }
  const itemDe = ([primera]: readonly FilaObra[]) => texto(primera!.item);
  const items = grupos.map(itemDe).filter(Boolean);
  if (!NUMERADOS.some(forma => items.every(item => forma.test(item)))) return filas;
  const ordenados = grupos.toSorted((a, b) => compararItem(itemDe(a), itemDe(b)));
  const seRepite = ordenados.some(
    (grupo, i) => i > 0 && compararItem(itemDe(ordenados[i - 1]!), itemDe(grupo)) === 0,
  );
  return seRepite ? filas : ordenados.flat();
}

const ordenar = memorizar((partidas: readonly FilaObra[], subpresupuestos: readonly FilaObra[]) => {
  // Un título sin subpresupuesto encabeza lo que le sigue.
  const subpDe = new Map<string, string>();
  let siguiente = "";
  for (const { id, tipo, subp } of partidas.toReversed()) {
    siguiente = clave(subp) || (tipo === "Título" ? siguiente : "");
    subpDe.set(id, siguiente);
  }
  const porSubp = agruparPor(partidas, ({ id }) => subpDe.get(id)!);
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
