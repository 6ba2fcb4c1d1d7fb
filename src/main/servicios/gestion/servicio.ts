// La gestión de la obra abierta: su documento vive en memoria y se escribe cuando sale la imagen de la obra.
import { createHash } from "node:crypto";
import { ErrorUsuario } from "@marevia/shared/base/errores";
import { esRegistro } from "@marevia/shared/base/leer";
import { CON_AVANCES, contextoDeObra, prepararAvance } from "@marevia/shared/gestion/avances";
import {
  type DocumentoGestion,
  fijar,
  gestionVacia,
  LIMITES_G,
  migrarGestion,
  operacionHecha,
} from "@marevia/shared/gestion/modelo";
import { esFecha } from "@marevia/shared/gestion/modelo-lectores";
import { TABLAS_G } from "@marevia/shared/gestion/modelo-tablas";
import { anotarTamano, aplicarGestion } from "@marevia/shared/gestion/operaciones";
import type { ContextoGestion, OperacionGestion } from "@marevia/shared/gestion/operaciones-borrador";
import { hoyGestion } from "@marevia/shared/texto/hora-local";
import { lectorDe } from "../../db/edicion/permisos";
import type { ObraDb } from "../../db/filas/obra-db";
import type { ObraSesion } from "../../db/sesion";
import { conVersionPrograma } from "./servicio-programa";

interface EnMemoria {
  documento: DocumentoGestion;
  /** De un documento que la obra todavía no guarda: la fecha con que empieza su calendario. */
  inicio?: string;
}
const enMemoria = new WeakMap<ObraDb, EnMemoria>();

type ConDb = Pick<ObraSesion, "db">;

// ——— Leer ———

/** El documento de un texto guardado, para mirarlo y soltarlo: sin fijar. */
export function leerDocumento(guardado: unknown): DocumentoGestion {
  if (typeof guardado !== "string" || guardado.length > LIMITES_G.caracteres) {
    throw new ErrorUsuario("El registro de gestión no es válido. Restaure una copia verificada.");
  }
  let g: unknown;
  try {
    g = JSON.parse(guardado);
  } catch {
    throw new ErrorUsuario("El registro de gestión no es válido. Restaure una copia verificada.");
  }
  const listas = [...TABLAS_G, "movimientos", "auditoria"];
  const compatible =
    esRegistro(g) &&
    g.version === 1 &&
    Number.isInteger(g.revision) &&
    esRegistro(g.config) &&
    listas.every(lista => Array.isArray(g[lista]));
  if (!compatible) throw new ErrorUsuario("El formato de gestión no es compatible.");
  // Con lo que falte de una versión anterior, y siempre en el mismo orden: así se comparan dos copias.
  return migrarGestion({ ...gestionVacia(), ...(g as Partial<DocumentoGestion>) });
}

export const documentoDeTexto = (guardado: unknown): DocumentoGestion => {
  const documento = fijar(leerDocumento(guardado));
  anotarTamano(documento, String(guardado).length);
  return documento;
};

/** Las que se cierran sin haber podido recibir antes lo que otros registraron. */
const sinLoDeOtros = new WeakSet<ObraSesion>();
export const anotarSiRecibio = (sesion: ObraSesion, recibio: boolean): unknown =>
  recibio ? sinLoDeOtros.delete(sesion) : sinLoDeOtros.add(sesion);
export const tieneLoDeTodos = (sesion: ObraSesion): boolean => !sinLoDeOtros.has(sesion);

/** Uno vacío mientras la obra no tenga gestión. Falla si el guardado está dañado. */
export function leerGestion({ db }: ConDb): DocumentoGestion {
  const previo = enMemoria.get(db);
  if (previo && previo.inicio === undefined) return previo.documento;
  const guardado = previo ? undefined : db.sql.valor("SELECT documento FROM gestion_estado WHERE id = 1");
  if (guardado !== undefined) {
    const documento = documentoDeTexto(guardado);
    enMemoria.set(db, { documento });
    return documento;
  }
  const deObra = db.listado("proyecto")[0]?.inicio;
  const inicio = esFecha(deObra) ? deObra : hoyGestion();
  if (previo?.inicio === inicio) return previo.documento;
  const documento = fijar(gestionVacia(inicio));
  anotarTamano(documento, JSON.stringify(documento).length);
  enMemoria.set(db, { documento, inicio });
  return documento;
}

// ——— Escribir ———

function volcar({ sql }: ObraDb, documento: DocumentoGestion): void {
  sql.ejecutar(
    `INSERT INTO gestion_estado (id, documento, revision) VALUES (1, ?, ?)
     ON CONFLICT (id) DO UPDATE SET documento = excluded.documento, revision = excluded.revision`,
    JSON.stringify(documento),
    documento.revision,
  );
}

/** Deja el documento como el de la obra. Va después de la transacción que escribió lo demás. */
export function ponerGestion(db: ObraDb, documento: DocumentoGestion): void {
  enMemoria.set(db, { documento });
  let escrito = false;
  db.antesDeExportar = () => {
    // Una transacción deshecha pudo llevarse lo escrito.
    const guardada = db.sql.valor("SELECT revision FROM gestion_estado WHERE id = 1");
    if (!escrito || guardada !== documento.revision) volcar(db, documento);
    escrito = true;
  };
}

const CASI_LLENA = 850_000_000;

/**
 * En una obra que llega al tamaño máximo se escribe ya, dentro de la operación: si no cabe, se niega ella y no
 * el guardado.
 */
function reservarLugar(db: ObraDb, documento: DocumentoGestion): void {
  const [paginas, bytes] = ["page_count", "page_size"].map(dato => Number(db.sql.valor(`PRAGMA ${dato}`)));
  if (paginas! * bytes! > CASI_LLENA) volcar(db, documento);
}

export const anotarEventos = (db: ObraDb, eventos: DocumentoGestion["auditoria"]): void => {
  for (const { id, fecha, autor, accion, huella } of eventos) {
    db.sql.ejecutar(
      "INSERT INTO gestion_eventos (id, fecha, autor, accion, huella) VALUES (?, ?, ?, ?, ?) ON CONFLICT (id) DO NOTHING",
      id,
      fecha,
      autor,
      accion,
      huella,
    );
  }
};

const LARGO_PLAN = 1_500_000;
const LARGO_OPERACION = 100_000;

function exigirLargo({ accion, ...resto }: OperacionGestion): void {
  const conPlan = accion === "planificar" || accion === "revertir_planificacion";
  // Las líneas base que trae un plan importado ya las limita el documento.
  const datos = { ...resto.datos, lineasBaseAgregar: undefined };
  if (JSON.stringify({ ...resto, accion, datos }).length > (conPlan ? LARGO_PLAN : LARGO_OPERACION)) {
    throw new ErrorUsuario("La operación es demasiado extensa.");
  }
}

const huellaOperacion = ({ accion, tabla, datos }: OperacionGestion): string =>
  createHash("sha256").update(JSON.stringify({ accion, tabla, datos })).digest("hex");

export interface OpcionesGestion {
  /** Fecha y hora en UTC; la de este momento si falta. */
  ahora?: string;
  hoy?: string;
  /** La fila de Avances que ya tiene lo del parte: se vincula en vez de escribir otra. */
  avance?: ContextoGestion["avance"];
  /** Lo último de la transacción: si falla, no queda nada de la operación. */
  alFinal?: () => void;
}

/** El documento nuevo, o el mismo si la operación ya se había aplicado. */
export function ejecutarGestion(
  sesion: ObraSesion,
  pedida: OperacionGestion,
  autor: string,
  { ahora = new Date().toISOString(), hoy = hoyGestion(), avance: previa, alFinal }: OpcionesGestion = {},
): DocumentoGestion {
  const { db } = sesion;
  if (sesion.soloLectura || sesion.cerrojoPerdido) throw new ErrorUsuario("La obra está en solo lectura.");
  const operacion = conVersionPrograma(sesion, pedida);
  exigirLargo(operacion);
  const previo = leerGestion(sesion);
  const lector = lectorDe(db);
  const escribir = () =>
    sesion.edicionesJuntas(() => {
      const repetida = !!operacionHecha(previo.auditoria, operacion.id);
      const avance = previa
        ? { contexto: { avance: previa } }
        : repetida
          ? {}
          : prepararAvance(lector, previo, operacion, autor);
      const contexto: ContextoGestion = {
        autor,
        ahora,
        hoy,
        huella: huellaOperacion(operacion),
        ...contextoDeObra(lector),
        ...avance.contexto,
      };
      const nuevo = aplicarGestion(previo, operacion, contexto);
      if (nuevo === previo) return previo;
      const cambio = avance.alFinal?.();
      if (cambio && "escribir" in cambio) sesion.guardarFilas("avances", [cambio.escribir]);
      if (cambio && "borrar" in cambio) sesion.borrarFilas("avances", [cambio.borrar]);
      anotarEventos(db, nuevo.auditoria.slice(-1));
      alFinal?.();
      reservarLugar(db, nuevo);
      db.version++;
      return nuevo;
    });
  // Un registro de obra no toca ninguna grilla: lo que se deshace en ellas sigue ahí. Con Avances podría chocar.
  const documento = CON_AVANCES.includes(operacion.accion) ? sesion.operacion(escribir) : escribir();
  if (documento !== previo) ponerGestion(db, documento);
  sesion.emit("cambio", { tablas: [] });
  return documento;
}
