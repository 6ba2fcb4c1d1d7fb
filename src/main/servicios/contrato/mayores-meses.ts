// El K que corresponde a un mes de calendario. Los meses se escriben "aaaa-mm".
import { modoDeHoy } from "@marevia/engine/compute/modo-cierre";
import type { ResultadoMotor } from "@marevia/engine/tipos";
import { MESES } from "@marevia/shared/texto/formato-num";
import { pad } from "@marevia/shared/texto/valores";
import { numero, type Proyecto } from "../filas";
import { dia } from "./observar";

const indice = (mes: string): number | null =>
  /^\d{4}-\d{2}$/.test(mes) ? Number(mes.slice(0, 4)) * 12 + Number(mes.slice(5)) - 1 : null;
const deIndice = (n: number): string => `${Math.floor(n / 12)}-${pad((n % 12) + 1)}`;

export const mesDe = (fecha: string): string => fecha.slice(0, 7);

export function mesDelPeriodo(proyecto: Proyecto, per: number): string | null {
  const inicio = indice(mesDe(dia(proyecto.inicio)));
  return inicio === null ? null : deIndice(inicio + per - 1);
}

export function mesSiguiente(mes: string | null): string | null {
  const n = mes === null ? null : indice(mes);
  return n === null ? null : deIndice(n + 1);
}

/** "marzo de 2026" */
export function mesTexto(mes: string | null): string {
  const n = mes === null ? null : indice(mes);
  return n === null ? "—" : `${MESES[n % 12]} de ${Math.floor(n / 12)}`;
}

export interface KDelMes {
  k: number | null;
  /** La fila de índices de donde sale; null si el mes queda fuera de la obra. */
  per: number | null;
}

/** En la versión de cálculo 2, la fila del período n lleva los índices del mes n + 1. */
export function kDelMes(
  { reajuste }: Pick<ResultadoMotor, "reajuste">,
  proyecto: Proyecto,
  mes: string | null,
): KDelMes {
  const [desde, buscado] = [indice(mesDe(dia(proyecto.inicio))), indice(mes ?? "")];
  if (desde === null || buscado === null) return { k: null, per: null };
  const adelantada = proyecto.version_calculo === "2" && !modoDeHoy(proyecto).inei;
  const per = buscado - desde + (adelantada ? 0 : 1);
  const { k, kMes = [] } = reajuste;
  if (per < 1 || per > Math.max(k.p.length, kMes.length)) return { k: null, per: null };
  return { k: numero(k.p[per - 1]) ?? kMes[per - 1] ?? null, per };
}
