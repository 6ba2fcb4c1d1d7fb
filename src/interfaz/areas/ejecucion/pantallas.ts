import { PantallaAvances } from "./PantallaAvances";

export const COMPONENTES = {
  avances: PantallaAvances,
};
