import { ErrorUsuario } from "@marevia/shared/errores";

const EQUIPO_LOCAL = ["localhost", "127.0.0.1", "[::1]"];

export const esLocal = ({ hostname }: URL): boolean => EQUIPO_LOCAL.includes(hostname);

interface OpcionesConexion {
  prueba: boolean;
  /** El servidor configurado en el momento de cada petición. */
  servidor(): string;
  enviar: typeof fetch;
}

/** El cliente de red del programa: solo llega al servidor configurado, y nunca a donde este redirija. */
export function conexionPrincipal({ prueba, servidor, enviar }: OpcionesConexion): typeof fetch {
  return async (destino, opciones) => {
    const pedida = new URL(destino instanceof Request ? destino.url : destino);
    const autorizada = new URL(servidor());
    const segura = prueba
      ? esLocal(pedida) && esLocal(autorizada) && ["http:", "https:"].includes(pedida.protocol)
      : pedida.protocol === "https:";
    const conClave = [pedida, autorizada].some(({ username, password }) => username || password);
    if (!segura || conClave || pedida.origin !== autorizada.origin) {
      throw new ErrorUsuario(
        "La conexión no corresponde al servidor autorizado. Revise la dirección en Preferencias.",
      );
    }
    return enviar(destino, { ...opciones, redirect: "error" });
  };
}
