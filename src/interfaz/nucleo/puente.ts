// La única salida de la página hacia el proceso principal.

import { ErrorUsuario } from "@marevia/shared/errores";
import type {
  AvisoVentana,
  CalculoListo,
  CanalInvoke,
  EstadoObra,
  NombreEvento,
  PuentePagina,
} from "../../common/ipc";
import type { EstadoSync, EstadoUpdate } from "./estado";

/** Una petición que el proceso principal rechazó; el mensaje es el que lee el usuario. */
export class ErrorIpc extends ErrorUsuario {
  override name = "ErrorIpc";
}

interface DatosEvento extends Record<NombreEvento, unknown> {
  "obra:cambio": EstadoObra;
  "calc:listo": CalculoListo;
  aviso: AvisoVentana;
  "sync:estado": EstadoSync;
  "update:estado": EstadoUpdate;
}

const puente = () => (globalThis as unknown as { vantrel: PuentePagina }).vantrel;

/** Envía una petición y da sus datos (null si no hay); un rechazo se lanza como `ErrorIpc`. */
export async function invocar<T = unknown>(canal: CanalInvoke, datos?: unknown): Promise<T> {
  const respuesta = await puente().invoke(canal, datos);
  if (!respuesta.ok) throw new ErrorIpc(respuesta.error, respuesta.codigo, respuesta.detalle);
  return respuesta.data as T;
}

/** Atiende un evento del proceso principal; devuelve la función que deja de atenderlo. */
export const escuchar = <E extends NombreEvento>(
  evento: E,
  alRecibir: (datos: DatosEvento[E]) => void,
): (() => void) => puente().on(evento, alRecibir as (datos: never) => void);
