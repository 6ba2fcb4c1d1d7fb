// Las fotos y los documentos de la gestión, entre este equipo y el servidor.
import { base64Decode, base64Encode } from "@marevia/shared/base/codec";
import { ErrorUsuario, mensajeDe } from "@marevia/shared/base/errores";
import { soloTexto } from "@marevia/shared/base/leer";
import { type DocumentoGestion, deId } from "@marevia/shared/gestion/modelo";
import { esTablaG, NOMBRES_G, type TablaG } from "@marevia/shared/gestion/modelo-tablas";
import type { OperacionGestion } from "@marevia/shared/gestion/operaciones-borrador";
import { permisoGestion } from "@marevia/shared/gestion/permisos";
import { ApiError } from "@marevia/shared/nube/cliente";
import { sinVedados } from "../../db/archivo/archivos";
import {
  guardarEvidencia,
  MAX_ARCHIVO,
  sha256DeBytes,
  TIPOS_EVIDENCIA,
  type TipoEvidencia,
} from "./evidencias";
import { campo, type Enlace, MSG_SIN_GESTION } from "./nube-enlace";

/** El código del error cuando los registros están al día y falta pasar alguna evidencia. */
export const FALTAN_EVIDENCIAS = "evidencias";
const A_LA_VISTA = 5;

/** Las que no pasaron: cuál es cada una y por qué. */
export class Faltantes {
  readonly #cuales: string[] = [];
  #motivo = "";

  /** Una no detiene a las demás. Sin conexión, o si la obra ya es otra, no pasaría ninguna. */
  anotar(error: unknown, cual: string, tabla: unknown, registro = ""): void {
    const suya = error instanceof ErrorUsuario && error.codigo !== "sin_obra";
    if (!suya || (error instanceof ApiError && error.status === 0)) throw error;
    const lista = esTablaG(tabla) ? NOMBRES_G[tabla].pantalla : "";
    const donde = [lista, registro].filter(Boolean).join(" ");
    this.#cuales.push(donde ? `${cual} (${donde})` : cual);
    this.#motivo ||= mensajeDe(error);
  }

  exigirNinguna(): void {
    const cuales = this.#cuales.slice(0, A_LA_VISTA);
    if (cuales.length === 0) return;
    const otras = this.#cuales.length - cuales.length;
    if (otras > 0) cuales.push(`y ${otras} más`);
    throw new ErrorUsuario(
      `Los registros de gestión de obra están al día, pero falta pasar evidencias: ${cuales.join(", ")}. ${this.#motivo}`,
      FALTAN_EVIDENCIAS,
    );
  }
}

interface EnNube {
  id: string;
  sha256: string;
}
export async function evidenciasEnNube({ get, base }: Enlace): Promise<readonly EnNube[]> {
  const archivos = campo(await get(`${base}/evidencias`), "archivos");
  if (!Array.isArray(archivos)) throw new ErrorUsuario(MSG_SIN_GESTION, "servidor");
  return archivos;
}

/**
 * La trae si falta, y dice si llegó. Los datos vienen del servidor: se guardan con la misma forma que los de un archivo
 * elegido.
 */
async function bajarEvidencia({ sesion, base, get }: Enlace, { id, sha256 }: EnNube): Promise<boolean> {
  if (sesion.estaCerrada) return false;
  const local = sesion.db.sql.valor(
    "SELECT sha256 FROM gestion_archivos WHERE id = ? AND length(bytes) > 0",
    id,
  );
  if (local === sha256) return false;
  const e = await get(`${base}/evidencias/${encodeURIComponent(id)}`);
  const bytes = base64Decode(soloTexto(campo(e, "bytes")));
  const huella = soloTexto(campo(e, "sha256"));
  const [tabla, mime] = [campo(e, "tabla"), soloTexto(campo(e, "mime"))];
  const integra =
    bytes.length <= MAX_ARCHIVO &&
    sha256DeBytes(bytes) === huella &&
    esTablaG(tabla) &&
    Object.hasOwn(TIPOS_EVIDENCIA, mime);
  const nombre = sinVedados(soloTexto(campo(e, "nombre")), "_");
  if (!integra) {
    throw new ErrorUsuario(
      `En el servidor, «${nombre}» no coincide con su firma de integridad: avise a quien lo administra.`,
    );
  }
  if (sesion.estaCerrada) return false;
  guardarEvidencia(sesion, {
    id,
    tabla,
    registro: soloTexto(campo(e, "registro")),
    nombre,
    mime: mime as TipoEvidencia,
    sha256: huella,
    bytes,
    fecha: soloTexto(campo(e, "fecha")),
  });
  return true;
}

export async function bajarEvidencias(
  enlace: Enlace,
  { auditoria }: DocumentoGestion,
  enNube: readonly EnNube[],
  faltantes: Faltantes,
): Promise<void> {
  const { sesion } = enlace;
  let llegaron = false;
  try {
    for (const una of enNube) {
      try {
        if (await bajarEvidencia(enlace, una)) llegaron = true;
      } catch (error) {
        const { autor = "otra persona", detalle } = auditoria.find(({ id }) => id === una.id) ?? {};
        faltantes.anotar(error, `una de ${autor}`, detalle);
      }
    }
  } finally {
    if (llegaron && !sesion.estaCerrada) sesion.emit("cambio", { tablas: [], remoto: true });
  }
}

export const comandoEvidencia = (
  id: string,
  revision: number,
  tabla: TablaG,
  registro: string,
  nombre: string,
): OperacionGestion => ({
  id,
  revision,
  accion: "adjuntar_evidencia",
  tabla,
  datos: { id: registro, nombre },
});

/** Dice si alguna llevó también su constancia: la gestión de la nube ya no es esta. */
export async function subirEvidencias(
  { sesion, base, post }: Enlace,
  copia: DocumentoGestion,
  yaEstan: readonly EnNube[],
  faltantes: Faltantes,
): Promise<boolean> {
  const { sql } = sesion.db;
  if (sesion.estaCerrada || permisoGestion(sesion.db.rolGuardado().rol, "adjuntar_evidencia")) return false;
  let { revision } = copia;
  const enNube = new Set(yaEstan.map(({ id }) => id));
  const adjuntas = new Set(
    copia.auditoria.filter(a => a.accion === "adjuntar_evidencia").map(({ id }) => id),
  );
  // Uno vacío es el que faltó al abrir un respaldo.
  const aqui =
    "SELECT id, tabla, registro, length(bytes) AS pesa FROM gestion_archivos WHERE pesa > 0 ORDER BY pesa";
  /** La que no entró por su tamaño: las más pesadas no se envían para nada. */
  let noCabe: { pesa: number; error: unknown } | undefined;
  for (const [id, tabla, registro, pesa] of sql.listas(aqui) as [string, TablaG, string, number][]) {
    const suyo = deId<{ id: string; codigo?: string }>(copia[tabla], registro);
    // Un respaldo del servidor pudo llevarse la constancia y dejar aquí el archivo.
    if (enNube.has(id) || !(adjuntas.has(id) || suyo)) continue;
    const fila = sql.fila("SELECT nombre, mime, bytes FROM gestion_archivos WHERE id = ?", id)!;
    const nombre = String(fila.nombre);
    try {
      if (noCabe && pesa > noCabe.pesa) throw noCabe.error;
      const respuesta = await post(`${base}/evidencias`, {
        comando: comandoEvidencia(id, revision, tabla, registro, nombre),
        nombre,
        mime: fila.mime,
        bytes: base64Encode(fila.bytes as Uint8Array),
      });
      const subida = campo(campo(respuesta, "gestion"), "revision");
      if (typeof subida !== "number") throw new ErrorUsuario(MSG_SIN_GESTION, "servidor");
      revision = subida;
    } catch (error) {
      faltantes.anotar(error, `«${nombre}»`, tabla, suyo?.codigo);
      if (error instanceof ApiError && error.status === 413) noCabe ??= { pesa, error };
    }
    if (sesion.estaCerrada) return false;
  }
  return revision !== copia.revision;
}
