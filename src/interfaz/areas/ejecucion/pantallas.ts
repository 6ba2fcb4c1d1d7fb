// Las pantallas de ejecución de la obra: Avances, Bitácora, Calidad y Cuaderno.
import { PantallaAvances } from "./PantallaAvances";
import { PantallaBitacora } from "./PantallaBitacora";
import { PantallaCalidad } from "./PantallaCalidad";
import { PantallaCuaderno } from "./PantallaCuaderno";

export const COMPONENTES = {
  avances: PantallaAvances,
  bitacora: PantallaBitacora,
  calidad: PantallaCalidad,
  cuaderno: PantallaCuaderno,
};
