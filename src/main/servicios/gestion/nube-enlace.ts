// Con qué habla con su servidor la gestión de una obra compartida.
import { ErrorUsuario } from "@marevia/shared/base/errores";
import { esRegistro } from "@marevia/shared/base/leer";
import { MSG_SIN_RED } from "@marevia/shared/nube/cliente";
import type { ObraSesion } from "../../db/sesion";

/** Lo que hace falta del servicio en la nube. */
interface ConexionGestion {
  get(ruta: string): Promise<unknown>;
  post(ruta: string, cuerpo: unknown): Promise<unknown>;
  /** Trae a la obra las filas que cambiaron en el servidor. */
  pull(): Promise<unknown>;
  /** Se lo dice a quien tiene la obra abierta. */
  avisar(texto: string): void;
}

export const MSG_SIN_GESTION =
  "El servidor no respondió con la gestión de la obra. La de este equipo sigue como estaba; intente de nuevo.";

/** Quien registra algo espera la respuesta del servidor. */
export const ESPERA_GESTION_MS = 15_000;
export const MSG_TARDA = "La nube tarda en responder.";

type Conectar = (sesion: ObraSesion) => ConexionGestion;

let conectar: Conectar = () => {
  throw new ErrorUsuario(MSG_SIN_RED, "red");
};
export const instalarConexionGestion = (propia: Conectar): void => void (conectar = propia);

export interface Enlace extends ConexionGestion {
  sesion: ObraSesion;
  base: string;
}

export async function enlazar(sesion: ObraSesion): Promise<Enlace> {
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
    avisar: texto => conexion.avisar(texto),
  };
}

export const campo = (respuesta: unknown, nombre: string): unknown =>
  esRegistro(respuesta) ? respuesta[nombre] : undefined;
