// Lo que se está escribiendo y aún no llegó a la obra. Antes de guardar, cerrar o cambiar de
// pantalla se vacía todo lo registrado aquí.

export interface PendienteEdicion {
  /** Hay algo escrito sin guardar, o un guardado en curso. */
  hayPendiente(): boolean;
  /** Guarda ahora; falla con un texto para el usuario si no se pudo. */
  vaciar(): Promise<void>;
}

/** Tiempo que se espera a que una celda se guarde. */
export const LIMITE_GUARDADO_MS = 15_000;

const registro = new Set<PendienteEdicion>();

/** Devuelve la función que lo retira. */
export function registrarPendiente(pendiente: PendienteEdicion): () => void {
  registro.add(pendiente);
  return () => {
    registro.delete(pendiente);
  };
}

export const hayPendientes = (): boolean => [...registro].some(pendiente => pendiente.hayPendiente());

/** Vacía en orden de registro; el primer fallo detiene lo demás. */
export async function vaciarPendientes(): Promise<void> {
  for (const pendiente of [...registro]) {
    if (pendiente.hayPendiente()) await pendiente.vaciar();
  }
}

type Validacion<T> = { ok: true; valor: T } | { ok: false };

interface PasosEdicion<T> {
  validar(): Validacion<T>;
  /** Quita el editor de la pantalla. */
  retirar(): void;
  confirmar(valor: T): void;
  /** Corre siempre al final, también si algo falló. */
  terminar(): void;
}

interface SesionEdicion {
  /** Falso solo si el valor no es válido y la edición sigue abierta. */
  confirmar(): boolean;
  cancelar(): boolean;
  abierta(): boolean;
}

/** Una edición que termina una sola vez, aunque Intro y la pérdida de foco la cierren a la par. */
export function sesionEdicion<T>({ validar, retirar, confirmar, terminar }: PasosEdicion<T>): SesionEdicion {
  let abierta = true;
  const cerrar = (alFinal: () => void) => {
    abierta = false;
    try {
      // Primero se envía: lo demás se hace mientras el programa calcula.
      alFinal();
    } finally {
      try {
        retirar();
      } finally {
        terminar();
      }
    }
    return true;
  };
  return {
    confirmar() {
      if (!abierta) return true;
      const resultado = validar();
      return resultado.ok && cerrar(() => confirmar(resultado.valor));
    },
    cancelar: () => !abierta || cerrar(() => {}),
    abierta: () => abierta,
  };
}

/** Igualdad de celdas: null, ausente y texto vacío son lo mismo. */
export const mismoValor = (a: unknown, b: unknown): boolean => (a ?? "") === (b ?? "");

export const igualJson = (a: unknown, b: unknown): boolean => JSON.stringify(a) === JSON.stringify(b);
