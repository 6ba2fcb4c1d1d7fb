// El reajuste de la obra: sus regularizaciones y sus comprobaciones.
export { mesDe } from "./reajuste-factores-inei";
export { controlesReajuste, indicesPendientesLiquidacion } from "./reajuste-parametros";
export {
  conIndiceDefinitivo,
  imputacionSinTabla,
  type RegularizacionOrigen,
  regularizacionesPorOrigen,
} from "./regularizaciones";
export { bloqueoRegularizaciones, controlesRegularizaciones } from "./regularizaciones-controles";
export { aplicarRegularizaciones, proponerRegularizaciones } from "./regularizaciones-operar";
