// La gestión de una obra compartida: el servidor tiene la que vale, aplica cada operación y aquí queda una copia.
import { randomUUID } from "node:crypto";
import { base64Decode, base64Encode } from "@marevia/shared/codec";
import { ErrorUsuario } from "@marevia/shared/errores";
import type { DocumentoGestion } from "@marevia/shared/gestion/modelo";
import { esTablaG, type TablaG } from "@marevia/shared/gestion/modelo-tablas";
import type { OperacionGestion } from "@marevia/shared/gestion/operaciones-borrador";
import { esRegistro, soloTexto } from "@marevia/shared/leer";
import { MSG_SIN_RED } from "@marevia/shared/nube/cliente";
import { sinVedados } from "../../db/archivos";
import type { ObraSesion } from "../../db/sesion";
import {
  guardarEvidencia,
  leerArchivoElegido,
  MAX_ARCHIVO,
  sha256DeBytes,
  TIPOS_EVIDENCIA,
  type TipoEvidencia,
} from "./evidencias";
import { anotarEventos, documentoDeTexto, leerGestion, ponerGestion } from "./servicio";

/** Lo que hace falta del servicio en la nube. */
interface ConexionGestion {
  get(ruta: string): Promise<unknown>;
  post(ruta: string, cuerpo: unknown): Promise<unknown>;
  /** Trae a la obra las filas que cambiaron en el servidor. */
  pull(): Promise<unknown>;
}
type Conectar = (sesion: ObraSesion) => ConexionGestion;

let conectar: Conectar = () => {
  throw new ErrorUsuario(MSG_SIN_RED, "red");
};
export const instalarConexionGestion = (propia: Conectar): void => void (conectar = propia);

// ——— La copia local ———

/** Deja en la obra el documento del servidor. */
function copiar(sesion: ObraSesion, recibido: unknown): DocumentoGestion {
  const texto = JSON.stringify(recibido) ?? "";
  const documento = documentoDeTexto(texto);
  if (sesion.estaCerrada) return documento;
  const local = leerGestion(sesion);
  // No con el texto recibido: al leerlo se ordena y se completa.
  if (local.revision === documento.revision && JSON.stringify(local) === JSON.stringify(documento))
    return local;
  const { db } = sesion;
  const conocidos = new Set(local.auditoria.map(({ id }) => id));
  sesion.enTransaccion(() => {
    anotarEventos(
      db,
      documento.auditoria.filter(({ id }) => !conocidos.has(id)),
    );
    db.version++;
  });
  ponerGestion(db, documento);
  sesion.emit("cambio", { tablas: [], remoto: true });
  return documento;
}

// ——— Lo que viaja ———

interface Enlace extends ConexionGestion {
  sesion: ObraSesion;
  base: string;
}

async function enlazar(sesion: ObraSesion): Promise<Enlace> {
  if (sesion.estaCerrada || sesion.soloLectura || sesion.cerrojoPerdido) {
    throw new ErrorUsuario("La obra está cerrada o en solo lectura.");
  }
  const conexion = conectar(sesion);
  const obra = encodeURIComponent(sesion.db.meta().cloud_obra_id ?? "");
  return {
    sesion,
    base: `/api/v1/obras/${obra}/gestion`,
    get: ruta => conexion.get(ruta),
    post: (ruta, cuerpo) => conexion.post(ruta, cuerpo),
    pull: () => conexion.pull(),
  };
}

const campo = (respuesta: unknown, nombre: string): unknown =>
  esRegistro(respuesta) ? respuesta[nombre] : undefined;

interface EnNube {
  id: string;
  sha256: string;
}
async function evidenciasEnNube({ get, base }: Enlace): Promise<EnNube[]> {
  const archivos = campo(await get(`${base}/evidencias`), "archivos");
  return Array.isArray(archivos) ? archivos : [];
}

/** Los datos vienen del servidor: se guardan con la misma forma que los de un archivo elegido. */
async function bajarEvidencias(enlace: Enlace): Promise<void> {
  const { sesion, base, get } = enlace;
  for (const { id, sha256 } of await evidenciasEnNube(enlace)) {
    if (sesion.estaCerrada) return;
    const local = sesion.db.sql.valor("SELECT sha256 FROM gestion_archivos WHERE id = ?", id);
    if (local === sha256) continue;
    const e = await get(`${base}/evidencias/${encodeURIComponent(id)}`);
    const bytes = base64Decode(soloTexto(campo(e, "bytes")));
    const huella = soloTexto(campo(e, "sha256"));
    const [tabla, mime] = [campo(e, "tabla"), soloTexto(campo(e, "mime"))];
    const integra =
      bytes.length <= MAX_ARCHIVO &&
      sha256DeBytes(bytes) === huella &&
      esTablaG(tabla) &&
      Object.hasOwn(TIPOS_EVIDENCIA, mime);
    if (!integra) throw new ErrorUsuario("La evidencia no coincide con su firma de integridad.");
    if (sesion.estaCerrada) return;
    guardarEvidencia(sesion, {
      id,
      tabla,
      registro: soloTexto(campo(e, "registro")),
      nombre: sinVedados(soloTexto(campo(e, "nombre")), "_"),
      mime: mime as TipoEvidencia,
      sha256: huella,
      bytes,
      fecha: soloTexto(campo(e, "fecha")),
    });
  }
}

const comandoEvidencia = (id: string, revision: number, tabla: string, registro: string, nombre: string) => ({
  id,
  revision,
  accion: "adjuntar_evidencia",
  tabla,
  datos: { id: registro, nombre },
});

async function subirEvidencias(enlace: Enlace, { auditoria, revision }: DocumentoGestion): Promise<void> {
  const { sesion, base, post } = enlace;
  const { sql } = sesion.db;
  const enNube = new Set((await evidenciasEnNube(enlace)).map(({ id }) => id));
  const adjuntas = new Set(auditoria.filter(a => a.accion === "adjuntar_evidencia").map(({ id }) => id));
  for (const [clave] of sql.listas("SELECT id FROM gestion_archivos")) {
    const id = String(clave);
    if (enNube.has(id) || !adjuntas.has(id)) continue;
    const fila = sql.fila(
      "SELECT tabla, registro, nombre, mime, bytes FROM gestion_archivos WHERE id = ?",
      id,
    )!;
    const [tabla, registro, nombre] = [fila.tabla, fila.registro, fila.nombre].map(String);
    await post(`${base}/evidencias`, {
      comando: comandoEvidencia(id, revision, tabla!, registro!, nombre!),
      nombre,
      mime: fila.mime,
      bytes: base64Encode(fila.bytes as Uint8Array),
    });
    if (sesion.estaCerrada) return;
  }
}

// ——— Las órdenes, una tras otra por sesión ———

const colas = new WeakMap<ObraSesion, Promise<unknown>>();

function enCola<R>(sesion: ObraSesion, orden: (enlace: Enlace) => Promise<R>): Promise<R> {
  const hacer = async () => orden(await enlazar(sesion));
  const propia = (colas.get(sesion) ?? Promise.resolve()).then(hacer, hacer);
  colas.set(sesion, propia);
  const terminar = () => {
    if (colas.get(sesion) === propia) colas.delete(sesion);
  };
  propia.then(terminar, terminar);
  return propia;
}

const ESCRIBEN_AVANCES: readonly string[] = ["marcar_avance", "anular_parte", "reconciliar_avance"];

export const gestionNube = {
  /** Pone la copia local al día. La primera vez sube la gestión que la obra ya tenía. */
  refrescar: (sesion: ObraSesion): Promise<DocumentoGestion> =>
    enCola(sesion, async enlace => {
      const { base, get, post } = enlace;
      let recibido = campo(await get(base), "gestion");
      recibido ??= campo(await post(`${base}/iniciar`, leerGestion(sesion)), "gestion");
      const documento = documentoDeTexto(JSON.stringify(recibido) ?? "");
      await subirEvidencias(enlace, documento);
      const copia = copiar(sesion, recibido);
      await bajarEvidencias(enlace);
      return copia;
    }),

  operar: (sesion: ObraSesion, operacion: OperacionGestion): Promise<DocumentoGestion> =>
    enCola(sesion, async ({ base, post, pull }) => {
      const documento = copiar(sesion, campo(await post(base, operacion), "gestion"));
      if (ESCRIBEN_AVANCES.includes(operacion.accion)) {
        await pull();
        sesion.emit("cambio", { tablas: [], remoto: true });
      }
      return documento;
    }),

  adjuntar: (
    sesion: ObraSesion,
    tabla: TablaG,
    registro: string,
    ruta: string,
    revision: number,
  ): Promise<{ id: string }> =>
    enCola(sesion, async enlace => {
      const { base, post } = enlace;
      const { nombre, mime, bytes } = leerArchivoElegido(ruta, "Elija una foto o PDF de hasta 10 MB.");
      const comando = comandoEvidencia(randomUUID(), revision, tabla, registro, nombre);
      const cuerpo = { comando, nombre, mime, bytes: base64Encode(bytes) };
      const respuesta = await post(`${base}/evidencias`, cuerpo);
      copiar(sesion, campo(respuesta, "gestion"));
      await bajarEvidencias(enlace);
      return { id: soloTexto(campo(respuesta, "id")) };
    }),
};
export type GestionNube = typeof gestionNube;
