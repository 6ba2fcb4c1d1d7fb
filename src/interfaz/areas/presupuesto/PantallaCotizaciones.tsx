// La pantalla de Cotizaciones: los precios de cada proveedor y el botón que los aplica a Recursos.
import { conImpuesto } from "@marevia/shared/texto/internacional";
import { simboloMoneda } from "@marevia/shared/texto/moneda";
import { COLUMNAS_GRILLA } from "../../columnas";
import type { FilaGrilla } from "../../grilla/tipos";
import { Boton } from "../../kit/Boton";
import { operarConConfirmacion } from "../../kit/dialogos";
import { numeroOGuion } from "../../nucleo/formato";
import { usePermisoEdicion } from "../../nucleo/permisos";
import { exportarPdf, exportarXlsx } from "../../nucleo/peticiones";
import { PantallaTabla } from "../../tabla/PantallaTabla";
import { ResumenCotizaciones } from "./ResumenCotizaciones";
import { unirPartes } from "./textos";

/**
 * Shows the editable quotations table with an action band above and a summary below. The shared
 * table screen loads the view and passes its data to the summary, together with the currency
 * symbol taken from the same data. Applying the prices to Recursos is a separate operation started
 * from the band, which goes through a confirmation helper. The note goes through conImpuesto while
 * the screen renders, not when the module loads.
 */
const NOTA =
  "Cotizaciones de los recursos (precio sin IGV, proveedor, fecha y documento). En Recursos, «Precio según» de cada recurso puede ser manual, el promedio o la menor de sus cotizaciones (más el flete por unidad). Las guías del MEF y de MINEDU recomiendan al menos dos cotizaciones de los materiales de mayor incidencia (el mínimo es configurable en Proyecto → Presupuesto y tasas: «Cotizaciones mínimas por recurso»).";

/**
 * Describes a row by resource and supplier, then its price; numeroOGuion takes care of a row that
 * has no price yet.
 */
const contexto = ({ rec, proveedor, precio }: FilaGrilla): string =>
  `${unirPartes(rec, proveedor)} — ${numeroOGuion(precio)}`;

function BandaCotizaciones() {
  // The edit permission governs the apply button alone; both exports stay enabled for users who
  // can just read.
  const editable = usePermisoEdicion("cotizaciones");
  return (
    <div className="banda">
      <Boton
        id="btn-cot-aplicar"
        variante="primario"
        disabled={!editable}
        onClick={() => operarConConfirmacion("cotizaciones:operar", { op: "aplicar" }, "Cotizaciones")}
      >
        Aplicar a Recursos
      </Boton>
      <Boton icono="pdf" onClick={() => exportarPdf("cotizaciones")}>
        Resumen de cotizaciones
      </Boton>
      <Boton
        id="btn-xlsx-cotizaciones"
        icono="xlsx"
        title="Resumen de cotizaciones en Excel, con fórmulas"
        onClick={() => exportarXlsx("cotizaciones")}
      >
        Excel
      </Boton>
    </div>
  );
}

/**
 * The band is passed as an element inside a function so that it mounts as a component and its
 * permission hook belongs to it.
 */
export const PantallaCotizaciones = () => (
  <PantallaTabla
    titulo="Cotizaciones"
    vista="cotizaciones"
    tabla="cotizaciones"
    columnas={COLUMNAS_GRILLA.cotizaciones}
    nota={conImpuesto(NOTA)}
    contexto={contexto}
    arriba={() => <BandaCotizaciones />}
    abajo={datos => <ResumenCotizaciones resumen={datos.resumen} simbolo={simboloMoneda(datos._cab)} />}
  />
);
