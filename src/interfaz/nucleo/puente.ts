// La única salida de la página hacia el proceso principal.

import { ErrorUsuario } from "@marevia/shared/base/errores";
import type { EstadoUpdate } from "@marevia/shared/programa/actualizaciones";
import type {
  AvisoVentana,
  CalculoListo,
  CanalInvoke,
  EstadoObra,
  NombreEvento,
  PuentePagina,
} from "@marevia/shared/programa/ipc";
import type { Respuestas } from "../../respuestas";
import type { EstadoSync } from "./estado";
import { vistaAlPedir } from "./reemplazo";

/** Una petición que el proceso principal rechazó; el mensaje es el que lee el usuario. */
export class ErrorIpc extends ErrorUsuario {
  override name = "ErrorIpc";
  /** Qué se intentaba: sigue siendo lo mismo con otros valores. */
  accion = "";
}

const IDENTIFICAN = ["op", "tabla", "vista", "reporte", "per", "filas", "cambios", "id", "cod"];
/**
 * De cada fila, cuál es y la última columna que se escribe: guardar la celda siguiente no es lograr la que no se pudo. Una
 * fila nueva lleva delante los valores con que nace.
 */
const escritoEn = (filas: unknown): unknown =>
  Array.isArray(filas)
    ? filas.map(fila => {
        const { id, ...columnas } = Object(fila);
        return [id, Object.keys(columnas).at(-1)].join();
      })
    : filas;
export function accionDe(canal: CanalInvoke, datos: unknown): string {
  const { filas, cambios, ...pedido } = Object(datos);
  const escritas = { filas: escritoEn(filas), cambios: escritoEn(cambios) };
  return `${canal} ${JSON.stringify({ ...pedido, ...escritas }, IDENTIFICAN)}`;
}

/** Con qué retirar lo que se dijo de cada acción que falló, cuando se cumple. */
export const porRetirar = new Map<string, () => void>();
export function cumplida(accion: string): void {
  porRetirar.get(accion)?.();
  porRetirar.delete(accion);
}

interface DatosEvento extends Record<NombreEvento, unknown> {
  "obra:cambio": EstadoObra;
  "calc:listo": CalculoListo;
  aviso: AvisoVentana;
  "sync:estado": EstadoSync;
  "update:estado": EstadoUpdate;
}

const puente = () => (globalThis as unknown as { vantrel: PuentePagina }).vantrel;

/** Los canales cuya respuesta declara el proceso principal; la de los demás la dice quien los llama. */
export type CanalConRespuesta = keyof Respuestas;
export type OtroCanal = Exclude<CanalInvoke, CanalConRespuesta>;

/** Envía una petición y da sus datos (null si no hay); un rechazo se lanza como `ErrorIpc`. */
export function invocar<C extends CanalConRespuesta>(canal: C, datos?: unknown): Promise<Respuestas[C]>;
export function invocar<T = unknown>(canal: OtroCanal, datos?: unknown): Promise<T>;
export async function invocar(canal: CanalInvoke, datos?: unknown): Promise<unknown> {
  const visto = vistaAlPedir();
  const respuesta = await puente().invoke(canal, visto ? { ...(datos as object), visto } : datos);
  if (!respuesta.ok) {
    const error = new ErrorIpc(respuesta.error, respuesta.codigo, respuesta.detalle);
    error.accion = accionDe(canal, datos);
    throw error;
  }
  if (porRetirar.size > 0) cumplida(accionDe(canal, datos));
  return respuesta.data;
}

/** Atiende un evento del proceso principal; devuelve la función que deja de atenderlo. */
export const escuchar = <E extends NombreEvento>(
  evento: E,
  alRecibir: (datos: DatosEvento[E]) => void,
): (() => void) => puente().on(evento, alRecibir as (datos: never) => void);
