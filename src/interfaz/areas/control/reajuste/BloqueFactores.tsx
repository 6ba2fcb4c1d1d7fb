// Los factores de reajuste del INEI para edificaciones privadas: importarlos o escribirlos.
import { Boton } from "../../../kit/Boton";
import { fechaCorta } from "../../../nucleo/formato";
import { usePermisoEdicion } from "../../../nucleo/permisos";
import { BloqueGrilla } from "../../../tabla/BloqueGrilla";
import { importarFactores } from "./acciones";
import type { DatosReajuste } from "./datos";

/** El reajuste de una edificación privada con los factores que publica el INEI. */
export function BloqueFactores({ factores, ineiDatos }: Pick<DatosReajuste, "factores" | "ineiDatos">) {
  // The permission asked for is that of reajuste_monomio, the same one the grid receives, although
  // the rows belong to factores_inei. Without it the import button is not rendered at all.
  const editable = usePermisoEdicion("reajuste_monomio");
  const { tipo, area, fechaPpto, desde } = ineiDatos;
  // Compares the exact text; any other value, even a missing one, reads as the following month.
  // The phrase is completed inside the note: "desde el mes del presupuesto" or "desde el mes
  // siguiente al del presupuesto". The other fallbacks in that note use ||, so an empty type, area
  // or date is also replaced.
  const primerMes = desde === "Mes del presupuesto" ? "el mes" : "el mes siguiente al";
  return (
    <BloqueGrilla
      titulo="Factores de reajuste del INEI para edificación (obra privada)"
      tabla="factores_inei"
      permiso="reajuste_monomio"
      filas={factores}
      filaNueva
      extra={
        editable && (
          <Boton
            chico
            title="Resolución jefatural del INEI (PDF o su texto: toma el factor del tipo y del área de la obra) o tabla por mes (CSV o Excel: mes AAAA-MM, factor, factor de M.O., R.J.)"
            onClick={importarFactores}
          >
            Importar factores
          </Boton>
        )
      }
      nota={`Tipo ${tipo || "sin elegir"}, área ${area || "—"}. El K de cada período es el producto de los factores desde ${primerMes} del presupuesto (${fechaCorta(fechaPpto) || "fecha sin registrar"}) hasta el mes ejecutado, al diezmilésimo. El Ka de cada adelanto es el producto hasta el mes de su pago.`}
      vacio="Sin factores. Importe la resolución del INEI o escríbalos en la fila nueva."
    />
  );
}
