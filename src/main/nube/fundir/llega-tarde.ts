// El servidor volvió a un respaldo y olvidó un cierre: lo que otro escribió entre tanto vale si se admitiría escribirlo ahora.

import { texto } from "@marevia/shared/base/leer";
import type { FilaObra, LectorObra } from "@marevia/shared/base/tipos";
import { sustentadaPor } from "@marevia/shared/catalogo";
import { rechazoDeCierre } from "@marevia/shared/cierres/contrato";
import { periodosConCierre } from "@marevia/shared/cierres/politica";
import { esDelCierre } from "@marevia/shared/cierres/reapertura";
import { claveFila, type FilaNube } from "@marevia/shared/nube/formato";
import { cambiadas, jsonAFila } from "@marevia/shared/sync/filas";
import { lectorDe } from "../../db/edicion/permisos";
import { avanceProtegido } from "../../db/edicion/reglas";
import type { Pendiente } from "../../db/filas/cola";
import type { ObraDb } from "../../db/filas/obra-db";
import { sonIguales } from "./trenzar";

/** Otro la quiere como estaba en el servidor, que olvidó lo que aquí siguió. */
export const laReafirma = ({ clase, base }: Pendiente, aqui: FilaNube | null, llega: FilaNube): boolean =>
  (clase === "entera" || !!aqui?.deleted) && !!base && llega.hlc !== base.hlc && sonIguales(base, llega);

/** Con la obra todavía como está aquí. */
export function llegaTarde(
  db: ObraDb,
  llegan: readonly FilaNube[],
  pendientes: readonly Pendiente[],
): ReadonlySet<string> {
  const olvidado = ({ tbl, id, clase }: Pendiente) =>
    tbl === "cierres" && clase === "entera" && !!db.obtener(tbl, id);
  if (!pendientes.some(olvidado)) return new Set();
  const esperan = new Map(pendientes.map(una => [claveFila(una), una]));
  // El cierre que todavía no subió se juzga con lo que llega, y no al revés.
  const deAqui = lectorDe(db);
  const cierres = deAqui
    .listar("cierres")
    .filter(({ id }) => esperan.get(claveFila({ tbl: "cierres", id }))?.clase !== "nueva");
  const lector: LectorObra = {
    ...deAqui,
    listar: tabla => (tabla === "cierres" ? cierres : deAqui.listar(tabla)),
  };
  const notas = llegan.flatMap(({ tbl, data }) => (tbl === "registro" && data ? [data] : []));
  const tarde = llegan.filter(fila => {
    const { tbl, id, data } = fila;
    if (esDelCierre(tbl) || tbl === "registro") return false;
    const cual = claveFila(fila);
    const aqui = db.filaNube(tbl, id);
    const espera = esperan.get(cual);
    // La que el servidor olvidó se conocía como está aquí.
    const base = (espera && !laReafirma(espera, aqui, fila) && espera.base) || aqui;
    if (sonIguales(base, fila)) return false;
    const antes = db.obtener(tbl, id) as FilaObra | null;
    const suyas = cambiadas(base?.deleted ? null : base?.data, data).map(una => [una, data?.[una] ?? null]);
    const despues = fila.deleted
      ? null
      : ({ ...(antes ?? jsonAFila(data ?? {})), ...jsonAFila(Object.fromEntries(suyas)), id } as FilaObra);
    return rechazoDeCierre(lector, { tbl, id, antes, despues }, notas) !== null;
  });
  // La planilla va con lo que mide.
  const duenos = new Set(tarde.map(({ tbl, id }) => `${tbl} ${id}`));
  const cerrados = periodosConCierre(lector);
  const suyas = llegan.filter(({ tbl, id, data }) => {
    const dueno = sustentadaPor(tbl);
    const reg = texto(data?.reg ?? db.obtenerDb(tbl, id)?.reg);
    const avance = dueno === "avances" && db.obtener(dueno, reg);
    return dueno && (duenos.has(`${dueno} ${reg}`) || (avance && avanceProtegido(db, avance, cerrados)));
  });
  return new Set([...tarde, ...suyas].map(claveFila));
}
