// Una obra al día con la nube: sube, baja, y deja en ella el rol y una sola fila por clave.
import { ApiError, type NubeClient } from "@marevia/shared/nube/cliente";
import { type ResultadoSync, SyncClient } from "@marevia/shared/nube/sincronizar";
import { SCHEMA_VERSION } from "../db/esquema";
import type { ObraDb } from "../db/obra-db";
import { crearAlmacen } from "./almacen";
import { quitarRepetidas } from "./repetidas";

const DIAS_BORRADAS = 30;

const clienteDe = (nube: NubeClient, db: ObraDb, exigirAbierta?: () => void) =>
  new SyncClient(nube, db.meta().cloud_obra_id ?? "", crearAlmacen(db, exigirAbierta), SCHEMA_VERSION);

export async function sincronizarObra(
  nube: NubeClient,
  db: ObraDb,
  exigirAbierta: () => void,
): Promise<ResultadoSync> {
  try {
    let resultado = await clienteDe(nube, db, exigirAbierta).sincronizar();
    fijarRol(db, resultado.rol);
    const repetidas = quitarRepetidas(db, resultado.tablas);
    if (repetidas.length > 0) {
      const { tablas, rechazos } = await clienteDe(nube, db, exigirAbierta).sincronizar();
      resultado = {
        ...resultado,
        tablas: new Set([...resultado.tablas, ...repetidas, ...tablas]),
        rechazos: [...resultado.rechazos, ...rechazos],
      };
    }
    if (db.contarPendientes() === 0) db.purgarBorradasAntiguas(DIAS_BORRADAS, true);
    return resultado;
  } catch (error) {
    if (error instanceof ApiError && error.codigo === "sin_acceso") {
      exigirAbierta();
      fijarRol(db, null);
    }
    throw error;
  }
}

/** Llena una base recién creada con la obra de la nube. */
export async function bajarObra(nube: NubeClient, db: ObraDb): Promise<void> {
  fijarRol(db, (await clienteDe(nube, db).pull()).rol);
  db.limpiarOutbox(Number.MAX_SAFE_INTEGER);
}

/** Sin rol, la obra queda en solo lectura. */
export function fijarRol(db: ObraDb, rol: string | null): void {
  if (db.getLocal("rol_nube") === (rol || null)) return;
  db.setLocal("rol_nube", rol || null);
  db.version++;
}
