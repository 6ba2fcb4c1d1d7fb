// A dónde puede conectarse el programa: solo al servidor configurado, y con conexión segura.
import { ErrorUsuario } from "@marevia/shared/base/errores";

const EQUIPO_LOCAL = ["localhost", "127.0.0.1", "[::1]"];

const esLocal = ({ hostname }: URL): boolean => EQUIPO_LOCAL.includes(hostname);

/** Vale igual al elegir el servidor y al hablar con él: cifrado o, mientras se desarrolla, en este mismo equipo. */
export const esSegura = (direccion: URL, desarrollo: boolean): boolean =>
  direccion.protocol === "https:" || (desarrollo && direccion.protocol === "http:" && esLocal(direccion));

export const llevaClave = ({ username, password }: URL): boolean => username !== "" || password !== "";

interface OpcionesConexion {
  /** Solo llega a este mismo equipo. */
  prueba: boolean;
  desarrollo: boolean;
  /** El servidor configurado en el momento de cada petición. */
  servidor(): string;
  enviar: typeof fetch;
}

/** El cliente de red del programa: solo llega al servidor configurado, y nunca a donde este redirija. */
export function conexionPrincipal({ prueba, desarrollo, servidor, enviar }: OpcionesConexion): typeof fetch {
  return async (destino, opciones) => {
    const pedida = new URL(destino instanceof Request ? destino.url : destino);
    const autorizada = new URL(servidor());
    const segura = esSegura(pedida, desarrollo) && (!prueba || esLocal(pedida));
    const conClave = llevaClave(pedida) || llevaClave(autorizada);
    if (!segura || conClave || pedida.origin !== autorizada.origin) {
      throw new ErrorUsuario(
        "La conexión no corresponde al servidor autorizado. Revise la dirección en Preferencias.",
      );
    }
    return enviar(destino, { ...opciones, redirect: "error" });
  };
}
