// La obra se compara con dos planes, que el mismo día pueden decir cosas distintas.
import { cifra } from "../texto/formato-num";

/** Puntos porcentuales que la obra va por encima de cada plan; nulo si no hay con qué comparar. */
export interface DosPlanes {
  /** El programa valorizado, al período de corte. */
  readonly contrato: number | null;
  /** El cronograma operativo, a la semana de corte. */
  readonly cronograma: number | null;
}

const NOMBRES = {
  contrato: "el programa valorizado del contrato",
  cronograma: "el cronograma operativo",
} as const satisfies Record<keyof DosPlanes, string>;

/** Bajo una curva: con qué plan se compara y qué dice el otro. */
export function notaDelPlan(propio: keyof DosPlanes, planes: DosPlanes): string {
  const otro = propio === "contrato" ? "cronograma" : "contrato";
  const puntos = planes[otro];
  const segun = `Curva según ${NOMBRES[propio]}.`;
  if (puntos === null) return segun;
  const como =
    Math.abs(puntos) < 0.005
      ? "al día"
      : `${cifra(Math.abs(puntos))} puntos por ${puntos < 0 ? "debajo" : "encima"}`;
  return `${segun} Según ${NOMBRES[otro]}, la obra va ${como}.`;
}
