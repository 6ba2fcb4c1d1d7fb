// Biblioteca de normas.
import { pendiente } from "../../common/pendiente";

export const registrarNormativa = pendiente("registrarNormativa", undefined);
