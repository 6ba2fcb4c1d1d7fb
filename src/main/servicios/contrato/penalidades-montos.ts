// El monto de cada penalidad. Lo lee la entrada del motor: solo importa tipos.
import { pendiente } from "../../../common/pendiente";

/** Las mismas filas con `monto` ya calculado. */
export function penalidadesParaMotor<F extends object>(filas: readonly F[]): readonly F[] {
  return filas;
}
pendiente("penalidadesParaMotor");
