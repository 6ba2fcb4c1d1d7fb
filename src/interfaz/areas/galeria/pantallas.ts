import { PantallaGaleria } from "./PantallaGaleria";

export const COMPONENTES = {
  galeria: PantallaGaleria,
};
