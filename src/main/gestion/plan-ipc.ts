// Cronograma de obra: propuestas, intercambio e impresión.
import { pendiente } from "../../common/pendiente";

export const registrarPlan = pendiente("registrarPlan", undefined);
