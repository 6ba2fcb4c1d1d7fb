// Lo que viaja entre el programa y el puente de la página, siempre como texto JSON.

import type { NombreEvento, RespuestaIpc } from "@marevia/shared/programa/ipc";
import type { Cambio } from "./cambios";

/** Origen con que el navegador conoce a la página; nunca se resuelve en la red. */
export const ORIGEN_WEB = "https://vantrel.invalid";
/** Función con que el puente habla al programa; la retira de la página al arrancar. */
export const ENVIAR = "__vantrelEnviar";
/** Función con que el programa entrega al puente; el programa la retira al tomarla. */
export const RECIBIR = "__vantrelRecibir";
/** Los mensajes grandes se recogen aquí, seguidos de su número. */
export const RUTA_MENSAJES = "/__mensaje/";

export type MensajeDePagina =
  | { clase: "lista" }
  | { clase: "pedir"; id: number; canal: string; datos?: unknown }
  /** Bytes de un campo del pedido que viene después, en base 64. */
  | { clase: "bytes"; id: number; campo: string; trozo: string }
  /** La página quiso abrir otra ventana. */
  | { clase: "ventana"; direccion: string }
  | { clase: "tamano" }
  /** El mensaje grande ya está aquí. */
  | { clase: "recogido"; numero: number }
  | ({ clase: "cuadro" } & RespuestaCuadro);

export type MensajeAPagina =
  | { clase: "respuesta"; id: number; respuesta: RespuestaIpc }
  /** `de`: la vista que ya está en la página y a la que se aplica el cambio. */
  | { clase: "vista"; id: number; clave: string; de: string; cambio: Cambio }
  /** La vista de gestión, respecto de la última que se envió. */
  | { clase: "gestion"; id: number; cambio: Cambio }
  | { clase: "evento"; evento: NombreEvento; datos: unknown }
  | { clase: "calculo"; ms: number; version: number; vistas: [clave: string, cambio: Cambio][] }
  /** Cuadro modal sobre la página; sin botones es solo un velo, y null lo quita. */
  | { clase: "cuadro"; cuadro: Cuadro | null };

export interface Cuadro {
  titulo: string;
  mensaje: string;
  detalle?: string;
  botones: string[];
  porDefecto: number;
  alCerrar: number;
  /** Elementos para elegir uno. */
  lista?: string[];
  /** Lo que se lee a la derecha de cada uno: su fecha. */
  notas?: string[];
  /** Texto de partida de un campo para escribir un nombre. */
  nombre?: string;
}

export interface RespuestaCuadro {
  boton: number;
  /** Posición en la lista, si se eligió uno de sus elementos. */
  elemento?: number;
  nombre?: string;
}
