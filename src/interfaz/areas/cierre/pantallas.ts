import { PantallaCierre } from "./PantallaCierre";

export const COMPONENTES = {
  cierre: PantallaCierre,
};
