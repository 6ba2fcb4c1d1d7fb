// La cuenta mancomunada de una obra con intervención económica: ingresos, egresos y saldo.
import { numeroOGuion } from "../../../nucleo/formato";
import { BloqueGrilla } from "../../../tabla/BloqueGrilla";
import type { DatosLiquidacion } from "./datos";
import { hayDiferencia } from "./Resumenes";

/** Solo de las obras intervenidas económicamente. */
export function CuentaMancomunada({ datos: { cuenta, filasCuenta } }: { datos: DatosLiquidacion }) {
  const { intervenida, ingresos, egresos, saldo, diferencia } = cuenta;
  // Hidden only when the work is not intervened and there are no rows. If entries were recorded
  // and intervenida is now false, the grid stays so that they can still be seen.
  if (!intervenida && filasCuenta.length === 0) return null;
  // The mismatch with the collected valuations is added to the title only from one céntimo
  // upwards, by the same rule the F-01 reconciliation uses; below that, the title ends at the
  // balance.
  const cruce = hayDiferencia(diferencia)
    ? ` · ingresos frente a las valorizaciones cobradas: diferencia ${numeroOGuion(diferencia)}`
    : "";
  return (
    <BloqueGrilla
      titulo={`Intervención económica: cuenta mancomunada · ingresos ${numeroOGuion(ingresos)} − egresos ${numeroOGuion(egresos)} = saldo ${numeroOGuion(saldo)}${cruce}`}
      tabla="cuenta_mancomunada"
      filas={filasCuenta}
      filaNueva
      vacio="Anote cada ingreso y cada egreso de la cuenta."
    />
  );
}
