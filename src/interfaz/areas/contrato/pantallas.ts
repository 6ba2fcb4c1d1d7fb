import { PantallaContrato } from "./PantallaContrato";
import { PantallaModificaciones } from "./PantallaModificaciones";
import { PantallaPrograma } from "./PantallaPrograma";

export const COMPONENTES = {
  contrato: PantallaContrato,
  modificaciones: PantallaModificaciones,
  programa: PantallaPrograma,
};
