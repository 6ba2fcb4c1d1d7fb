import { PantallaNormativa } from "./PantallaNormativa";

export const COMPONENTES = { normativa: PantallaNormativa };
