// Envío de diagnósticos.
import { pendiente } from "../../common/pendiente";

export const registrarDiagnostico = pendiente("registrarDiagnostico", undefined);
