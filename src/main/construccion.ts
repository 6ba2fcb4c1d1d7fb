// Lo que se fija al construir el programa y no cambia mientras corre.

/** La de un programa instalado: las variables de entorno de prueba no tienen efecto en ella. */
export const EMPAQUETADA = import.meta.env.VITE_EMPAQUETADA === "1";

/** Dirección de Marevia Cloud mientras el usuario no indique otra. */
export const SERVIDOR_DEFECTO: string = import.meta.env.VITE_SERVIDOR || "https://nube.marevia.example";

/** Claves Ed25519 (PEM), separadas por comas, en que confían las actualizaciones; sin ninguna no se instala nada. */
export const CLAVES_ACTUALIZACION: readonly string[] = (import.meta.env.VITE_CLAVES_ACTUALIZACION ?? "")
  .split(",")
  .filter(Boolean);
