// Lo mismo que otro registró a la vez es esa fila: lo de aquí se pone en ella.
import { agruparPor } from "@marevia/shared/base/agrupar-por";
import { clave } from "@marevia/shared/base/leer";
import type { FilaObra } from "@marevia/shared/base/tipos";
import { quienesNombran } from "@marevia/shared/catalogo";
import { claveFila } from "@marevia/shared/nube/formato";
import { type DatosSync, jsonAFila } from "@marevia/shared/sync/filas";
import { tieneCitas } from "../../db/edicion/seguir-codigos";
import type { Encuentro } from "./encuentro";
import { loMismo, nombreUnico, sonLaMisma } from "./la-misma";
import { comoSeLlama, leerCita, marcar } from "./nombres";

const enteraDe = (id: string, data: Readonly<DatosSync> | null): FilaObra =>
  ({ ...jsonAFila(data ?? {}), id }) as FilaObra;

export function unirRepetidas(en: Encuentro): void {
  const { suyas, llegaron } = en;
  // Lo que otras nombran va delante: con un mismo código, cada una puede nombrar la suya.
  const nuevas = [...suyas.values()]
    .filter(({ base, mia }) => !base && !mia.deleted)
    .sort((a, b) => Number(tieneCitas(b.tbl)) - Number(tieneCitas(a.tbl)));
  if (nuevas.length === 0) return;
  const ajenas = [...llegaron.values()].filter(fila => !fila.deleted && !suyas.has(claveFila(fila)));
  const porNombre = agruparPor(
    ajenas.map(({ tbl, id, data }) => ({ tbl, fila: enteraDe(id, data) })),
    ({ tbl, fila }) => {
      const nombre = nombreUnico(tbl, fila);
      return nombre && `${tbl} ${nombre}`;
    },
  );
  const unidas = new Map<string, string>();
  /** Con los códigos que lo que nombra tiene en el servidor. */
  const comoAlla = ({ id, mia, ahora }: (typeof nuevas)[number]): FilaObra => {
    const citas = Object.entries(ahora).flatMap(([columna, valor]) => {
      const cita = leerCita(unidas.get(String(valor)) ?? valor);
      if (!cita || !tieneCitas(cita.tabla) || cita.resto) return [];
      const suya = en.viva(cita.tabla, cita.id);
      return [[columna, suya ? suya[comoSeLlama(cita.tabla)!] : valor]];
    });
    return enteraDe(id, { ...mia.data, ...Object.fromEntries(citas) });
  };
  for (const suya of nuevas) {
    const { tbl, id, mia } = suya;
    const fila = comoAlla(suya);
    const nombre = nombreUnico(tbl, fila);
    const iguales = (nombre && porNombre.get(`${tbl} ${nombre}`)) || [];
    // Las iguales que anotó una persona son otras tantas.
    const i = iguales.findIndex(otra => sonLaMisma(tbl, fila, otra.fila));
    if (i < 0) continue;
    const [{ fila: otra }] = iguales.splice(i, 1) as [(typeof iguales)[number]];
    const cual = claveFila({ tbl, id: otra.id });
    unidas.set(marcar(tbl, id), marcar(tbl, otra.id));
    suyas.delete(suya.clave);
    // Cada uno escribe a su manera el número de un papel.
    const escritas = (loMismo(tbl) ?? []).filter(columna => !leerCita(suya.ahora[columna]));
    // Un papel se nombra por su número.
    const numero = clave(mia.data?.numero);
    for (const [citan, campo] of numero ? quienesNombran(tbl) : [])
      for (const una of suyas.values())
        if (una.tbl === citan && clave(una.ahora[campo]) === numero)
          una.ahora[campo] = (otra as DatosSync).numero!;
    for (const columna of escritas) suya.ahora[columna] = (otra as DatosSync)[columna]!;
    suyas.set(cual, {
      ...suya,
      id: otra.id,
      clave: cual,
      mia: { ...mia, id: otra.id },
      antes: null,
      unida: true,
    });
  }
  for (const { ahora } of unidas.size > 0 ? suyas.values() : [])
    for (const [columna, valor] of Object.entries(ahora)) ahora[columna] = unidas.get(String(valor)) ?? valor;
}
