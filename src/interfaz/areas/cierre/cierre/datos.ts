import type { Vistas } from "../../../../respuestas";

export type DatosCierre = Vistas["cierre"];
