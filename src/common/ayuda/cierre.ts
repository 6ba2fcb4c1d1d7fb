import type { Guias } from "./guia";

export const CIERRE: Guias = {};
