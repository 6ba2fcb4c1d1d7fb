// Lo que piden y contestan las operaciones de un área.
import { createHash } from "node:crypto";
import { ErrorUsuario } from "@marevia/shared/base/errores";

/** Lo que envía la página, sin comprobar. */
export type Pedido = Readonly<Record<string, unknown>>;

/** Hecha, o a la espera de que el usuario acepte: entonces llega otra vez con `confirmado`. */
export type RespuestaConfirmable =
  { ok: true; mensaje?: string } | { ok: false; confirmar: string; deQue?: string };

export const hecho = (mensaje: string): RespuestaConfirmable => ({ ok: true, mensaje });
/** `deQue`: lo que se cambiará, si la pregunta solo lo cuenta. Si entre tanto es otra cosa, se pregunta otra vez. */
export const porConfirmar = (confirmar: string, deQue?: readonly unknown[]): RespuestaConfirmable => ({
  ok: false,
  confirmar,
  ...(deQue && { deQue: createHash("sha256").update(JSON.stringify(deQue)).digest("hex") }),
});

/** Guardarla la crearía de nuevo, solo con lo que se escribió. */
export const MSG_FILA_BORRADA = "La fila se borró mientras la editaba. No se guardó el cambio.";

export const operacionDesconocida = (): never => {
  throw new ErrorUsuario("Operación desconocida.");
};
