import type { Guias } from "./guia";

export const EJECUCION: Guias = {};
