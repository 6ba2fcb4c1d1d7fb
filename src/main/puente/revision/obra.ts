// Lo que examinan las comprobaciones de la versión de cálculo 2.
import type { FilaCalendario, ResultadoMotor } from "@marevia/engine/tipos";
import { cita } from "@marevia/shared/norma/regimen";
import { type Leible, leer, numero, type ProyectoLeido } from "../../servicios/filas";

export interface ObraV2 extends ProyectoLeido {
  r: ResultadoMotor;
  /** Como está escrito. */
  regimen: string;
  /** Período de corte; 0 si no se eligió. */
  n: number;
  corte: FilaCalendario | undefined;
  /** Los períodos hasta el de corte. */
  hastaElCorte: readonly FilaCalendario[];
  cdVigente: number;
  contrato: readonly Leible<"contrato">[];
  cierres: readonly Leible<"cierres">[];
}

export function leerObra(
  r: ResultadoMotor,
  proyecto: Leible<"proyecto">,
  contrato: readonly Leible<"contrato">[],
  cierres: readonly Leible<"cierres">[],
): ObraV2 {
  const lector = leer<"proyecto">(proyecto);
  const n = numero(r.cierre.periodo) ?? 0;
  return {
    ...lector,
    r,
    proyecto,
    regimen: lector.txt("regimen"),
    n,
    corte: r.calendario.find(({ per }) => per === n),
    hastaElCorte: r.calendario.filter(({ per }) => per <= n),
    cdVigente: numero(r.presupuesto.vigente.cd) ?? 0,
    contrato,
    cierres,
  };
}

export const etiquetas = (filas: readonly FilaCalendario[]): string =>
  filas.map(({ per }) => `P${per}`).join(", ");

export const sumar = (filas: readonly FilaCalendario[], campo: "aav" | "dr" | "draj" | "ret"): number =>
  filas.reduce((suma, fila) => suma + (numero(fila[campo]) ?? 0), 0);

/** El adelanto por avance solo está en la Ley 32069: en otro régimen se cita como referencia. */
export const citaAvance = ({ proyecto }: ObraV2, articulo: string): string =>
  cita(proyecto, articulo, `${articulo} de la Ley 32069, como referencia`);
