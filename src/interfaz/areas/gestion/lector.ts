/**
 * Lee algo que pesa cada vez que cambia: nunca hay más de una lectura en marcha y otra en espera, y lo que
 * llega tarde no reemplaza a lo más nuevo.
 */
export function crearLector<T>(
  leer: () => Promise<T>,
  alLeer: (leida: T) => void,
  alFallar: (fallo: unknown) => void,
) {
  let turno = 0;
  let falta = false;
  let enMarcha: Promise<void> | null = null;

  async function seguir(): Promise<void> {
    while (falta) {
      falta = false;
      const mio = ++turno;
      const llegar = <V>(avisar: (valor: V) => void) => {
        return (valor: V) => {
          if (mio === turno) avisar(valor);
        };
      };
      await leer().then(llegar(alLeer), llegar(alFallar));
    }
    enMarcha = null;
  }

  return {
    pedir(): Promise<void> {
      falta = true;
      enMarcha ??= seguir();
      return enMarcha;
    },
    /** Hay algo más nuevo que lo que se está leyendo, que se lee otra vez. */
    adelantar(): void {
      turno++;
      falta = enMarcha !== null;
    },
    terminar(): void {
      turno++;
      falta = false;
    },
  };
}
