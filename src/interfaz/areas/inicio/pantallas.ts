// Las pantallas de Inicio, Proyecto y Panel.
import { PantallaInicio } from "./PantallaInicio";
import { PantallaPanel } from "./panel/PantallaPanel";
import { PantallaProyecto } from "./proyecto/PantallaProyecto";

export const COMPONENTES = { inicio: PantallaInicio, proyecto: PantallaProyecto, panel: PantallaPanel };
