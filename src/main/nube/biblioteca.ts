// La biblioteca en la nube.
import { pendiente } from "../../common/pendiente";

export const registrarBibliotecaNube = pendiente("registrarBibliotecaNube", undefined);
