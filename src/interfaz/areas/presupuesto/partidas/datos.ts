// Las partes de las vistas de Partidas y APU.

import type { Vistas } from "../../../../respuestas";
import type { FilaGrilla } from "../../../grilla/tipos";

export type DatosPartidas = Vistas["partidas"];
export type CabeceraPartidas = DatosPartidas["_cab"];
export type FilaPartida = DatosPartidas["filas"][number];
export type Ficha = NonNullable<Vistas["ficha"]["ficha"]>;

/** Las partidas tienen análisis; los títulos no. */
export const esPartida = ({ tipo, cod }: FilaGrilla): boolean => tipo === "Partida" && Boolean(cod);
