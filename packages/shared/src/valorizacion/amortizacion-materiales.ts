// La amortización del adelanto para materiales que el D.S. 022-80-VC ata al material utilizado.
export { AMORT_MAT_UTILIZADO } from "../catalogo/rotulos";

export const AVISO_MATERIAL_INEI =
  "Con los factores del INEI de edificación no hay fórmula polinómica ni coeficiente de incidencia del material: «Material utilizado (D.S. 022-80-VC)» no aplica y el adelanto para materiales se amortiza en forma proporcional a la valorización. Elija «Proporcional» o «Manual» (con los montos del contrato) en «Amortización del adelanto para materiales»";
