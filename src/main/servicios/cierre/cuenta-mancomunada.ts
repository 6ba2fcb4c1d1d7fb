// La cuenta mancomunada de una obra intervenida: sus ingresos deben ser las valorizaciones cobradas.
import { importeVisible } from "@marevia/shared/base/centimos";
import type { Fila } from "@marevia/shared/catalogo";
import { intervencionDe } from "../contrato/mayores-reglas";
import { dia } from "../contrato/observar";
import { type Lectura, proyectoDe } from "../filas";

export interface CuentaMancomunada {
  intervenida: boolean;
  causa: string;
  desde: string | null;
  /** Por fecha. */
  filas: readonly Readonly<Fila<"cuenta_mancomunada">>[];
  ingresos: number;
  egresos: number;
  saldo: number;
  valorizacionesCobradas: number;
  /** Los ingresos menos lo cobrado. */
  diferencia: number;
}

/**
 * Empty amounts count as 0, and rounding happens once, after adding everything.
 */
const total = <F>(filas: readonly F[], monto: (fila: F) => number | null): number =>
  importeVisible(filas.reduce((suma, fila) => suma + (monto(fila) ?? 0), 0));

/**
 * Compares what entered the account with the valorizaciones collected since the intervention. With
 * income of 1000, expenses of 300 and 900 collected, the balance is 700 and the difference 100.
 */
export function cuentaMancomunada(sesion: Lectura): CuentaMancomunada {
  const { db } = sesion;
  const { intervenida, causa, desde: intervencion } = intervencionDe(proyectoDe(sesion));
  // toSorted returns a new array, so the list handed out by the database keeps its order.
  const filas = db
    .listado("cuenta_mancomunada")
    .toSorted((a, b) => (dia(a.fecha) < dia(b.fecha) ? -1 : Number(dia(a.fecha) > dia(b.fecha))));
  // When the intervention has no date, the day of the first movement stands in for it.
  const desde = intervencion ?? (dia(filas[0]?.fecha) || null);
  const ingresos = total(filas, ({ ingreso }) => ingreso);
  const egresos = total(filas, ({ egreso }) => egreso);
  // Only confirmed collections of valorizaciones from the starting day on, that day included. With
  // no starting day none counts, and the difference equals the income.
  const cobradas = db
    .listado("cobros")
    .filter(
      ({ estado, concepto, fecha }) =>
        estado === "Confirmado" && concepto === "Valorización" && desde !== null && dia(fecha) >= desde,
    );
  const valorizacionesCobradas = total(cobradas, ({ importe }) => importe);
  return {
    ...{ intervenida, causa, desde, filas, ingresos, egresos, valorizacionesCobradas },
    saldo: importeVisible(ingresos - egresos),
    diferencia: importeVisible(ingresos - valorizacionesCobradas),
  };
}
