// Los campos de una fila como los leen las comprobaciones: un nombre mal escrito no compila.
import type { Fila, NombreTabla } from "../../common/schema/index";
import { type Lectura, numero, proyectoDe, texto } from "./filas";

export type Leible<T extends NombreTabla> = { readonly [C in keyof Fila<T>]?: unknown };

export function leer<T extends NombreTabla>(fila: Leible<T> | null | undefined) {
  const num = (campo: keyof Fila<T>): number | null => numero(fila?.[campo]);
  return {
    txt: (campo: keyof Fila<T>): string => texto(fila?.[campo]),
    num,
    /** Lo ausente cuenta cero. */
    monto: (campo: keyof Fila<T>): number => num(campo) ?? 0,
  };
}

/** La fila de la obra con sus lectores; sin fila, todo está vacío. */
export function leerProyecto(sesion: Lectura) {
  const proyecto: Leible<"proyecto"> = proyectoDe(sesion) ?? {};
  return { proyecto, ...leer(proyecto) };
}

export type Lector<T extends NombreTabla> = ReturnType<typeof leer<T>>;
