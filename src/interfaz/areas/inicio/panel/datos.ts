// Las partes de la vista del panel, como las nombra cada pieza que las dibuja.
import type { Vistas } from "../../../../respuestas";

export type DatosPanel = Vistas["panel"];
export type HojaPanel = DatosPanel["panel"];
export type ImpactoCapitulo = DatosPanel["impactoCapitulos"][number];
export type Contractual = DatosPanel["contractual"];
export type GastosValorizados = NonNullable<DatosPanel["kpiGg"]>;
export type PanelSubpresupuesto = NonNullable<DatosPanel["subpPanel"]>;
