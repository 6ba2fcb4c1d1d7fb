// Presupuestos que llegan en libros de otros programas.
import { pendiente } from "../../common/pendiente";

export const registrarImportar = pendiente("registrarImportar", undefined);
