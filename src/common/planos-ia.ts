/** Acompaña a toda cantidad que sale de un plano, hasta que se compruebe con planos de obra. */
export const AVISO_PLANOS_SIN_VALIDAR =
  "La lectura de planos todavía no está validada con planos reales de obra: compare las cantidades con su planilla de metrados antes de importar.";
