import type { Guias } from "./guia";

export const CONTROL: Guias = {};
