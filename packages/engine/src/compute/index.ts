// La entrada del motor.
export { calcular, compute, type Interno, internalsOf } from "./calcular";
export { completa } from "./completa";
export { diferenciasPartesFinales, resultadoConParametrosDelCierre } from "./resultado-cierre";
