// Un módulo de una obra compartida lo edita una persona a la vez. Sin red, nadie deja de trabajar.
import { esRegistro, soloTexto } from "@marevia/shared/leer";
import { ApiError } from "@marevia/shared/nube/cliente";
import { comprobarRolDeEscritura } from "../db/permisos";
import type { VentanaObra } from "../programa/ventana";
import type { ServicioNube } from "./servicio";

interface RespuestaBloqueo {
  bloqueado: boolean;
  por?: string;
  mensaje?: string;
  sinRed?: boolean;
  bloqueos?: readonly never[];
}

/** El módulo que cada ventana tiene a la vista. */
const aLaVista = new WeakMap<VentanaObra, string>();

/** Quien no puede escribir en el módulo no lo cierra a los demás por mirarlo. */
function soloMira(ventana: VentanaObra, modulo: string): boolean {
  try {
    comprobarRolDeEscritura(ventana, modulo);
    return !!ventana.sesion?.soloLectura;
  } catch {
    return true;
  }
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
  // El que no se suelte vence solo.
  const soltar = (cual: string) =>
    nube
      .cliente()
      .delete(ruta(cual))
      .catch(() => {});
  const soltarElSuyo = async () => {
    const { bloqueo } = ventana;
    ventana.bloqueo = null;
    if (bloqueo) await soltar(bloqueo);
  };
  if (accion === "liberar") {
    if (aLaVista.get(ventana) === modulo) aLaVista.delete(ventana);
    if (ventana.bloqueo === modulo) await soltarElSuyo();
    return { bloqueado: false };
  }
  if (soloMira(ventana, modulo)) return { bloqueado: false };
  aLaVista.set(ventana, modulo);
  if (ventana.bloqueo !== modulo) await soltarElSuyo();
  try {
    await nube.cliente().put(ruta(modulo));
    // Quien solo pasó por la pantalla no la deja cerrada a los demás.
    if (aLaVista.get(ventana) === modulo) ventana.bloqueo = modulo;
    else await soltar(modulo);
    return { bloqueado: false };
  } catch (error) {
    if (!(error instanceof ApiError)) throw error;
    if (error.codigo === "red") return { bloqueado: false, sinRed: true };
    if (error.codigo !== "bloqueado") throw error;
    const por = (esRegistro(error.detalle) && soloTexto(error.detalle.por)) || "otro usuario";
    return { bloqueado: true, por, mensaje: `Editando: ${por}` };
  }
}
