import { texto } from "@marevia/shared/leer";

/** La referencia de un avance que vino de un parte de campo lleva su identificador: basta su comienzo. */
export const refAvanceVisible = (ref: unknown): string =>
  texto(ref).replace(/^(GEST-[\da-f]{8})(-[\da-f]{4}){3}-[\da-f]{12}$/i, "$1");
