// La fórmula y los índices con períodos cerrados.
export { claveFormula, formulasUsadas } from "./formulas";
export { periodosConIndicesFijos } from "./indices";
