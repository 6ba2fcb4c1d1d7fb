// Las suspensiones del plazo (paralización de la obra): causal, inicio y reinicio.
import { rotuloNoPublico } from "@marevia/shared/norma/regimen";
import { useRegimen, useTextoRegimen } from "../../../nucleo/permisos";
import { BloqueGrilla } from "../../../tabla/BloqueGrilla";
import type { DatosAmpliaciones } from "./PlazoVigente";

/**
 * The version name quoted at the end is an instruction to the user, who has to register that
 * version in the programme; saving a suspension in this grid does not mention or create it here.
 */
const LEY_32069 =
  "La suspensión detiene el cómputo del plazo de ejecución; no es una ampliación. De mutuo acuerdo, por un evento no atribuible a las partes, hasta su culminación (RLGCP 107.1); por causa imputable a la entidad, con la autorización previa de la autoridad de la gestión administrativa (RLGCP 107.5); por la falta de pago de dos valorizaciones consecutivas, desde el día siguiente de la anotación del residente (RLGCP 202.3). Culminado el evento, las partes suscriben el acta con la fecha de reinicio (RLGCP 107.2) y la entidad comunica el programa y los calendarios actualizados (RLGCP 202.2): regístrelo como versión «Reinicio tras suspensión».";
/**
 * Kept parallel to the text for the other law, with its own articles and its own threshold: three
 * consecutive unpaid valuations here against two there.
 */
const LEY_30225 =
  "La suspensión detiene el cómputo del plazo de ejecución; no es una ampliación. De mutuo acuerdo, por eventos no atribuibles a las partes, hasta su culminación (RLCE 142.7); por la falta de pago de tres valorizaciones consecutivas, desde el día siguiente de la anotación del residente (RLCE 178.5); por la resolución del contrato de supervisión (RLCE 178.3). Reiniciado el plazo, la entidad comunica las nuevas fechas de ejecución (RLCE 178.8): regístrelas como versión «Reinicio tras suspensión» del programa.";

/**
 * It receives just the suspension rows, not the whole view, and leaves editing to the grid.
 */
export function BloqueSuspensiones({ filas }: { filas: DatosAmpliaciones["suspensiones"] }) {
  const regimen = useRegimen();
  // The selector is kept in a variable because it is used twice: for the long help text and for
  // the articles cited in the heading.
  const segunRegimen = useTextoRegimen();
  // The third text cites no article and refers to the contract, since it is meant for a regime
  // outside both laws.
  const norma = segunRegimen(
    LEY_32069,
    LEY_30225,
    `${rotuloNoPublico(regimen)}: la suspensión del plazo sigue lo pactado en el contrato; detiene el cómputo del plazo y no es una ampliación.`,
  );
  // The help fixes how days are counted: the restart day is excluded. A stop on day 10 with a
  // restart on day 15 gives 5 days, from 10 to 14. Those days move the end date, but a term of 120
  // days stays at 120.
  return (
    <BloqueGrilla
      titulo={`Suspensiones del plazo (${segunRegimen("RLGCP 107 y 202", "RLCE 178")})`}
      ayuda={`${norma} Días suspendidos = del inicio al día anterior al reinicio. Con «Aplicar al plazo vigente» el término se corre con esos días; el plazo vigente en días, el factor F y la penalidad diaria no cambian, y esos días no son de atraso. Sus mayores gastos generales, si corresponden, van en «Mayores gastos generales» con el N° de la suspensión (SU-01).`}
      tabla="suspensiones"
      filas={filas}
      filaNueva
      vacio="Sin suspensiones. Anote cada una con su causal y la fecha en que se detuvo el plazo."
    />
  );
}
