// Cómo explican la pantalla y el informe el pie propio de cada subpresupuesto.
const SUMA_DE_PIES =
  "Pie por subpresupuesto (suma de pies): cada subpresupuesto calcula y redondea su propio GG, utilidad e IGV con sus tasas; el presupuesto general es la suma exacta de los subpresupuestos.";
const TASAS_PROPIAS =
  "Pie por subpresupuesto: cada subpresupuesto aplica sus tasas propias de GG y utilidad sobre su costo directo.";

export const notaPiePropio = (sumaPies: boolean): string => (sumaPies ? SUMA_DE_PIES : TASAS_PROPIAS);
