// El vocabulario con que se escriben todas las hojas del motor.
export * from "./criterios";
export * from "./salida";
export * from "./textos";
export * from "./valores";
