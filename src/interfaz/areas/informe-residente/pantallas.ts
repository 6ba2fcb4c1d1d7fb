// La pantalla del informe del residente.
import { PantallaInformeResidente } from "./PantallaInformeResidente";

export const COMPONENTES = {
  informe_residente: PantallaInformeResidente,
};
