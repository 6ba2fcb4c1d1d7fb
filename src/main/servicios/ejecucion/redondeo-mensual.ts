// Lo que deja redondear cada valorización por separado.
import type { ResultadoMotor } from "@marevia/engine/tipos";
import { esRedondeo } from "@marevia/shared/base/centimos";
import { r2 } from "@marevia/shared/base/round";
import { f2 } from "@marevia/shared/texto/formato-num";
import { numero } from "../filas";

const monto = (v: unknown): number => numero(v) ?? 0;

/** Al 100 %, los céntimos que el redondeo de cada mes deja entre lo valorizado y el presupuesto. */
export function notaRedondeo100({ presupuesto, calendario }: ResultadoMotor, n: number): string | null {
  const { cd, ut, sub } = presupuesto.vigente;
  let ejecutado = 0;
  let utilidad = 0;
  let valorizado = 0;
  for (const fila of calendario.slice(0, n)) {
    ejecutado = r2(ejecutado + monto(fila.cde));
    utilidad = r2(utilidad + monto(fila.ut));
    valorizado = r2(valorizado + monto(fila.v));
  }
  if (monto(cd) <= 0 || Math.abs(monto(cd) - ejecutado) >= 0.005) return null;
  const difUtilidad = r2(monto(ut) - utilidad);
  const diferencia = r2(monto(sub) - valorizado);
  // Lo demás lo dejan otras tasas: una adenda, o mayores metrados sin gastos generales.
  if (!esRedondeo(Math.max(Math.abs(difUtilidad), Math.abs(diferencia)))) return null;
  return `Ejecución acumulada al 100 %: la suma de valorizaciones (${f2(valorizado)}; utilidad ${f2(utilidad)}) difiere en ${f2(diferencia)} del presupuesto vigente (${f2(monto(sub))}; utilidad ${f2(monto(ut))}) por el redondeo mensual al céntimo. El detalle queda expuesto en Liquidación del contrato (F-01).`;
}
