// El presupuesto: sus filas (recursos, metrados, partidas y análisis) y sus columnas.
export * from "./presupuesto/apu";
export * from "./presupuesto/columnas";
export * from "./presupuesto/comun";
export * from "./presupuesto/formula";
export * from "./presupuesto/insumos";
export * from "./presupuesto/metrados";
export * from "./presupuesto/partidas";
export * from "./presupuesto/recursos";
export * from "./presupuesto/titulos";
