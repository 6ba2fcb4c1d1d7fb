// Lo que se explica al restaurar un respaldo: qué obra se crea y qué copias se conservan.
interface ExplicacionRestaurar {
  /** Para leer antes de decidir. */
  antes?: string;
  despues: string;
}

const EXPLICACION_PREMIGRACION: ExplicacionRestaurar = {
  antes:
    "Esta copia se guardó antes de actualizar la obra al formato de esta versión. Restaurarla es una recuperación hacia adelante: se crea una obra nueva en el formato actual, con identidad nueva (otro identificador de obra y sin vínculo con la nube). No se puede volver a una versión anterior del programa. Si necesita abrirla con un programa antiguo, use una copia intacta de este respaldo (botón «Mostrar») en un perfil aislado de ese programa, nunca en su perfil de trabajo.",
  despues:
    "Se creó una obra nueva en el formato actual, con identidad nueva (recuperación hacia adelante). La copia previa a la migración y el original se conservan; para usar un programa antiguo, abra una copia intacta del respaldo en un perfil aislado.",
};

/** Qué significa restaurar un respaldo de ese tipo. */
export const explicacionRestaurar = (tipo: string): ExplicacionRestaurar =>
  tipo === "premigracion"
    ? EXPLICACION_PREMIGRACION
    : { despues: "Se creó una obra independiente. El original y su respaldo se conservan." };
