// Quien escribe otra cosa donde había perdido algo ya decidió: eso deja la lista de lo perdido, y vuelve si lo deshace.

import { aprobadasJuntas } from "@marevia/shared/nube/combinar";
import { cambiadas, filaAJson } from "@marevia/shared/sync/filas";
import type { CambioFila, FilaObra } from "@marevia/shared/tipos";
import { tablaSustentoDe } from "../../common/schema/index";
import type { ObraDb } from "../db/obra-db";
import type { ConflictoResuelto } from "../db/remotas";
import { conDecididas, esDeFilas, filaAbierta, filaQueRecibe, REDACCIONES, versionesDe } from "./lo-perdido";
import { MOTIVO_REPETIDA } from "./repetidas";

export function decidirPerdidas(db: ObraDb, cambios: readonly CambioFila[]): ConflictoResuelto[] {
  const porFila = new Map(cambios.map(cambio => [`${cambio.tbl} ${cambio.id}`, cambio]));
  const resueltos = db.conflictos().flatMap(antes => {
    const { tbl, row_id, origen } = antes;
    const suyo = porFila.get(`${tbl} ${row_id}`);
    if (!suyo && origen !== MOTIVO_REPETIDA) return [];
    const versiones = versionesDe(db, antes);
    // De la que dos crearon a la vez pudo quedar la del otro.
    const cambio = suyo ?? porFila.get(`${tbl} ${filaQueRecibe(db, antes, versiones)?.id}`);
    if (!cambio?.antes || versiones.pierde.borrada) return [];
    const [escribio, { difieren, pierde }] = [escritas(db, cambio, cambio.antes), versiones];
    // De lo aprobado que se ve junto, quien cambia una parte tenía a la vista las demás.
    const juntas = aprobadasJuntas({ tbl, data: pierde }, { tbl, data: filaAJson(cambio.antes) });
    const conJuntas = escribio.some(columna => juntas.includes(columna)) ? juntas : [];
    const decididas = difieren.filter(columna => [...escribio, ...conJuntas].includes(columna));
    return decididas.length > 0 ? { antes, despues: conDecididas(antes, decididas) } : [];
  });
  for (const { despues } of resueltos) db.reponerConflicto(despues);
  return resueltos;
}

/** Lo que escribió quien tenía a la vista lo que quedó, y no la suma de una planilla ni un texto en que caben los dos. */
function escritas(db: ObraDb, { tbl, id, despues }: CambioFila, antes: FilaObra): string[] {
  const [previa, nueva] = [antes, despues].map(fila => fila && filaAbierta(tbl, fila));
  const planilla = tablaSustentoDe(tbl);
  const suma = planilla && db.listarDonde(planilla, "reg", id).length > 0;
  return (nueva ? cambiadas(previa!, nueva) : Object.keys(previa!)).filter(
    columna =>
      db.sinVer.seVeia(tbl, id, columna, previa!) &&
      !(suma && columna === "cant") &&
      !esDeFilas(tbl, columna) &&
      !REDACCIONES[tbl]?.includes(columna),
  );
}
