// Las pantallas de valorización, reajuste, costos, cobros y demás controles de la obra, por su id.
import { PantallaCalendario } from "./PantallaCalendario";
import { PantallaCobros } from "./PantallaCobros";
import { PantallaCostos } from "./PantallaCostos";
import { PantallaInfobras } from "./PantallaInfobras";
import { PantallaInforme } from "./PantallaInforme";
import { PantallaIu } from "./PantallaIu";
import { PantallaPenalidades } from "./PantallaPenalidades";
import { PantallaReajuste } from "./PantallaReajuste";
import { PantallaRevision } from "./PantallaRevision";
import { PantallaValorizacion } from "./PantallaValorizacion";

/**
 * The keys are the ids by which a screen is found, so renaming one breaks whoever looks it up. The
 * values are the components themselves, not rendered elements. With no type annotation, TypeScript
 * infers the exact set of keys, and a new screen needs both its import and its entry.
 */
export const COMPONENTES = {
  calendario: PantallaCalendario,
  cobros: PantallaCobros,
  costos: PantallaCostos,
  infobras: PantallaInfobras,
  informe: PantallaInforme,
  iu: PantallaIu,
  penalidades: PantallaPenalidades,
  reajuste: PantallaReajuste,
  revision: PantallaRevision,
  valorizacion: PantallaValorizacion,
};
