// Un módulo de una obra compartida lo edita una persona a la vez. Sin red, nadie deja de trabajar.
import { esRegistro, soloTexto } from "@marevia/shared/leer";
import { ApiError } from "@marevia/shared/nube/cliente";
import type { VentanaObra } from "../ventana";
import type { ServicioNube } from "./servicio";

interface RespuestaBloqueo {
  bloqueado: boolean;
  por?: string;
  mensaje?: string;
  sinRed?: boolean;
  bloqueos?: readonly never[];
}

export async function reservarModulo(
  nube: ServicioNube,
  ventana: VentanaObra,
  modulo: string,
  accion: unknown,
): Promise<RespuestaBloqueo> {
  const obra = ventana.sesion?.db.meta().cloud_obra_id;
  if (!obra || !nube.cuenta || !modulo || accion === "listar") return { bloqueado: false, bloqueos: [] };
  const ruta = (cual: string) =>
    `/api/v1/obras/${encodeURIComponent(obra)}/bloqueos/${encodeURIComponent(cual)}`;
  const soltar = async () => {
    const { bloqueo } = ventana;
    ventana.bloqueo = null;
    // El que no se suelte vence solo.
    if (bloqueo)
      await nube
        .cliente()
        .delete(ruta(bloqueo))
        .catch(() => {});
  };
  if (accion === "liberar") {
    if (ventana.bloqueo === modulo) await soltar();
    return { bloqueado: false };
  }
  if (ventana.bloqueo !== modulo) await soltar();
  try {
    await nube.cliente().put(ruta(modulo));
    ventana.bloqueo = modulo;
    return { bloqueado: false };
  } catch (error) {
    if (!(error instanceof ApiError)) throw error;
    if (error.codigo === "red") return { bloqueado: false, sinRed: true };
    if (error.codigo !== "bloqueado") throw error;
    const por = (esRegistro(error.detalle) && soloTexto(error.detalle.por)) || "otro usuario";
    return { bloqueado: true, por, mensaje: `Editando: ${por}` };
  }
}
