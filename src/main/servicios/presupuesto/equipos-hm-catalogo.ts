// Máquinas de referencia para empezar: sus precios se ajustan a la zona y a la fecha.
import { centimos } from "@marevia/shared/base/centimos";
import type { Registro } from "../filas";

/**
 * Fallback when the caller gives no operator rate, or one that is zero or negative.
 */
const HORA_OPERADOR = 29.5;

/**
 * Column names for the machine rows, paired by position: 7 + 4 + 3 = 14 fields flattened into one
 * list. For HM-01, index 3 is valorAdquisicion with 365000 and index 13 is mantenimientoPct with
 * 80. A new field or a changed order must be repeated in every row at the same place, or values
 * would land under another name. The range checks in normalizarFicha would not notice two swapped
 * figures that both fit their limits.
 */
const CAMPOS = [
  ["codigo", "nombre", "potenciaHp", "valorAdquisicion", "rescatePct", "vidaAnios", "horasAnio"],
  ["combustibleTipo", "galHora", "precioCombustible", "lubricantesPct"],
  ["costoNeumaticos", "vidaNeumaticosHoras", "mantenimientoPct"],
].flat();
// biome-ignore format: una máquina por línea se compara de un vistazo
const MAQUINAS_2026: readonly (readonly (string | number)[])[] = [
  ["HM-01", "Retroexcavadora sobre llantas 95 HP (1.0 yd³)", 95, 365000, 20, 5, 2000, "Diésel B5", 3.4, 14.2, 25, 9600, 2500, 80],
  ["HM-02", "Excavadora sobre orugas 165 HP (1.2 m³)", 165, 690000, 20, 5, 2000, "Diésel B5", 5.8, 14.2, 25, 0, 0, 90],
  ["HM-03", "Cargador frontal sobre llantas 190 HP (3.0 yd³)", 190, 640000, 20, 5, 2000, "Diésel B5", 6.2, 14.2, 25, 24000, 3000, 85],
  ["HM-04", "Rodillo liso vibratorio autopropulsado 10–12 ton (130 HP)", 130, 410000, 20, 5, 2000, "Diésel B5", 4.3, 14.2, 25, 5800, 3000, 80],
  ["HM-05", "Camión volquete 6×4 de 15 m³ (400 HP)", 400, 560000, 20, 5, 2000, "Diésel B5", 7.5, 14.2, 22, 18500, 2500, 80],
  ["HM-06", "Mezcladora de concreto tambor 11 p³ (18 HP)", 18, 14800, 15, 4, 1500, "Gasolina 90", 0.85, 15.1, 20, 650, 2000, 70],
  ["HM-07", "Vibrador de concreto 4 HP (gasolina)", 4, 4200, 10, 3, 1200, "Gasolina 90", 0.35, 15.1, 18, 0, 0, 70],
];

/** Sin id, como las escribiría el usuario. */
export const catalogoReferenciaHm2026 = (operador = HORA_OPERADOR): Registro[] =>
  MAQUINAS_2026.map(maquina => ({
    ...Object.fromEntries(CAMPOS.map((campo, i) => [campo, maquina[i]])),
    tasaAnualPct: 14,
    operadorHh: operador > 0 ? centimos(operador) : HORA_OPERADOR,
    factorOperador: 0,
    recursoCod: "",
    fuente: "Referencial Perú 2026 (CAPECO / MTC; verifique cotización de diésel y reposición)",
  }));
