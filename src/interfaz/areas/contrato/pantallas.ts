// Las pantallas de contrato, programación, modificaciones, garantías y ampliaciones, por su id.
import { PantallaAmpliaciones } from "./PantallaAmpliaciones";
import { PantallaContrato } from "./PantallaContrato";
import { PantallaGarantias } from "./PantallaGarantias";
import { PantallaModificaciones } from "./PantallaModificaciones";
import { PantallaPrograma } from "./PantallaPrograma";

export const COMPONENTES = {
  ampliaciones: PantallaAmpliaciones,
  contrato: PantallaContrato,
  garantias: PantallaGarantias,
  modificaciones: PantallaModificaciones,
  programa: PantallaPrograma,
};
