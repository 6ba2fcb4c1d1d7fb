// Metrados desde un plano.
import { pendiente } from "../../common/pendiente";

export const registrarPlanos = pendiente("registrarPlanos", undefined);
