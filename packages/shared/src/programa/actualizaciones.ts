// Lo que la página sabe de las versiones nuevas del programa.

export interface EstadoUpdate {
  estado: "sin_buscar" | "buscando" | "al_dia" | "disponible" | "descargando" | "descargada" | "error";
  version?: string;
  /** De 0 a 100. */
  progreso?: number;
  /** Por qué falló la última búsqueda. */
  mensaje?: string;
  /** Falta en una copia que se actualiza reemplazando su carpeta. */
  automatica?: true;
}
