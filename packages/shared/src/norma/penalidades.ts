/** Lo más que suman las penalidades, como parte del monto vigente. */
export const TOPE_PENALIDADES = 0.1;

/** Como lo dicen los textos. */
export const TOPE_ESCRITO = `${100 * TOPE_PENALIDADES} %`;
