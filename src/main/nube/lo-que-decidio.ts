// Quien escribe otra cosa donde había perdido algo ya decidió: eso deja la lista de lo perdido, y vuelve si lo deshace.
import { cambiadas } from "@marevia/shared/sync/filas";
import type { CambioFila, FilaObra } from "@marevia/shared/tipos";
import type { ObraDb } from "../db/obra-db";
import type { ConflictoResuelto, FilaConflicto } from "../db/remotas";
import { quienesSiguieron } from "../db/seguir-codigos";
import { tablaSustentoDe } from "../db/vias-edicion";
import {
  conDecididas,
  esDeFilas,
  filaAbierta,
  filaQueRecibe,
  REDACCIONES,
  type Versiones,
  versionesDe,
} from "./lo-perdido";

export function decidirPerdidas(db: ObraDb, cambios: readonly CambioFila[]): ConflictoResuelto[] {
  const tablas = new Set(cambios.map(({ tbl }) => tbl));
  const conflictos = db.conflictos().filter(({ tbl }) => tablas.has(tbl));
  if (conflictos.length === 0) return [];
  const siguieron = quienesSiguieron(cambios);
  const porFila = new Map(cambios.map(cambio => [`${cambio.tbl} ${cambio.id}`, cambio]));
  const resueltos = conflictos.flatMap(antes => {
    const versiones = versionesDe(db, antes);
    const cambio = porFila.get(`${antes.tbl} ${dondeSeVe(db, antes, versiones)}`);
    if (!cambio?.antes || versiones.pierde.borrada) return [];
    const solas = siguieron(cambio);
    const decididas = escritas(db, cambio, cambio.antes).filter(
      columna => versiones.difieren.includes(columna) && !solas.includes(columna),
    );
    return decididas.length > 0 ? { antes, despues: conDecididas(antes, decididas) } : [];
  });
  for (const { despues } of resueltos) db.reponerConflicto(despues);
  return resueltos;
}

/** De la fila que dos crearon a la vez pudo quedar la del otro. */
const dondeSeVe = (db: ObraDb, conflicto: FilaConflicto, versiones: Versiones): string =>
  db.obtener(conflicto.tbl, conflicto.row_id)
    ? conflicto.row_id
    : (filaQueRecibe(db, conflicto, versiones)?.id ?? conflicto.row_id);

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
