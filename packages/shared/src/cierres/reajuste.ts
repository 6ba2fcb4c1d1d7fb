// La fórmula, los índices y los factores con períodos cerrados.
export { claveFormula, FORMULA_CONTRATO, formulasUsadas, MSG_FORMULA, reglaIuConCierres } from "./formulas";
export {
  periodosConIndicesFijos,
  reglaFactoresInei,
  reglaIndicesCerrados,
  tiposIndiceCerrados,
} from "./indices";
