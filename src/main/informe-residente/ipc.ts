// Informe mensual del residente.
import { pendiente } from "../../common/pendiente";

export const registrarInformeResidente = pendiente("registrarInformeResidente", undefined);
