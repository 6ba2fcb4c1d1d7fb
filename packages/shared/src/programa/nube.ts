// Lo que la página sabe de la nube.

export interface EstadoNube {
  estado: "sin_nube" | "listo" | "pendiente" | "sincronizando" | "error" | "desconectado";
  pendientes: number;
  /** Los que el usuario aún no vio. */
  conflictos: number;
  mensaje?: string;
  /** Fecha y hora ISO de la última sincronización. */
  ultima?: string;
  /** Este equipo tiene un servidor que aceptó su clave. */
  conectado: boolean;
  /** Y ya no la acepta: hay que escribir otra. */
  claveRechazada: boolean;
  /** Y ese servidor ofrece el asistente. */
  ia: boolean;
  /** El nombre de la cuenta. */
  usuario?: string;
  servidor: string;
  /** Se sincroniza sola cada cierto tiempo. */
  auto: boolean;
}

export interface EstadoBiblioteca {
  estado: "sin_nube" | "listo" | "pendiente" | "sincronizando" | "error" | "desconectado";
  mensaje?: string;
  pendientes: number;
  ultima?: string;
  conflictos: number;
}

export interface ObraEnNube {
  id: string;
  nombre: string;
  rol: string;
  /** Su archivo en este equipo, si ya se descargó. */
  ruta: string | null;
  /** Ese archivo tiene cambios por subir de quien pregunta. */
}

export interface Miembro {
  usuario: string;
  rol: string;
}

export interface ConflictoVisible {
  id: string;
  fecha: string;
  tabla: string;
  fila: string;
  /** Las columnas en que las dos versiones difieren. */
  campos: readonly { campo: string; quedo: string; perdio: string }[];
  motivo: string;
  /** Lo perdido se puede traer de vuelta. */
  recuperable: boolean;
  /** Lo que hace traerlo de vuelta: lo perdido puede ser un borrado, una aprobación o que se confirmara un cobro. */
  accion: "recuperar" | "borrar" | "aprobar" | "confirmar";
}
