import { PantallaCierre } from "./PantallaCierre";
import { PantallaCierreDetalle } from "./PantallaCierreDetalle";
import { PantallaCierres } from "./PantallaCierres";
import { PantallaRegistro } from "./PantallaRegistro";

export const COMPONENTES = {
  cierre: PantallaCierre,
  cierredetalle: PantallaCierreDetalle,
  cierres: PantallaCierres,
  registro: PantallaRegistro,
};
