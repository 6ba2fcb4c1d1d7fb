// Las operaciones del motor sobre una obra abierta.
import type { ResultadoOperacion } from "@marevia/engine/tipos";
import { MotorObra } from "./motor";
import { type ArgsCierre, type ArgsOperacion, cerrarPeriodo } from "./operaciones/cierre";
import {
  type ArgsAprobacion,
  type ArgsFormula,
  aprobarContrato,
  copiarPolinomica,
} from "./operaciones/contrato";
import { migrarVersion2 } from "./operaciones/migracion";
import { type ArgsReapertura, reabrirUltimo } from "./operaciones/reapertura";

/** El motor de una obra abierta y las operaciones que la cambian. */
export class PuenteMotor extends MotorObra {
  cerrarPeriodo(args: ArgsCierre): ResultadoOperacion {
    return cerrarPeriodo(this, args);
  }
  reabrirUltimo(args: ArgsReapertura): ResultadoOperacion {
    return reabrirUltimo(this, args);
  }
  aprobarContrato(args: ArgsAprobacion): ResultadoOperacion {
    return aprobarContrato(this, args);
  }
  copiarPolinomica(args: ArgsFormula): ResultadoOperacion {
    return copiarPolinomica(this, args);
  }
  migrarVersion2(args: ArgsOperacion): ResultadoOperacion {
    return migrarVersion2(this, args);
  }
}
