import { PantallaInformeResidente } from "./PantallaInformeResidente";

export const COMPONENTES = {
  informe_residente: PantallaInformeResidente,
};
