// Las columnas del calendario según lo que la obra descuenta y paga.

import { decimalesKDelPeriodo, rotuloKDePeriodos } from "@marevia/shared/indices/ka";
import {
  baseImponiblePeriodo,
  columnasPenalidadPeriodos,
} from "@marevia/shared/valorizacion/penalidad-periodo";
import type { Vistas } from "../../../../respuestas";
import {
  COLUMNAS_AJUSTES_V2,
  COLUMNAS_AJUSTES_V2_MANUALES,
  COLUMNAS_CALENDARIO,
  COLUMNAS_DETRACCION,
  columnaNumero,
} from "../../../columnas/calendario";
import type { ColumnaGrilla } from "../../../grilla/tipos";
import { formatoK } from "../../../textos/k";

export type DatosCalendario = Vistas["calendario"];
export type FilaPeriodo = DatosCalendario["calendario"][number];

const ANCHO_PENALIDAD = 120;

/** Una fila por período de valorización, con un id que es suyo haya o no montos ingresados. */
export const filasCalendario = ({ calendario, _cab }: DatosCalendario) =>
  calendario.slice(0, Math.max(_cab.np ?? 0, _cab.nv ?? 0, 1)).map(fila => ({
    ...fila,
    id: `per-${fila.per}`,
    bimp: baseImponiblePeriodo(fila, _cab.penAntesIgv),
    _bloq: fila.estado === "Cerrado",
  }));

/**
 * Copies the column instead of changing it, since the base definitions are shared constants. The
 * decimals of K are worked out for each row from its own period, so two rows of one column can
 * differ.
 */
const conK = (columna: ColumnaGrilla, inei: boolean): ColumnaGrilla => ({
  ...columna,
  formato: (k, fila) => formatoK(k, decimalesKDelPeriodo(fila as Partial<FilaPeriodo>, inei)),
});

export function columnasCalendario(
  { ingAv, ingRet, _cab }: DatosCalendario,
  filas: ReturnType<typeof filasCalendario>,
): readonly ColumnaGrilla[] {
  const { inei, penAntesIgv } = _cab;
  // Looks for undefined, not for zero or null: a single row with detr 0 is enough to bring in the
  // deduction columns.
  const alguna = (campo: "detr" | "aav") => filas.some(fila => fila[campo] !== undefined);
  const version2 = alguna("detr");
  // An advance field without any detr adds nothing; both must be present.
  const conAvance = version2 && alguna("aav");

  // Both maps are keyed by the campo of a base column, and their entries are placed when that
  // column is reached in the final pass. A key that matches no base column would make its extra
  // columns disappear without an error.
  const antesDe: Record<string, readonly ColumnaGrilla[]> = {};
  const despuesDe: Record<string, readonly ColumnaGrilla[]> = {};
  if (version2) despuesDe.neto = COLUMNAS_DETRACCION;
  if (conAvance) {
    antesDe.sub = COLUMNAS_AJUSTES_V2;
    const ingresadas: Readonly<Record<string, boolean>> = { aavm: ingAv, davm: ingAv };
    // aavm and davm follow ingAv, and a false there stays false. Fields missing from the map fall
    // through to ingRet. With ingAv true and ingRet false, just those two come after rregm.
    despuesDe.rregm = COLUMNAS_AJUSTES_V2_MANUALES.filter(({ campo }) => ingresadas[campo] ?? ingRet);
  }
  // One numeric penalty in the listed periods is enough, and 0 counts; null or missing values do
  // not. The shared helper decides which column the penalties go in front of.
  if (filas.some(({ pen }) => typeof pen === "number")) {
    const { delanteDe, columnas } = columnasPenalidadPeriodos(filas, penAntesIgv);
    antesDe[delanteDe] = columnas.map(({ clave, rotulo }) =>
      columnaNumero(clave, rotulo, ANCHO_PENALIDAD, { total: true }),
    );
  }
  return COLUMNAS_CALENDARIO.flatMap(columna => {
    const { campo } = columna;
    const propia =
      campo === "k"
        ? { ...conK(columna, inei), titulo: rotuloKDePeriodos(filas, inei) }
        : campo === "kvig"
          ? conK(columna, inei)
          : columna;
    return [...(antesDe[campo] ?? []), propia, ...(despuesDe[campo] ?? [])];
  });
}
