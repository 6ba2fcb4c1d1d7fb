// Cómo se distinguen los títulos de las partidas en una grilla: sangría y clase de fila.

import { esSintetica } from "@marevia/shared/metrados/agrupar";
import type { PeriodoCabecera } from "@marevia/shared/programa/tipos-vistas";
import type { ColumnaGrilla, FilaGrilla } from "../grilla/tipos";
import { textoCadena } from "../nucleo/formato";

const CUADRATIN = "\u2003";
const SANGRIA_MAX = 6;

type ConNivel = Pick<FilaGrilla, "_nivel">;

const sangriaFila = ({ _nivel = 1 }: ConNivel): string =>
  CUADRATIN.repeat(Math.min(SANGRIA_MAX, Math.max(0, _nivel - 1)));

export function claseFilaTitulo(fila: ConNivel & { id: string; _tipo?: string }): string | undefined {
  if (!esSintetica(fila)) return undefined;
  if (fila._tipo === "grupo") return "fila-grupo";
  return (fila._nivel ?? 1) <= 1 ? "fila-titulo" : "fila-titulo-2";
}

export const claseTituloItem = (item: string): string =>
  item.includes(".") ? "fila-titulo-2" : "fila-titulo";

/** La misma columna, con el texto corrido según el nivel de la fila. */
export const conSangria = (columna: ColumnaGrilla): ColumnaGrilla => ({
  ...columna,
  corrida: true,
  formato: (valor, fila) => sangriaFila(fila) + (columna.formato?.(valor, fila) ?? textoCadena(valor)),
});

export const ANCHO_PERIODO = 84;

/** Una columna por período, de campo `p` y su número; dos grillas hechas así quedan alineadas. */
export const columnasPorPeriodo = (
  periodos: readonly Pick<PeriodoCabecera, "per" | "mes">[],
  resto: Partial<ColumnaGrilla> = {},
): ColumnaGrilla[] =>
  periodos.map(({ per, mes }) => ({
    campo: `p${per}`,
    // Sin fecha de inicio, el mes es el número del período.
    titulo: [...new Set([`P${per}`, mes])].filter(Boolean).join(" "),
    tipo: "num",
    ancho: ANCHO_PERIODO,
    ...resto,
  }));

/** La que se entiende elegida cuando no hay otra. */
export const unica = <F>(filas: readonly F[] | null | undefined): F | undefined =>
  filas?.length === 1 ? filas[0] : undefined;
