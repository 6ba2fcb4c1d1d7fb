// Comparativo de la liquidación: lo que calculan el contratista, el supervisor y la entidad por concepto.
import { conCliente } from "@marevia/shared/norma/regimen";
import { useMemo } from "react";
import { COLUMNAS_GRILLA } from "../../../columnas";
import { Boton } from "../../../kit/Boton";
import { operarConConfirmacion } from "../../../kit/dialogos";
import { usePermisoEdicion, useRegimen } from "../../../nucleo/permisos";
import { exportarPdf } from "../../../nucleo/peticiones";
import { BloqueGrilla } from "../../../tabla/BloqueGrilla";
import { type DatosLiquidacion, soloCampo, useEsSupervisor } from "./datos";

/**
 * Worked out once from the shared columns, so the supervisor's grid follows any change made to
 * them.
 */
const DEL_SUPERVISOR = soloCampo(COLUMNAS_GRILLA.liq_comparativo, "supervisor");

const precargar = () =>
  operarConConfirmacion("liquidacion:operar", { op: "precargarComparativo" }, "Comparativo", "Registrar");

/** Lo que calcula cada parte de cada concepto, junto a lo del F-01. */
export function Comparativo({ datos: { f01, comparativo, filasComparativo } }: { datos: DatosLiquidacion }) {
  const supervisor = useEsSupervisor();
  const regimen = useRegimen();
  // A supervisor never gets the preload button, even with edit permission on the table. The PDF
  // button does not depend on this.
  const registra = usePermisoEdicion("liq_comparativo") && !supervisor;
  // Joins the calculated rows with the stored ones by id. The result follows the order and number
  // of filasComparativo: a calculated row with no stored partner does not appear.
  const filas = useMemo(() => {
    const calculadas = new Map(comparativo.map(fila => [fila.id, fila]));
    // The stored row is spread last, so its value wins where both have the same field. If there is
    // no calculated match, get returns undefined, the spread adds nothing and the stored row stays
    // as it was.
    return filasComparativo.map(fila => ({ ...calculadas.get(fila.id), ...fila }));
  }, [comparativo, filasComparativo]);
  // Preloading also requires that the F-01 applies, since the rows come from it. The supervisor
  // sees a reduced set of columns and cannot add rows.
  return (
    <BloqueGrilla
      titulo={conCliente("Comparativo por concepto (contratista, supervisor y entidad)", regimen)}
      tabla="liq_comparativo"
      columnas={supervisor ? DEL_SUPERVISOR : COLUMNAS_GRILLA.liq_comparativo}
      filas={filas}
      filaNueva={!supervisor}
      vacio="Precárguelo desde el F-01 y escriba lo que calcula cada parte."
      extra={
        <>
          {registra && f01.aplica && (
            <Boton chico onClick={precargar}>
              Precargar desde el F-01
            </Boton>
          )}
          <Boton chico icono="pdf" onClick={() => exportarPdf("liquidacion_comparativo")}>
            PDF
          </Boton>
        </>
      }
    />
  );
}
