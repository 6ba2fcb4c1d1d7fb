// Lo que un arranque hace antes de cargar el programa: ver si ya está abierto y, si no, lanzar su navegador.
import { join } from "node:path";
import { type Instancia, tomarInstancia } from "./instancia";
import { lanzarNavegador, type NavegadorLanzado, type OpcionesNavegador } from "./lanzar";

export interface OpcionesAdelanto {
  /** Datos propios del programa; de aquí cuelgan también los perfiles de los navegadores. */
  carpetaUsuario: string;
  /** No se junta con otro arranque; cada uno necesita su carpeta. */
  variasInstancias?: boolean;
  /** Sin ventanas a la vista. */
  invisible?: boolean;
  /** Color de la primera ventana mientras no tenga página. */
  fondo?: string;
}

export interface Adelanto {
  instancia: Instancia | null;
  perfil: OpcionesNavegador;
  lanzado: NavegadorLanzado;
}

/** Null si el programa ya estaba abierto y recibió los argumentos. */
export async function adelantar(opciones: OpcionesAdelanto): Promise<Adelanto | null> {
  const { carpetaUsuario, variasInstancias, invisible, fondo = "#ffffff" } = opciones;
  const arranque = { argumentos: process.argv, carpeta: process.cwd() };
  const instancia = variasInstancias ? null : await tomarInstancia(carpetaUsuario, arranque);
  if (!instancia && !variasInstancias) return null;
  const perfil = { perfil: join(carpetaUsuario, "navegador"), invisible };
  return { instancia, perfil, lanzado: lanzarNavegador(perfil, fondo) };
}
