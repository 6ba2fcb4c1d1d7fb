// Las pantallas de cierre, recepción, constatación, liquidación y registro, por su id.
import { PantallaCierre } from "./PantallaCierre";
import { PantallaCierreDetalle } from "./PantallaCierreDetalle";
import { PantallaCierres } from "./PantallaCierres";
import { PantallaConstatacion } from "./PantallaConstatacion";
import { PantallaLiqContrato } from "./PantallaLiqContrato";
import { PantallaLiquidacion } from "./PantallaLiquidacion";
import { PantallaRecepcion } from "./PantallaRecepcion";
import { PantallaRegistro } from "./PantallaRegistro";

/**
 * Holds the components themselves, not rendered elements, so whoever looks one up by id still has
 * to render it. The keys are the ids: renaming one changes the id under which its screen can be
 * found.
 */
export const COMPONENTES = {
  cierre: PantallaCierre,
  cierredetalle: PantallaCierreDetalle,
  cierres: PantallaCierres,
  constatacion: PantallaConstatacion,
  liq_contrato: PantallaLiqContrato,
  liquidacion: PantallaLiquidacion,
  recepcion: PantallaRecepcion,
  registro: PantallaRegistro,
};
