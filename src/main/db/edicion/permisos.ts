// Quién cambia la obra abierta, con qué rol y con qué permisos documentados.

import type { CambioFila, LectorObra, PermisosRegla } from "@marevia/shared/base/tipos";
import { fieldOf } from "@marevia/shared/catalogo";
import { type AmbitoPermiso, reglasContractuales } from "@marevia/shared/cierres/contrato";
import {
  limiteFactoresInei,
  periodosConIndicesFijos,
  usaFactoresInei,
} from "@marevia/shared/cierres/indices";
import { ErrorReglaCierre, mesAaaamm } from "@marevia/shared/cierres/politica";
import { permisoEscritura } from "@marevia/shared/permisos/permisos-rol";
import {
  esRolObra,
  MSG_SIN_ACCESO,
  NOMBRE_ROL,
  puedeCerrar,
  type RolObra,
  SIN_ACCESO,
  tablasEditables,
} from "@marevia/shared/permisos/roles";
import { filaAJson } from "@marevia/shared/sync/filas";
import { msgOtraCuenta } from "../filas/cuenta";
import { ErrorReglaContrato, ErrorRol } from "../filas/errores";
import type { ObraDb } from "../filas/obra-db";

export interface PermisoContractual {
  doc: string;
  motivo: string;
}
/** Un permiso para una sola edición: de esos campos del proyecto o de esas tablas. */
interface PermisoAcotado extends PermisoContractual {
  campos?: readonly string[];
  tablas?: readonly string[];
}
export interface AutorCambio {
  usuario: string;
  rol: RolObra | null;
}
type FnAutor = () => { usuario?: string | null; rol?: string | null } | null | undefined;

interface EstadoSesion {
  permisos: Map<AmbitoPermiso, PermisoContractual>;
  acotados: PermisoAcotado[];
  autor?: FnAutor;
}

/** Vive lo que la obra abierta: al cerrarla terminan todos los permisos. */
const estados = new WeakMap<ObraDb, EstadoSesion>();

function estadoDe(db: ObraDb): EstadoSesion {
  let estado = estados.get(db);
  if (!estado) estados.set(db, (estado = { permisos: new Map(), acotados: [] }));
  return estado;
}

/** Una copia de la obra se edita con el mismo autor y los mismos permisos. */
export const heredarPermisos = (copia: ObraDb, db: ObraDb): void => void estados.set(copia, estadoDe(db));

export const concederPermiso = (
  db: ObraDb,
  ambito: AmbitoPermiso,
  { doc, motivo }: PermisoContractual,
): void => void estadoDe(db).permisos.set(ambito, { doc, motivo });
export const retirarPermiso = (db: ObraDb, ambito: AmbitoPermiso): void =>
  void estadoDe(db).permisos.delete(ambito);
export const permisoVigente = (db: ObraDb, ambito: AmbitoPermiso): PermisoContractual | null =>
  estadoDe(db).permisos.get(ambito) ?? null;

export function conPermisoAcotado<R>(db: ObraDb, permiso: PermisoAcotado, fn: () => R): R {
  const { acotados } = estadoDe(db);
  acotados.push(permiso);
  try {
    return fn();
  } finally {
    acotados.pop();
  }
}

/** El permiso que cubre la tabla o el campo del proyecto. */
export function permisoPara(db: ObraDb, tabla: string, campo?: string): PermisoContractual | null {
  const cubre = (p: PermisoAcotado) =>
    (tabla === "proyecto" && campo !== undefined && p.campos?.includes(campo)) || p.tablas?.includes(tabla);
  return permisoVigente(db, "parametros") ?? estadoDe(db).acotados.findLast(cubre) ?? null;
}

export const permisosDe = (db: ObraDb): PermisosRegla => ({
  para: (tabla, campo) => permisoPara(db, tabla, campo) !== null,
  formula: () => permisoVigente(db, "formula") !== null,
  indices: () => permisoVigente(db, "indices") !== null,
});

/** Los listados son los que la base de datos comparte: las reglas recuerdan lo que calculan con ellos. */
export const lectorDe = (db: ObraDb): LectorObra => ({
  listar: tabla => db.listado(tabla),
  obtener: (tabla, id) =>
    tabla === "proyecto" ? (db.listado(tabla).find(f => f.id === id) ?? null) : db.obtener(tabla, id),
  alCerrar: (tabla, per) => db.listadoAlCerrar(tabla, per),
});

// ——— Autor y rol ———

export const fijarAutor = (db: ObraDb, fn: FnAutor): void => void (estadoDe(db).autor = fn);

export function autorDe(db: ObraDb): AutorCambio {
  let autor: ReturnType<FnAutor>;
  try {
    autor = estadoDe(db).autor?.();
  } catch {}
  const rol = autor?.rol || db.rolGuardado().rol;
  return { usuario: (autor?.usuario ?? "").trim(), rol: esRolObra(rol) ? rol : null };
}

interface ContextoRol {
  rol: string | null;
  rolPendiente: boolean;
  /** La cuenta de la que es el archivo, si no es la conectada. */
  archivoDe?: string | null;
}

export function comprobarRolDeEscritura({ rol, rolPendiente, archivoDe }: ContextoRol, tabla?: string): void {
  if (rol === SIN_ACCESO) throw new ErrorRol(MSG_SIN_ACCESO, "rol_pendiente");
  if (archivoDe) throw new ErrorRol(msgOtraCuenta(archivoDe), "rol_pendiente");
  if (rolPendiente || (rol && !esRolObra(rol)))
    throw new ErrorRol(
      "Obra compartida: sin conexión con Marevia Cloud no se conoce su rol en esta obra. Queda en solo lectura hasta conectarse.",
      "rol_pendiente",
    );
  if (!esRolObra(rol)) return;
  if (rol === "lector")
    throw new ErrorRol(`El rol Lector no puede modificar ${tabla ? "esta tabla" : "la obra"}.`);
  if (!tabla) return;
  if (tabla === "cierres" && !puedeCerrar(rol))
    throw new ErrorRol(`El rol ${NOMBRE_ROL[rol]} no puede cerrar ni reabrir períodos.`);
  if (!(tablasEditables(rol) as string[]).includes(tabla))
    throw new ErrorRol(`El rol ${NOMBRE_ROL[rol]} no puede modificar esta tabla.`);
}

export function verificarRol(db: ObraDb, tabla: string, cambios: readonly CambioFila[]): void {
  const { rol, pendiente } = db.rolGuardado();
  comprobarRolDeEscritura({ rol, rolPendiente: pendiente });
  if (!esRolObra(rol) || puedeCerrar(rol)) return;
  const contratoAprobado = tabla === "proyecto" ? db.contar("contrato") > 0 : undefined;
  for (const cambio of cambios) {
    const antes = cambio.antes && filaAJson(cambio.antes);
    const despues = cambio.despues && filaAJson(cambio.despues);
    if (JSON.stringify(antes) === JSON.stringify(despues)) continue;
    const deleted = despues ? 0 : 1;
    const permiso = permisoEscritura(rol, { tbl: tabla, antes, despues, deleted, contratoAprobado });
    if (!permiso.ok) throw new ErrorReglaContrato(permiso.motivo);
  }
}

/** Si el rol de este equipo puede escribir filas en la tabla, y no solo un campo de las que hay. */
export const editables = (db: ObraDb): ((tabla: string) => boolean) => {
  const { rol } = db.rolGuardado();
  if (!esRolObra(rol)) return () => true;
  const suyas: readonly string[] = tablasEditables(rol);
  // De los adjuntos depende a qué fila van.
  return tabla =>
    suyas.includes(tabla) &&
    (tabla === "adjuntos" || permisoEscritura(rol, { tbl: tabla, despues: {}, deleted: 0 }).ok);
};

// ——— Reglas compartidas ———

/** Corre una regla compartida y da a su rechazo el código que reconoce la página. */
export function conErrorLocal<R>(fn: () => R, aErrorPeriodo: (mensaje: string, falta?: string) => Error): R {
  try {
    return fn();
  } catch (error) {
    if (!(error instanceof ErrorReglaCierre)) throw error;
    throw error.tipo === "periodo"
      ? aErrorPeriodo(error.message, error.falta)
      : new ErrorReglaContrato(error.message);
  }
}

export function verificarReglasContractuales(
  db: ObraDb,
  tabla: string,
  cambios: readonly CambioFila[],
  permisos: PermisosRegla = permisosDe(db),
): void {
  conErrorLocal(
    () =>
      reglasContractuales(lectorDe(db), tabla, cambios, permisos, {
        etiqueta: campo => fieldOf(tabla, campo)?.label,
      }),
    mensaje => new ErrorReglaContrato(mensaje),
  );
}

export const indiceProtegido = (db: ObraDb, per: number): boolean =>
  !permisoVigente(db, "indices") && periodosConIndicesFijos(lectorDe(db)).has(per);

export function factorIneiProtegido(db: ObraDb, mes: unknown): boolean {
  const lector = lectorDe(db);
  if (permisoVigente(db, "indices") || !usaFactoresInei(lector)) return false;
  const limite = limiteFactoresInei(lector);
  return limite !== null && (mesAaaamm(mes) ?? 0) <= limite.mes;
}
