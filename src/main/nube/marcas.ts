// Las casillas de un trámite viajan juntas en una columna: si dos personas marcan a la vez casillas distintas, quedan las de
// ambas.
import { esRegistro, texto } from "@marevia/shared/leer";
import { cambiadas } from "@marevia/shared/sync/filas";
import type { ObraDb } from "../db/obra-db";
import type { FilaConflicto } from "../db/remotas";
import { DE_SISTEMA, filaDeHoy, leerVersiones, RECHAZADA, type Versiones } from "./lo-perdido";
import { editables } from "./repetidas";

const COLUMNA = "checklist";
const TABLAS = ["val_estado", "sup_informe"] as const;

function marcasDe(guardadas: unknown): Readonly<Record<string, unknown>> {
  try {
    const marcas: unknown = JSON.parse(texto(guardadas));
    return esRegistro(marcas) ? marcas : {};
  } catch {
    return {};
  }
}

/** De las casillas de un trámite se perdieron solo las discutidas: las demás están como hoy. */
export function sobreLasDeHoy(db: ObraDb, { tbl, row_id }: FilaConflicto, versiones: Versiones): Versiones {
  const { gana, pierde, difieren } = versiones;
  const tabla = TABLAS.find(una => una === tbl);
  const fila = tabla && difieren.includes(COLUMNA) && filaDeHoy(db, tabla, row_id, pierde);
  if (!fila) return versiones;
  const [ganaron, suyas, hoy] = [gana, pierde, fila].map(version => marcasDe(version[COLUMNA]));
  const perdidas = Object.entries(suyas!).filter(([casilla, marcada]) => !!ganaron![casilla] !== !!marcada);
  const todas = { ...hoy, ...Object.fromEntries(perdidas) };
  return { ...versiones, pierde: { ...pierde, [COLUMNA]: JSON.stringify(todas) } };
}

/** Devuelve las tablas que cambió. */
export function juntarMarcas(db: ObraDb): string[] {
  const puede = editables(db);
  const cambiaron = new Set<string>();
  for (const conflicto of db.conflictos()) {
    const tabla = TABLAS.find(una => una === conflicto.tbl);
    if (!tabla || !puede(tabla) || conflicto.origen?.startsWith(RECHAZADA)) continue;
    const [gana, pierde] = leerVersiones(conflicto);
    const fila = filaDeHoy(db, tabla, conflicto.row_id, pierde);
    if (!fila || gana.borrada || pierde.borrada) continue;
    const [ganaron, suyas, hoy] = [gana, pierde, fila].map(version => marcasDe(version[COLUMNA]));
    const solas = Object.entries(suyas!).filter(([casilla]) => !Object.hasOwn(ganaron!, casilla));
    if (solas.length === 0) continue;
    if (solas.some(([casilla]) => !Object.hasOwn(hoy!, casilla))) {
      const juntas = { ...Object.fromEntries(solas), ...hoy };
      db.escribir(tabla, { id: fila.id, [COLUMNA]: JSON.stringify(juntas) });
      cambiaron.add(tabla);
    }
    const discutidas = Object.keys(suyas!).some(
      casilla => Object.hasOwn(ganaron!, casilla) && ganaron![casilla] !== suyas![casilla],
    );
    const otras = cambiadas(gana, pierde).some(columna => columna !== COLUMNA && !DE_SISTEMA.has(columna));
    if (!discutidas && !otras) db.olvidarConflicto(conflicto.id);
  }
  return [...cambiaron];
}
