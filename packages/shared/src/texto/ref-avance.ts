// La referencia que se lee en un avance: si vino de un parte de campo, «Parte».
import { texto } from "../base/leer";

/** La referencia de un avance que vino de un parte de campo es su identificador, que no dice nada a nadie. */
export const refAvanceVisible = (ref: unknown): string => texto(ref).replace(/^GEST-.+$/, "Parte");
