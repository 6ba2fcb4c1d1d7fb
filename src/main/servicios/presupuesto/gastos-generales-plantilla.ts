// Los rubros con que se empieza el desagregado de gastos generales. Ninguno trae precio.

import { r2, roundHalfAwayFromZero } from "@marevia/shared/base/round";
import type { Fila } from "@marevia/shared/catalogo";
import { cita } from "@marevia/shared/norma/regimen";
import { porcentaje } from "@marevia/shared/texto/formato-num";
import type { Proyecto } from "../filas";

export type LineaGg = Partial<Omit<Fila<"gg_desagregado">, "id">>;

const SUBTOTAL = "Subtotal sin IGV";
const fijo = (rubro: string, desc: string, resto: LineaGg = { und: "glb", cant: 1 }): LineaGg => ({
  tipo: "Fijo",
  rubro,
  desc,
  ...resto,
});
const enTasa = (rubro: string, desc: string, tasa?: number): LineaGg =>
  fijo(rubro, desc, { und: "%", base: SUBTOTAL, ...(tasa === undefined ? {} : { tasa }) });
/** Al mes, mientras dure la obra. */
const mensual = (rubro: string, desc: string, resto: LineaGg = { part: 1 }): LineaGg => ({
  tipo: "Variable",
  rubro,
  desc,
  und: "mes",
  cant: 1,
  vinc: "Sí",
  ...resto,
});

const TECNICO = "Personal técnico";
const ADMINISTRATIVO = "Personal administrativo";
const EQUIPOS = "Equipos no incluidos en el costo directo";

export function plantillaGg(proyecto: Proyecto | null): LineaGg[] {
  const segun = (rlgcp: string, rlce: string, privado: string) =>
    cita(proyecto?.regimen, rlgcp, rlce, privado);
  return [
    fijo("Gastos de licitación y contratación", "Elaboración de la oferta, copias, legalizaciones"),
    fijo("Gastos legales y notariales", "Contrato, poderes y legalizaciones"),
    enTasa(
      "Garantías",
      segun(
        "Carta fianza de fiel cumplimiento (o comisión del fideicomiso; RLGCP 116)",
        "Carta fianza o póliza de caución de fiel cumplimiento (RLCE 148 y 149)",
        "Garantía de fiel cumplimiento (según contrato)",
      ),
    ),
    enTasa("Garantías", "Carta fianza del adelanto directo"),
    enTasa("Garantías", "Carta fianza del adelanto para materiales"),
    enTasa("Tributos", "SENCICO 0.2 % del valor de venta (D. Leg. 147)", 0.002),
    fijo(
      "Liquidación",
      segun(
        "Elaboración de la liquidación del contrato (RLGCP 215.2)",
        "Elaboración de la liquidación del contrato (RLCE 209.1)",
        "Elaboración de la liquidación del contrato",
      ),
    ),
    fijo("Seguros", "Póliza contra todo riesgo (CAR) u otra por evento"),
    mensual(TECNICO, "Residente de obra"),
    mensual(TECNICO, "Ingeniero asistente"),
    mensual(TECNICO, "Especialista en seguridad y salud en el trabajo"),
    mensual(ADMINISTRATIVO, "Administrador de obra"),
    mensual(ADMINISTRATIVO, "Almacenero"),
    mensual(ADMINISTRATIVO, "Guardianía"),
    mensual(EQUIPOS, "Camioneta con combustible y operador"),
    mensual(EQUIPOS, "Equipo de topografía"),
    mensual("Oficina y servicios", "Oficina, almacén, servicios y comunicaciones"),
    mensual("Sede central", "Gerencia y administración central (participación)", {}),
    {
      tipo: "Variable",
      rubro: "Control de calidad",
      desc: "Pruebas y ensayos de laboratorio",
      und: "glb",
      cant: 1,
    },
    mensual("Seguridad del personal técnico", "EPP y exámenes médicos del personal técnico"),
    mensual("Seguros del personal técnico", "SCTR y Vida Ley del personal técnico"),
  ];
}

/** El porcentaje de la obra como una línea con el mismo monto, para desagregarla después. */
export function lineaDelPorcentaje(gg: number, cd: number): LineaGg {
  const linea: LineaGg = {
    tipo: "Variable",
    rubro: "Gastos generales sin desagregar",
    desc: `${porcentaje(gg, 0, 4)} del costo directo (desagréguelo por rubros)`,
  };
  // Con el redondeo del motor: el presupuesto no se mueve ni un céntimo. Antes de tener costo directo el monto
  // sería cero, y el porcentaje se perdería.
  return cd > 0
    ? { ...linea, und: "glb", cant: 1, pu: r2(cd * gg) }
    : { ...linea, und: "%", tasa: gg, base: "Costo directo" };
}

/**
 * La tasa más corta, desde esos decimales, que da el monto al céntimo. El cociente tal cual convertiría el 12 %
 * de la obra en 11.9999993881 %, que deja de dar lo mismo cuando cambia el costo directo.
 */
export function tasaDelMonto(monto: number, cd: number, decimales: number): number {
  for (let d = decimales; d < 12; d++) {
    const tasa = roundHalfAwayFromZero(monto / cd, d);
    if (r2(cd * tasa) === monto) return tasa;
  }
  return monto / cd;
}
