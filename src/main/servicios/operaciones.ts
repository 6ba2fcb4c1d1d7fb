// Lo que piden y contestan las operaciones de un área.
import { ErrorUsuario } from "@marevia/shared/errores";

/** Lo que envía la página, sin comprobar. */
export type Pedido = Readonly<Record<string, unknown>>;

/** Hecha, o a la espera de que el usuario acepte: entonces llega otra vez con `confirmado`. */
export type RespuestaConfirmable = { ok: true; mensaje?: string } | { ok: false; confirmar: string };

export const hecho = (mensaje: string): RespuestaConfirmable => ({ ok: true, mensaje });
export const porConfirmar = (confirmar: string): RespuestaConfirmable => ({ ok: false, confirmar });

export const operacionDesconocida = (): never => {
  throw new ErrorUsuario("Operación desconocida.");
};
