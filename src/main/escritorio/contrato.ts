// Lo que el programa espera del escritorio. Todo lo que está por encima recibe estos objetos por
// argumento; `falso.ts` los imita en las pruebas.

import type { NombreEvento, RespuestaIpc } from "@marevia/shared/programa/ipc";

/** Sucesos de un objeto; `al` devuelve la función que termina esa suscripción. */
export interface Fuente<S extends object> {
  al<N extends keyof S>(suceso: N, accion: (datos: S[N]) => void): () => void;
}

/** Un paso que quien escucha puede detener, siempre antes de su primera espera. */
export interface Peticion {
  evitar(): void;
}

export interface Escritorio extends Fuente<SucesosEscritorio> {
  /** Versión del navegador que dibuja las ventanas. */
  readonly version: string;
  readonly rutas: RutasSistema;
  readonly dialogos: Dialogos;
  readonly impresora: Impresora;
  readonly imagen: CodecImagen;
  readonly sistema: Sistema;
  /** Ventanas abiertas, por orden de creación. */
  readonly ventanas: readonly VentanaNativa[];

  /** La ventana existe desde ya; se ve cuando su página, pedida con `cargar`, está lista. */
  crearVentana(opciones: OpcionesVentanaNativa): VentanaNativa;
  /** Sirve las direcciones `app://…` de las páginas. Cualquier otra petición suya se cancela siempre. */
  servirPaginas(servidor: ServidorPaginas): void;
  /** Responde a cada `invoke` de una página. */
  atenderInvocaciones(atender: (invocacion: Invocacion) => Promise<RespuestaIpc>): void;
  /** Pide salir: pasa por `antesDeSalir` y, si nadie lo evita, cierra todo y termina el proceso. */
  salir(codigo?: number): void;
}

export interface SucesosEscritorio {
  /** Otro arranque del programa entregó sus argumentos; las rutas relativas cuelgan de `carpeta`. */
  segundoInicio: { argumentos: string[]; carpeta: string };
  /** El sistema pide abrir un archivo. */
  abrirArchivo: string;
  /** El usuario activa el programa sin que tenga ventanas. */
  activar: undefined;
  antesDeSalir: Peticion;
  /** Ya es seguro que se sale: cada módulo suelta lo suyo. */
  saliendo: undefined;
  ventanasCerradas: undefined;
  /** El sistema cierra la sesión o el navegador desapareció: guardar cuanto antes, sin preguntar. */
  finSesion: undefined;
}

export interface RutasSistema {
  /** Datos propios del programa. */
  usuario: string;
  documentos: string;
  temporal: string;
}

/** Posición y tamaño exteriores, en píxeles. */
export interface Marco {
  x: number;
  y: number;
  w: number;
  h: number;
}

export interface OpcionesVentanaNativa {
  titulo: string;
  /** Sin `x` e `y` la coloca el sistema; si quedaría fuera de la pantalla, también. */
  marco: { x?: number; y?: number; w: number; h: number };
  minimo: { w: number; h: number };
  fondo: string;
  /** Ruta de la imagen del icono. */
  icono?: string;
  /** `false` la deja oculta hasta `mostrar()`. */
  mostrar?: boolean;
}

export interface VentanaNativa extends Fuente<SucesosVentana> {
  readonly pagina: Pagina;
  readonly destruida: boolean;
  readonly maximizada: boolean;
  readonly minimizada: boolean;
  /** Último marco conocido; al pedirse el cierre está al día. */
  readonly marco: Marco;
  titulo(texto: string): void;
  mostrar(): void;
  restaurar(): void;
  enfocar(): void;
  /** Como si la cerrara el usuario: pasa por `cerrar`. */
  cerrar(): void;
  /** La quita sin preguntar. */
  destruir(): void;
}

export interface SucesosVentana {
  cerrar: Peticion;
  /** Ya no existe. Puede llegar sin `cerrar` antes: la página cayó o la mataron. */
  cerrada: undefined;
}

export interface Pagina extends Fuente<SucesosPagina> {
  readonly id: number;
  /** Aún no terminó de cargar. */
  readonly cargando: boolean;
  /** Dirección `app://…`. */
  cargar(direccion: string): void;
  /** Envía un evento; si la página ya no existe, no hace nada. */
  enviar(evento: NombreEvento, datos: unknown): void;
  /**
   * Llama a una función global de la página y espera su resultado, sin plazo propio.
   * Nada si la página no la tiene o no puede ejecutar; rechaza si la función falla.
   */
  llamar(funcion: string): Promise<unknown>;
  /** Decide a qué direcciones puede ir la página, también por redirección. */
  filtrarNavegacion(permitir: (direccion: string) => boolean): void;
  /** La página nunca abre ventanas; esto recibe la dirección que quiso abrir. */
  alPedirVentana(accion: (direccion: string) => void): void;
}

export interface SucesosPagina {
  cargada: undefined;
}

/** Una petición de la página sobre un canal declarado. */
export interface Invocacion {
  /** Página que la envía. */
  pagina: number;
  /** Dirección `app://…` del marco que la envía; vacía si no se conoce. */
  direccion: string;
  canal: string;
  /** Lo enviado; `undefined` si no se envió nada. */
  datos: unknown;
}

export type ServidorPaginas = (direccion: string) => Promise<RespuestaPagina> | RespuestaPagina;

export interface RespuestaPagina {
  estado: number;
  cabeceras: Record<string, string>;
  cuerpo: Uint8Array | string;
}

export interface FiltroArchivos {
  nombre: string;
  /** Sin punto; "*" admite todos. */
  extensiones: string[];
}

/** Cuadros del sistema, modales a su ventana. Cancelar da null. */
export interface Dialogos {
  abrirArchivo(
    ventana: VentanaNativa | null,
    opciones: { titulo: string; carpeta?: string; filtros?: FiltroArchivos[] },
  ): Promise<string | null>;
  /** La ruta lleva la extensión de su filtro; si ya existe, el usuario aceptó reemplazarla. */
  guardarArchivo(
    ventana: VentanaNativa | null,
    opciones: { titulo: string; propuesta: string; filtros?: FiltroArchivos[] },
  ): Promise<string | null>;
  /** Permite crear la carpeta. */
  elegirCarpeta(
    ventana: VentanaNativa | null,
    opciones: { titulo: string; carpeta?: string },
  ): Promise<string | null>;
  /** Da la posición del botón elegido. */
  preguntar(ventana: VentanaNativa | null, pregunta: Pregunta): Promise<number>;
}

export interface Pregunta {
  tipo: "info" | "aviso" | "error" | "pregunta";
  titulo: string;
  mensaje: string;
  detalle?: string;
  botones: string[];
  /** Botón de la tecla Intro; el primero si falta. */
  porDefecto?: number;
  /** Botón que responde al cerrar el cuadro; el último si falta. */
  alCerrar?: number;
}

/** Documentos HTML locales, sin guiones ni red; solo ven su archivo, tipografías y datos incrustados. */
export interface Impresora {
  /** A4 con fondos, etiquetado; manda el tamaño de página del propio documento. */
  pdf(archivoHtml: string, opciones: OpcionesPdf): Promise<Uint8Array>;
  /** Imagen PNG del rectángulo superior izquierdo. */
  capturar(archivoHtml: string, tamano: Tamano): Promise<Uint8Array>;
  /** Los abre a la vez, como se verían impresos, y los cierra al terminar el trabajo. */
  conHojas<T>(archivosHtml: readonly string[], trabajo: (hojas: HojaAbierta[]) => Promise<T>): Promise<T>;
}

export interface HojaAbierta {
  /** Corre una expresión en el documento, que sigue sin guiones propios. */
  evaluar<T>(expresion: string): Promise<T>;
  pdf(opciones: OpcionesPdf): Promise<Uint8Array>;
}

export interface OpcionesPdf {
  horizontal?: boolean;
  /** La primera hoja que se imprime; las anteriores cuentan para su número. */
  desde?: number;
  /** Con las etiquetas de accesibilidad, que recorre un lector de pantalla. */
  etiquetado?: boolean;
}

export interface Tamano {
  ancho: number;
  alto: number;
}

export interface OpcionesJpeg {
  /** El mayor que puede quedar, en píxeles; una imagen menor conserva el suyo. */
  lado: number;
  /** De 1 a 100. */
  calidad: number;
  /** Cuartos de vuelta, en el sentido de las agujas del reloj. */
  girar?: number;
}

export interface CodecImagen {
  /** Nada si los bytes no son una imagen PNG, JPEG o WEBP legible. */
  tamano(bytes: Uint8Array): Promise<Tamano | null>;
  /** Una copia derecha, sobre fondo blanco y sin los datos que la cámara guardó en ella. */
  jpeg(bytes: Uint8Array, opciones: OpcionesJpeg): Promise<Tamano & { bytes: Uint8Array }>;
  /** Una copia que cabe en ese recuadro. */
  png(bytes: Uint8Array, recuadro: Tamano): Promise<Uint8Array>;
}

export interface Sistema {
  /** Abre un enlace en el navegador del usuario; solo https. */
  abrirEnlace(direccion: string): Promise<void>;
  /** Abre un archivo con el programa que el sistema le asigna. */
  abrirArchivo(ruta: string): Promise<void>;
  mostrarEnCarpeta(ruta: string): Promise<void>;
}
