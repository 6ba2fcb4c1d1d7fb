// Cómo sale cada bloque del resultado.
export * from "./salida/calendario";
export * from "./salida/config";
export * from "./salida/control";
export * from "./salida/filas";
export * from "./salida/presupuesto";
export * from "./salida/reajuste";
