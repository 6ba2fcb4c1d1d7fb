// Las dos planillas que sustentan cantidades: la de un avance y la de una modificación.
export const TABLA_SUSTENTO = { avance: "planilla_avance", modif: "planilla_modif" } as const;
/** La tabla del registro cuya cantidad sale de la planilla. */
export const DUENO_SUSTENTO = { avance: "avances", modif: "modificaciones" } as const;

export type AmbitoSustento = keyof typeof DUENO_SUSTENTO;
export const AMBITOS = Object.keys(DUENO_SUSTENTO) as readonly AmbitoSustento[];
/** La que mide los registros de esa tabla. */
export const ambitoDe = (dueno: string | undefined): AmbitoSustento | undefined =>
  AMBITOS.find(ambito => DUENO_SUSTENTO[ambito] === dueno);

export const esAmbito = (valor: unknown): valor is AmbitoSustento =>
  typeof valor === "string" && Object.hasOwn(TABLA_SUSTENTO, valor);

/** La cantidad de una modificación se escribe en positivo: no sigue a una planilla que resta. */
export const valeComoCantidad = (total: number | null, ambito: AmbitoSustento): total is number =>
  total !== null && (ambito === "avance" || total > 0);

/** Cómo se nombra el registro: el N° de un avance es `ref`, el de una modificación, `num`. */
export const refDe = (ambito: AmbitoSustento, dueno: object): unknown => {
  const { ref, num } = dueno as { readonly ref?: unknown; readonly num?: unknown };
  return ambito === "avance" ? ref : num;
};
