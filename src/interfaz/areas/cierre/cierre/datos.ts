import type { Vistas } from "../../../../main/puente/vistas";

export type DatosCierre = Vistas["cierre"];
