// La pantalla de la galería de fotos.
import { PantallaGaleria } from "./PantallaGaleria";

export const COMPONENTES = {
  galeria: PantallaGaleria,
};
