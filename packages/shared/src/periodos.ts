/** Último período de valorización que admite una obra. */
export const NP_MAX = 60;
/** Horizonte de una obra sin más datos. */
export const NP_BASE = 36;
