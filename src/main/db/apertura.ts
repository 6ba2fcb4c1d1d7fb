// Del archivo a la obra en memoria: qué se acepta, qué copia se guarda antes y con qué identidad queda.
import { randomUUID } from "node:crypto";
import { basename } from "node:path";
import { TABLE_NAMES, TABLES } from "@marevia/shared/catalogo";
import { causa, sha256 } from "./archivo/archivos";
import { EXT, esIdObra } from "./archivo/carpetas-respaldo";
import { FOTOS_APARTE } from "./archivo/fotos-aparte";
import { respaldoMigracion } from "./archivo/respaldo-migracion";
import { ErrorArchivo, ErrorEspacio, ErrorVersion, enMB } from "./filas/errores";
import { columnasDe, SCHEMA_VERSION } from "./filas/esquema";
import { ObraDb } from "./filas/obra-db";
import { exigirSoloDatos } from "./filas/solo-datos";
import type { BaseSql, MotorSql } from "./filas/sqlite";
import { fechaHoraLocal } from "./filas/titular";

export interface ContextoSesion {
  SQL: MotorSql;
  nodeId: string;
  appVersion: string;
  carpetaRespaldos: string;
  /** Sin él, o en cero, no hay guardado automático. */
  autoguardadoMs?: number;
  now?: () => number;
  /** En cero, el bloqueo no se renueva solo. */
  renovarLockMs?: number;
  respaldoCadaMs?: number;
  respaldosDiarios?: number;
  respaldosRotativos?: number;
}

const MSG_DANADO =
  "Abra el último respaldo desde Preferencias → Respaldos, o el original si lo tiene en otra carpeta.";

const CABECERA = "SQLite format 3\0";
export const tieneCabecera = (bytes: Uint8Array): boolean =>
  Buffer.from(bytes.subarray(0, CABECERA.length)).toString("latin1") === CABECERA;

export const errorVacio = (nombre: string): ErrorArchivo =>
  new ErrorArchivo(
    `El archivo "${nombre}" está vacío (0 bytes): pudo quedar así por una copia interrumpida o porque está en la nube y no se descargó. ${MSG_DANADO}`,
  );

export function abrirBytes(ctx: ContextoSesion, bytes: Uint8Array, archivo: string): ObraDb {
  const nombre = basename(archivo);
  if (bytes.length === 0) throw errorVacio(nombre);
  if (!tieneCabecera(bytes)) {
    throw new ErrorArchivo(
      `"${nombre}" no es una obra de Marevia válida (puede ser otro tipo de archivo con la extensión cambiada).`,
    );
  }
  let db: ObraDb;
  try {
    db = ObraDb.abrir(ctx.SQL, bytes, ctx);
  } catch (error) {
    if (error instanceof ErrorArchivo) throw error;
    if (error instanceof ErrorVersion) throw new ErrorArchivo(error.message, error);
    throw new ErrorArchivo(`El archivo "${nombre}" está dañado y no se puede abrir. ${MSG_DANADO}`, error);
  }
  if (!estaSana(db.sql)) {
    db.cerrar();
    throw new ErrorArchivo(
      `El archivo "${nombre}" está dañado (la comprobación interna encontró errores). ${MSG_DANADO}`,
    );
  }
  return db;
}

function estaSana(sql: BaseSql): boolean {
  try {
    return sql.valor("PRAGMA quick_check") === "ok";
  } catch {
    return false;
  }
}

/**
 * Antes de que la migración cambie la obra en memoria se guarda una copia verificada del original.
 * Devuelve las copias dañadas que encontró y apartó; null si no hacía falta copia.
 */
export function copiaPreviaSiHaceFalta(
  ctx: ContextoSesion,
  bytes: Uint8Array,
  archivo: string,
): string[] | null {
  const original = tieneCabecera(bytes) ? identificar(ctx.SQL, bytes, archivo) : null;
  if (!original?.migrara) return null;
  const huella = sha256(bytes);
  const { apartadas } = respaldoMigracion(
    ctx.carpetaRespaldos,
    original.obraId ?? `sin-id-${huella.slice(0, 16)}`,
    original.version,
    huella,
    bytes,
    basename(archivo, EXT),
    ctx.now?.(),
  );
  return apartadas;
}

interface Original {
  obraId: string | null;
  version: number;
  migrara: boolean;
}

/** Solo se leen sus primeras páginas: traer a memoria una obra grande otra vez tarda tanto como abrirla. */
function sinTraer(motor: MotorSql, bytes: Uint8Array, archivo: string): BaseSql {
  let sql: BaseSql | undefined;
  try {
    sql = motor.abrirArchivo(archivo);
    sql.valor("SELECT count(*) FROM sqlite_master");
    return sql;
  } catch {
    // Los bytes se dejan leer siempre; el archivo, no: puede estar en modo WAL o en la red.
    sql?.cerrar();
    return motor.abrir(bytes);
  }
}

function identificar(motor: MotorSql, bytes: Uint8Array, archivo: string): Original | null {
  let sql: BaseSql | undefined;
  try {
    sql = sinTraer(motor, bytes, archivo);
    exigirSoloDatos(sql);
    const meta = sql.fila("SELECT obra_id, schema_version FROM meta LIMIT 1");
    const valida = Number.isInteger(meta?.schema_version) && Number(meta!.schema_version) >= 0;
    const version = valida ? Number(meta!.schema_version) : 0;
    const id = valida ? meta!.obra_id : null;
    return {
      obraId: esIdObra(id) ? id : null,
      version,
      migrara: version < SCHEMA_VERSION || (version === SCHEMA_VERSION && faltanColumnas(sql)),
    };
  } catch {
    return null;
  } finally {
    sql?.cerrar();
  }
}

const faltanColumnas = (sql: BaseSql): boolean =>
  TABLE_NAMES.some(tabla => {
    const hay = new Set(columnasDe(sql, tabla));
    return TABLES[tabla].fields.some(({ key }) => !hay.has(key));
  });

export function motivoSinCopia(error: unknown): string {
  if (error instanceof ErrorEspacio) {
    return `quedan ${enMB(error.libre)} MB libres y se necesitan ${enMB(error.necesario)} MB`;
  }
  return causa(error);
}

export const avisoSinRespaldo = (error: unknown, carpeta: string): string =>
  `No se pudo crear y verificar la copia de seguridad previa a la actualización de esta obra (${motivoSinCopia(error)}). Para no arriesgar el original, se abrió en solo lectura: puede verla, imprimirla y exportarla. Para editarla, libere espacio en el disco de los respaldos (${carpeta}): vacíe la papelera, borre descargas o archivos temporales, o elimine respaldos rotativos o diarios de obras que ya no use (nunca los de cierre). Revise también que esa carpeta permita escribir y vuelva a abrir la obra.`;

export function avisoApartadas(apartadas: readonly string[]): string {
  const nombres = apartadas.map(archivo => `«${basename(archivo)}»`).join(", ");
  return `La copia previa a la migración que ya existía estaba dañada: se apartó como ${nombres} (con su huella) para diagnóstico, y se creó otra copia verificada del original antes de migrar.`;
}

/** La obra salió de una que se comparte: lo que se haga en ella no llega a los demás. */
export const DE_COMPARTIDA = "de_compartida";
/** Las fichas de equipos, las medidas de los planos y las fotos que faltan viajan con la obra; lo demás de `local` es de su vida en la nube. */
export const MEDIDAS_PLANOS = "planos_medidas";
export const EQUIPOS_HM = "equipos_hm_v1";
/** Lo que no se pudo leer, tal como estaba. */
export const EQUIPOS_HM_DANADO = `${EQUIPOS_HM}_danado`;

/** De cuándo es el respaldo del que salió la obra. Guardarla con otro nombre lo olvida. */
export const COPIA_DEL = "copia_del";
/** Va delante: un nombre largo se corta por el final. */
export const conFechaDeCopia = (nombre: string, fecha: unknown): string =>
  typeof fecha === "string" ? `Copia del ${fechaHoraLocal(fecha)} · ${nombre}` : nombre;

/** Hace de la obra otra distinta: sin enlace a la nube, ni cambios por subir, ni conflictos. */
export function independizar(db: ObraDb, obraId: string = randomUUID()): void {
  db.transaccion(() => {
    if (db.meta().cloud_obra_id) db.setLocal(DE_COMPARTIDA, "1");
    db.setMeta({ obra_id: obraId, cloud_obra_id: null, last_pull_seq: 0 });
    db.sql.guion(
      "DELETE FROM outbox; DELETE FROM por_subir; DELETE FROM sellos; DELETE FROM avisos; DELETE FROM conflictos",
    );
    const propias = [MEDIDAS_PLANOS, EQUIPOS_HM, EQUIPOS_HM_DANADO, FOTOS_APARTE, DE_COMPARTIDA];
    db.sql.ejecutar("DELETE FROM local WHERE clave NOT IN (?, ?, ?, ?, ?)", ...propias);
  });
}
