// Lo que la Revisión, el cierre y la liquidación agregan a las hojas del motor.
export { cierreConControles, controlCoeficientes, kSinValor, RANGO_K } from "./coeficientes";
export { liquidacionPresentada, nombreCuaderno, revisionPresentada } from "./presentada";
export { controlesV2 } from "./v2";
