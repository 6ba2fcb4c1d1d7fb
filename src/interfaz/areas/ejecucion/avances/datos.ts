// Los datos de la planilla de avances del período: sus partidas y los registros de cada una.
import type { Vistas } from "../../../../respuestas";

type Planilla = Extract<Vistas["avances"], { periodo: unknown }>;

export type PeriodoAvances = NonNullable<Planilla["periodo"]>;
export type LineaAvances = PeriodoAvances["lineas"][number];
export type RegistroAvance = LineaAvances["registros"][number];
