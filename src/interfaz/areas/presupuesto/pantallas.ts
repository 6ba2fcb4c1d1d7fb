// Qué componente dibuja cada pantalla del presupuesto, de Partidas y Recursos a la Polinómica.
import { PantallaCotizaciones } from "./PantallaCotizaciones";
import { PantallaEquiposHm } from "./PantallaEquiposHm";
import { PantallaGastos } from "./PantallaGastos";
import { PantallaInsumos } from "./PantallaInsumos";
import { PantallaManoObra } from "./PantallaManoObra";
import { PantallaPartidas } from "./PantallaPartidas";
import { PantallaPolinomica } from "./PantallaPolinomica";
import { PantallaPresupuesto } from "./PantallaPresupuesto";
import { PantallaRecursos } from "./PantallaRecursos";
import { PantallaSubpresupuestos } from "./PantallaSubpresupuestos";

/**
 * Maps each screen key to the component that draws it, so a caller finds the screen by lookup
 * instead of a chain of conditions. The values are references to the components, not rendered
 * elements. A new budget screen needs both its import and an entry under the key its callers use.
 */
export const COMPONENTES = {
  cotizaciones: PantallaCotizaciones,
  equipos_hm: PantallaEquiposHm,
  gastos: PantallaGastos,
  insumos: PantallaInsumos,
  mano_obra: PantallaManoObra,
  partidas: PantallaPartidas,
  polinomica: PantallaPolinomica,
  presupuesto: PantallaPresupuesto,
  recursos: PantallaRecursos,
  subpresupuestos: PantallaSubpresupuestos,
};
