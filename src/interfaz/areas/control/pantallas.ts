import { PantallaCalendario } from "./PantallaCalendario";
import { PantallaInforme } from "./PantallaInforme";
import { PantallaIu } from "./PantallaIu";
import { PantallaReajuste } from "./PantallaReajuste";
import { PantallaRevision } from "./PantallaRevision";
import { PantallaValorizacion } from "./PantallaValorizacion";

export const COMPONENTES = {
  calendario: PantallaCalendario,
  informe: PantallaInforme,
  iu: PantallaIu,
  reajuste: PantallaReajuste,
  revision: PantallaRevision,
  valorizacion: PantallaValorizacion,
};
