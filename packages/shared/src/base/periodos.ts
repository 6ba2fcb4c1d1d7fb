/** Último período de valorización que admite una obra. */
export const NP_MAX = 60;
/** Horizonte de una obra sin más datos. */
export const NP_BASE = 36;

export const COMO_CORREGIR_AVANCES =
  "Para corregir, registre una cantidad negativa aprobada en el período abierto.";
