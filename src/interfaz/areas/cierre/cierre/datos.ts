// Los datos que recibe la pantalla de cierre del período.
import type { Vistas } from "../../../../respuestas";

export type DatosCierre = Vistas["cierre"];
