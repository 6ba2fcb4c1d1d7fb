// Desagregado de los gastos generales del expediente.
import type { Registro } from "./tipos";

/**
 * Builds the overhead breakdown from three kinds of line: a lump sum, a rate on the subtotal and a
 * monthly cost. Each helper fills in the unit and the fields its kind needs, so the list below
 * gives just the heading, the description and the figures.
 */
type Linea = Registro<"gg_desagregado">;

/**
 * With a quantity of 1, pu is the whole amount of the line.
 */
const fijo = (rubro: string, desc: string, pu: number): Linea => ({
  tipo: "Fijo",
  rubro,
  desc,
  und: "glb",
  cant: 1,
  pu,
});
/**
 * The rate is a fraction although the unit reads "%": 0.002 is 0.2 %, or 200 on a subtotal of 100
 * 000. There is no price or quantity because the amount follows the subtotal.
 */
const sobreElSubtotal = (rubro: string, desc: string, tasa: number): Linea => ({
  tipo: "Fijo",
  rubro,
  desc,
  und: "%",
  tasa,
  base: "Subtotal sin IGV",
});
/** Al mes, mientras dure la obra; `part` es la parte de su tiempo que le dedica. */
const mensual = (rubro: string, desc: string, pu: number, part = 1): Linea => ({
  tipo: "Variable",
  rubro,
  desc,
  und: "mes",
  cant: 1,
  vinc: "Sí",
  part,
  pu,
});

/**
 * Part-time lines count in proportion: 5000 × 0.5 = 2500 a month for the safety specialist. All
 * the monthly lines together come to 16 670.
 */
export const GASTOS_GENERALES: readonly Linea[] = [
  fijo("Gastos de licitación y contratación", "Elaboración de la oferta, copias y legalizaciones", 1800),
  sobreElSubtotal("Garantías", "Carta fianza de fiel cumplimiento", 0.0035),
  sobreElSubtotal("Garantías", "Carta fianza del adelanto directo", 0.002),
  sobreElSubtotal("Tributos", "SENCICO 0.2 % del valor de venta (D. Leg. 147)", 0.002),
  fijo("Liquidación", "Elaboración de la liquidación del contrato", 3500),
  fijo("Seguros", "Póliza contra todo riesgo (CAR)", 2600),
  fijo("Control de calidad", "Ensayos de laboratorio y diseños de mezcla", 4200),
  mensual("Personal técnico", "Residente de obra", 8000),
  mensual("Personal técnico", "Especialista en seguridad y salud en el trabajo", 5000, 0.5),
  mensual("Personal administrativo", "Almacenero", 1900),
  mensual("Personal administrativo", "Guardián", 1600),
  mensual("Equipos no incluidos en el costo directo", "Camioneta con combustible", 3600, 0.5),
  mensual("Oficina y servicios", "Servicios, útiles y comunicaciones", 650),
  mensual("Seguros del personal técnico", "SCTR y Vida Ley", 220),
];
