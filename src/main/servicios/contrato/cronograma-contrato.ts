// El cronograma de obra frente al plazo del contrato.
import { pendiente } from "../../../common/pendiente";
import type { Controlar } from "../item-control";

export const controlesCronograma: Controlar = pendiente("controlesCronograma", []);
