// Un módulo de una obra compartida lo edita una persona a la vez. Sin red, nadie deja de trabajar.
import { esRegistro, soloTexto } from "@marevia/shared/base/leer";
import { ApiError } from "@marevia/shared/nube/cliente";
import { comprobarRolDeEscritura } from "../db/edicion/permisos";
import type { VentanaObra } from "../programa/ventana";
import type { ServicioNube } from "./servicio";

interface RespuestaBloqueo {
  bloqueado: boolean;
  por?: string;
  mensaje?: string;
  sinRed?: boolean;
  bloqueos?: readonly never[];
}

/** La ruta del módulo que cada ventana tiene a la vista. */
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

/** Al salir, nadie espera a una red que no responde. */
const SOLTAR_MS = 3000;

/** El que no se suelte vence solo. */
const soltar = async (nube: ServicioNube, ruta: string): Promise<void> => {
  if (nube.cuenta)
    await nube
      .cliente(SOLTAR_MS)
      .delete(ruta)
      .catch(() => {});
};

const soltarElSuyo = async (nube: ServicioNube, ventana: VentanaObra): Promise<void> => {
  const { bloqueo } = ventana;
  ventana.bloqueo = null;
  if (bloqueo) await soltar(nube, bloqueo);
};

/** La ventana dejó su pantalla, o se cerró: los demás la pueden usar ya. */
export function soltarModulo(nube: ServicioNube, ventana: VentanaObra): Promise<void> {
  aLaVista.delete(ventana);
  return soltarElSuyo(nube, ventana);
}

export async function reservarModulo(
  nube: ServicioNube,
  ventana: VentanaObra,
  modulo: string,
  accion: unknown,
): Promise<RespuestaBloqueo> {
  if (accion === "liberar") {
    // En la ventana ya puede haber otra obra.
    await soltarModulo(nube, ventana);
    return { bloqueado: false };
  }
  const obra = ventana.sesion?.db.meta().cloud_obra_id;
  if (!obra || !nube.cuenta || !modulo || accion === "listar") return { bloqueado: false, bloqueos: [] };
  const ruta = `/api/v1/obras/${encodeURIComponent(obra)}/bloqueos/${encodeURIComponent(modulo)}`;
  if (soloMira(ventana, modulo)) return { bloqueado: false };
  aLaVista.set(ventana, ruta);
  if (ventana.bloqueo !== ruta) await soltarElSuyo(nube, ventana);
  try {
    await nube.cliente().put(ruta);
    // Quien solo pasó por la pantalla no la deja cerrada a los demás.
    if (aLaVista.get(ventana) === ruta) ventana.bloqueo = ruta;
    else await soltar(nube, ruta);
    return { bloqueado: false };
  } catch (error) {
    if (!(error instanceof ApiError)) throw error;
    if (error.codigo === "red") return { bloqueado: false, sinRed: true };
    if (error.codigo !== "bloqueado") throw error;
    const por = (esRegistro(error.detalle) && soloTexto(error.detalle.por)) || "otro usuario";
    return { bloqueado: true, por, mensaje: `Editando: ${por}` };
  }
}
