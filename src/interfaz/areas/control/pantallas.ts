import { PantallaInforme } from "./PantallaInforme";
import { PantallaRevision } from "./PantallaRevision";
import { PantallaValorizacion } from "./PantallaValorizacion";

export const COMPONENTES = {
  informe: PantallaInforme,
  revision: PantallaRevision,
  valorizacion: PantallaValorizacion,
};
