// Qué componente dibuja la pantalla de Normativa.
import { PantallaNormativa } from "./PantallaNormativa";

export const COMPONENTES = { normativa: PantallaNormativa };
