// Avisar de un suceso a quienes se suscribieron, y dejar que alguno lo evite.
import type { Fuente, Peticion } from "./contrato";

type Oyentes<S> = { [N in keyof S]?: Set<(datos: S[N]) => void> };

/** Base de los objetos del escritorio que avisan de algo. */
export class Sucesos<S extends object> implements Fuente<S> {
  readonly #oyentes: Oyentes<S> = {};

  al<N extends keyof S>(suceso: N, accion: (datos: S[N]) => void): () => void {
    // Cada suscripción es propia aunque repita la misma función.
    const propia = (datos: S[N]) => accion(datos);
    const oyentes = (this.#oyentes[suceso] ??= new Set());
    oyentes.add(propia);
    return () => oyentes.delete(propia);
  }

  protected emitir<N extends keyof S>(suceso: N, datos: S[N]): void {
    for (const accion of [...(this.#oyentes[suceso] ?? [])]) accion(datos);
  }

  /** Emite un suceso que se puede evitar; falso si alguien lo evitó. */
  protected consultar(suceso: { [N in keyof S]: S[N] extends Peticion ? N : never }[keyof S]): boolean {
    let sigue = true;
    const peticion: Peticion = {
      evitar: () => {
        sigue = false;
      },
    };
    this.emitir(suceso, peticion as S[typeof suceso]);
    return sigue;
  }
}
