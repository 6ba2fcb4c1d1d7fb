// El asistente.
import { pendiente } from "../../common/pendiente";

/**
 * The string repeats the exported name; rename both together.
 */
export const registrarIa = pendiente("registrarIa", undefined);
