// Las reglas que solo rigen en la versión de cálculo 2.
export * from "./reglas-v2/formulas-adicionales";
export * from "./reglas-v2/partes";
export * from "./reglas-v2/pies";
export * from "./reglas-v2/programa";
export * from "./reglas-v2/tasas";
