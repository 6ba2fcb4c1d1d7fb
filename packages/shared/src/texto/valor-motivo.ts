// El motor escribe sus fallos como errores de hoja de cálculo; el usuario lee un motivo.

export const MOTIVO_REVISAR = "Revisar";
export const MOTIVO_FALTA_INDICE = "Falta índice";

const ERRORES_MOTOR = new Set(["#N/A", "#VALUE!", "#REF!", "#DIV/0!", "#NAME?", "#NUM!", "#NULL!"]);

export const esErrorMotor = (valor: unknown): valor is string =>
  typeof valor === "string" && ERRORES_MOTOR.has(valor.trim());

export const esNumeroFinito = (valor: unknown): valor is number =>
  typeof valor === "number" && Number.isFinite(valor);

/** El valor tal como se muestra: número, texto, motivo en lugar del error, o null si está vacío. */
export function valorOMotivo(valor: unknown, motivo: string = MOTIVO_REVISAR): number | string | null {
  if (typeof valor === "number") return Number.isFinite(valor) ? valor : motivo;
  if (valor === null || valor === undefined || valor === "") return null;
  if (esErrorMotor(valor) || (valor === MOTIVO_REVISAR && motivo === MOTIVO_FALTA_INDICE)) return motivo;
  return String(valor);
}

/** Sin coeficiente de reajuste, lo que falta en la fila es su índice; el costo directo no lo usa, y falla por un avance. */
export function motivoFila(fila: { readonly k?: unknown } | Readonly<Record<string, unknown>>): string {
  const { k, cde, cd = cde } = fila as Readonly<Record<string, unknown>>;
  return (esErrorMotor(k) || k === MOTIVO_REVISAR) && !esErrorMotor(cd)
    ? MOTIVO_FALTA_INDICE
    : MOTIVO_REVISAR;
}

/** La fila con el motivo en lugar de cada error; `val` ya explica por sí mismo qué revisar. */
export function conMotivos<F extends object>(fila: F, motivo: string = motivoFila(fila)): F {
  const sinIndice = (campo: string, valor: unknown) =>
    valor === MOTIVO_REVISAR && motivo === MOTIVO_FALTA_INDICE && campo !== "val";
  return Object.fromEntries(
    Object.entries(fila).map(([campo, valor]) => [
      campo,
      esErrorMotor(valor) || sinIndice(campo, valor) ? motivo : valor,
    ]),
  ) as F;
}

export const NOTA_TOTALES_SIN_DATO = (periodos: readonly number[]): string =>
  `Los totales no incluyen las cifras sin valor ${periodos.length === 1 ? "del período" : "de los períodos"} ${periodos.join(", ")} («${MOTIVO_FALTA_INDICE}» o «${MOTIVO_REVISAR}»): se completan al registrar el dato.`;

export const TOTALES_SIN = (periodos: readonly number[]): string =>
  `sin ${periodos.map(p => `P${p}`).join(", ")}: cifras sin valor`;

/** Una línea con rótulo del resumen de una valorización o un cierre. */
export interface LineaRotulo {
  clave: string;
  rotulo: string;
  /** Número, o lo que el motor haya escrito en su lugar. */
  valor: unknown;
  nota?: string;
}
