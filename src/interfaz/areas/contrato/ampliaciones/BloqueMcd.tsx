// Los mayores costos directos de una ampliación de plazo y los comprobantes que los acreditan.
import { conImpuesto } from "@marevia/shared/texto/internacional";
import { textoCadena } from "../../../nucleo/formato";
import { useRegimen } from "../../../nucleo/permisos";
import { BloqueGrilla } from "../../../tabla/BloqueGrilla";
import { textoMayoresCostosDirectos } from "../../../textos/regimen";
import type { PropsMayores } from "./BloqueMgg";

/**
 * It is kept outside the component so that each render hands the grid the same object.
 */
const BORRADOR = { estado: "Borrador" };

/**
 * The two grids are linked through elegido, which the parent owns. Selecting a row above sends its
 * cod to alElegir, and the new value comes back as the mcd of the next voucher row. While elegido
 * is empty the prefill is undefined, so a new voucher starts without a document. Both grids ask
 * for the mgg permission although they write to tables of their own.
 */
export function BloqueMcd({ datos, elegido, alElegir }: PropsMayores) {
  const regimen = useRegimen();
  return (
    <>
      <BloqueGrilla
        titulo="Mayores costos directos"
        nota={conImpuesto(
          `${textoMayoresCostosDirectos(regimen)} Se valoriza lo acreditado con los comprobantes, en el período registrado (aprobado), con IGV.`,
        )}
        tabla="mcd"
        permiso="mgg"
        filas={datos.mcd}
        filaNueva
        valoresNuevaFila={BORRADOR}
        vacio="Sin mayores costos directos. Anote cada documento con el N° de su ampliación."
        onSeleccionar={({ cod }) => alElegir(textoCadena(cod))}
      />
      <BloqueGrilla
        titulo="Comprobantes de los costos directos acreditados"
        tabla="mcd_comprobantes"
        permiso="mgg"
        filas={datos.mcdComprobantes}
        filaNueva
        valoresNuevaFila={elegido ? { mcd: elegido } : undefined}
        contextoNueva={elegido}
        vacio="Sin comprobantes. Elija arriba el documento que acreditan y anótelos aquí."
      />
    </>
  );
}
