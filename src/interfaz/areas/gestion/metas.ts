// Las metas de cada partida según el presupuesto, para la gestión de obra.
import type { Vistas } from "../../../respuestas";
import { useVista } from "../../nucleo/vistas";

type Metas = Omit<Vistas["gestion_metas"], "_cab">;

export type MetaPartida = Metas["metasPartida"][string];

const SIN_METAS: Metas = {
  metasPartida: {},
  disponible: { partidasConMetrado: 0, capitulos: 0, recursosMo: 0, recursosEq: 0 },
};

/** Lo que el presupuesto dice de cada partida; nada hasta que llega. */
export const useMetas = (): Metas => useVista("gestion_metas").datos ?? SIN_METAS;
