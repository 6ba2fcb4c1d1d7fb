/** Fallo que el usuario debe leer: el mensaje es la frase que ve. */
export class ErrorUsuario extends Error {
  override name = "ErrorUsuario";
  constructor(
    mensaje: string,
    readonly codigo?: string,
    readonly detalle?: unknown,
  ) {
    super(mensaje);
  }
}

export const mensajeDe = (error: unknown): string => (error instanceof Error ? error.message : String(error));
