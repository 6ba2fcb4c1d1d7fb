// La pantalla donde se corrige lo que halló un control.

import { PANTALLA_DE_HOJA } from "@marevia/shared/programa/hojas";
import { FICHAS_PANTALLA } from "../marco/fichas";

/** Ninguna si el nombre no es de una pantalla. */
export const pantallaDeHoja = (hoja: string): string | undefined =>
  Object.hasOwn(PANTALLA_DE_HOJA, hoja) ? PANTALLA_DE_HOJA[hoja as keyof typeof PANTALLA_DE_HOJA] : undefined;

export const tituloDeHoja = (hoja: string): string =>
  FICHAS_PANTALLA.find(({ id }) => id === pantallaDeHoja(hoja))?.titulo ?? hoja;
