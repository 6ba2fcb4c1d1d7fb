import { ErrorUsuario } from "@marevia/shared/errores";

const registrados = new Set<string>();

/**
 * Sustituye a la función de un área que todavía no existe: con valor neutro lo devuelve,
 * sin él se niega. Cada área retira los suyos al construirse.
 */
export function pendiente(nombre: string): (...args: unknown[]) => never;
export function pendiente<T>(nombre: string, neutro: T): (...args: unknown[]) => T;
export function pendiente(nombre: string, ...neutro: unknown[]) {
  registrados.add(nombre);
  return () => {
    if (neutro.length > 0) return neutro[0];
    throw new ErrorUsuario("Esta función todavía no está disponible.", "pendiente");
  };
}

/** Lo que se dice en lugar de un dato cuya función falta: «Sin datos» sería falso. */
export const motivoPendiente = (nombre: string): string | null =>
  registrados.has(nombre) ? "Todavía no disponible" : null;

/** Nombres que siguen pendientes entre los módulos cargados. */
export const pendientes = (): string[] => [...registrados].sort();
