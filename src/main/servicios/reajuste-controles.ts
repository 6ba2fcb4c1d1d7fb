// El reajuste de la obra: sus regularizaciones y sus comprobaciones.
export { mesDe } from "./controles-factores-inei";
export { controlesReajuste, indicesPendientesLiquidacion } from "./controles-reajuste";
export { bloqueoRegularizaciones, controlesRegularizaciones } from "./controles-regularizaciones";
export {
  conIndiceDefinitivo,
  imputacionSinTabla,
  type RegularizacionOrigen,
  regularizacionesPorOrigen,
} from "./regularizaciones";
export {
  aplicarRegularizaciones,
  type PedidoRegularizaciones,
  proponerRegularizaciones,
  type RespuestaRegularizaciones,
} from "./regularizaciones-operar";
