// Quién aprueba una modificación según su incidencia en el contrato original.

export type TipoDocumento = "Adicional" | "Mayor metrado" | "Deductivo vinculado" | "Reducción";

export interface NivelAprobacion {
  tramo: string;
  aprobador: string;
  /** De 1 a 3, autoridad creciente; 3 requiere a la Contraloría y 4 no procede. */
  nivel: 0 | 1 | 2 | 3 | 4;
}

type Tramo = readonly [hasta: number, tramo: string, aprobador: string, nivel: NivelAprobacion["nivel"]];

const CON_CONTRALORIA = "Titular con autorización previa de la Contraloría";
const NINGUNO: Tramo = [Number.POSITIVE_INFINITY, "—", "—", 0];

function tramos32069(entrega: string): readonly Tramo[] {
  const [a, b] = limites32069(entrega);
  return [
    [a, `hasta ${a} %`, "Autoridad de la gestión administrativa", 1],
    [b, `más de ${a} % hasta ${b} %`, "Titular de la entidad", 2],
    [50, `más de ${b} % hasta 50 %`, CON_CONTRALORIA, 3],
    [
      Number.POSITIVE_INFINITY,
      "más de 50 %",
      "No procede: causal de resolución del contrato (RLGCP 194.5)",
      4,
    ],
  ];
}

/** Hasta dónde aprueban la gestión administrativa y el titular sin la Contraloría. */
export const limites32069 = (entrega: string): readonly [number, number] =>
  entrega === "Diseño y construcción" ? [20, 40] : [15, 30];

const SUPERVISOR =
  "Supervisor o inspector autoriza la ejecución; titular de la entidad o delegado aprueba el pago (RLCE 205.11 y 205.12)";
const MM_VIGENTE: readonly Tramo[] = [[50, "hasta 50 % (límite conjunto, RLCE 206.7)", SUPERVISOR, 1]];
const MM_ANTERIOR: readonly Tramo[] = [
  [15, "hasta 15 % (texto anterior)", SUPERVISOR, 1],
  [
    50,
    "más de 15 % (texto anterior)",
    "Revisar la versión del RLCE y la autorización aplicable a la convocatoria anterior al D.S. 162-2021-EF",
    3,
  ],
];
const TRAMOS_30225: readonly Tramo[] = [
  [15, "hasta 15 %", "Titular de la entidad", 1],
  [50, "más de 15 % hasta 50 %", CON_CONTRALORIA, 3],
  [Number.POSITIVE_INFINITY, "más de 50 %", "No procede: causal de resolución del contrato (RLCE 206.7)", 4],
];

function tramosDe(regimen: string, entrega: string, tipo: TipoDocumento, rlceAnterior: boolean) {
  if (regimen === "Ley 32069") return tramos32069(entrega);
  if (regimen !== "Ley 30225") return [];
  const propios = tipo === "Mayor metrado" ? (rlceAnterior ? MM_ANTERIOR : MM_VIGENTE) : [];
  return [...propios, ...TRAMOS_30225];
}

export function tramoAprobacion(
  pct: number,
  regimen: string,
  entrega: string,
  tipo: TipoDocumento = "Adicional",
  rlceAnterior = false,
): NivelAprobacion {
  const tramos = tramosDe(regimen, entrega, tipo, rlceAnterior);
  const [, tramo, aprobador, nivel] = tramos.find(([hasta]) => pct <= hasta) ?? NINGUNO;
  return { tramo, aprobador, nivel };
}

/** Se compara con los límites al céntimo: uno sobre el 50 % ya lo pasa. */
export function pctExactoDe(monto: number, contrato: number | null): number | null {
  if (contrato === null || contrato <= 0 || !Number.isFinite(monto)) return null;
  return (Math.round(monto * 100) * 100) / Math.round(contrato * 100);
}

const LIMITES = [15, 20, 25, 30, 40, 50];

/** Con dos decimales, y los que hagan falta para que lo que pasa un límite no se lea como el límite. */
export function fmtPctIncidencia(pct: number): string {
  const escrita = pct.toFixed(2);
  const limite = Number(escrita);
  if (!LIMITES.includes(limite) || Math.abs(pct - limite) < 1e-9) return escrita;
  for (let decimales = 3; decimales <= 8; decimales++) {
    const exacta = pct.toFixed(decimales);
    if (Number(exacta) !== limite) return exacta.replace(/0+$/, "");
  }
  return pct.toFixed(8);
}
