// Lo mismo que otro registró a la vez es esa fila: lo de aquí se pone en ella.
import { agruparPor } from "@marevia/shared/agrupar-por";
import { claveFila, type FilaNube } from "@marevia/shared/nube/formato";
import { jsonAFila } from "@marevia/shared/sync/filas";
import type { FilaObra } from "@marevia/shared/tipos";
import type { Encuentro } from "./encuentro";
import { nombreUnico, sonLaMisma } from "./la-misma";
import { marcar } from "./nombres";

const enteraDe = ({ id, data }: FilaNube): FilaObra => ({ ...jsonAFila(data ?? {}), id }) as FilaObra;

export function unirRepetidas({ suyas, llegaron }: Encuentro): void {
  const nuevas = [...suyas.values()].filter(({ base, mia }) => !base && !mia.deleted);
  if (nuevas.length === 0) return;
  const ajenas = [...llegaron.values()].filter(fila => !fila.deleted && !suyas.has(claveFila(fila)));
  const porNombre = agruparPor(
    ajenas.map(fila => ({ tbl: fila.tbl, fila: enteraDe(fila) })),
    ({ tbl, fila }) => {
      const nombre = nombreUnico(tbl, fila);
      return nombre && `${tbl} ${nombre}`;
    },
  );
  const unidas = new Map<string, string>();
  for (const suya of nuevas) {
    const { tbl, id, mia } = suya;
    const fila = enteraDe(mia);
    const nombre = nombreUnico(tbl, fila);
    const iguales = (nombre && porNombre.get(`${tbl} ${nombre}`)) || [];
    // Las iguales que anotó una persona son otras tantas.
    const i = iguales.findIndex(otra => sonLaMisma(tbl, fila, otra.fila));
    if (i < 0) continue;
    const [{ fila: otra }] = iguales.splice(i, 1) as [(typeof iguales)[number]];
    const clave = claveFila({ tbl, id: otra.id });
    unidas.set(marcar(tbl, id), marcar(tbl, otra.id));
    suyas.delete(suya.clave);
    suyas.set(clave, { ...suya, id: otra.id, clave, mia: { ...mia, id: otra.id }, antes: null, unida: true });
  }
  for (const { ahora } of unidas.size > 0 ? suyas.values() : [])
    for (const [columna, valor] of Object.entries(ahora)) ahora[columna] = unidas.get(String(valor)) ?? valor;
}
