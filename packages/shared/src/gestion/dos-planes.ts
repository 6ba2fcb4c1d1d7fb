// La obra se compara con dos planes, que el mismo día pueden decir cosas distintas.
import { fechaPe } from "../norma/plazos-habiles";
import { cifra } from "../texto/formato-num";

/** Puntos porcentuales que la obra va por encima de un plan. */
export interface SegunPlan {
  readonly puntos: number;
  /** Cada plan se lee a su fecha: sin decirla, dos cifras ciertas se contradicen. */
  readonly al: string;
}

/** Nulo si no hay con qué comparar. */
export interface DosPlanes {
  /** El programa valorizado, al período de corte. */
  readonly contrato: SegunPlan | null;
  /** El cronograma operativo, a hoy. */
  readonly cronograma: SegunPlan | null;
}

const NOMBRES = {
  contrato: "el programa valorizado del contrato",
  cronograma: "el cronograma operativo",
} as const satisfies Record<keyof DosPlanes, string>;

/** Bajo una curva: con qué plan se compara y qué dice el otro. */
export function notaDelPlan(propio: keyof DosPlanes, planes: DosPlanes): string {
  const otro = propio === "contrato" ? "cronograma" : "contrato";
  const leido = planes[otro];
  const segun = `Curva según ${NOMBRES[propio]}.`;
  if (leido === null) return segun;
  const { puntos, al } = leido;
  const como =
    Math.abs(puntos) < 0.005
      ? "al día"
      : `${cifra(Math.abs(puntos))} puntos por ${puntos < 0 ? "debajo" : "encima"}`;
  // El cronograma puede tener solo algunas.
  const que = otro === "cronograma" ? "sus actividades van" : "la obra va";
  return `${segun} Según ${NOMBRES[otro]}, al ${fechaPe(al)} ${que} ${como}.`;
}
