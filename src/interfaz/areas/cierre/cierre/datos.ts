import type { Vistas } from "../../../../main/engine/vistas";

export type DatosCierre = Vistas["cierre"];
