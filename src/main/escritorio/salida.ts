// Salir del programa: cerrar todas las ventanas, salvo que alguna lo evite, y terminar.
import type { SucesosEscritorio, VentanaNativa } from "./contrato";
import { Sucesos } from "./sucesos";

/** Lo que la salida necesita de una ventana, además del contrato. */
export interface VentanaSaliente extends VentanaNativa {
  /** Pasa por `cerrar`; falso si alguien lo evitó y la ventana sigue. */
  pedirCierre(): Promise<boolean>;
}

/** El camino de salida, igual en el escritorio real y en el de las pruebas. */
export abstract class ConSalida<V extends VentanaSaliente> extends Sucesos<SucesosEscritorio> {
  protected readonly abiertas: V[] = [];
  #saliendo = false;

  get ventanas(): readonly V[] {
    return this.abiertas;
  }

  /** Suelta lo propio y termina el proceso. */
  protected abstract terminar(codigo: number): Promise<void> | void;

  salir(codigo = 0): void {
    if (this.#saliendo || !this.consultar("antesDeSalir")) return;
    this.#saliendo = true;
    void this.#cerrarTodo(codigo);
  }

  protected agregar(ventana: V): void {
    this.abiertas.push(ventana);
    ventana.al("cerrada", () => {
      this.abiertas.splice(this.abiertas.indexOf(ventana), 1);
      if (this.abiertas.length === 0 && !this.#saliendo) this.emitir("ventanasCerradas", undefined);
    });
  }

  async #cerrarTodo(codigo: number): Promise<void> {
    for (const ventana of [...this.abiertas]) {
      if (!(await ventana.pedirCierre())) {
        this.#saliendo = false;
        return;
      }
    }
    this.emitir("saliendo", undefined);
    await this.terminar(codigo);
  }
}
