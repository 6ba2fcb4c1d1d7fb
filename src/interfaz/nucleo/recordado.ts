// Cómo se dejó cada vista: su pestaña, su filtro, su semana.
import { useCallback, useState } from "react";
import { recuerdoDeObra } from "./recuerdo";

const recuerdos = recuerdoDeObra(() => new Map<string, unknown>());

/** Un estado que sigue ahí al volver a la pantalla. */
export function useRecordado<T>(clave: string, inicial: T | (() => T)): readonly [T, (valor: T) => void] {
  const [valor, fijar] = useState((): T => {
    const guardados = recuerdos();
    if (guardados.has(clave)) return guardados.get(clave) as T;
    return inicial instanceof Function ? inicial() : inicial;
  });
  const recordar = useCallback(
    (nuevo: T) => {
      recuerdos().set(clave, nuevo);
      fijar(() => nuevo);
    },
    [clave],
  );
  return [valor, recordar];
}

/** Lo mismo, para quien no redibuja al cambiarlo. */
export const recordado = <T>(clave: string, siFalta: T): T =>
  recuerdos().has(clave) ? (recuerdos().get(clave) as T) : siFalta;
export const recordar = (clave: string, valor: unknown): void => void recuerdos().set(clave, valor);
